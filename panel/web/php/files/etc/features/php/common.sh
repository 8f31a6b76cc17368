# shellcheck shell=sh
# Sets `version` to that of the system's PHP, unless a further one's script has set it. An administrator may have added
# newer ones from elsewhere, and then /usr/bin/php is the newest.
: "${version=8.2}"

# share_extensions MODE: a mode that comes later loads what the panel has switched on for the others.
share_extensions() {
  for file in "/etc/php/$version"/cgi/conf.d/*panvera.ini; do
    [ ! -e "$file" ] || put_once "$file" "/etc/php/$version/$1/conf.d/${file##*/}"
  done
}

# take_uploads INI: at first PHP takes as much as nginx lets through. It answers a larger request without having read it,
# and then waits a minute for its end; a few of these hold up all sites of a user. All modes begin alike, for a user has one
# form for them.
take_uploads() {
  # Who has purged PHP and installed it anew has its first settings again.
  { [ -e "var/replaced$1" ] && grep -q '^max_input_vars *=' "$1"; } || take_sizes "$1"
  # PHP drops the fields and files beyond these numbers, and programs store that as if a user had deleted them.
  grep -q '^max_input_vars *=' "$1" ||
    sed -i 's/^\[PHP\]$/&\nmax_input_vars = 10000/; s/^max_file_uploads = 20$/max_file_uploads = 200/' "$1"
}
take_sizes() (
  keep_copy "$1"
  # A mode that comes later begins with what an administrator has set for the others.
  ! cmp -s "$1" "/usr/lib/php/$version/php.ini-production" || put "/etc/php/$version/cgi/php.ini" "$1"
  for name in post_max_size upload_max_filesize; do
    grep -q "^$name *=" "$1" || sed -i "s/^\[PHP\]\$/&\n$name = 2M/" "$1"
    sed -i "s/^$name = [28]M\$/$name = 128M/" "$1"
  done
)

# name_senders INI: by this PHP as CGI, FastCGI and in jobs sends by a program that finds the site's webmaster, unless an
# administrator has chosen another one. Letters from the server's own name have no SPF record, and large providers refuse them.
name_senders() {
  grep -q '^sendmail_path *=' "$1" ||
    sed -i "s|^\[PHP\]\$|&\nsendmail_path = \"$PWD/sbin/sitemail '' . -t -i\"|" "$1"
}

# Debian's cleaner gives a new time to what processes named like PHP have open as a session. By a mount of his own a
# customer gives any file such a name: with the note of apt's last update, the server would get no security updates.
guard_cleaner() {
  printf '[Service]\nCapabilityBoundingSet=~CAP_SYS_PTRACE\n' |
    put - /etc/systemd/system/phpsessionclean.service.d/panvera-guard.conf
}

# etc_of VERSION: prints the folder with the settings of a further version, "82". An administrator may have named another.
etc_of() {
  sed -n "s|^path tvo-php$1_ini \(.*\)/[^/]*\$|\1|p" etc/panvera.conf | grep . ||
    dpkg -L "tvo-php$1" | sed -n 's|/bin/php-cgi$|/etc|p'
}

# own_masters SERVICE PROGRAM POOLS: that version's PHP-FPM leaves each customer's pool to a master of its own.
own_masters() {
  bound_programs
  units=/etc/systemd/system
  sockets=/var/www/php-fpm
  # An earlier panel's, for one master that all shared.
  rm -rf $units/php-.service.d "$units/$1.service.d/panvera-customers.conf"
  for file in panvera-php@.socket panvera-php@.service "$1.service.d/panvera.conf"; do
    sed "s|@PANEL@|$PWD|; s|@SERVICE@|$1|; s|@PROGRAM@|$2|; s|@POOLS@|$3|" "etc/features/php/master.${file##*.}" |
      put - "$units/$file"
  done
  main=$(systemctl show -P MainPID "$1")
  if [ "$main" != 0 ] && ! grep -qs "(/run/panvera-php/$1)" "/proc/$main/cmdline"; then
    # It serves all customers. Their own masters take that over, and it may not remove their sockets as it ends.
    sbin/phpmasters.sh --start "$1"
    await sh -c "! ss -Hlx | grep -q 'LISTEN *[1-9].*$sockets/'" || true # requests that it hasn't taken yet
    systemctl kill --kill-who=main --signal=KILL "$1"
    systemctl start "$1"
  fi
} >&2
