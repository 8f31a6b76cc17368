#!/bin/sh
# Removes a package from the server: pkgremove.sh PACKAGE. It refuses when others would go with it.
sbin=$(dirname "$0")
command -v apt-get >/dev/null || exec yum -y remove -- "$1"
case $1 in
  '' | *+ | *[!a-z0-9+.-]*) echo "This is not the name of a package: $1" >&2; exit 2 ;;  # apt installs "NAME+"
esac
plan=$("$sbin/pkgapt.sh" --simulate remove -- "$1") || exit
others=$(echo "$plan" | awk -v named="$1" '$1 == "Remv" && $2 != named { printf " %s", $2 }')
if [ -n "$others" ]; then
  echo "Nothing was changed, because this software would have been removed too:$others" >&2
  exit 1
fi
exec "$sbin/pkgapt.sh" remove -- "$1"
