#!/bin/sh
# phpmasters.sh VERSION: gives each customer's pool of PHP-FPM a master of its own, panvera-php@NAME, by the files in the
#   folder of pools, and has those that run read what has changed. The service phpVERSION-fpm begins with this, also when
#   it is reloaded, and itself serves the other pools only.
# phpmasters.sh VERSION NAME: writes the file that the customer's master reads. It may not read the pools themselves.
# phpmasters.sh --tidy: ends masters without a process for scripts; the next request starts them. Each keeps some 30 MB.
# phpmasters.sh --stop VERSION: whoever stops the service means the customers' PHP too. At a restart their requests wait.
set -eu
run=/run/panvera-php
sockets=/var/www/php-fpm
umask 077
[ -d $run ] || mkdir -m 711 $run

# order TYPE COMMAND...: to systemd, for the units of that type of all names on the standard input.
order() {
  type=$1
  shift
  sed "s/.*/panvera-php@&.$type/" | xargs -r systemctl "$@" || true
}

if [ "$1" = --tidy ]; then
  # Quickly, for a request that comes meanwhile has only ten seconds. The second place is that of older kernels' servers.
  cd /sys/fs/cgroup
  grep -sHc '' system.slice/*/panvera-php@*/cgroup.procs systemd/system.slice/*/panvera-php@*/cgroup.procs |
    sed -n 's/.*panvera-php@\(.*\)\.service.*:1$/\1/p' | order service --no-block stop
  exit
fi
if [ "$1" = --stop ]; then
  ! systemctl list-jobs --no-legend | grep -q " php$2-fpm\.service  *stop " ||
    systemctl --no-block stop 'panvera-php@*.socket'
  exit
fi

cd "/etc/php/$1/fpm"
if [ $# = 2 ]; then
  # An administrator may have added logs, which only root could open.
  { cat pool.d/global.conf && printf 'error_log = syslog\nlog_level = warning\n' &&
    grep -vE '^ *(slowlog|request_slowlog.*|access\.log) *=' "pool.d/$2.conf"; } |
    install -m 640 -g "$(id -g "$2")" /dev/stdin "$run/$2.conf"
  exit
fi

# names FOLDER ENDING [TEST]: of the files in there.
names() (
  folder=$1 ending=$2
  shift 2
  find "$folder" -name "*.$ending" "$@" -printf '%f\n' | sed "s/\.$ending\$//" | sort
)
# active TYPE: whose unit of that type is there.
active() {
  systemctl list-units --full --plain --no-legend --state=active,reloading "panvera-php@*.$1" |
    sed "s/^panvera-php@\(.*\)\.$1 .*/\1/" | sort
}

# Customers' pools run as whom they are called by, and listen in the panel's folder.
grep -E '^(user|listen) *=' pool.d/*.conf /dev/null |
  sed -n "s#^pool\.d/\(.*\)\.conf:[a-z]* *= *\"*\(\1\|$sockets/\1\.sock\)\"* *\$#\1#p" | sort | uniq -d >$run/wanted
{
  grep -v '^ *include *=.*pool\.d/' php-fpm.conf
  names pool.d conf | comm -23 - $run/wanted | sed "s|.*|include = $PWD/pool.d/&.conf|"
  # Without any pool the service would end.
  printf '[none]\nuser = nobody\nlisten = %s/none.sock\npm = ondemand\npm.max_children = 1\n' $run
} >$run/server.new
mv $run/server.new $run/server

active socket >$run/there
# A customer can halt his master, so nobody waits for that.
comm -13 $run/wanted $run/there | order socket --no-block stop
comm -23 $run/wanted $run/there | order socket start
# Another version's service may have removed a socket after this one had come.
names $sockets sock | comm -23 $run/wanted - | order socket restart

[ -e $run/seen ] || touch $run/seen
touch $run/now
active service >$run/awake
# All of them too when the clock was set back.
if [ $run/seen -nt $run/now ] || [ -n "$(find -L php.ini conf.d pool.d/global.conf -cnewer $run/seen)" ]; then
  cat $run/awake
else
  names pool.d conf -cnewer $run/seen | comm -12 - $run/awake
fi | order service --no-block reload
mv $run/now $run/seen
