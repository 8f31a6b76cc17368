#!/bin/sh
# relay.sh SERVER[:PORT] [USER]: from now on, Exim sends all mail by that server, as where the hoster keeps port 25 closed.
# USER's password there is asked for, or read from the standard input. Without /etc/exim4/routers.conf mail leaves directly.
set -eu
cd "$(dirname "$0")/../../.."
. etc/features/common.sh
server=$(echo "${1-}" | sed -nE 's/^([A-Za-z0-9.-]+)(::?([0-9]+))?$/\1::\3/; T; s/::$//; p')
[ -n "$server" ] || { sed -n '2,3s/^# //p' "$0" >&2; exit 2; }
[ -e /usr/sbin/exim4 ] || { echo "Exim isn't on this server. With Postfix, set relayhost as its guides tell." >&2; exit 1; }
for file in routers transports authenticators; do
  case $(head -n 1 /etc/exim4/$file.conf 2>/dev/null) in
    '' | relay: | '# All mail leaves by another server.'*) ;;
    *) echo "/etc/exim4/$file.conf holds settings of yours, and would be replaced." >&2; exit 1 ;;
  esac
done

log_in=try protocol=smtp
case $server in *::465) protocol=smtps ;; esac
if [ -n "${2-}" ]; then
  if [ -t 0 ]; then password=$(systemd-ask-password "$2's password at ${server%%::*}:"); else IFS= read -r password; fi
  # While that is refused, letters wait: sent without it they would come back.
  log_in=require
  { printf '*:%s:%s\n' "$2" "$password"; sed '/^\*:/d' /etc/exim4/passwd.client 2>/dev/null; } |
    put - /etc/exim4/passwd.client 640 root:Debian-exim
elif [ -e /etc/exim4/exim4.conf ] && ! grep -qsF " ${server%%::*}" /etc/exim4/routers.conf; then
  sed -i '/^\*:/d' /etc/exim4/passwd.client # an earlier service's, which this one would get
fi
put etc/features/exim/relay.conf /etc/exim4/authenticators.conf 640 root:Debian-exim
sed -n '/^remote_smtp:/,/^$/p' etc/features/exim/exim4.conf |
  sed "1s/.*/relay:/; 2a\\  hosts_${log_in}_auth = *\\n  protocol = $protocol" | put - /etc/exim4/transports.conf
printf '%s\n' relay: '  driver = manualroute' '  domains = ! +local_domains' "  route_list = * $server byname" \
  '  host_find_failed = defer' '  transport = relay' | put - /etc/exim4/routers.conf
# Otherwise Exim is just being set up.
if [ -e /etc/exim4/exim4.conf ]; then
  service_reload exim4 2>/dev/null
  echo "Mail leaves by ${server%%::*} from now on."
fi
