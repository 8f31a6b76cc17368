#!/bin/sh
# For PHP-FPM of each further version: PACKAGE is "tvo-php82-fpm".
set -eu
[ "$1" = on ] || exit 0
. etc/features/common.sh
version=${PACKAGE#tvo-php}
version=${version%-fpm}
. etc/features/php/common.sh
service=php-fpm$version
program=$(dpkg -L "$PACKAGE" | grep -m 1 '/s\{0,1\}bin/php-fpm$')
pools=$(etc_of "$version")/php-fpm.d

put_once etc/features/php/global.conf "$pools/global.conf"
has_systemd || exit 0
# Its own unit may want a daemon that goes to the background.
printf '[Service]\nType=simple\nPIDFile=\n' | put - "/etc/systemd/system/$service.service.d/panvera-type.conf"
own_masters "$service" "$program" "$pools"
# Customers have it already when the package comes back.
! systemctl -q is-enabled "$service" || systemctl start "$service"
