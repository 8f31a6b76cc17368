#!/bin/sh
set -eu
. etc/features/common.sh

from=etc/features/myadmin
servers=/etc/phpmyadmin/conf.d/panvera.php
pool=/etc/php/8.2/fpm/pool.d/panvera-phpmyadmin.conf
apache=/etc/apache2/conf-enabled/panvera-phpmyadmin.conf
nginx_location=/etc/nginx/vhosts-includes/phpmyadmin.conf
storage=/etc/phpmyadmin/conf.d/z-panvera.php # read after the list of servers
user=panvera-phpmyadmin
own=/var/lib/phpmyadmin/nginx # see secret.php

reload() {
  if is_on httpd httpd-itk; then apachectl -t >&2 && service_reload apache2; fi || return
  if is_on nginx; then nginx -t -q >&2 && service_reload nginx; fi
}
take_back() { rm -f $apache $nginx_location $pool; }

# A host of its own, which it had before the panel's stood in its place.
rm -f /etc/nginx/conf.d/phpmyadmin.conf /etc/phpmyadmin/panvera.crt /etc/phpmyadmin/panvera.key

if [ "$1" != on ]; then
  take_back
  rm -f $servers $storage "$(dirname $servers)/panvera-secret.php"
  reload
  # Without any pool PHP-FPM doesn't run.
  if ls "$(dirname $pool)"/*.conf >/dev/null 2>&1 && [ -x /usr/sbin/php-fpm8.2 ]; then service_reload php8.2-fpm; fi
  # The reload lets its last processes end first.
  ! id $user >/dev/null 2>&1 || await userdel $user || true
  rm -rf $own
  # Before the others: once dbconfig-no-thanks is about to go, the package looks for a database of its own, and fails.
  exec sbin/pkgapt.sh --keep-down remove -- phpmyadmin
fi

# The panel fills the list of servers when it finds it empty.
put_once /dev/null $servers

# Whoever is logged in can have it load files of this server. So it runs as somebody who is kept out of all homes.
[ "$(id -gn $user 2>/dev/null)" = www-data ] ||
  useradd --system -K SYS_UID_MAX=499 --gid www-data --groups axosecure --home-dir /nonexistent \
    --shell /usr/sbin/nologin $user >&2
# Its folders hold scripts that it runs, and what somebody uploads while it is read: others could load that too, if they saw
# what it is called. A customer who was in the group www-data for a moment, as guides have it, can keep that group by a
# program. So each account that runs phpMyAdmin has its own, and Apache's begin empty where the group was let in before.
install -d -m 700 -o $user $own
for folder in /var/lib/phpmyadmin/tmp /var/lib/phpmyadmin/sessions; do
  [ "$(stat -c %a $folder 2>/dev/null)" = 700 ] || rm -rf $folder
  install -d -m 700 -o www-data $folder
done

# For both web servers: the other one may be installed later.
put_once $from/apache.conf $apache
put_once $from/nginx-location.conf $nginx_location
# An earlier pool ran as www-data, who may enter every home.
grep -qs "^user = $user\$" $pool || put $from/pool.conf $pool
sed -i "s|/var/lib/phpmyadmin/tmp$|$own|" $pool # an earlier version's

# Its compiled scripts: etc/features/php/own-cache.ini tells more.
grep -q '^php_admin_value.opcache.file_cache' $pool ||
  echo "php_admin_value[opcache.file_cache] = $own" >>$pool

# Whoever is logged in can load Debian's file with the secret of the cookies. So another one comes from where only root reads.
chmod 600 $pool $apache
grep -q '^env.PHPMYADMIN_SECRET' $pool || echo "env[PHPMYADMIN_SECRET] = $(openssl rand -hex 16)" >>$pool
grep -q PHPMYADMIN_SECRET $apache ||
  printf '<Directory /usr/share/phpmyadmin>\n\tSetEnv PHPMYADMIN_SECRET %s\n</Directory>\n' "$(openssl rand -hex 16)" >>$apache
# As in the pool: by itself PHP takes no dump of more than 2 MB.
grep -q upload_max_filesize $apache || cat $from/apache-uploads.conf >>$apache
put $from/secret.php "$(dirname $servers)/panvera-secret.php"
# The same for the password that an administrator typed when he installed the package. dbconfig-common has it, too.
rm -f /etc/phpmyadmin/config-db.php
put $from/storage.php $storage

service_reload php8.2-fpm
if is_on httpd httpd-itk; then a2enmod -q php8.2 >&2; fi
fresh=
! is_on httpd httpd-itk || grep -qs libphp "/proc/$(systemctl show -P MainPID apache2)/maps" || fresh=yes
reload || {
  take_back
  exit 1
}
# A reload is not enough for a module that comes: each request would crash until the next one.
[ -z "$fresh" ] || service_restart apache2

echo "Option phpMyAdmin"
echo "path phpmyadmin-servers $servers"
# Its cookies are strict: coming from the panel, a browser sends them only over HTTPS.
echo "path phpmyadmin-redirect https://\$site/phpmyadmin/index.php"
