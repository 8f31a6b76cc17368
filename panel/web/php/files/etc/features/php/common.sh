# shellcheck shell=sh
# Sets `version` to that of the system's PHP: 8.2.
version=$(php -n -r 'echo PHP_MAJOR_VERSION, ".", PHP_MINOR_VERSION;')

# share_extensions MODE: a mode that comes later loads what the panel has switched on for the others.
share_extensions() {
  for file in "/etc/php/$version"/cgi/conf.d/*panvera.ini; do
    [ ! -e "$file" ] || put_once "$file" "/etc/php/$version/$1/conf.d/${file##*/}"
  done
}
