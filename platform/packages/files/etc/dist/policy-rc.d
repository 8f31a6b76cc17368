#!/bin/sh
# Stands at /usr/sbin/policy-rc.d while Panvera installs software: daemons stay as they are until they are set up.
# For any other run of apt it changes nothing, so it does no harm when a crash has left it there.
if [ -z "${PANVERA_KEEP_DOWN-}" ]; then
  [ ! -x "$0.before-panvera" ] || exec "$0.before-panvera" "$@"
  exit 0
fi
# A package that is being removed may stop its daemon. systemd fails to stop one that it has never heard of.
[ "$1" != --quiet ] || shift
# Packages' own chores, such as the rotation of logs, would otherwise begin with the next boot.
case $1 in *.timer) exit 0 ;; esac
[ ! -d /run/systemd/system ] || systemctl cat "$1" >/dev/null 2>&1 || exit 101
[ "$(dpkg-query -W -f '${db:Status-Want}' "${DPKG_MAINTSCRIPT_PACKAGE-dpkg}")" = deinstall ] || exit 101
