# shellcheck shell=sh
# What set-up scripts share. A package's script is etc/features/SYSNAME.sh; it runs in the installation's folder:
#
#   SYSNAME.sh on         Its system packages are there and a new daemon is down. It puts the configuration in place,
#                         tests it, starts the daemon, and prints the panel's settings: nothing else goes to the standard
#                         output. It runs again whenever a package of its feature comes or goes, or after it was killed,
#                         and keeps what an administrator has set.
#   SYSNAME.sh off        Before its system packages go. It stops the daemon and takes back what would break others.
#   SYSNAME.sh password   Only for a database server: its administrator gets the password on the standard input.
#
# Versions of a program can share a script without their number in its name; the variable PACKAGE tells which one is meant.
# Status 0 means that it works. After a failure the administrator reads the last lines of the standard error.
#
#   #!/bin/sh
#   set -eu
#   . etc/features/common.sh
#   [ "$1" = on ] || { service_stop vsftpd; exit; }
#   put etc/features/vsftpd/pam /etc/pam.d/vsftpd
#   service_restart vsftpd
#   await listens 21
#   echo "FTP vsftpd file"

umask 022
export LC_ALL=C.UTF-8 # on a Turkish server "i" is none of sed's [a-z]

# is_on NAME...: whether one of these packages is on when the whole change is done.
is_on() (
  for name; do
    case " ${PACKAGES_ON-} " in *" $name "*) exit 0 ;; esac
  done
  exit 1
)

# keep_copy FILE: keeps the file as the panel has first found it, below var/replaced. For files that are edited in place.
keep_copy() {
  if [ -e "$1" ] && [ ! -e "var/replaced$1" ]; then
    mkdir -p "var/replaced${1%/*}" && chmod 700 var/replaced && cp -a "$1" "var/replaced$1"
  fi
}

