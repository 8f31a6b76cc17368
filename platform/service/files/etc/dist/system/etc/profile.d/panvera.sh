# Many a program runs what it has kept in /tmp under a name that everybody knows, and a neighbour can be there first. So
# who logs in has the folder that his sites have, and his jobs by lib/cronroom.so. An administrator who isn't root has one
# in his home: "sudo" moves into place what his tools have written there, as Ghost's its service.
if [ "${LOGNAME:-root}" != root ] && [ -z "${TMPDIR-}" ]; then
  if [ -O "/var/www/php-bin-tmp/$LOGNAME" ]; then
    export TMPDIR="/var/www/php-bin-tmp/$LOGNAME"
  elif [ "$(id -u)" -ge 1000 ] && mkdir -pm 700 ~/.tmp && [ -O ~/.tmp ]; then
    export TMPDIR=~/.tmp
  fi
fi 2>/dev/null
