#!/bin/sh
# Each customer's pool of PHP-FPM has a master of its own, panvera-php@NAME. The service of each version of PHP only serves
# the other pools, and has this script look after its customers' masters:
#
# phpmasters.sh --start SERVICE PROGRAM POOLS: the service begins, and all its customers' masters begin anew. Its unit says
#   by this line which program that version's PHP-FPM is, and where its pools lie.
# phpmasters.sh --reload: masters whose files have changed begin anew, whichever version they are of.
# phpmasters.sh --stop SERVICE: whoever stops the service means its customers' PHP too, but not at a restart.
# phpmasters.sh --for NAME: writes which PHP the customer's master runs, and the file that it reads. It may not read the
#   pools themselves.
# phpmasters.sh --tidy: ends masters without a process for scripts; the next request starts them. Each keeps some 30 MB. And
#   only the web server may ask them again, whatever has become of the rights.
set -eu
export LC_ALL=C.UTF-8 # on a Turkish server "i" is none of sed's [a-z]
run=/run/panvera-php
sockets=/var/www/php-fpm
umask 077
mkdir -pm 711 $run

# order TYPE COMMAND...: to systemd, for the units of that type of all names on the standard input.
order() {
  type=$1
  shift
  sed "s/.*/panvera-php@&.$type/" | xargs -r systemctl "$@" || true
}
# active TYPE: whose unit of that type is there.
active() {
  systemctl list-units --full --plain --no-legend --state=active,reloading,activating "panvera-php@*.$1" |
    sed "s/^panvera-php@\(.*\)\.$1 .*/\1/" | sort
}
# versions: the service, the program and the folder of pools of each. An earlier panel's unit tells only the number.
versions() {
  sed -n 's|^ExecStartPre=.* --start ||p
    s|^ExecStartPre=.*/phpmasters\.sh \([0-9.]*\)$|php\1-fpm /usr/sbin/php-fpm\1 /etc/php/\1/fpm/pool.d|p' \
    /etc/systemd/system/php*.service.d/panvera.conf
}
# names [TEST]: of the pools in this folder.
names() {
  find . -name '*.conf' "$@" -printf '%f\n' | sed 's/\.conf$//' | sort
}
# own_folder: lets the web server into the sockets' folder. On a new disk systemd makes that, and only root reaches what is in
# there. After an administrator's "chmod -R 777 /var/www" a customer can have put his own socket in the place of a neighbour's,
# and would go on getting that one's visitors, or a link to a folder of root's in that of this folder: all is made anew.
own_folder() {
  # An administrator's own pool may listen there, too, as the web server's account.
  [ -z "$(find $sockets -maxdepth 1 '(' -perm -2 -o -uid +99 -o -type d ! -user root ')' 2>/dev/null)" ] || rm -rf $sockets
  if [ ! -g $sockets ]; then
    user=$(sed -n 's/^[[:space:]]*user[[:space:]]\{1,\}\([^[:space:];]*\).*/\1/p' /etc/nginx/nginx.conf || true)
    install -d -m 2711 -g "$(id -g "${user:-www-data}")" $sockets
    echo new >$run/place # it can have the former one's number
  fi
  # Nobody listens there yet. So it is when somebody moves /var/www to a larger disk, and copies the sockets' files.
  place=$(stat -c %d:%i $sockets) || return 0
  [ ! -e $run/place ] || [ "$place" = "$(cat $run/place)" ] || active socket | order socket --no-block restart
  echo "$place" >$run/place
}

# So an earlier panel's units ask, until its update has come to PHP.
case $#$1 in
  1[0-9]*) set -- --reload ;;
  2[0-9]*) set -- --for "$2" ;;
esac

