#!/bin/sh
# Dovecot keeps the boxes, hands them out over IMAP and POP3, and checks the log-ins of the mail server.
set -eu
. etc/features/common.sh
. etc/features/mail.sh
[ "$1" = on ] || { service_stop dovecot; exit; }

default_certificate
# The server's own accounts have no boxes, and their passwords are not to be guessed here.
keep_copy /etc/dovecot/conf.d/10-auth.conf
sed -i 's/^!include auth-system.conf.ext/#&/' /etc/dovecot/conf.d/10-auth.conf
groupadd -rfK SYS_GID_MAX=499 panvera-boxes
sed "s|@PANEL@|$PWD|" etc/features/dovecot/panvera.conf | put - /etc/dovecot/conf.d/99-panvera.conf
put_once /dev/null /etc/dovecot/dovecot.passwd 640 root:dovecot
install -d -m 700 /etc/dovecot/certs /etc/dovecot/ssl

# Every mail server runs the responder, and each needs Dovecot.
put etc/features/mail/responder /usr/local/libexec/panvera-responder 755
install -d -m 750 -g mail /var/lib/panvera-responder /var/lib/panvera-responder/answers
install -d -m 700 -o mail -g mail /var/lib/panvera-responder/answered

# After the loss of a server its files may name another mail server's sockets. Dovecot doesn't start while their user is
# missing, or their folder, as once Postfix was purged. The mail server brings its file back.
for mta in Debian-exim postfix; do
  id "$mta" >/dev/null 2>&1 || rm -f "/etc/dovecot/conf.d/99-panvera-${mta#Debian-}.conf"
done
[ -d /var/spool/postfix/panvera-dovecot ] || rm -f /etc/dovecot/conf.d/99-panvera-postfix.conf

restarts_freely dovecot
bound_guests dovecot '{ 110, 143, 993, 995 }' 1000 # an office of 50 with two boxes each, of ten sessions
doveconf -n >/dev/null
# Nobody listens there any more. While the socket of before lies there, each reload holds up log-ins for five seconds.
rm -f /run/dovecot/anvil-auth-penalty
service_restart dovecot
await doveadm who # an administrator may have closed any of the ports

# Each new certificate asks for the restart. A reload takes it up as well, and ends no open session.
cat <<END
POP3 dovecot
DovecotPwScheme SHA512-CRYPT
path dovecot-certconf /etc/dovecot/certs
path dovecot-ssl-certs /etc/dovecot/ssl
path dovecot-restart doveadm reload || service dovecot restart
END