# put SOURCE FILE [MODE [OWNER:GROUP]]: puts a file in place, whole or not at all; "-" is the standard input.
# It makes the folder, and keeps a copy of what it replaces. By default the file is root's, and all may read it.
put() (
  from=$1 folder=${2%/*} owner=${4:-root:root}
  new=$folder/.${2##*/}.new
  [ "$from" != - ] || from=/dev/stdin
  [ -d "$folder" ] || mkdir -p "$folder" || exit
  install -T -m "${3:-644}" -o "${owner%:*}" -g "${owner#*:}" "$from" "$new" &&
    { [ ! -e "$2" ] || cmp -s "$new" "$2" || keep_copy "$2"; } || exit
  case $2 in /etc/systemd/*) : >"$units_changed" || exit ;; esac
  mv -f "$new" "$2"
)

# systemd reads changed units once for all of them: before the script's next order to it, or when the script ends.
units_changed=$PWD/var/units.changed
read_units() {
  [ -e "$units_changed" ] || return 0
  ! has_systemd || command systemctl daemon-reload || return
  rm -f "$units_changed"
}
systemctl() {
  read_units && command systemctl "$@"
}
trap read_units EXIT

# put_once SOURCE FILE [MODE [OWNER:GROUP]]: the same unless the file is there. For what the panel or an administrator
# edits later; an empty table is `put_once /dev/null FILE`. One that stays gets its owner again: whose package was purged
# comes back with another number.
put_once() {
  if [ ! -e "$2" ]; then put "$@"; elif [ -n "${4-}" ]; then chown -h "$4" "$2"; fi
}

# mend MARK OPTION...: has sed edit the sites' files in which a line matches MARK. `sites` names their folders.
mend() {
  mark=$1
  shift
  # shellcheck disable=SC2086,SC2154 # several folders
  grep -rlsZ "$mark" $sites | xargs -0r sed -i "$@"
}

# add LINE MARK EDIT: the same in those that have MARK and lack LINE.
add() {
  # shellcheck disable=SC2086,SC2154
  grep -rlsZ "$2" $sites | xargs -0r grep -LZF "$1" | xargs -0r sed -i "$3"
}

# guard_homes FILE [LIBRARY...]: FILE is read by the shell or the systemd that starts a daemon. Loads lib/homeguard.so into
# it, which keeps users from leading it into each other's homes by links, and each lib/LIBRARY.so.
guard_homes() (
  keep_copy "$1"
  sed -i '/homeguard\.so/d; /^export LD_PRELOAD$/d' "$1"
  file=$1 libraries=$PWD/lib/homeguard.so
  shift
  for library in lateaddress "$@"; do libraries="$libraries $PWD/lib/$library.so"; done
  printf "LD_PRELOAD='%s'\nexport LD_PRELOAD\n" "$libraries" >>"$file"
)

# guard_service SERVICE LIBRARY: loads three libraries into it. With lib/lateaddress.so it starts though an address of its own
# is late after a boot, or gone from the server for good; lib/matchguard.so bears customers' regular expressions; the third
# is lib/LIBRARY.so.
guard_service() {
  printf '[Service]\nEnvironment="LD_PRELOAD=%s"\n' "$PWD/lib/lateaddress.so $PWD/lib/matchguard.so $PWD/lib/$2.so" |
    put - "/etc/systemd/system/$1.service.d/panvera-address.conf"
}

# bound_customers SERVICE: of what it runs for customers nobody takes all processes, or halts one that others wait for.
bound_customers() {
  bound_programs
  sed "s|@PANEL@|$PWD|" etc/features/customers.conf | put - "/etc/systemd/system/$1.service.d/panvera-customers.conf"
}

# spare_databases: when an administrator installs Debian's webmail or phpMyAdmin, it makes a database and an account called
# like itself, and takes a customer's for its own without a word: he could read everybody's mail. So it gets names that no
# customer can have.
spare_databases() {
  for name in roundcube phpmyadmin; do
    [ -e "/etc/dbconfig-common/$name.conf" ] ||
      printf "$name $name/db/%s string panvera_$name%s\n" dbname '' app-user @localhost
  done | debconf-set-selections >&2 || true # somebody may just be installing a package
}

# bound_guests SERVICE PORTS COUNT [ACCOUNT [CLIENTS]]: no host outside takes all places of a server, for its network has
# only so many. With an account, nobody else on this machine answers from these ports, also while the server is down, until
# free_ports. With clients, only these accounts ask there. The rules hold from each start of the server on, and come back
# when nftables flushes all.
bound_guests() (
  # Many servers seem to run without their port, and at the next boot they would have it before the container.
  [ "$1" = docker ] || [ -n "${NEW_VERSION-}" ] || ! has_systemd || command systemctl -q is-active "$1" ||
    for port in $(echo "$2" | tr -cs 0-9 ' '); do
      ! ss -Hltnp "sport = :$port" | grep -qE '(0\.0\.0\.0|\*|\[::\]):.*"docker-proxy"' ||
        { echo "A container has port $port. End it first, if this server is to have that port." >&2 && exit 1; }
    done
  rules=/etc/panvera-$1.nft load="/usr/sbin/nft -f /etc/panvera-$1.nft" share="/usr/sbin/nft -f /etc/panvera-noted.nft"
  others='/F[TX]P/d;' # an FTP server opens further ports
  [ "$2" != 21 ] || others=
  new=$(sed "$others s/@NAME@/$1/g; s/@PORTS@/$2/; s/@COUNT@/$3/; ${4:+s/@ACCOUNT@/$4/g;} /@ACCOUNT@/d
    ${5:+s/@CLIENTS@/$5/;} /@CLIENTS@/d" etc/features/guests.nft)
  echo "$new" | put_once - "$rules"
  # An earlier version's lacks what stands behind the first chain. An administrator may have added accounts.
  last=$(echo "$new" | tail -n 3 | head -n 1 | tr -d "\t")
  grep -qF "${last##*#}" "$rules" ||
    { sed '/^\t}$/q' "$rules" && echo "$new" | sed '1,/^\t}$/d'; } | put - "$rules"
  # An earlier version counted by smaller networks, of which one line has 256, and not what Docker leads on.
  sed -i 's/saddr & ffff:ffff:ffff:ffff::/saddr \& ffff:ffff:ffff:ff00::/
    s/hook input priority filter\(.*\)/hook prerouting priority mangle\1\n\t\tfib daddr type != local accept/' "$rules"
  # And looked only at who answers a call from this machine.
  sed -i '/ tcp sport .* accept$/ { N
    s/oif "lo" \(.*\) tcp flags .* skuid \([^\n]*\) accept\n.*\( # nobody but \)/\1 meta skuid != \2 drop\3/ }' "$rules"
  # Counting has the kernel note all connections, and for five days those that a stranger only pretends to have begun. Within
  # a minute his fill its table, and nobody gets in. It forgets them after two hours, unless an administrator has set a time,
  # and one network has only a part of the table.
  noted=/proc/sys/net/netfilter/nf_conntrack_tcp_timeout_established
  # And where memory runs out, only the session that takes it ends. A /dev of its own systemd makes in /tmp: some servers
  # wouldn't start while a customer has taken all names there.
  {
    echo '[Service]'
    printf 'ExecStartPre=-+/usr/sbin/nft -f %s\n' "$rules" /etc/panvera-noted.nft /etc/panvera-cloud.nft
    printf 'ExecStartPre=-+/bin/sh -c "%s"\n' "grep -qx 432000 $noted && echo 7440 >$noted"
    printf 'OOMPolicy=continue\nPrivateDevices=no\n'
  } | put - "/etc/systemd/system/$1.service.d/panvera-guests.conf"
  back_after_flush "$1" "$load"
  nft -f "$rules" >&2 || true # some containers may not have rules of their own
  # So nobody else says anything from there. The kernel would give them to who asks others, on a busy server or where a
  # tuning script has it choose from 1024 on.
  reserved=/proc/sys/net/ipv4/ip_local_reserved_ports
  [ -z "${4-}" ] || grep -qw -e "$2" $reserved || {
    echo "$(sed 's/.$/&,/' $reserved)$2" >$reserved
    sed 's/^/net.ipv4.ip_local_reserved_ports=/' $reserved | put - /usr/local/lib/sysctl.d/60-panvera-ports.conf
  } || true # some containers may not
  part=$(($(cat /proc/sys/net/netfilter/nf_conntrack_max || echo 65536) / 16))
  [ $part -le 4096 ] || part=4096 # the kernel looks through a host's connections at each new one
  sed "s/@MOST@/$part/" etc/features/noted.nft | put_once - /etc/panvera-noted.nft
  back_after_flush noted "$share"
  $share >&2 || true
  bound_programs
  read_units
)

# bound_programs: customers' programs don't reach what etc/features/cloud.nft names. What runs them loads that file first.
bound_programs() (
  rules=/etc/panvera-cloud.nft
  if [ ! -e $rules ]; then
    back_after_flush cloud "/usr/sbin/nft -f $rules"
    # Customers of earlier versions can have numbers that are left for administrators now.
    earlier=$(getent group axosecure | awk -F: 'NR == 1 { for (n = split($4, name, ","); n; --n) his[name[n]]; next }
      $1 in his && $3 > 899 && $3 < 1200 && !seen[$3]++ { printf "%s, ", $3 }' - /etc/passwd)
    sed "s/500-899, /&$earlier/" etc/features/cloud.nft | put - $rules
  fi
  for rule in 'udp dport' 'ip saddr 127.0.0.3'; do # an earlier version's lacks these paragraphs
    grep -q "$rule" $rules || awk -v RS= "/$rule/" etc/features/cloud.nft | sed -i '/hook output/r /dev/stdin' $rules
  done
  # With CloudStack it is the network's router that tells. nft takes no address twice.
  told=/run/cloud-init/instance-data.json
  router=$(sed -n '/"metadata (http:/ { s|.*http://\([0-9.]*\)/).*|\1|p; q }' $told 2>/dev/null) || true
  case $router in
    '' | 169.254.* | 100.100.100.200 | 168.63.129.16) ;;
    *) grep -qwF "$router" $rules || sed -i "s|{ 169.254.0.0/16|&, $router|" $rules ;;
  esac
  # In a container (LXC) the kernel can refuse lines that write addresses anew, and then takes none of the others either.
  # Elsewhere they fail for a moment at most, and stay.
  nft -f $rules >&2 || { sed '/ set 127\./d' $rules | nft -f - && ! nft -f $rules && sed -i '/ set 127\./d' $rules; } >&2 || true
)

# back_after_flush NAME COMMAND: nftables flushes all rules whenever it starts, reloads or stops. COMMAND brings ours back.
back_after_flush() {
  printf '[Service]\nExecStartPost=-%s\nExecReload=-%s\nExecStopPost=-%s\n' "$2" "$2" "$2" |
    put - "/etc/systemd/system/nftables.service.d/panvera-$1.conf"
}

# free_ports SERVICE: it goes, and any other server may have its ports.
free_ports() {
  rm -f "/etc/systemd/system/nftables.service.d/panvera-$1.conf"
  : >"$units_changed"
  nft delete table inet "panvera_$1" >&2 || true
}

# keep_folder FOLDER MODE OWNER GROUP: whoever needs room on a full disk deletes all of /var/log and /var/cache, and without
# its folder there a server doesn't start, Exim takes no mail, and MariaDB sorts no larger table. FOLDER, below /var, comes
# back at a boot, and by sbin/keeprules.sh.
keep_folder() {
  echo "d /var/$1 :$2 :$3 :$4" | put - "/etc/tmpfiles.d/panvera-$(echo "$1" | tr / -).conf"
}

# part_php WHAT MODE: in that mode no user's PHP reaches another's "cache" of compiled scripts, or its "lock". All versions.
# With "extensions", compiled scripts notice which of them come and go; with "mail", no mail server loses lines of a letter;
# with "links", a site's new version runs.
part_php() {
  for folder in /etc/php/*/"$2"/conf.d; do
    [ ! -d "$folder" ] || put "etc/features/php/own-$1.ini" "$folder/99-panvera-own-$1.ini"
  done
}

