#!/bin/sh
set -eu
. etc/features/common.sh
. etc/features/php/common.sh
service=php$version-fpm
[ "$1" = on ] || {
  is_on myadmin || service_stop "$service" # phpMyAdmin runs there on nginx
  exit
}

from=etc/features/php
root=/etc/php/$version/fpm
defaults=/etc/default/php-fpm$version

# The system's pool www.conf stays: without any pool the daemon doesn't start.
put_once $from/global.conf "$root/pool.d/global.conf"
# Users' pools of an earlier version, also of those who have no site on PHP-FPM now, and those of further versions of PHP;
# etc/templates/fpm.conf tells why.
further=$(sed -n 's|^path tvo-php[^ ]*_ini \([^ ]*\)/php\.ini$|\1/php-fpm.d/*.conf|p' etc/panvera.conf 2>/dev/null || true)
# shellcheck disable=SC2086 # these are patterns
pools_without() {
  grep -sL "^$1" "$root"/pool.d/*.conf var/usrtmp/panvera/*/native/*.conf var/usrtmp/panvera/*/tvo-php*/*.conf $further ||
    true
}
pools_without 'pm.max_requests' |
  xargs -r -d '\n' sed -i 's/^pm = ondemand$/&\npm.max_requests = 10000/'
pools_without 'security.limit_extensions' |
  xargs -r -d '\n' sed -i 's/^pm = ondemand$/&\nsecurity.limit_extensions = .php .phtml .phar .php3 .php4 .php5 .php7 .php8/'
pools_without 'env\[PATH\]' |
  xargs -r -d '\n' sed -i 's|^pm = ondemand$|&\nenv[PATH] = /usr/local/bin:/usr/bin:/bin|'
pools_without 'php_admin_value\[opcache.file_cache\]' |
  xargs -r -d '\n' sed -i 's/^php_admin_value\[upload_tmp_dir\] = \(.*bin-tmp"\)$/&\nphp_admin_value[opcache.file_cache] = \1/'
pools_without 'request_terminate_timeout' | xargs -r -d '\n' \
  sed -i '/^pm = ondemand$/,$ s/^pm.max_children = 5$/pm.max_children = 10\nrequest_terminate_timeout = 1d/'
# An earlier version's, for a cache that all shared. By it scripts could no longer empty their own user's.
rm -f "$root/conf.d/99-panvera-shared-cache.ini"
guard_cleaner
part_php cache fpm
part_php lock fpm
part_php extensions fpm
part_php mail fpm
take_uploads "$root/php.ini"
share_extensions fpm

grep -qs '^ulimit ' "$defaults" || {
  keep_copy "$defaults"
  echo "ulimit -n 65536 2>/dev/null || ulimit -n \$(ulimit -Hn)" >>"$defaults" # each pool has a socket
}

has_systemd || "php-fpm$version" -t >&2
# Debian gives the web servers' account the folder in which root writes the number of PHP's process.
echo 'd /run/php 0755 root root' | put - "/etc/tmpfiles.d/$service.conf"
[ ! -d /run/php ] || chown root:root /run/php
! has_systemd || own_masters "$service" "/usr/sbin/php-fpm$version" "$root/pool.d"
service_reload "$service"

cat <<END
path php_fpm_ini $root/php.ini
path fpm-pool.d $root/pool.d
path fpm-service $service
END
