#!/bin/sh
# sent.sh: prints "ACCOUNT RECIPIENTS PLACE" for each letter that a mailbox or a user's program has sent within an hour.
# The place is the host that has logged in, or the program's folder; only Exim knows that, so with the others it is the
# user's home.
set -eu
export LC_ALL=C
# Exim writes "DAY TIME ID by ACCOUNT for NUMBER from PLACE"; see exim4.conf. Of that many letters the last ones tell enough.
# What others have written, such as a sender's name, stands only behind other words. But a line without an ID can begin with
# the name of a host, which may call itself "x by ann@... for 999 from ...".
[ ! -e /var/log/exim4/mainlog ] || tail -c 64M /var/log/exim4/mainlog |
  awk -v begin="$(date -d '1 hour ago' '+%F %T')" '
    $1 " " $2 >= begin && $3 ~ /^[0-9A-Za-z]+-[0-9A-Za-z]+-/ && $4 == "by" && $6 == "for" && $8 == "from" {
      place = substr($0, index($0, " from ") + 6)
      sub(/^cwd=/, "", place)
      print $5, $7, place
    }'
# Any user can write into /var/log/mail.log, but not in the name of a service. Sendmail writes "ID: by:ACCOUNT:NUMBER:HOST";
# see sendmail.mc. A stranger's address can begin like that, but has more words behind it. Postfix names a letter's sender
# when it comes, and the number of its recipients at each try: only the first one counts.
! command -v journalctl >/dev/null || journalctl -q -o cat --since '1 hour ago' -u postfix@- -u postfix -u sendmail |
  awk '
    FILENAME != "-" { split($0, field, ":"); user[field[3]] = field[1]; home[field[1]] = field[6]; next }
    NF == 2 && $2 ~ /^by:/ {
      split($2, field, ":")
      host = $2
      sub(/^by:[^:]*:[^:]*:/, "", host)
      gsub(/[+]2B/, "+", field[2])
      print field[2], field[3], host == "" ? home[field[2]] : host
      next
    }
    $2 ~ /^uid=[0-9]+$/ { account[$1] = user[substr($2, 5)]; place[$1] = home[account[$1]]; next }
    $2 ~ /^client=/ && match($0, /, sasl_username=[^ ,]+/) {
      account[$1] = substr($0, RSTART + 16, RLENGTH - 16)
      place[$1] = $2
      gsub(/^.*\[|\].*$/, "", place[$1])
    }
    $2 ~ /^from=</ && $1 in account && match($0, /, nrcpt=[0-9]+ \(queue active\)$/) {
      if (account[$1] != "") print account[$1], substr($0, RSTART + 8) + 0, place[$1]
      delete account[$1]
    }' /etc/passwd -
