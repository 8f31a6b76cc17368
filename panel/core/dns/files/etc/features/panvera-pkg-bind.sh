#!/bin/sh
# BIND answers for the panel's zones.
# shellcheck disable=SC1091 # they lie there in the installation
set -eu
. etc/features/common.sh
. etc/features/dns/zones.sh
[ "$1" = on ] || { service_stop named; exit; }

# Debian's package gives BIND this folder only once, and takes it along when BIND goes without having run.
install -d -m 775 -g bind /var/cache/bind
find /var/cache/bind -mindepth 1 -execdir chown -fh bind:bind {} + || true # it may be writing there
keep_folder cache/bind 775 root bind
take_zones bind pdns
state_zones bind
# Earlier versions gave the keys to BIND, which doesn't need them, and root works in there.
find /etc/bind/zones -name keys -type d -exec chown -hR root:root {} +

# As it comes, BIND hands whole zones to anybody.
options=/etc/bind/named.conf.options
transfers=/etc/bind/panvera-transfers.conf
# An administrator's zones from before the panel go on to reach other name servers, which would give them up after a while.
[ -e $transfers ] || named-checkconf -p | grep -q allow-transfer || {
  keep_copy /etc/bind/named.conf.local
  sed -Ei '/^zone .*"\/etc\/bind\/zones\//!s/\<type (master|primary);/& allow-transfer { any; };/' \
    /etc/bind/named.conf.local
}
put_once etc/features/dns/bind-transfers.conf $transfers 640 root:bind
if grep -qE '^[[:space:]]*(allow-transfer|also-notify)' $options; then
  echo "$options says who may fetch zones: add the slave name servers there by hand." >&2
elif ! grep -qF "\"$transfers\"" $options; then
  keep_copy $options
  sed -i "0,/^[[:space:]]*options[[:space:]]*{/s||&\n\tinclude \"$transfers\";|" $options
  grep -qF "\"$transfers\"" $options || { echo "$options has no line that begins with \"options {\"." >&2; exit 1; }
fi

printf '[Service]\nExecStartPre=-%s/etc/features/dns/bind-options.sh\n' "$PWD" |
  put - /etc/systemd/system/named.service.d/panvera-options.conf
etc/features/dns/bind-options.sh

# It looks names up for any program on this server, and may fill 90% of the memory with what it remembers of them. The kernel
# would end other daemons, too.
named-checkconf >&2 # it shows nothing of a file with a fault, and the line would be added again each time
if ! named-checkconf -p | grep -qw max-cache-size; then
  keep_copy $options
  sed -i '0,/^[[:space:]]*options[[:space:]]*{/s//&\n\tmax-cache-size 10%;/' $options
fi

bound_guests named 53 60
service_restart named
# It runs also when another program has its port.
await sh -c 'ss -Hlnup "sport = 53" | grep -q named'
await rndc status
echo "DNS named"
