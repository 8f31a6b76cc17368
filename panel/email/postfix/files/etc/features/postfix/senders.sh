#!/bin/sh
# senders.sh OWNERS ADDRESSES TABLE: makes the table, and its map, in which Postfix looks up who may send as a domain. A
# domain leads to the number of its account, and that to the account's log-ins. Aliases are listed too, but nobody can
# log in with one.
set -eu
[ -n "${MAPS_ARE_HELD-}" ] || MAPS_ARE_HELD=on exec flock var/mailmaps.lock "$0" "$@" # as in mail/map.sh
umask 027
[ -e "$1" ] || : >"$1" # until this mail server is set up
awk '
  /^[#[:space:]]/ { next }
  FILENAME == ARGV[1] { owner[$1] = $2; logins[$2] += 0; print $1 "\t" $2; next }
  { at = index($1, "@"); account = owner[substr($1, at + 1)] }
  at > 1 && account != "" { login[account, ++logins[account]] = $1 }
  END {
    for (account in logins) {
      printf "%s\t-", account # not one long text: each addition would copy it
      for (i = 1; i <= logins[account]; ++i) printf ",%s", login[account, i]
      print ""
    }
  }' "$1" "$2" >"$3.new"
mv -f "$3.new" "$3"
etc/features/mail/map.sh "$3" '/usr/sbin/postmap "$table"'
