#!/bin/sh
# For each further version of PHP: PACKAGE is "tvo-php82".
set -eu
[ "$1" = on ] || exit 0
. etc/features/common.sh
version=${PACKAGE#tvo-php}
. etc/features/php/common.sh
etc=$(etc_of "$version")
[ -e "$etc/php.ini" ] || exit 0 # the panel passes it over, too

take_uploads "$etc/php.ini"
for what in lock links extensions mail; do
  put "etc/features/php/own-$what.ini" "$etc/php.d/99-panvera-own-$what.ini"
done
name_senders "$etc/php.ini"
case $version in
  5*) put - "$etc/php.d/99-panvera-own-cache.ini" <<END ;;
; Before version 7 PHP keeps compiled scripts only in memory, which all sites share in Apache's module.
opcache.enable = 0
END
esac
