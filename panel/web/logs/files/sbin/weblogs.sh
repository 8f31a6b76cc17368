#!/bin/sh
# weblogs.sh FOLDER: rotates the sites' logs by logrotate's files in that folder.
#
# A customer can halt what runs as him, and make a log endless. So each has a logrotate of his own: eight of them run
# side by side, and none longer than six hours. The system's own would wait for him with all other logs.
set -eu
state=$(realpath "$(dirname "$0")/..")/var/weblogs # of each customer: his files, and when his logs were last rotated
customer=${2-}

if [ -z "$customer" ]; then
  mkdir -p "$state"
  chmod 700 "$state"
  # An include of the whole folder would pass over names that end with ".new", as sites do.
  # shellcheck disable=SC2016 # for awk, and for the inner shell
  find "$1" -maxdepth 1 -type f ! -name '.*' ! -name '*~' ! -name '*.bak' ! -name '*.disabled' ! -name '*.old' \
    ! -name '*.orig' ! -name '*.swp' -exec awk '$1 == "su" { print $2, FILENAME; nextfile }' {} + | sort |
    awk -v state="$state" '
      function finish() { if (last) { close(conf); print last } }
      $1 != last { finish(); last = $1; conf = state "/" last ".conf" }
      { print "include " $2 >conf }
      END { finish() }' |
    xargs -r -n 1 -P 8 sh -c 'timeout -k 1m 6h "$0" "$1" "$2" </dev/null || :' "$0" "$1"
  exit
fi

# logrotate leaves a site alone whose owner has deleted his folder "logs": its live logs would grow until the disk is
# full. So he gets the folder again.
#
# Where all archives are kept, logrotate counts down from the highest number that it finds, and tries each: for hours,
# when a customer has called a file NAME.log.2026010100.gz. Such a file becomes NAME.log.2026010100-kept.gz.
cd /
pattern='*.log.*[0-9][0-9][0-9][0-9][0-9][0-9].gz'
# shellcheck disable=SC2016 # for awk, and for the inner shell
sed 's/^include //' "$state/$customer.conf" | xargs awk '$1 == "olddir" { print $2 }' | sort -u |
  while read -r logs; do
    [ -e "$logs" ] || runuser -u "$customer" -- mkdir -m 770 "$logs" </dev/null || true
    [ -n "$(find "$logs/" -maxdepth 1 -name "$pattern" -print -quit 2>/dev/null)" ] || continue
    # The folder is his, and may be a link.
    runuser -u "$customer" -- find "$logs/" -maxdepth 1 -name "$pattern" \
      -execdir sh -c 'mv -fT --backup=numbered "$1" "${1%.gz}-kept.gz"' - {} ';' </dev/null || true
  done
logrotate -s "$state/$customer.state" "$state/$customer.conf"
