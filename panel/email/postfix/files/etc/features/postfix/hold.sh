#!/bin/sh
# hold.sh DOMAIN: what its suspended and deleted boxes have sent and still waits is held: somebody may have had the
# password, and sent thousands. That of its other boxes goes on. What else is held is the administrator's.
set -eu
export LC_ALL=C
cd /var/spool/postfix
# "A" and a length stand before each attribute in these files. Whoever has the password can write the same into his text,
# so only the first one counts.
grep -rsaoE -m1 'A..?sasl_username=[^@/]+@[a-z0-9.-]+' incoming active deferred hold |
  sed -E 's|^([a-z]+).*/([^/:]+):A.*sasl_username=(.+)@(.+)|\1 \2 \3@\4 \4|' |
  awk -v domain="$1" '
    FILENAME != "-" { sub(/:.*/, ""); open[$0]; next }
    seen[$2]++ || $4 != domain { next }
    $3 in open { if ($1 == "hold") print $2 | "postsuper -H -"; next }
    $1 != "hold" { print $2 | "postsuper -h -" }' /etc/dovecot/dovecot.passwd -
