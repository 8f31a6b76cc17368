#!/bin/sh
set -eu
. etc/features/common.sh
night=/etc/cron.d/panvera-logs
[ "$1" = on ] || {
  rm -f $night
  exit
}

install -d -m 700 /etc/logrotate.d/web
sed "s|__PANEL__|$PWD|" etc/features/logs/cron | put - $night
# Without systemd it is one of cron's daily jobs.
! has_systemd || systemctl -q enable --now logrotate.timer

# Earlier versions left the sites to the system's own run, too.
for old in /etc/logrotate.d/panvera-web /etc/systemd/system/logrotate.service.d/panvera.conf; do
  keep_copy $old
  rm -f $old
done

# All archives stay, and logrotate needn't look for each of 65530 numbers.
echo "LogrotateInfiniteValue -1"
