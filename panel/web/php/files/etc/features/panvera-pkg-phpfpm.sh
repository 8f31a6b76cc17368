#!/bin/sh
set -eu
. etc/features/common.sh
. etc/features/php/common.sh
service=php$version-fpm
[ "$1" = on ] || {
  service_stop "$service"
  exit
}

from=etc/features/php
root=/etc/php/$version/fpm
limits=/etc/systemd/system/$service.service.d/panvera.conf
customers=${limits%.conf}-customers.conf
defaults=/etc/default/php-fpm$version

# The system's pool www.conf stays: without any pool the daemon doesn't start.
put_once $from/global.conf "$root/pool.d/global.conf"
# Users' pools of an earlier version, also of those who have no site on PHP-FPM now; etc/templates/fpm.conf tells why.
pools_without() { grep -sL "^$1" "$root"/pool.d/*.conf var/usrtmp/panvera/*/native/*.conf || true; }
pools_without 'pm.max_requests' |
  xargs -r -d '\n' sed -i 's/^pm = ondemand$/&\npm.max_requests = 10000/'
pools_without 'php_admin_value\[opcache.file_cache\]' |
  xargs -r -d '\n' sed -i 's/^php_admin_value\[upload_tmp_dir\] = \(.*bin-tmp"\)$/&\nphp_admin_value[opcache.file_cache] = \1/'
own_caches fpm
take_uploads fpm
share_extensions fpm

# These hold only from the next start. The last line is the same limit for the init script.
[ -e "$limits" ] && [ -e "$customers" ] && start=service_reload || start=service_restart
put_once $from/limits.conf "$limits"
bound_customers "$service"
grep -qs '^ulimit ' "$defaults" || {
  keep_copy "$defaults"
  echo "ulimit -n 65536 2>/dev/null || ulimit -n \$(ulimit -Hn)" >>"$defaults"
}

"php-fpm$version" -t >&2
$start "$service"

cat <<END
path php_fpm_ini $root/php.ini
path fpm-pool.d $root/pool.d
path fpm-service $service
END
