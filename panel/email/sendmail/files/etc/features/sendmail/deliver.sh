#!/bin/sh
# Hands a message to Dovecot, for Sendmail. Dovecot looks for new boxes once a second; what it doesn't know by then (67)
# stays in the queue (75). The library keeps an owner's pipe among the box's files from holding this up for ever.
[ $(($(date +%s) - $(stat -c %Y /etc/dovecot/dovecot.passwd))) -gt 1 ] || sleep 1
LD_PRELOAD=@PANEL@/lib/homeguard.so /usr/lib/dovecot/dovecot-lda "$@"
status=$?
[ $status != 67 ] || status=75
exit $status
