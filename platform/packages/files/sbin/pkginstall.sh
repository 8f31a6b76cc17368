#!/bin/sh
# Installs a package on the server: pkginstall.sh PACKAGE [restart]. With "restart" the panel starts anew with it.
# Software that the panel has a description of is set up too, as the page "Software" does it.
sbin=$(dirname "$0")
case $1 in
  '' | *- | *[!a-zA-Z0-9+._-]*) echo "This is not the name of a package: $1" >&2; exit 2 ;;  # apt removes "NAME-"
esac
if "$sbin/feature" --knows "$1"; then
  exec "$sbin/feature" "+$1"
elif command -v apt-get >/dev/null; then
  "$sbin/pkgapt.sh" update
  "$sbin/pkgapt.sh" install -- "$1" || exit
else
  yum -y install -- "$1" || exit
fi
[ "$2" != restart ] || "$sbin/axoctl" -m panvera exit
