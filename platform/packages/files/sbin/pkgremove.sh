#!/bin/sh
# Removes a package from the server: pkgremove.sh PACKAGE
if command -v apt-get >/dev/null; then
  DEBIAN_FRONTEND=noninteractive exec apt-get -y -o DPkg::Lock::Timeout=600 remove -- "$1"
else
  exec yum -y remove -- "$1"
fi
