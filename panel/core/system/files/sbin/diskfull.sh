#!/bin/sh
# diskfull.sh: cron runs it each minute. When the disk is nearly full, it empties live logs of more than a gigabyte, the
#              system's too, and ends unfinished requests and customers' jobs that have filled it. On a full one it
#              starts the databases again, with room that was laid aside for them.
set -u # without -e: what fails, as for a file that has just gone, holds up no other step
has_room() { df -BG --output=pcent,avail "$1" | awk '$1 ~ /%$/ && $1 + 0 >= 97 && $2 + 0 < 20 { exit 1 }'; }

# By HTTP/2 a few bytes of a stranger become a line of 16 KB, and a customer's program can send the system's log half a
# gigabyte a second. Before the night comes the disk would be full, and the databases and all mail would stand still.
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
fallen() { systemctl list-units --failed --plain --no-legend 'mariadb.service' 'postgresql@*' | cut -d ' ' -f 1; }
spare=/var/lib/panvera-spare
left=$(df -BM --output=pcent,avail /var/lib | awk 'END { print $2 + 0 }')
if [ "$left" -gt 10000 ]; then
  # Only then, or each minute backups of the server would find a new file.
  [ "$(stat -c %s $spare 2>/dev/null)" = 1073741824 ] || fallocate -l 1G $spare 2>/dev/null || rm -f $spare
elif [ "$left" -lt 200 ] && [ -s $spare ]; then
  truncate -s -256M $spare
  echo "The disk is full: databases and mail got 256 MB that were laid aside for them."
  fallen | xargs -r systemctl start
fi

# A disk can also take no more files, with much room left: a site's cache can have millions. What runs goes on, but after a
# boot neither a database nor the panel would start, where an administrator deletes them.
files=/var/lib/panvera-files
kept=$(find $files -type f 2>/dev/null | wc -l)
left=$(df --output=iavail /var/lib | awk 'END { print $1 + 0 }')
if [ "$left" -gt 20000 ]; then
  [ "$kept" = 1000 ] || { install -d -m 700 $files && (cd $files && seq 1000 | xargs touch); }
elif [ "$left" -lt 100 ] && [ "$kept" != 0 ] && { ! systemctl -q is-active panvera || [ -n "$(fallen)" ]; }; then
  find $files -type f | head -n 250 | xargs rm
  echo "The disk takes no more files: databases and the panel got 250 that were laid aside for them."
  fallen | xargs -r systemctl start
fi
