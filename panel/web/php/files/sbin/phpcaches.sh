#!/bin/sh
# phpcaches.sh: deletes users' compiled scripts that are older than a week. PHP makes anew what it needs, but leaves those
# of deleted sites, and all of them whenever it is upgraded. They lie in the homes, and count for the quota. Of what
# programs leave in their temporary folder it deletes what nobody has used for a month.
#
# phpcaches.sh NAME: all of this user's, also those in memory. PHP knows a script only by its date, which intruders set back:
# after a restore theirs would run on.
cd /
since='8 days ago'
[ $# = 0 ] || since=tomorrow
for user in ${1:-$(getent group axosecure | cut -d: -f4 | tr , ' ')}; do
  home=$(getent passwd "$user" | cut -d: -f6)
  [ -d "$home" ] || continue
  # The folders are his, and may be links. And he can halt what runs as him, and read its environment: an administrator
  # may have set the passwords of his own jobs in root's table.
  nice timeout -s KILL 10m env -i PATH="$PATH" runuser -u "$user" -- find "$home/bin-tmp/" "$home/mod-tmp/" \
    -path '*-tmp/????????????????????????????????/*' '(' -name '*.bin' ! -newermt "$since" -o -type d -empty ')' -delete \
    </dev/null >/dev/null 2>&1 || :
  nice timeout -s KILL 10m env -i PATH="$PATH" runuser -u "$user" -- find "/var/www/php-bin-tmp/$user/" \
    -type f -atime +30 -mtime +30 -delete </dev/null >/dev/null 2>&1 || :
done
if [ $# != 0 ]; then
  systemctl --no-block try-restart "panvera-php@$1.service"
  pkill -u "$1" -f '^/[^ ]*/php-cgi' || : # Apache's FastCGI; each ends after its request
fi