# backend_address: prints where Apache listens behind nginx.
backend_address() (
  sed -n 's/^BackendBind[[:space:]]\{1,\}//p' etc/panvera.conf etc/panvera.conf.d/*.conf 2>/dev/null | grep -m 1 . && exit
  port=8080 # which many a container or Java server has when Apache first comes
  [ -e /etc/apache2/panvera-backend.nft ] ||
    while ss -Hltnp "sport = :$port" | grep -qv '"apache2"'; do port=$((port + 1)); done
  echo "127.0.0.1:$port"
)

# keep_certificates SERVICE FOLDER FILE SITES: certbot and acme.sh go on renewing what they have got for other programs, such
# as a mail server that was set up by hand. They have proved these names at port 80, which this server has now, so they put
# their answers where all sites show the panel's: FILE leads them there, and a link in FOLDER the server's first site. Once
# that is on, or there are SITES, others can have been made by hand, and renew themselves.
keep_certificates() (
  [ -z "${left_down-}" ] || exit 0
  kinds=standalone roots=no
  [ -e "etc/panvera.conf.d/${PACKAGE-}.conf" ] || [ -n "$(ls "$4")" ] ||
    { kinds="$kinds|webroot|nginx|apache" && roots='no|apache|nginx:.*|/.*'; }
  ! grep -rqs stop /etc/letsencrypt/renewal-hooks/pre || exit 0 # it makes room for itself
  files=$(grep -lsxE "authenticator = ($kinds)" /etc/letsencrypt/renewal/*.conf |
    xargs -rd '\n' grep -LE '^(pre_hook = .*stop|http01_)') || true
  acme=$(grep -lsxE "Le_Webroot='($roots)'" /root/.acme.sh/*/*.conf |
    xargs -rd '\n' grep -LE "^Le_(PreHook|HTTPPort)='[^']") || true
  answers=$PWD/www/letsencrypt link=$2/.well-known/acme-challenge
  # After a change of servers it goes on to write where the former one has shown them.
  [ -n "$files$acme$(find /usr/share/nginx/html /var/www/html -maxdepth 2 -lname "$answers" 2>/dev/null)" ] || exit 0
  install -d "$answers" "${link%/*}"
  [ -L "$link" ] || [ ! -e "$link" ] || mv -T --backup=numbered "$link" "$link.old"
  ln -sfn "$answers" "$link"
  [ -e "$3" ] || { sed "s|__DIR__|$answers|" "etc/dist/letsencrypt/${1%2}.conf" | put - "$3" && service_reload "$1"; }
  [ -z "$acme" ] || echo "$acme" | while read -r file; do
    keep_copy "$file"
    sed -i "s|^Le_Webroot=.*|Le_Webroot='$2'|" "$file"
  done
  [ -z "$files" ] || echo "$files" | while read -r file; do
    keep_copy "$file"
    sed -i "/^installer = /d; /^webroot_path = /d; /^\[\[webroot_map\]\]/,\$d
      s|^authenticator = .*|authenticator = webroot\nwebroot_path = $2,|" "$file"
  done
)

