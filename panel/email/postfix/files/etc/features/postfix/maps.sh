#!/bin/sh
# maps.sh OWNERS ADDRESSES ALIASES: makes the maps of the last two, which tell Postfix where mail goes. See follow.awk.
set -eu
umask 027
for table; do [ -e "$table" ] || : >"$table"; done # until this mail server is set up
export OWNERS="$1" ADDRESSES="$2" ALIASES="$3"
# Addresses lead to aliases, so those come first.
etc/features/mail/map.sh "$ADDRESSES" '
  export REST="$table.rest"
  awk -f etc/features/postfix/follow.awk -v rest="$REST" "$OWNERS" "$ADDRESSES" "$ALIASES" >"$table"
  etc/features/mail/map.sh "$ALIASES" "{ echo; cat \"\$REST\"; } >>\"\$table\"; /usr/sbin/postalias \"\$table\""
  /usr/sbin/postmap "$table"'
