#!/bin/sh
# Installs a package on the server: pkginstall.sh PACKAGE [restart]. With "restart" the panel starts anew with it.
if command -v apt-get >/dev/null; then
  apt-get -q update
  DEBIAN_FRONTEND=noninteractive apt-get -y -o DPkg::Lock::Timeout=600 install -- "$1" || exit
else
  yum -y install -- "$1" || exit
fi
[ "$2" != restart ] || "$(dirname "$0")/axoctl" -m panvera exit
