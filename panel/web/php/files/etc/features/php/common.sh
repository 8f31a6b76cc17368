# shellcheck shell=sh
# Sets `version` to that of the system's PHP: 8.2.
version=$(php -n -r 'echo PHP_MAJOR_VERSION, ".", PHP_MINOR_VERSION;')

# share_extensions MODE: a mode that comes later loads what the panel has switched on for the others.
share_extensions() {
  for file in "/etc/php/$version"/cgi/conf.d/*panvera.ini; do
    [ ! -e "$file" ] || put_once "$file" "/etc/php/$version/$1/conf.d/${file##*/}"
  done
}

# take_uploads MODE: at first a mode takes as much as nginx lets through. PHP answers a larger request without having read
# it, and then waits a minute for its end; a few of these hold up all sites of a user. All modes begin alike, for a user
# has one form for them.
take_uploads() (
  ini=/etc/php/$version/$1/php.ini
  [ ! -e "var/replaced$ini" ] || exit 0
  keep_copy "$ini"
  sed -i 's/^post_max_size = 8M$/post_max_size = 128M/; s/^upload_max_filesize = 2M$/upload_max_filesize = 128M/' "$ini"
)
