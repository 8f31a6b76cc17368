#!/bin/sh
set -eu
. etc/features/common.sh
sites=/etc/logrotate.d/panvera-web
guard=/etc/systemd/system/logrotate.service.d/panvera.conf
[ "$1" = on ] || {
  rm -f $sites $guard
  exit
}

install -d -m 700 /etc/logrotate.d/web
put_once etc/features/logs/logrotate.conf $sites
sed "s|__PANEL__|$PWD|" etc/features/logs/logrotate.service.conf | put - $guard
# Without systemd it is one of cron's daily jobs.
! has_systemd || systemctl -q enable --now logrotate.timer

# All archives stay, and logrotate needn't look for each of 65530 numbers.
echo "LogrotateInfiniteValue -1"
