#!/bin/sh
set -eu
. etc/features/common.sh
sites=/etc/logrotate.d/panvera-web
[ "$1" = on ] || {
  rm -f $sites
  exit
}

install -d -m 700 /etc/logrotate.d/web
put_once etc/features/logs/logrotate.conf $sites
# Without systemd it is one of cron's daily jobs.
! has_systemd || systemctl -q enable --now logrotate.timer

# All archives stay, and logrotate needn't look for each of 65530 numbers.
echo "LogrotateInfiniteValue -1"
