#!/bin/sh
# logarchives.sh FOLDER: to be run before logrotate reads the sites' files in that folder.
#
# logrotate leaves a site alone whose owner has deleted his folder "logs": its live logs would grow until the disk is
# full. So he gets the folder again.
#
# Where all archives are kept, logrotate counts down from the highest number that it finds, and tries each: for hours,
# when a customer has called a file NAME.log.2026010100.gz. Such a file becomes NAME.log.2026010100-kept.gz.
set -eu

pattern='*.log.*[0-9][0-9][0-9][0-9][0-9][0-9].gz'
# shellcheck disable=SC2016 # for awk, and for the inner shell
find "$1" -maxdepth 1 -type f -exec awk '$1 == "olddir" { dir = $2 } $1 == "su" { print $2, dir }' {} + | sort -u |
  while read -r owner logs; do
    [ -e "$logs" ] || runuser -u "$owner" -- mkdir -m 770 "$logs" </dev/null || true
    [ -n "$(find "$logs/" -maxdepth 1 -name "$pattern" -print -quit 2>/dev/null)" ] || continue
    # The folder is his, and may be a link.
    runuser -u "$owner" -- find "$logs/" -maxdepth 1 -name "$pattern" \
      -execdir sh -c 'mv -fT --backup=numbered "$1" "${1%.gz}-kept.gz"' - {} ';' </dev/null || true
  done
