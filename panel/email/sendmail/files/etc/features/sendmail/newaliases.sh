#!/bin/sh
# newaliases.sh TABLE: makes the map of a list of aliases anew.
exec etc/features/mail/map.sh "$1" '/usr/sbin/newaliases -OAliasFile="$table"'
