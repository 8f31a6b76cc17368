# Many a program runs what it has kept in /tmp under a name that everybody knows, and a neighbour can be there first. So
# who logs in has the folder that his sites have, and his jobs by lib/cronroom.so.
[ "${LOGNAME:-root}" = root ] || [ ! -O "/var/www/php-bin-tmp/$LOGNAME" ] ||
  export TMPDIR="${TMPDIR:-/var/www/php-bin-tmp/$LOGNAME}"
