#!/bin/sh
# Installs the package of an extension of PHP, and has the sites' PHP load it: phppkginstall.sh PACKAGE.
sbin=$(dirname "$0")
case $1 in
  '' | *- | *[!a-zA-Z0-9+._-]*) echo "This is not the name of a package: $1" >&2; exit 2 ;;  # apt removes "NAME-"
esac
if command -v apt-get >/dev/null; then
  "$sbin/pkgapt.sh" update
  # What is left of one that was removed no longer has PHP load it.
  case $(dpkg-query -W -f '${db:Status-Abbrev}' "$1" 2>/dev/null) in rc*) "$sbin/pkgapt.sh" purge -- "$1" ;; esac
  # The package would restart the daemons, and so cut off running requests.
  "$sbin/pkgapt.sh" --keep-down install --no-remove --no-install-recommends -- "$1" || exit
else
  yum -y install -- "$1" || exit
fi
exec "$sbin/axoctl" -m panvera phpextensions.reload