case $1 in
  --start) own_folder || true ;;
  --stop) systemctl list-jobs --no-legend | grep -q " $2\.service  *stop " || exit 0 ;;
  --for)
    his=$(versions | while read -r _ program pools; do [ ! -e "$pools/$2.conf" ] || echo "$program $pools"; done | tail -n 1)
    [ -n "$his" ] || exit 1 # it is on its way from one version to another: systemd tries again in a second
    cd "${his#* }"
    # Where his programs keep temporary files: in /tmp a neighbour could put one in their way first. What is around it is
    # root's, so uploads find it whatever he deletes. Who bounds them by open_basedir has named /tmp there.
    tmp=/var/www/php-bin-tmp/$2
    mkdir -pm 751 "${tmp%/*}" || true
    [ "$(stat -c %u "$tmp" 2>/dev/null)" = "$(id -u "$2")" ] ||
      { rm -rf "$tmp" && install -d -m 700 -o "$2" -g "$(id -g "$2")" "$tmp"; } || true
    # Some applications keep a request open for each visitor, and others wait for a slow service: all his sites share these
    # places, unless an administrator has set another number. 400 MB are for databases, mail and the like: with one place more
    # on a server with 1 GB, the visitors of four customers would take all memory, and nearly no page would come.
    places=$(awk '/^MemTotal/ { n = int(($2 - 400000) / 200000); print (n < 3 ? 3 : n > 50 ? 50 : n) }' /proc/meminfo)
    # Scripts that begin with "<?" show visitors their text until this is on, and would go on so as they are compiled.
    short=$(grep -shE '^[^;]*short_open_tag' ../php.ini "$2.conf" | sed 's/^/; /')
    if [ -e "$run/$2.conf" ] && [ "$short" != "$(grep '^; .*short_open_tag' "$run/$2.conf")" ]; then
      cache=$(sed -n 's/.*opcache\.file_cache. *= *"\(.*\)"$/\1/p' "$2.conf")
      # The folder is his, and may be a link. And he can halt what runs as him.
      [ -z "$cache" ] || timeout -s KILL 9 runuser -u "$2" -- find "$cache/" \
        -path '*-tmp/????????????????????????????????/*' -name '*.bin' -delete </dev/null >/dev/null 2>&1 || true
    fi
    # This script tells nginx what the .htaccess of his sites says, also where his scripts, or all, are bound to some folders.
    reader=/etc/nginx/vhosts-includes/htaccess.php
    bounds=$(grep -s '^ *open_basedir' ../php.ini | tail -n 1 | sed -n 's/.*= *"\{0,1\}\([^";]*[^"; ]\).*/\1/p')
    # An administrator may have added logs, which only root could open. And this cache has only his own scripts: programs
    # that write their settings as PHP tell it so, or it would give them the old ones.
    { echo "$short" && cat global.conf && printf 'error_log = syslog\nlog_level = warning\n' &&
      grep -vE '^ *(slowlog|request_slowlog.*|access\.log|php_admin_value.opcache\.restrict_api.) *=' "$2.conf" |
      sed -e "s/^pm.max_children = 10$/pm.max_children = ${places:-10}/" \
        -e "s|^\(php[a-z_]*.open_basedir. *= *\"\{0,1\}[^\"]*[^\" ]\)|\1:$reader|" &&
      { [ -z "$bounds" ] || grep -q open_basedir "$2.conf" ||
        printf 'php_value[open_basedir] = "%s:%s"\n' "$bounds" $reader; } &&
      { [ ! -d "$tmp" ] || grep -q open_basedir "$2.conf" ||
        printf '%s = %s\n' 'php_admin_value[sys_temp_dir]' "$tmp" 'env[TMPDIR]' "$tmp"; }; } |
      install -m 640 -g "$(id -g "$2")" /dev/stdin "$run/$2.conf"
    echo "PROGRAM=${his% *}" >"$run/$2.php"
    exit
    ;;
  --tidy)
    # First, so that nobody else can change what stands there.
    find -H ${sockets%/*} -maxdepth 0 -perm -2 -exec chmod go-w {} \; || true
    own_folder
    # An administrator's "chmod -R 755 /var/www" keeps the web server out.
    find $sockets -type s ! -perm 660 -exec chmod 660 {} + 2>/dev/null || true
    # A restored /var/www lacks them, and PHP's service takes one away when an administrator's trial with its pool ends.
    while read -r name; do [ -S "$sockets/$name.sock" ] || echo "$name"; done <$run/wanted |
      order socket --no-block try-restart
    # apt restarts the package's own service when it brings an extension or a newer program, and not that of a further version.
    # What came while the clock was ahead stays newer for hours, and each minute all would begin anew.
    [ -z "$(find -L /opt/php*/etc/php.d /opt/php*/bin -cnewer $run/seen ! -newerct now 2>/dev/null)" ] || "$0" --reload
    # Quickly, for a request that comes meanwhile has only ten seconds. The second place is that of older kernels' servers.
    cd /sys/fs/cgroup
    grep -sHc '' system.slice/*/panvera-php@*/cgroup.procs systemd/system.slice/*/panvera-php@*/cgroup.procs |
      sed -n 's/.*panvera-php@\(.*\)\.service.*:1$/\1/p' | order service --no-block stop
    exit
    ;;
