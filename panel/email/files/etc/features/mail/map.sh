#!/bin/sh
# map.sh TABLE LINE: makes the map TABLE.db anew. LINE is shell that makes "$table.db" of "$table", a copy of the table.
#
# The old map serves until the new one is whole: mail bounces when a full disk has cut one. And a process of Postfix tells
# a changed map by its time, in whole seconds, but it does see that the file which it holds is gone.
#
# A set-up script, or one that has outlived its panel, may be at the same map: each waits for the one before.
set -eu
[ -n "${MAPS_ARE_HELD-}" ] || MAPS_ARE_HELD=on exec flock var/mailmaps.lock "$0" "$@"

map=$1.db
folder=$map.new
rm -rf "$folder"
trap 'rm -rf "$folder"' EXIT
mkdir -m 700 "$folder"
export table="$folder/${1##*/}"
cp --preserve=mode "$1" "$table"
sh -euc "$2"
if [ -e "$map" ]; then
  chown --reference="$map" "$table.db"
  chmod --reference="$map" "$table.db"
fi
mv -fT "$table.db" "$map"
