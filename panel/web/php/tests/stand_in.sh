#!/bin/sh
# Gives a throwaway system a second PHP, the packages tvo-php82, tvo-php82-fpm and tvo-php82-mod-apache, and describes
# it to the panel. Its programs are copies of the system's that look for their settings in /opt/php82/etc.
set -eu
[ "$(cat /run/systemd/container)" = throwaway ]
shop=/srv/altphp
etc=/opt/php82/etc

# package NAME: what follows goes into it.
package() {
  root=$shop/$1
  mkdir -p "$root/DEBIAN"
  printf 'Package: %s\nVersion: 8.2\nArchitecture: all\nMaintainer: t <t@example.org>\nDescription: trial\n' "$1" \
    >"$root/DEBIAN/control"
}
file() { install -D -m "${2-644}" /dev/stdin "$root$1"; }
# copy PROGRAM MODE TARGET. The new path is as long as the old one.
copy() { perl -0777 -pe "s|/etc/php/8.2/($2)|'$etc' . '/' x (length(\$1) - 1)|ge" "$1" | file "$3" 755; }

package tvo-php82
copy /usr/bin/php-cgi8.2 cgi /opt/php82/bin/php-cgi
printf '[PHP]\nuser_agent = alternative\n' | file $etc/php.ini
for name in posix ctype; do echo "extension=$name" | file $etc/mods-available/$name.ini; done
echo 'zend_extension=opcache' | file $etc/php.d/10-opcache.ini
ln -s php.d "$root$etc/conf.d"
ln -s $etc/mods-available/posix.ini "$root$etc/php.d/20-by-hand.ini"

package tvo-php82-fpm
copy /usr/sbin/php-fpm8.2 fpm /opt/php82/libexec/php-fpm
printf '#!/bin/sh\nexec /opt/php82/libexec/php-fpm -y %s/php-fpm.conf "$@"\n' $etc | file /opt/php82/sbin/php-fpm 755
mkdir -p "$root$etc/php-fpm.d"
printf '[global]\nerror_log = /var/log/php-fpm82.log\ninclude = %s/php-fpm.d/*.conf\n' $etc | file $etc/php-fpm.conf
file /lib/systemd/system/php-fpm82.service <<'END'
[Service]
Type=notify
ExecStart=/opt/php82/sbin/php-fpm --nodaemonize
ExecReload=/bin/kill -USR2 $MAINPID
[Install]
WantedBy=multi-user.target
END

package tvo-php82-mod-apache
copy /usr/lib/apache2/modules/libphp8.2.so apache2 /opt/php82/libphp.so
echo 'LoadModule php_module /opt/php82/libphp.so' | file /etc/apache2/mods-available/php82.load

for root in "$shop"/*/; do dpkg-deb -Znone -b "$root" $shop >/dev/null; done
(cd $shop && dpkg-scanpackages . >Packages 2>/dev/null)
echo "deb [trusted=yes] file:$shop ./" >/etc/apt/sources.list.d/altphp.list

cat >etc/features/altphp.xml <<'END'
<features><feature name="altphp82" featuregroup="altphp">
  <packagegroup name="altphp82gr"><package name="tvophp82" sysname="tvo-php82" dispname="PHP 8.2" primary="yes"/></packagegroup>
  <package name="tvophp82_fpm" sysname="tvo-php82-fpm" dispname="PHP-FPM" needs="tvophp82"/>
  <package name="tvophp82_mod_apache" sysname="tvo-php82-mod-apache" dispname="Apache module" needs="tvophp82"/>
</feature></features>
END
