#!/usr/bin/env bash
# Debian's stable version has no MySQL, only MariaDB. This downloads that of Debian unstable, once for each machine, and
# prints the folder with it and all that it needs. It runs there by `chroot`.
set -eu
cache=/var/cache/panvera-tests/mysql
mkdir -p "${cache%/*}"
exec 9>$cache.lock
flock 9
if [ ! -d $cache ]; then
  work=$(mktemp -d -p "${cache%/*}")
  trap 'rm -rf "$work"' EXIT
  mkdir -p "$work"/{lists,cache/archives}/partial "$work/root"
  touch "$work/status"
  key=/usr/share/keyrings/debian-archive-keyring.gpg
  echo "deb [signed-by=$key] http://deb.debian.org/debian sid main" >"$work/sources"
  get=(apt-get -qq -y --no-install-recommends -o "Dir::State=$work" -o "Dir::State::status=$work/status"
    -o "Dir::Cache=$work/cache" -o "Dir::Etc::SourceList=$work/sources" -o Dir::Etc::SourceParts=/dev/null
    -o APT::Sandbox::User=root)
  timeout 120 "${get[@]}" update
  timeout 300 "${get[@]}" --download-only install mysql-server-core bash coreutils
  for package in "$work"/cache/archives/*.deb; do dpkg-deb --fsys-tarfile "$package" | tar -C "$work/root" -x; done
  # What comes after it may need changes here first.
  chroot "$work/root" /usr/sbin/mysqld --version | grep ' 9\.' >&2
  printf '%s\n' root:x:0:0::/: mysql:x:999:999::/: >"$work/root/etc/passwd"
  mkdir -p "$work"/root/{data,run/mysqld}
  chmod 1777 "$work/root/tmp"
  chmod 755 "$work/root"
  mv "$work/root" $cache
fi
echo $cache
