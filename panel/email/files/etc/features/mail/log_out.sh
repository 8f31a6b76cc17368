#!/bin/sh
# log_out.sh BOX...: ends the connections of the hosts that have sent as one of these boxes within an hour. A mail server
# asks for the password only when a connection begins, and whoever has got hold of it would go on to send spam.
set -eu
etc/features/mail/sent.sh | while read -r box _ host; do
  case " $* " in *" $box "*) ;; *) continue ;; esac
  case $host in
    127.* | ::1 | *[!0-9a-f.:]*) ;; # all sites' programs have that address
    *:*) echo "[$host]" ;;
    *) echo "$host" ;;
  esac
done | sort -u | while read -r host; do
  ss -K state established dst "$host" '( sport = :25 or sport = :465 or sport = :587 )' || true
done >/dev/null 2>&1
