#!/bin/sh
# hold.sh DOMAIN: what suspended boxes have sent and still waits is held: somebody may have had the password, and sent
# thousands. That of the domain's other boxes goes on. What else is held is the administrator's.
set -eu
export LC_ALL=C
cd /var/spool/postfix
# "A" and a length stand before each attribute in these files. Whoever has the password can write the same into his text,
# so only the first one counts.
grep -rsaoE -m1 'A..?sasl_username=[^@/]+@[a-z0-9.-]+' incoming active deferred hold |
  sed -E 's|^([a-z]+).*/([^/:]+):A.*sasl_username=(.+)@(.+)|\1 \2 \3@\4 \4|' |
  awk -v domain="$1" '
    FILENAME != "-" { if (/550 Account disabled$/) suspended[$1]; next }
    seen[$2]++ { next }
    $3 in suspended || $4 in suspended { if ($1 != "hold") print $2 | "postsuper -h -"; next }
    $1 == "hold" && $4 == domain { print $2 | "postsuper -H -" }' /etc/mail/access -
