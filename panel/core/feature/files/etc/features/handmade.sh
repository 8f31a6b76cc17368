#!/bin/sh
# handmade.sh PACKAGE...: fails where an administrator already has sites, mailboxes or log-ins of his own in what these
# packages set up for the panel's users. Apache would show the text of his PHP scripts, with all passwords in it; nginx would
# answer for his sites itself once a customer has one; letters to his addresses would be refused for good; and nobody whom he
# has let in would get in. It is asked before anything is changed.
set -eu
export LC_ALL=C.UTF-8 # as in common.sh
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

# letters_come DOMAIN: whether it is another name than the server's own, and others bring its letters here.
letters_come() {
  case $1 in "$(hostname)" | "$(hostname -f)" | *[!A-Za-z0-9.-]* | localhost.*) return 1 ;; *.*) ;; *) return 1 ;; esac
  mx=$(dig +short +time=2 +tries=1 "$1" MX | awk 'NR == 1 { print $2 }')
  here=$(hostname -I | xargs -n 1)
  [ -n "$mx" ] && dig +short +time=2 +tries=1 "$mx" A | grep -qxF "$here"
}

runs() { systemctl -q is-active "$1" 2>/dev/null; }

for package; do
  case $package in
  httpd | httpd-itk)
    [ -e /etc/apache2/conf-available/panvera.conf ] || {
      sites Apache /etc/apache2/sites-enabled '*.conf'
      # Programs at an address of every site, such as a wiki. Debian's phpMyAdmin comes back with the panel's.
      sites Apache /etc/apache2/conf-enabled "$(cd /etc/apache2/conf-enabled 2>/dev/null &&
        grep -lsi '^[[:blank:]]*alias ' -- *.conf | xargs -r grep -lsi php | while read -r file; do
          [ "$(readlink -f "$file")" = /etc/phpmyadmin/apache.conf ] || echo "$file"
        done)"
    }
    ;;
  nginx)
    # It takes the ports 80 and 443 from Apache, and with them what an administrator has written there beside the panel's.
    [ ! -e /etc/apache2/conf-available/panvera.conf ] || [ -e /etc/apache2/panvera-backend.nft ] || ! runs apache2 ||
      sites Apache /etc/apache2/sites-enabled "$(cd /etc/apache2/sites-enabled 2>/dev/null &&
        grep -lsiE '^[[:blank:]]*<VirtualHost.*(:80|:443|\*)"?[[:blank:]]*>' -- *.conf | grep -vE '^(000-)?default')"
    [ -e /etc/nginx/vhosts ] || {
      sites nginx /etc/nginx/sites-enabled '*'
      # Where other systems have theirs. Those without a domain are a monitoring's.
      sites nginx /etc/nginx/conf.d "$(cd /etc/nginx/conf.d 2>/dev/null &&
        grep -Els '^([^#]*[[:blank:];{])?server_name[[:blank:]][^;#]*\.[a-z]' -- *.conf)"
    }
    ;;
  dovecot) # every mail server needs it
    [ -e /etc/dovecot/conf.d/99-panvera.conf ] || {
      ! runs dovecot || refuse "Dovecot has mailboxes that were made by hand" "systemctl disable --now dovecot"
      # Many have none, and only send their letters on, as to Gmail, or keep them in the accounts of the system.
      mta=postfix
      runs postfix || mta=exim4
      ! runs $mta || {
        ! postconf -n virtual_alias_maps virtual_mailbox_domains 2>/dev/null | grep -q '= .' ||
          refuse "Postfix has addresses that were made by hand" "systemctl disable --now postfix"
        names=$({ postconf -hx mydestination || sed -n "s/^dc_other_hostnames='//p" /etc/exim4/update-exim4.conf.conf; } \
          2>/dev/null | tr "',:;" ' ')
        for domain in $names; do
          ! letters_come "$domain" ||
            refuse "letters to $domain come in by settings that were made by hand" "systemctl disable --now $mta"
        done
      }
    }
    ;;
  vsftpd | proftpd | pureftpd)
    for server in vsftpd proftpd pure-ftpd; do # only one of them is there
      [ -e /etc/panvera-$server.nft ] || ! runs $server ||
        refuse "FTP log-ins that were made by hand work, such as those of the system's accounts" \
          "systemctl disable --now $server"
    done
    ;;
  pdns) # the panel's BIND goes on with them
    [ -e /etc/bind/panvera-transfers.conf ] || ! runs named || ! grep -q '^[[:blank:]]*zone "' /etc/bind/named.conf.local ||
      refuse "BIND answers for domains that were made by hand" "systemctl disable --now named"
    ;;
  postgresql)
    [ -e /etc/panvera-postgresql.nft ] || ! (cd / && runuser -u postgres -- psql -XAtqc \
      "SELECT 1 FROM pg_authid WHERE rolname = 'postgres' AND rolpassword <> ''") 2>/dev/null | grep -q 1 ||
      refuse "programs may log in to PostgreSQL as \"postgres\" by a password that was set by hand" \
        "runuser -u postgres -- psql -c 'ALTER ROLE postgres PASSWORD NULL'"
    ;;
  esac
done
