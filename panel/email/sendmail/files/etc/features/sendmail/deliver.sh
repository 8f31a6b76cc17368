#!/bin/sh
# Hands a message to Dovecot, for Sendmail. Dovecot looks for new boxes once a second; what it doesn't know by then (67)
# stays in the queue (75). An owner could hold this up for ever, and all that waits in the queue behind his letter: by a
# pipe among the box's files, against which the library helps, or by halting Dovecot, which works as him.
[ $(($(date +%s) - $(stat -c %Z /etc/dovecot/dovecot.passwd))) -gt 1 ] || sleep 1
LD_PRELOAD=@PANEL@/lib/homeguard.so timeout -s KILL 5m /usr/lib/dovecot/dovecot-lda "$@"
status=$?
case $status in 67 | 1[2-9]?) status=75 ;; esac # a damaged index can make Dovecot crash
exit $status
