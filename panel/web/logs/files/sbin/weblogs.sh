#!/bin/sh
# weblogs.sh FOLDER: rotates the sites' logs by logrotate's files in that folder.
# weblogs.sh --full: empties live logs of more than a gigabyte, the system's too, when the disk is nearly full, and
#                    ends unfinished requests and customers' jobs that have filled it. On a full one, starts the
#                    databases again, with room that was laid aside for them.
#
# A customer can halt what runs as him, and make a log endless. So each has a logrotate of his own: eight of them run
# side by side, and none longer than six hours. The system's own would wait for him with all other logs.
set -eu
state=$(realpath "$(dirname "$0")/..")/var/weblogs # of each customer: his files, and when his logs were last rotated
customer=${2-}

has_room() { df -BG --output=pcent,avail "$1" | awk '$1 ~ /%$/ && $1 + 0 >= 97 && $2 + 0 < 20 { exit 1 }'; }

# By HTTP/2 a few bytes of a stranger become a line of 16 KB, and a customer's program can send the system's log half a
# gigabyte a second. Before the night comes the disk would be full, and the databases and all mail would stand still.
if [ "$1" = --full ]; then
  for folder in /var/www/httpd-logs /var/log; do
    [ -d "$folder" ] || continue
    has_room "$folder" ||
      find "$folder" -type f '(' -name '*log' -o -name messages -o -name btmp ')' ! -name lastlog -size +1G \
        -printf '%p was emptied: the disk is nearly full.\n' \
        -execdir dd status=none if=/dev/null of={} oflag=nofollow ';' # Exim's folder isn't root's
  done
  # What a stranger sends, and never ends, waits there too, and by HTTP/2 he doesn't even tell how much it will be. Once it is
  # more than what is left of the disk, it goes with the processes that keep it, and the web server starts others.
  for waiting in '/var/lib/nginx/*' '/tmp/fcgid.tmp.*'; do
    folder=${waiting%/*}
    if [ ! -d "$folder" ] || has_room "$folder"; then continue; fi
    # shellcheck disable=SC2046 # numbers
    find /proc/self/fd $(pgrep -f '^(nginx: worker|/usr/sbin/apache2 )' | sed 's|.*|/proc/&/fd|') \
      -lname "$waiting" -exec stat -Lc '%b %n' {} + 2>/dev/null |
      awk -F '[ /]' -v free="$(df --output=avail "$folder" | tail -n 1)" '
        { blocks += $1; keeps[$4] }
        END { if (blocks / 2 > free + 0) for (process in keeps) print process }' |
      while read -r process; do
        kill "$process" || continue
        echo "Unfinished requests were dropped: they had filled the disk."
      done
  done
  # What a job prints waits in a file of root's without a name until it ends: no quota counts that, and nobody finds it.
  # One that prints for ever, such as PHP's warnings in a loop, ends here. No mail server would take as much.
  # shellcheck disable=SC2046 # numbers
  has_room /tmp ||
    find /proc/self/fd $(pgrep -vU 0 | sed 's|.*|/proc/&/fd|') -lname '/tmp/#*' -exec stat -Lc '%u %b %n' {} + \
      2>/dev/null |
    awk -F '[ /]' '$1 == 0 && $2 > 200 * 1024 && !seen[$5]++ { print $5 }' |
    while read -r process; do
      user=$(ps -o user:32= -p "$process") || continue
      kill -KILL "$process" || continue
      echo "A job of $user was ended: what it printed had filled the disk."
    done
  # A customer's table can take all that is left. Then MariaDB falls with the next large row of anybody else, PostgreSQL
  # with its next checkpoint, and neither starts any more. So a gigabyte is laid aside while there is room: with it they
  # go on, and the mail too, until an administrator has seen to the disk.
  spare=/var/lib/panvera-spare
  left=$(df -BM --output=pcent,avail /var/lib | awk 'END { print $2 + 0 }')
  if [ "$left" -gt 10000 ]; then
    # Only then, or each minute backups of the server would find a new file.
    [ "$(stat -c %s $spare 2>/dev/null)" = 1073741824 ] || fallocate -l 1G $spare 2>/dev/null || rm -f $spare
  elif [ "$left" -lt 200 ] && [ -s $spare ]; then
    truncate -s -256M $spare
    echo "The disk is full: databases and mail got 256 MB that were laid aside for them."
    systemctl list-units --failed --plain --no-legend 'mariadb.service' 'postgresql@*' | cut -d ' ' -f 1 |
      xargs -r systemctl start
  fi
  exit
fi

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
