#!/bin/sh
# handmade.sh PACKAGE...: fails where an administrator already has sites or mailboxes of his own in what these packages set
# up for the panel's users. Apache would show the text of his PHP scripts, with all passwords in it; nginx would answer for
# his sites itself once a customer has one; and letters to his boxes would be refused for good. It is asked before anything
# is changed.
set -eu
[ -z "${MIGRATION-}" ] || exit 0 # those of the previous version come along

# refuse WHAT COMMAND
refuse() {
  echo "On this server $1, which would end. \"Moving in\" in the panel's README tells how they come to a fresh server." \
    "If they may end here, run this as root, and try again: $2" >&2
  exit 1
}

# sites SERVER FOLDER PATTERN: refuses those that aren't as Debian's package has brought them.
sites() {
  cd "$2" 2>/dev/null || return 0
  names=
  for site in $3; do
    case $site in
    default | 000-default.conf | default-ssl.conf)
      # These show /var/www/html, where many a guide puts a WordPress.
      [ ! -L "$site" ] || find /var/www/html/[!.]* -maxdepth 0 ! -name 'index.*' 2>/dev/null | grep -q . ||
        dpkg --verify apache2 nginx-common 2>/dev/null | grep -q "/sites-available/$site$" || continue
      ;;
    esac
    [ ! -e "$site" ] || names="$names $site"
  done
  # Some are no links, but the only copy.
  [ -z "$names" ] || refuse "$1 has sites that were made by hand (${names# })" \
    "cd $2 && mkdir -p ../sites-ended && mv$names ../sites-ended"
}

for package; do
  case $package in
  httpd | httpd-itk)
    [ -e /etc/apache2/conf-available/panvera.conf ] || sites Apache /etc/apache2/sites-enabled '*.conf'
    ;;
  nginx)
    [ -e /etc/nginx/vhosts ] || {
      sites nginx /etc/nginx/sites-enabled '*'
      # Where other systems have theirs. Those without a domain are a monitoring's.
      sites nginx /etc/nginx/conf.d \
        "$(cd /etc/nginx/conf.d 2>/dev/null && grep -ls '^[[:blank:]]*server_name .*\.[a-z]' -- *.conf)"
    }
    ;;
  dovecot) # every mail server needs it
    [ -e /etc/dovecot/conf.d/99-panvera.conf ] || ! systemctl -q is-active dovecot 2>/dev/null ||
      refuse "Dovecot has mailboxes that were made by hand" "systemctl disable --now dovecot"
    ;;
  esac
done
