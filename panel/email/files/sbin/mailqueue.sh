#!/bin/sh
# Hands to the mail server what waited in the queue of the one before; keep_queue in etc/features/mail.sh has put it into
# var/mailqueue. The panel starts this as a long task once it has written all domains and boxes for the new server: mail
# for one that it doesn't know would go back. What it doesn't take is tried again every ten minutes.
set -eu
cd "$(dirname "$0")/.."
# In the midst of a change of software a message would end in a queue that nobody reads.
flock -w 3600 var/feature.lock true
sbin/axoctl -m panvera email.movein >/dev/null
sleep 5
etc/features/mail/moved.sh || true # only now it takes mail for all of them
status=0
for envelope in var/mailqueue/*.envelope; do
  [ -e "$envelope" ] || break
  message=${envelope%.envelope}
  flock -n var/feature.lock true || exec sbin/mailqueue.sh # the next change has begun
  # Sendmail takes a message also when the disk is full, and loses it.
  [ "$(df --output=avail -B1 /var/spool | tail -n 1)" -gt $(($(stat -c %s "$message") * 3 + 1000000)) ] || exit 1
  # -oee: what some of them don't take goes back to the sender, and Sendmail doesn't call that a failure. The others have
  # it then, and would get it again. A command takes only so many recipients, and those who have it are struck off.
  sender=$(head -n 1 "$envelope")
  while [ "$(wc -l <"$envelope")" -gt 1 ]; do
    sed -n 2,301p "$envelope" | xargs -d '\n' sh -c 'sendmail -i -oee -f "$@" <"$0"' "$message" "$sender" -- || {
      status=1
      continue 2
    }
    sed -i 2,301d "$envelope"
  done
  rm -f "$envelope" "$message"
done
[ $status != 0 ] || rmdir --ignore-fail-on-non-empty var/mailqueue
exit $status