esac

exec 9>$run/lock
flock 9 # two services may begin at once
[ -e $run/seen ] || touch $run/seen
touch $run/now
: >$run/wanted
: >$run/changed
versions | while read -r service program pools; do
  # One that ends, or that somebody has removed.
  if [ "$1 $service" = "--stop ${2-}" ] || [ ! -x "$program" ] || ! cd "$pools"; then continue; fi

  # Customers' pools run as whom they are called by, and listen in the panel's folder.
  grep -E '^(user|listen) *=' ./*.conf /dev/null |
    sed -n "s#^\./\(.*\)\.conf:[a-z]* *= *\"*\(\1\|$sockets/\1\.sock\)\"* *\$#\1#p" | sort | uniq -d >$run/own
  cat $run/own >>$run/wanted
  {
    grep -v "^ *include *=.*${pools##*/}/" ../php-fpm.conf || true
    names | comm -23 - $run/own | sed "s|.*|include = $pools/&.conf|"
    # Debian's own pool runs as the web server, who enters all homes. Guides give its group to customers' programs. One that
    # an administrator has named there stays.
    if grep -qs '^\[www\]' "$pools/www.conf" && grep -q '^listen\.group *= *www-data' "$pools/www.conf" &&
      getent group axohomes >/dev/null; then printf '[www]\nlisten.group = axohomes\n'; fi
    # Without any pool the service would end.
    printf '[none]\nuser = nobody\nlisten = %s/%s.sock\npm = ondemand\npm.max_children = 1\n' $run "$service"
  } >$run/server.new

  newer="-cnewer $run/seen"
  # All of them too when the clock was set back.
  if [ "$service" = "${2-}" ] || [ $run/seen -nt $run/now ] ||
    [ -n "$(find -L ../php.ini ../conf.d ../php.d ../../bin global.conf -cnewer $run/seen 2>/dev/null)" ]; then newer=; fi
  # shellcheck disable=SC2086 # none or two words
  names $newer >$run/new
  comm -12 $run/new $run/own >>$run/changed
  # The service itself only when that is for its own pools: it serves nobody while it waits for running scripts.
  if ! cmp -s $run/server.new "$run/$service" || [ -n "$(comm -23 $run/new $run/own)" ]; then
    # A service that runs is better left alone than told to read files that would end it.
    [ "$service" = "${2-}" ] || "$program" -t -y $run/server.new </dev/null || continue
    mv $run/server.new "$run/$service"
    [ "$service" = "${2-}" ] || systemctl kill --kill-who=main --signal=USR2 "$service" 2>/dev/null || true
  fi
done
sort -u -o $run/wanted $run/wanted
sort -u -o $run/changed $run/changed

# Those that are to go come first: each may do so at any moment.
systemctl list-jobs --full --no-legend | sed -n 's/.* panvera-php@\(.*\)\.socket *stop .*/\1/p' | sort >$run/going
active socket >$run/there
# A customer can halt his master, so nobody waits for that.
comm -13 $run/wanted $run/there | order socket --no-block stop
if [ "$1" != --stop ]; then
  comm -23 $run/wanted $run/there | order socket start # others may have been stopped, too
  # One that is to go waits for its master's scripts, and would go although it's wanted again.
  comm -12 $run/wanted $run/going | order socket --no-block start
fi
active service | comm -12 - $run/changed | order service --no-block try-restart
mv $run/now $run/seen
