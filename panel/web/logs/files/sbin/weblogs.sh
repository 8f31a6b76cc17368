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
  find "$state" -type f -mtime +30 -delete # of customers who have gone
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

# Tells which logs find no room in his home. What runs as him writes into the same pipe, and could name any file.
# shellcheck disable=SC2016 # for awk
sed 's/^include //' "$state/$customer.conf" |
  xargs awk '$2 == "{" { gsub(/\[\*\]/, "*", $1); print $1 }' >"$state/$customer.logs"

# He can also take over what packs them, for it runs as him. With root's groups in place of his own it could enter the
# others' homes, and read what root's group may, such as backups.
groups=$(id -G "$customer" | tr ' ' ,)
rotate() {
  LC_ALL=C setpriv --groups "$groups" logrotate -s "$state/$customer.state" "$state/$customer.conf" 2>&1 |
    tee /dev/stderr |
    sed -n 's/^error: error copying \([^ ]*\) to .*: \(No space left on device\|Disk quota exceeded\)$/\1/p' |
    grep -Fx -f "$state/$customer.logs" || true
}

# Such a log counts as his: it would grow until his quota is full, and his sites and his mail stand still. So his oldest
# archives make room for it, and if they can't, it is emptied.
full=$(rotate)
[ -n "$full" ] || exit 0
need=$(echo "$full" | xargs stat -c %s | awk '{ sum += $1 } END { print sum }')
sed 's/^include //' "$state/$customer.conf" | xargs awk "\$1 == \"olddir\" { print \$2 }" | sort -u |
  while read -r logs; do
    runuser -u "$customer" -- find "$logs/" -maxdepth 1 -type f -name '*.log.*.gz' ! -name '*[[:cntrl:]]*' \
      -printf '%T@ %s %p\n' </dev/null
  done | sort -n | awk -v need="$need" 'freed < need { freed += $2; sub(/^[^ ]* [^ ]* /, ""); print }' |
  runuser -u "$customer" -- xargs -r -d '\n' rm -f --
# logrotate believes that it has been there today.
echo "$full" | awk 'NR == FNR { full["\"" $0 "\""]; next } $1 in full { $2 = "2000-1-1-0:0:0" } { print }' - \
  "$state/$customer.state" >"$state/$customer.new"
chmod 600 "$state/$customer.new"
mv "$state/$customer.new" "$state/$customer.state"
rotate | while read -r log; do
  runuser -u "$customer" -- truncate -c -s 0 -- "$log" </dev/null || continue
  echo "$log was emptied: $customer has no room for it."
done
