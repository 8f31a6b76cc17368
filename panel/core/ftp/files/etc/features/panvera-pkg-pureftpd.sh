#!/bin/sh
# Pure-FTPd serves the FTP accounts of the panel.
# shellcheck disable=SC1091 # they lie there in the installation
set -eu
. etc/features/common.sh
. etc/features/ftp/server.sh

etc=/etc/pure-ftpd
[ "$1" = on ] || { service_stop pure-ftpd; retire $etc/pureftpd.passwd; exit; }

# With the link and no database it doesn't start.
put_once /dev/null $etc/pureftpd.passwd 600
pure-pw mkdb >&2
ln -sfn ../conf/PureDB $etc/auth/50pure
# Debian lets the users of the system in, and to wherever they like.
echo no | put - $etc/conf/PAMAuthentication
echo yes | put_once - $etc/conf/DisplayDotFiles
# The panel's users begin below Debian's limit.
first=$(awk '$1 == "MinUID" { uid = $2 } END { print uid ? uid : 500 }' etc/panvera.conf 2>/dev/null || echo 500)
[ "$(cat $etc/conf/MinUID)" -le "$first" ] || echo "$first" | put - $etc/conf/MinUID
# One host can't take all places.
echo 200 | put_once - $etc/conf/MaxClientsNumber
echo 20 | put_once - $etc/conf/MaxClientsPerIP
# Else nobody gets in for ten seconds or more from a network whose name servers don't answer.
echo yes | put_once - $etc/conf/DontResolve
# It lists 10,000 files of a folder, and says that these are all.
echo 100000 8 | put_once - $etc/conf/LimitRecursion
# The firewall lets these in with port 21.
echo 49152 65534 | put_once - $etc/conf/PassivePortRange
# Who asks for TLS gets it, and others may go on without.
put_certificate
[ -e /etc/ssl/private/pure-ftpd.pem ] || ln -sfn panvera-ftp.pem /etc/ssl/private/pure-ftpd.pem
echo 1 | put_once - $etc/conf/TLS
# With TLS 1.3 it gives no tickets, so no transfer can go on with the log-in's keys, and FileZilla warns of each.
put etc/features/ftp/openssl.cnf $etc/openssl.cnf
printf '[Service]\nEnvironment=OPENSSL_CONF=%s/openssl.cnf\n' $etc |
  put - /etc/systemd/system/pure-ftpd.service.d/panvera.conf
# It enters an account's folder as root, also by a link. And a session is a process of its user, who could halt it while it
# has the lock of a file that all need.
guard_homes /etc/default/pure-ftpd-common haltguard

bound_guests pure-ftpd 21 60
service_restart pure-ftpd
[ -e $etc/conf/Bind ] || await listens 21
echo "FTP pureftpd file"
