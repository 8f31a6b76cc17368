#!/bin/sh
# nginxreload.sh COMMAND: reloads nginx, and fails when it doesn't run or goes on with its old
# configuration. The panel restarts it then. COMMAND is the line of shell that reloads the service.
#
# A reload is only a signal. The panel changes no file while this script runs, so it stays until nginx has read them and
# started new workers.
set -eu

before=$(pidof nginx) || {
  echo "nginx is not running"
  exit 1
}

# has_new_workers SECONDS: waits for them, and as long as nginx reads its files: a thousand sites take it ten seconds. A
# customer can have processes of that name, too.
has_new_workers() {
  until=$(($(date +%s) + $1))
  while [ "$(date +%s)" -le "$until" ]; do
    case $(cut -d ' ' -f 3 "/proc/$master/stat" 2>/dev/null) in [RD]) until=$(($(date +%s) + $1)) ;; esac
    for pid in $(cat "/proc/$master/task/$master/children" 2>/dev/null || pidof nginx); do
      case " $before " in *" $pid "*) ;; *) return ;; esac
    done
    sleep 0.05
  done
  return 1
}

# Each reload leaves behind the workers that still have a visitor, for an hour. Each keeps the settings that it has
# read: half a megabyte for each site. While hundreds of sites come back from backups, or get new certificates, that
# would take all memory. So they may keep a quarter of it, and the oldest go first. They end by themselves once their
# connections have ended. By a signal, limit_conn would count these until nginx starts anew, and refuse their networks.
drop_oldest_workers() {
  for pid in $(pgrep -P "$master" -f 'worker process is shutting down' | sort -rn); do
    sed -n "s/^Pss: *\([0-9]*\).*/$pid \1/p" "/proc/$pid/smaps_rollup" || true
  done | awk 'NR == FNR { if (/^MemTotal/) most = $2 / 4; next } (sum += $2) > most { print $1 }' /proc/meminfo - |
    while read -r pid; do
      ss -Htnp | grep -F "pid=$pid," | while read -r _ _ _ here there _; do ss -K src "$here" dst "$there" || true; done
    done || true
} >/dev/null 2>&1

# The service's own command reads the whole configuration before it sends the signal, which the panel has just done.
master=$(cat /run/nginx.pid 2>/dev/null) || master=none
case " $before " in *" $master "*) drop_oldest_workers; ! kill -HUP "$master" || ! has_new_workers 10 || exit 0 ;; esac

# It says what is wrong, and the time that it takes tells how long nginx needs.
began=$(date +%s)
sh -c "$1"
has_new_workers $((2 * ($(date +%s) - began) + 10)) && exit

# It keeps the old configuration when it can't listen where the new one says: a wildcard beside an address that it holds.
echo "nginx has not taken the new configuration"
exit 1
