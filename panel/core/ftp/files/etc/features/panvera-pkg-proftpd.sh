#!/bin/sh
# ProFTPD serves the FTP accounts of the panel.
# shellcheck disable=SC1091 # they lie there in the installation
set -eu
. etc/features/common.sh
. etc/features/ftp/server.sh

[ "$1" = on ] || { service_stop proftpd; retire /etc/proftpd/ftpd.passwd; exit; }

# It doesn't start without the file, nor when others can read it.
put_once /dev/null /etc/proftpd/ftpd.passwd 600
put_certificate
keep_copy /etc/proftpd/modules.conf
sed -i 's/^#\(LoadModule mod_tls.c\)$/\1/' /etc/proftpd/modules.conf
# With SITE SYMLINK an account could make links that lead out of its folder, and web servers follow them. Where an
# administrator has settled that himself, ProFTPD wouldn't start without the module.
grep -qis '^[[:space:]]*SiteMiscEngine' /etc/proftpd/proftpd.conf /etc/proftpd/conf.d/*.conf ||
  sed -i 's/^LoadModule mod_site_misc.c$/#&/' /etc/proftpd/modules.conf
keep_copy /etc/proftpd/proftpd.conf
# Debian has places for three or four people, whose programs open several connections each.
sed -i 's/^\(MaxInstances[[:space:]]*\)30$/\1200/' /etc/proftpd/proftpd.conf
# An earlier version's: nobody could log in where all homes lie on another disk, behind a link.
sed -i '/^AllowChrootSymlinks off$/d' /etc/proftpd/proftpd.conf
install -d -m 700 /var/lib/panvera-proftpd
# Everybody could read in there what others send and fetch, and from where.
install -d -m 750 -g adm /var/log/proftpd
keep_folder log/proftpd 750 root adm
add_settings etc/features/ftp/proftpd.conf /etc/proftpd/proftpd.conf
# It looks up the server's own name, and doesn't start without an answer: "hostnamectl set-hostname" leaves the name out of
# /etc/hosts, and after a boot the DNS can be late. With this address it serves all others, too.
grep -qisE '^[[:space:]]*(DefaultAddress|<VirtualHost)' /etc/proftpd/proftpd.conf /etc/proftpd/conf.d/*.conf ||
  printf '\nDefaultAddress 127.0.0.1\n' >>/etc/proftpd/proftpd.conf
grep -qis '^[[:space:]]*UniqueIDEngine' /etc/proftpd/proftpd.conf /etc/proftpd/conf.d/*.conf ||
  sed -i 's/^LoadModule mod_unique_id.c$/#&/' /etc/proftpd/modules.conf
# It enters an account's folder as root, also by a link. And a session is a process of its user, who could halt it while it
# has the lock of a file that all need.
guard_homes /etc/default/proftpd haltguard
proftpd --configtest >&2

bound_guests proftpd 21 60
service_restart proftpd
await listens "$(awk '$1 == "Port" { print $2; exit }' /etc/proftpd/proftpd.conf | grep . || echo 21)"
echo "FTP proftpd file"
