#!/bin/sh
set -eu
. etc/features/common.sh
. etc/features/php/common.sh
apache=/etc/apache2

unload() { for module; do [ ! -L "$apache/mods-enabled/$module.load" ] || a2dismod -q -f "$module" >&2; done; }
has_php_module() { grep -qs '^LoadModule php' $apache/mods-enabled/*.load; }
# phpMyAdmin needs the module also where no site may use it.
unload_php_module() { is_on myadmin || unload "php$version"; }
# A reload is not enough for modules that come or go.
restart_apache() { ! is_on httpd httpd-itk || { apachectl -t >&2 && service_restart apache2; }; }

[ "$1" = on ] || {
  is_on httpd httpd-itk || exit 0 # its tools went with it, and the next one leaves out what isn't there any more
  unload_php_module
  unload fcgid
  restart_apache
  exit
}

guard_cleaner
for mode in cli apache2; do part_php lock $mode; done
take_uploads "/etc/php/$version/cgi/php.ini"
for mode in cgi cli; do name_senders "/etc/php/$version/$mode/php.ini"; done
part_php lock cgi
part_php links cgi
part_php mail cgi
part_php mail cli
# From another source each upgrade can bring a newer PHP, without the extensions that sites have: as it comes, customers'
# jobs would then run with that. An administrator can choose it all the same.
[ "$(readlink -f /usr/bin/php)" != "/usr/bin/php$version" ] ||
  update-alternatives --set php "/usr/bin/php$version" >&2
# Guides of many programs, and the first lines of their scripts, name it so.
[ -e /usr/local/bin/php ] || ln -sf /usr/bin/php /usr/local/bin/php
# Only with ITK does the module run a site as its owner, and only without it does FastCGI.
if is_on httpd-itk; then
  unload fcgid
  share_extensions apache2
  part_php extensions apache2
  take_uploads "/etc/php/$version/apache2/php.ini"
  has_php_module || a2enmod -q "php$version" >&2 # the administrator may have chosen another version
elif is_on httpd; then
  # An administrator's own pages that it runs, such as Cacti's, would show their text without it, and with PHP's settings in
  # their files Apache wouldn't start. These folders have none.
  grep -RqsE --exclude='panvera*' '^[[:blank:]]*php_' $apache/apache2.conf $apache/conf-enabled $apache/sites-enabled ||
    grep -RhsE '^[[:blank:]]*(Alias|DocumentRoot)[[:blank:]]' $apache/conf-enabled $apache/sites-enabled |
      grep -qvE "[[:blank:]]\"?(/var/www|$PWD|/usr/share/(awstats|javascript))" || unload_php_module
  # Apache may write to the socket of every pool. With this module a .htaccess could run its scripts in any of them, but for
  # lib/homeguard.so. Without it a site that an administrator has written by hand would show the text of its own.
  ! is_on phpfpm myadmin || grep -RqsE '^[^#]*fcgi://' $apache/apache2.conf $apache/*-enabled || unload proxy_fcgi
  put_once etc/features/php/fcgid.conf $apache/conf-available/panvera-fcgid.conf
  fcgid=$apache/conf-available/panvera-fcgid.conf
  # An earlier version's.
  sed -i 's/FcgidMaxRequestLen 1073741824$/FcgidMaxRequestLen 17179869184/; s/FcgidIOTimeout 300$/FcgidIOTimeout 3600\n\tFcgidBusyTimeout 3600/' $fcgid
  grep -q FcgidSpawnScoreUpLimit $fcgid ||
    sed -i -e 's/^\tFcgidMaxProcessesPerClass .*/&\n\tFcgidSpawnScoreUpLimit 1000000/' \
      -e 's/^\tFcgidMaxProcessesPerClass 20\n/\t# One for each 200 MB of memory beyond 400. Updates count anew; without this line your own number stays.\n&/' $fcgid
  grep -RqsE '^[^#]*FcgidIdle' $fcgid $apache/apache2.conf $apache/*-enabled ||
    sed -i 's/^\tFcgidMinProcessesPerClass 0$/&\n\tFcgidIdleTimeout 60\n\tFcgidIdleScanInterval 20/' $fcgid
  # With twenty on a server with 1 GB, the visitors of two shops would take all memory, and the kernel end many of their pages.
  sed -i "/^\t# One for each 200 MB/{ n; s/[0-9]*$/$(scripts_in_memory 3 20)/ }" $fcgid
  a2enconf -q panvera-fcgid >&2
  a2enmod -q fcgid >&2
fi
restart_apache

cat <<END
path php_bin /usr/bin/php$version
path php-cgi /usr/bin/php-cgi$version
path php_ini /etc/php/$version/cgi/php.ini
path php_cfg /etc/php/$version/cgi/conf.d
path php_ext $("php$version" -n -r 'echo PHP_EXTENSION_DIR;')
END
! is_on httpd-itk || cat <<END
path php_apache_ini /etc/php/$version/apache2/php.ini
path nativeconf php$version
path available_mod_dir $apache/mods-available
path enabled_mod_dir $apache/mods-enabled
END
