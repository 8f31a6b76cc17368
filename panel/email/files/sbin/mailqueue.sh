#!/bin/sh
# Hands to the mail server what waited in the queue of the one before; keep_queue in etc/features/mail.sh has put it into
# var/mailqueue. The panel starts this as a long task once it has written all domains and boxes for the new server: mail
# for one that it doesn't know would go back. What it doesn't take is tried again at the panel's next start.
set -eu
cd "$(dirname "$0")/.."
sbin/axoctl -m panvera email.movein >/dev/null
sleep 10 # servers read their tables some seconds after a change
status=0
for envelope in var/mailqueue/*.envelope; do
  [ -e "$envelope" ] || break
  message=${envelope%.envelope}
  {
    read -r sender
    set --
    while read -r recipient; do set -- "$@" "$recipient"; done
  } <"$envelope"
  if sendmail -i -f "$sender" -- "$@" <"$message"; then rm -f "$envelope" "$message"; else status=1; fi
done
[ $status != 0 ] || rm -rf var/mailqueue
exit $status
