#!/bin/sh
set -eu
. etc/features/common.sh

from=etc/features/myadmin
servers=/etc/phpmyadmin/conf.d/panvera.php
certificate=/etc/phpmyadmin/panvera
pool=/etc/php/8.2/fpm/pool.d/panvera-phpmyadmin.conf
apache=/etc/apache2/conf-enabled/panvera-phpmyadmin.conf
nginx_location=/etc/nginx/vhosts-includes/phpmyadmin.conf
nginx_server=/etc/nginx/conf.d/phpmyadmin.conf

reload() {
  if is_on httpd httpd-itk; then apachectl -t >&2 && service_reload apache2; fi || return
  if is_on nginx; then nginx -t -q >&2 && service_reload nginx; fi
}
take_back() { rm -f $apache $nginx_location $nginx_server $pool; }

if [ "$1" != on ]; then
  take_back
  rm -f $servers $certificate.key $certificate.crt
  reload
  # Without any pool PHP-FPM doesn't run.
  if ls "$(dirname $pool)"/*.conf >/dev/null 2>&1 && [ -x /usr/sbin/php-fpm8.2 ]; then service_reload php8.2-fpm; fi
  # Before the others: once dbconfig-no-thanks is about to go, the package looks for a database of its own, and fails.
  exec sbin/pkgapt.sh --keep-down remove -- phpmyadmin
fi

# The panel fills the list of servers when it finds it empty.
put_once /dev/null $servers

# For both web servers: the other one may be installed later.
put_once $from/apache.conf $apache
if [ -e etc/manager.key ] && [ -e etc/manager.crt ]; then
  # Copies: a web server wouldn't start if they went away.
  put etc/manager.key $certificate.key 600
  put etc/manager.crt $certificate.crt
  put_once $from/nginx-server.conf $nginx_server
fi
put_once $from/nginx-location.conf $nginx_location
put_once $from/pool.conf $pool
service_reload php8.2-fpm
if is_on httpd httpd-itk; then a2enmod -q php8.2 >&2; fi
reload || {
  take_back
  exit 1
}

echo "Option phpMyAdmin"
echo "path phpmyadmin-servers $servers"
# Its cookies are strict: coming from the panel, a browser sends them only over HTTPS.
echo "path phpmyadmin-redirect https://\$site/phpmyadmin/index.php"
