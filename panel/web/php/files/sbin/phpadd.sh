#!/bin/sh
# phpadd.sh VERSION: has the page "Software" offer another PHP, such as 8.3. Its programs come from a package source that
# has it beside Debian's own, as php8.3-cgi and so on; what the panel expects of a further version is made of them here.
set -eu
cd "$(dirname "$0")/.."
version=$1
case $version in [5-9].[0-9]) ;; *) echo "This is not a version such as 8.3: $version" >&2 && exit 2 ;; esac
[ -n "$(apt-cache search --names-only "^php$version-cgi$")" ] ||
  { echo "This server's package sources don't have php$version-cgi. Add one that does, and run apt update." >&2 && exit 1; }
name=php${version%.*}${version#*.}
home=/opt/$name
shop=/var/lib/panvera-php

# package NAME PROGRAM...: a package that needs these of that version. What it holds lies in $root.
package() {
  root=$shop/$1
  mkdir -p "$root/DEBIAN" "$root$home/bin" "$root$home/sbin" "$root$home/etc" "$root/lib/systemd/system"
  printf 'Package: %s\nVersion: 1\nArchitecture: all\nMaintainer: root <root@localhost>\nDescription: PHP %s for Panvera\n' \
    "$1" "$version" >"$root/DEBIAN/control"
  shift
  echo "Depends: $(printf "php$version-%s, " "$@")dpkg" >>"$root/DEBIAN/control"
}

package "tvo-$name" cgi cli curl gd intl mbstring mysql xml zip
ln -sf "/usr/bin/php-cgi$version" "$root$home/bin/php-cgi"
ln -sf "/usr/bin/php$version" "$root$home/bin/php"
ln -sfn "/etc/php/$version/cgi/conf.d" "$root$home/etc/php.d"
ln -sfn "/etc/php/$version/mods-available" "$root$home/etc/mods-available"
# It begins with the server's settings.
cp "$(sed -n 's/^path php_ini //p' etc/panvera.conf.d/panvera-pkg-php.conf)" "$root$home/etc/php.ini"
echo "$home/etc/php.ini" >"$root/DEBIAN/conffiles"

package "tvo-$name-fpm" fpm
install -m 755 /dev/stdin "$root$home/sbin/php-fpm" <<END
#!/bin/sh
PHP_INI_SCAN_DIR=$home/etc/php.d\$PHP_INI_SCAN_DIR exec /usr/sbin/php-fpm$version -c $home/etc/php.ini "\$@"
END
printf '[Service]\nExecStart=%s/sbin/php-fpm\n[Install]\nWantedBy=multi-user.target\n' "$home" \
  >"$root/lib/systemd/system/php-fpm${name#php}.service"

(
  cd $shop
  for package in "tvo-$name" "tvo-$name-fpm"; do
    dpkg-deb --root-owner-group -b "$package" "$package.deb" >/dev/null
    { cat "$package/DEBIAN/control" && printf 'Filename: ./%s.deb\nSize: %s\nSHA256: %s\n\n' "$package" \
      "$(stat -c %s "$package.deb")" "$(sha256sum <"$package.deb" | cut -d' ' -f1)"; } >"$package.index"
  done
  cat ./*.index >Packages
)
echo "deb [trusted=yes] file:$shop ./" >/etc/apt/sources.list.d/panvera-php.list
cat >"etc/features/$name.xml" <<END
<features><feature name="alt$name" featuregroup="altphp">
  <packagegroup name="alt${name}gr">
    <package name="tvo$name" sysname="tvo-$name" dispname="PHP $version" primary="yes"/>
  </packagegroup>
  <package name="tvo${name}_fpm" sysname="tvo-$name-fpm" dispname="PHP-FPM $version" needs="tvo$name nginx"/>
</feature></features>
END
