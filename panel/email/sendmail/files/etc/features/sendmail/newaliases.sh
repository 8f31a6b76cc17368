#!/bin/sh
# newaliases.sh TABLE: makes the map of a list of aliases anew. There each box that forwards nothing has a further name,
# for sendmail.mc.
exec etc/features/mail/map.sh "$1" 'sed -Ei "s/^([^:]+):[^,]*\\\\@[^,]*$/&\n\1+alone: devnull/" "$table"
/usr/sbin/newaliases -OAliasFile="$table"'
