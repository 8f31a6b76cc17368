#!/bin/sh
# newaliases.sh TABLE: makes the map of a list of aliases anew. There each box that forwards nothing has a further name,
# for sendmail.mc.
exec etc/features/mail/map.sh "$1" 'awk -f etc/features/sendmail/known.awk /etc/mail/virtusertable "$table" >"$table.known"
sed -E "s/^([^:]+):[^,]*\\\\@[^,]*$/&\n\1+alone: devnull/" "$table.known" >"$table"
/usr/sbin/newaliases -OAliasFile="$table"'
