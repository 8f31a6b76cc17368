#!/bin/sh
# Upgrades an installed package: pkgupgrade.sh PACKAGE [MANAGER FUNCTION]. The function then gets it as its "elid".
sbin=$(dirname "$0")
case $1 in
  '' | *- | *[!a-zA-Z0-9+._-]*) echo "This is not the name of a package: $1" >&2; exit 2 ;;  # apt removes "NAME-"
esac
if command -v apt-get >/dev/null; then
  "$sbin/pkgapt.sh" update
  "$sbin/pkgapt.sh" install --only-upgrade --no-remove -- "$1" || exit
else
  yum -y update -- "$1" || exit
fi
[ -z "$3" ] || "$sbin/axoctl" -m "$2" "$3" "elid=$1"