# nginx_user: prints the account as which nginx serves.
nginx_user() {
  sed -n 's/^[[:space:]]*user[[:space:]]\{1,\}\([^[:space:];]*\).*/\1/p' /etc/nginx/nginx.conf | grep . || echo www-data
}

# Its test tries the addresses, too.
nginx() {
  LD_PRELOAD="$PWD/lib/lateaddress.so" command nginx "$@"
}

# scripts_in_memory LEAST MOST: how many of a customer's scripts run at a time: one for each 200 MB of memory. 400 MB are for
# databases, mail and the like. sbin/phpmasters.sh, which runs at any time, counts in the same way.
scripts_in_memory() {
  awk -v least="$1" -v most="$2" '/^MemTotal/ { n = int(($2 - 400000) / 200000); print (n < least ? least : n > most ? most : n) }' \
    /proc/meminfo
}

has_systemd() {
  [ -d /run/systemd/system ]
}

# A database server has brought PHP its extension. Sites that are visited all the time would go on without it.
show_php_its_extension() {
  ! has_systemd || systemctl try-reload-or-restart php8.2-fpm apache2 2>/dev/null || true
}

# monitoring suspend|resume NAME: tells the monitor of services, if it watches this one. A removed package leaves its
# unit behind, which would be restarted and reported for ever.
monitoring() {
  grep -qsF "<service_name>$2<" var/srvmon_cache.xml || return 0
  sbin/axoctl -m panvera "services.$1" "elid=$2" >/dev/null || true
} >&2

