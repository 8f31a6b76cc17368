#!/bin/sh
set -eu
. etc/features/common.sh

from=etc/features/apache
root=/etc/apache2
guard=$root/panvera-backend.nft
units=/etc/systemd/system

# guard_backend PORT: from before either of the two servers starts.
guard_backend() {
  load="/usr/sbin/nft -f $guard"
  sed "s/@PORT@/$1/g; s/@USER@/$(nginx_user)/" $from/backend.nft | put - $guard
  drop_old_guard
  back_after_flush backend "$load"
  for server in nginx apache2; do
    printf '[Service]\nExecStartPre=-+%s\n' "$load" | put - $units/$server.service.d/panvera-backend.conf
  done
  nft -f $guard >&2 || true # some containers may not have rules of their own
}
unguard_backend() {
  [ -e $guard ] || return 0
  drop_old_guard
  rm -f $guard $units/*.service.d/panvera-backend.conf
  nft delete table inet panvera_backend >&2 || true
}
# Earlier versions had a service for it, which anybody could switch off who switches services.
drop_old_guard() {
  [ -e $units/panvera-backend.service ] || return 0
  ! has_systemd || systemctl -q disable panvera-backend >&2 || true
  rm -f $units/panvera-backend.service
}

[ "$1" = on ] || {
  service_stop apache2
  # Until the panel writes it anew, nginx would pass the panel's cookies on to whoever takes the port.
  host=/etc/nginx/conf.d/panel-host.conf
  if grep -qs 'set $apache on;' $host; then
    sed -i 's/set $apache on;/set $apache off;/' $host
    systemctl -q is-active nginx && systemctl reload nginx >&2 || true
  fi
  unguard_backend
  exit
}

load() { a2enmod -q "$@" >&2; }
unload() { for module; do [ ! -L "$root/mods-enabled/$module.load" ] || a2dismod -q -f "$module" >&2; done; }
# places NAME FORMER WHOSE: bounds how many of Apache's processes one may have, unless an administrator has done so.
places() {
  sed -i "/^export $2=/d" $root/envvars
  grep -q "^export $1=" $root/envvars || echo "export $1=100 # of Apache's processes, for $3" >>$root/envvars
}
# own_ports: prints the lines of further ports, at which an administrator has sites of his own.
own_ports() {
  sed -E "/^# nginx passes requests/{ N; d }
    /Listen[[:space:]]+([^[:space:]]*:)?(80|443|$(backend_address | sed 's/.*://'))([[:space:]]|\$)/d
    /^[[:space:]]*Listen[[:space:]]/!d" $root/ports.conf
}
# Until the panel has the sites back, Debian's first page would answer for them, and stay in browsers for days.
close_sites() {
  printf '<VirtualHost *:%s>\n\tRedirect 503 /\n</VirtualHost>\n' "$1" >"$root/vhosts-default/~panel-host.conf"
}
has_port() { grep -qsE "^[[:space:]]*Listen[[:space:]]+([^[:space:]]*:)?($1)([[:space:]]|\$)" $root/ports.conf; }

# What was switched on here stays on when its package goes together with Apache. The next one couldn't start with it.
grep -sH '^LoadModule .* /' $root/mods-enabled/*.load | while read -r line _ library; do
  [ -e "$library" ] || unload "$(basename "${line%.load:*}")"
done

# ITK and PHP's module need processes without threads. Behind nginx the status page would be open to everybody.
unload mpm_event mpm_worker cgid status
load mpm_prefork
load ssl headers expires authz_groupfile rewrite include cgi actions vhost_alias remoteip
if is_on httpd-itk; then
  unload suexec
  load mpm_itk
  put $from/itk.conf $root/conf-enabled/panvera-itk.conf
  # Each customer's process would have a copy of all visitors' sessions, with their keys. Tickets do without.
  keep_copy $root/mods-available/ssl.conf
  sed -i 's/^SSLSessionCache[[:blank:]]*shmcb:.*(512000)$/#&/; s/^\([[:blank:]]*SSLSessionTickets\) off$/\1 on/' \
    $root/mods-available/ssl.conf
else
  unload mpm_itk
  rm -f $root/conf-enabled/panvera-itk.conf
  rm -f $root/vhosts-default/webdisk.conf # the WebDAV disk needs ITK, and comes back with it
  load suexec
fi

mkdir -p $root/vhosts $root/vhosts-default $root/webdav
put_once $from/sites.conf $root/conf-available/panvera.conf
sed -i 's/^\(\sAllowOverride .* Options=Indexes,MultiViews,SymLinksIfOwnerMatch\)$/\1,FollowSymLinks/' \
  $root/conf-available/panvera.conf
# With ITK a .htaccess may switch PHP's module off. Without, the module runs as the server's own account, for phpMyAdmin.
flag=php_admin_flag
! is_on httpd-itk || flag=php_flag
for homes in $root/conf-available/panvera.conf $root/conf-enabled/panvera-homes.conf; do
  [ ! -f $homes ] || sed -i "s/^\([[:blank:]]*\)php_[a-z_]*flag engine off$/\1$flag engine off/" $homes
done
sed "s|__DIR__|$PWD/www/letsencrypt|" $from/challenges.conf | put - $root/conf-available/panvera-challenges.conf
. $from/earlier.sh
a2enconf -q panvera >&2
put $from/scripts.conf $root/conf-enabled/panvera-scripts.conf
# With mod_wsgi any .htaccess could have Apache itself run a program, as the account that reads all sites. Applications of
# the administrator run beside Apache, as most guides have it (WSGIProcessGroup). Those that he has inside go on.
wsgi=$root/conf-enabled/panvera-wsgi.conf
if is_on httpd-itk || { [ ! -e $wsgi ] && grep -RlsZE '^[[:blank:]]*WSGIScriptAlias' $root/*-enabled $root/vhosts |
  xargs -0r grep -LE '^[^#]*(WSGIProcessGroup|process-group=)' | grep -q .; }; then
  rm -f $wsgi
else
  printf '<IfModule wsgi_module>\n\tWSGIRestrictEmbedded On\n</IfModule>\n' | put - $wsgi
fi
put $from/old-reports.conf $root/conf-enabled/panvera-old-reports.conf
# A script may be silent as long as with other kinds of PHP. Earlier Apaches have one time for scripts and visitors.
! grep -qs CGIScriptTimeout /usr/lib/apache2/modules/mod_cgi.so ||
  printf '<IfModule mod_cgi.c>\n\tCGIScriptTimeout 3600\n</IfModule>\n' | put - $root/conf-enabled/panvera-silent.conf
grep -q '^[^#]*APACHE_ULIMIT_MAX_FILES=' $root/envvars || {
  keep_copy $root/envvars
  cat $from/envvars >>$root/envvars
}
# With ITK, too: it reads a site's files as their owner, but looks for .htaccess as root.
guard_homes $root/envvars haltguard lostowner matchguard
bound_customers apache2
# When it stops, systemd ends it as soon as it has been told to finish. While it still tells its processes it would miss that,
# and wait for its visitors: all sites would be down for five seconds more.
printf '[Service]\nExecStop=/bin/sleep 0.1\n' | put - $units/apache2.service.d/panvera-stop.conf
keep_folder log/apache2 750 root adm
# Everybody may write to the folder around it. After a boot a customer's job would make it before Apache does, and then have
# the locks by which Apache counts its processes.
locks=/run/lock/apache2
# And PHP as FastCGI leaves some empty files at each reload, of which those in use stay.
printf '%s\n' "d $locks 0755 www-data root" 'e /var/lib/apache2/fcgid/sock - - - 1d' |
  put - /etc/tmpfiles.d/panvera-apache.conf
[ "$(stat -c %U $locks 2>/dev/null)" = www-data ] || rm -rf $locks
! has_systemd || systemd-tmpfiles --create /etc/tmpfiles.d/panvera-apache.conf >&2
keep_copy $root/mods-available/mpm_prefork.conf
# After a reload Apache has only so many processes to begin with, and for ten seconds starts one a second. Without nginx each
# visitor keeps up to six for some seconds: with too few, the next ones wait. Those without work share nearly all their
# memory, but their visitors' scripts don't: those of several reloads would take all of a server with 1 GB. With ITK nothing
# else bounds them.
first=$(awk '/^MemTotal/ { print ($2 < 1500000 ? 20 : 50) }' /proc/meminfo)
! is_on httpd-itk || first=$(scripts_in_memory 10 50)
sed -i -e 's/^\(MaxRequestWorkers[[:space:]]*\)150$/\1250/' \
  -e "s/^\(StartServers[[:space:]]*\)\(5\|$(scripts_in_memory 5 50)\)$/\1$first/" \
  -e "s/^\(MinSpareServers[[:space:]]*\)5$/\1$((first / 2))/" \
  -e "s/^\(MaxSpareServers[[:space:]]*\)10$/\1$first/" $root/mods-available/mpm_prefork.conf

# No user's PHP reaches another's cache of compiled scripts, whichever version is Apache's module.
grep -q '^export PHP_INI_SCAN_DIR=' $root/envvars ||
  echo "export PHP_INI_SCAN_DIR=:$PWD/etc/features/php" >>$root/envvars

# The ports are written anew only when Apache changes its place: the panel and the administrator add to them.
if is_on nginx; then
  backend=$(backend_address)
  if has_port '80|443' || ! has_port "${backend##*:}"; then
    { printf '# nginx passes requests on to this address.\nListen %s\n' "$backend" && own_ports; } |
      put - $root/ports.conf
    close_sites "${backend##*:}"
  fi
  put_once $from/backend.conf $root/conf-enabled/panvera-backend.conf
  sed -i 's/^RemoteIPInternalProxy 127.0.0.1$/& 127.0.0.2/' $root/conf-enabled/panvera-backend.conf
  for line in REQUEST_SCHEME Timeout; do
    grep -q $line $root/conf-enabled/panvera-backend.conf ||
      grep $line $from/backend.conf >>$root/conf-enabled/panvera-backend.conf
  done
  # With ITK lib/homeguard.so leaves each user so many processes: one whose scripts hang would take the places of all.
  # Without nginx visitors keep theirs for some seconds, and would be sent away.
  places PANVERA_PLACES PANVERA_VISITOR_PLACES 'each customer'
  guard_backend "${backend##*:}"
else
  rm -f $root/conf-enabled/panvera-backend.conf
  # lib/homeguard.so leaves each visitor's address so many processes: one who sends his requests slowly would take all.
  places PANVERA_VISITOR_PLACES PANVERA_PLACES "each visitor's address: a load balancer before this server needs more"
  rm -f /var/lock/apache2/visitors # with ITK it belongs to root
  unguard_backend
  has_port 80 || {
    { cat $from/ports.conf && own_ports; } | put - $root/ports.conf
    close_sites 80
  }
fi

apachectl -t >&2
service_restart apache2
is_on nginx || keep_certificates apache2 /var/www/html $root/conf-enabled/letsencrypt.conf $root/vhosts

user=$(sed -n 's/^export APACHE_RUN_USER=//p' $root/envvars)
echo "WebUser ${user:-www-data}"
echo "WebGroup $(id -gn "${user:-www-data}")"
! is_on httpd-itk || echo "Option ApacheITK"
! is_on nginx || [ "$backend" = 127.0.0.1:8080 ] || grep -qs '^BackendBind' etc/panvera.conf || echo "BackendBind $backend"
cat <<END
path apachectl sbin/apachectl.sh
path apacheroot $root
path apache.conf $root/ports.conf
path apache-conf.d $root/conf-enabled
path apache-vhosts $root/vhosts
path apache-vhosts-default $root/vhosts-default
path apache-webdav $root/webdav
END
