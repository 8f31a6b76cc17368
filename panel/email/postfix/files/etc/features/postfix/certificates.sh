#!/bin/sh
# Whoever sends by a domain's own name is shown its certificate, as by Dovecot, which has links to all of them.
set -eu
umask 077
list=/etc/postfix/certificates
{
  echo "localhost /etc/postfix/localhost.pem"
  for cert in /etc/dovecot/ssl/*.crt; do
    name=${cert##*/} key=${cert%.crt}.key
    [ ! -r "$cert" ] || [ ! -r "$key" ] || echo "${name%.crt} $key $cert"
  done
} >$list
etc/features/mail/map.sh $list 'postmap -F "$table"'
