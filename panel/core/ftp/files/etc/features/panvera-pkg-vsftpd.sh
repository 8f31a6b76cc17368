#!/bin/sh
# vsftpd serves the FTP accounts of the panel.
# shellcheck disable=SC1091 # they lie there in the installation
set -eu
. etc/features/common.sh
. etc/features/ftp/server.sh

[ "$1" = on ] || { service_stop vsftpd; retire /etc/vsftpd/passwd; exit; }

install -d -m 700 /etc/vsftpd /etc/vsftpd/users
put_once /dev/null /etc/vsftpd/passwd 600
put_once etc/features/ftp/vsftpd.pam /etc/pam.d/panvera-vsftpd
put_certificate
keep_copy /etc/vsftpd.conf
sed -i 's/^pam_service_name=vsftpd$/#&/' /etc/vsftpd.conf # Debian's service, for the users of the system
grep -q panvera-ftp /etc/vsftpd.conf || # Debian's certificate, which it doesn't use
  sed -Ei 's/^(ssl_enable=NO|rsa_(cert|private_key)_file=.*snakeoil.*)$/#&/' /etc/vsftpd.conf
# Programs that upload only what is newer ask for a file's time, which is UTC: with Debian's line they pass over corrected
# files.
sed -i 's/^use_localtime=YES$/#&/' /etc/vsftpd.conf
add_settings etc/features/ftp/vsftpd.conf /etc/vsftpd.conf
# It has no setting for this. With TLS 1.3 it breaks off some programs' uploads in the middle.
put etc/features/ftp/openssl.cnf /etc/vsftpd/openssl.cnf
# It enters an account's folder also by a link. And a program on this server could take all places, for it has millions of
# addresses there.
printf '[Service]\nEnvironment=OPENSSL_CONF=/etc/vsftpd/openssl.cnf "LD_PRELOAD=%s/lib/homeguard.so"\n' "$PWD" |
  put - /etc/systemd/system/vsftpd.service.d/panvera.conf

bound_guests vsftpd 21 60
service_restart vsftpd
await listens "$(sed -n 's/^listen_port=//p' /etc/vsftpd.conf | tail -n 1 | grep . || echo 21)"
echo "FTP vsftpd file"
