#!/bin/sh
# ClamAV refuses mail with a virus. Exim asks it directly, the other servers through a milter. It can't start before its
# signatures have been fetched, and until then mail passes unchecked.
set -eu
. etc/features/common.sh
. etc/features/mail.sh

ours=etc/features/clamav
# The domains without the check: as names for Exim, or as patterns for the milter. Only one of the files is there; a second
# one is an old one, from a backup.
names=/etc/clamav/unchecked-domains
patterns=/etc/clamav/unchecked-patterns
socket_unit=/etc/systemd/system/clamav-daemon.socket.d/panvera.conf

if [ "$1" != on ]; then
  exim_hook main clamav
  exim_hook data clamav
  milter_hook 10-clamav
  reload_mta
  for unit in clamav-daemon.path clamav-milter clamav-daemon clamav-daemon.socket clamav-freshclam; do service_stop $unit; done
  rm -f /etc/systemd/system/clamav-daemon.path /etc/systemd/system/clamav-milter.service $socket_unit \
    /etc/systemd/system/clamav-*.d/panvera-memory.conf
  exit
fi

keep_folder log/clamav 755 clamav clamav
# Exim has it read the message in its spool.
if is_on exim && ! id -nG clamav | grep -qw Debian-exim; then
  usermod -aG Debian-exim clamav
  service clamav-daemon stop >&2
fi

# Debian opens the daemon's socket to everybody, and the daemon ends when it is told to there: any customer could have
# all mail pass unchecked.
if is_on exim; then group=Debian-exim; else group=clamav; fi
conf=/etc/clamav/clamd.conf
keep_copy $conf
sed -i "s/^LocalSocketGroup .*/LocalSocketGroup $group/; s/^LocalSocketMode .*/LocalSocketMode 660/" $conf
# By this it would also refuse the real letters of banks and shops, whose links lead to a host that counts clicks. With
# "yes" in the place of "true" it goes on doing so. And a letter of 200 KB could take it two minutes and 400 MB: a dozen of
# them, from anybody, would hold up everybody's mail. Other numbers than Debian's stay.
if grep -qE '^(PhishingScanURLs true|MaxScanTime 120000$|MaxHTMLNormalize 10M$)' $conf; then
  sed -i 's/^PhishingScanURLs true/PhishingScanURLs false/; s/^MaxScanTime 120000$/MaxScanTime 20000/
    s/^MaxHTMLNormalize 10M$/MaxHTMLNormalize 2M/' $conf
  service clamav-daemon stop >&2
fi
# New signatures come each day. It would read them beside the old ones and need twice its memory: on a server with 2 GB
# the kernel ends it then. So there it lets the old ones go first, and letters wait for half a minute.
if awk '/^MemTotal/ { exit ($2 > 2 ^ 22) }' /proc/meminfo && ! grep -q '^ConcurrentDatabaseReload' $conf; then
  echo 'ConcurrentDatabaseReload no' >>$conf
  service clamav-daemon stop >&2
fi
printf '[Socket]\nSocketGroup=%s\nSocketMode=0660\n' $group | put - $socket_unit
case $(stat -c %a:%G /run/clamav/clamd.ctl 2>/dev/null) in
  '' | "660:$group") ;;
  # With systemd the socket outlives the daemon, and keeps its group.
  *) if has_systemd; then systemctl stop clamav-daemon.socket; else service clamav-daemon stop; fi >&2 ;;
esac

# Debian gives them a file of settings that also root obeys, and that can name commands.
for daemon in clamav-daemon clamav-freshclam; do
  kept=/etc/systemd/system/$daemon.service.d/panvera-kept.conf
  [ -e $kept ] || {
    printf '[Service]\nProtectSystem=full\nNoNewPrivileges=yes\n' | put - $kept
    ! has_systemd || systemctl stop $daemon >&2
  }
done

# The signatures alone take more than a gigabyte, also when freshclam tries new ones. With less, the kernel would end both
# again and again, and each letter wait for it. A server that gets more memory has them start by themselves.
for unit in clamav-daemon.socket clamav-daemon.service clamav-freshclam.service; do
  small=/etc/systemd/system/$unit.d/panvera-memory.conf
  if awk '/^(Mem|Swap)Total/ { all += $2 } END { exit all >= 1800000 }' /proc/meminfo; then
    printf '[Unit]\nConditionMemory=>=1700M\n' | put - $small
    ! has_systemd || systemctl stop $unit >&2
  elif [ -e $small ]; then
    rm $small
    ! has_systemd || systemctl daemon-reload
  fi
done

restarts_freely clamav-daemon
if has_systemd; then
  put $ours/clamav-daemon.path /etc/systemd/system/clamav-daemon.path
  stays_down clamav-daemon || systemctl -q enable --now clamav-freshclam clamav-daemon clamav-daemon.path >&2
else
  for daemon in clamav-freshclam clamav-daemon; do service_run $daemon start start; done
fi

if is_on exim; then
  list=$names
  [ -e $list ] || [ ! -e $patterns ] || sed -n 's/^To:\.\*@//p' $patterns | sed 's/>\$$//; s/\\//g' | put - $list
  put_once /dev/null $list
  rm -f $patterns
  milter_hook 10-clamav
  service_stop clamav-milter
  exim_hook main clamav $ours/exim-main.conf
  exim_hook data clamav $ours/exim-data.conf
else
  list=$patterns
  [ -e $list ] || [ ! -e $names ] || sed -nE '/^[a-z0-9.-]+$/ { s/\./\\./g; s/.*/To:.*@&>$/p }' $names | put - $list
  put_once /dev/null $list
  rm -f $names
  take_over $ours/clamav-milter.conf /etc/clamav/clamav-milter.conf
  socket=$(filter_socket clamav clamav)
  sed -i "s|^MilterSocket .*|MilterSocket $socket|" /etc/clamav/clamav-milter.conf
  put $ours/clamav-milter.service /etc/systemd/system/clamav-milter.service
  restarts_freely clamav-milter
  service_restart clamav-milter
  await test -S "$socket"
  exim_hook main clamav
  exim_hook data clamav
  milter_hook 10-clamav "$socket"
fi
reload_mta

cat <<END
path clamav-whitelist $list
path clamav-srvc service clamav-milter
END
