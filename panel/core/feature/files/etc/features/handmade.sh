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

# own_sites FOLDER: prints those that aren't as Debian's package has brought them.
own_sites() (
  cd "$1" 2>/dev/null || exit 0
  for site in *; do
    case $site in
    '*') ;;
    default | 000-default.conf | default-ssl.conf)
      ! dpkg --verify apache2 nginx-common 2>/dev/null | grep -q "/sites-available/$site$" || echo "$site"
      ;;
    *) echo "$site" ;;
    esac
  done | xargs
)

for package; do
  sites=
  case $package in
  httpd | httpd-itk)
    [ -e /etc/apache2/conf-available/panvera.conf ] || sites=$(own_sites /etc/apache2/sites-enabled)
    [ -z "$sites" ] || refuse "Apache has sites that were made by hand ($sites)" "a2dissite $sites"
    ;;
  nginx)
    [ -e /etc/nginx/vhosts ] || sites=$(own_sites /etc/nginx/sites-enabled)
    [ -z "$sites" ] || refuse "nginx has sites that were made by hand ($sites)" "cd /etc/nginx/sites-enabled && rm $sites"
    ;;
  dovecot) # every mail server needs it
    [ -e /etc/dovecot/conf.d/99-panvera.conf ] || ! systemctl -q is-active dovecot 2>/dev/null ||
      refuse "Dovecot has mailboxes that were made by hand" "systemctl disable --now dovecot"
    ;;
  esac
done
