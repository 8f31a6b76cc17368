#!/bin/sh
# Whoever sends by a domain's own name is shown its certificate, as by Dovecot, which has links to all of them.
set -eu
umask 077
list=/etc/postfix/certificates
{
  echo "localhost /etc/postfix/localhost.pem"
  # Where one holds the other too, as customers paste them, Postfix would refuse all who ask for that name. They see the
  # server's.
  { grep -sL 'PRIVATE KEY-' /etc/dovecot/ssl/*.crt || true; grep -sL 'CERTIFICATE-' /etc/dovecot/ssl/*.key || true; } |
    sed 's/\.[a-z]*$//' | sort | uniq -d | sed 's|.*/\(.*\)|\1 &.key &.crt|'
} >$list
etc/features/mail/map.sh $list 'postmap -F "$table"'
