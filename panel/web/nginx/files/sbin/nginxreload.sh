#!/bin/sh
# nginxreload.sh COMMAND: reloads nginx with that line of shell, and fails when it doesn't run or
# goes on with its old configuration. The panel restarts it then.
#
# The command only sends a signal. The panel changes no file while this script runs, so it stays until nginx has read
# them and started new workers.
set -eu

before=$(pidof nginx) || {
  echo "nginx is not running"
  exit 1
}
began=$(date +%s)
sh -c "$1"

# The command has read the configuration too, which tells how long that takes.
now=$(date +%s)
until=$((now + 2 * (now - began) + 10))
while [ "$(date +%s)" -le "$until" ]; do
  for pid in $(pidof nginx); do
    case " $before " in *" $pid "*) ;; *) exit 0 ;; esac
  done
  sleep 0.05
done

# It keeps the old configuration when it can't listen where the new one says: a wildcard beside an address that it holds.
echo "nginx has not taken the new configuration"
exit 1