# service_restart NAME, service_reload NAME: the service runs with its present configuration, now and after the next
# boot. One that was down is started. Changed unit files are read.
service_restart() {
  service_run "$1" restart restart
}

service_reload() {
  service_run "$1" reload-or-restart force-reload
}

# service_run NAME SYSTEMD-COMMAND INIT-SCRIPT-COMMAND
service_run() {
  ! stays_down "$1" || return 0
  if has_systemd; then
    [ "$(systemctl show --value -p NeedDaemonReload "$1")" = no ] || systemctl daemon-reload
    systemctl reset-failed "$1" 2>/dev/null || true
    if ! systemctl "$2" "$1" || ! is_up "$1"; then
      journalctl -q -u "$1" -n 10 -o cat --no-pager || true
      return 1
    fi
    # A link of its second name is enough to be called enabled, but starts nothing.
    case $(systemctl is-enabled "$1"):$(systemctl show --value -p WantedBy "$1") in
      disabled:* | enabled:)
        # The init script beside a unit counts for nothing, and costs more than all the rest.
        if [ -e "/lib/systemd/system/$1.service" ]; then skip=1; else skip=0; fi
        env SYSTEMCTL_SKIP_SYSV=$skip systemctl -q enable "$1" || return
        ;;
    esac
  else
    if service "$1" status >/dev/null 2>&1; then service "$1" "$3"; else service "$1" start; fi &&
      update-rc.d "$1" enable || return
  fi
  monitoring resume "$1"
} >&2

# stays_down SERVICE: an administrator has stopped it, also for the next boot. It gets what a new version changes, and
# isn't started. From then on nothing is awaited either.
stays_down() {
  [ -n "${NEW_VERSION-}" ] && has_systemd && ! systemctl -q is-active "$1" && ! systemctl -q is-enabled "$1" &&
    left_down=$1
} 2>/dev/null

# is_up SERVICE: for a moment it may be down, when the panel has restarted it too.
is_up() (
  for _ in 1 2 3 4 5 6; do
    ! systemctl -q is-active "$1" || exit 0
    sleep 0.5
  done
  exit 1
)

# service_stop NAME: the service is down, now and after the next boot. One that isn't there is no error.
service_stop() {
  if has_systemd; then
    [ "$(systemctl show --value -p LoadState "$1")" = loaded ] || return 0
    monitoring suspend "$1"
    # "--now" does nothing to one that has only an init script. A restart that the panel still owed can cancel a stop.
    systemctl -q disable "$1" && { systemctl stop "$1" || systemctl stop "$1"; }
  elif [ -x "/etc/init.d/$1" ]; then
    monitoring suspend "$1"
    service "$1" stop && update-rc.d "$1" disable
  fi
} >&2

# await COMMAND...: tries it until it succeeds, for about half a minute.
await() (
  [ -z "${left_down-}" ] || exit 0
  for _ in $(seq 300); do
    if "$@" >/dev/null 2>&1; then exit 0; fi
    sleep 0.1
  done
  echo "Waited in vain for: $*"
  "$@"
) >&2

# listens PORT: whether some program takes TCP connections there.
listens() {
  grep -qsE "^ *[0-9]+: [0-9A-F]+:$(printf %04X "$1") [0-9A-F:]+ 0A " /proc/net/tcp /proc/net/tcp6
}
