#!/bin/sh
# PowerDNS answers for the panel's zones, from the same kind of files as BIND.
# shellcheck disable=SC1091 # they lie there in the installation
set -eu
. etc/features/common.sh
. etc/features/dns/zones.sh

# Debian gives it no init script.
has_systemd || pdns_control quit >/dev/null 2>&1 || true
[ "$1" = on ] || { service_stop pdns; exit; }

take_zones pdns bind
state_zones pdns
put_once etc/features/dns/pdns.conf /etc/powerdns/pdns.d/panvera.conf 640 root:pdns
put_once etc/features/dns/pdns-transfers.conf /etc/powerdns/pdns.d/panvera-transfers.conf 640 root:pdns
put_once etc/features/dns/pdns-tcp.conf /etc/powerdns/pdns.d/panvera-tcp.conf 640 root:pdns
# As it comes, it keeps a million answers. Over TCP each can have 64 KB, and a customer's zone can have one for any name.
echo max-packet-cache-entries=10000 | put_once - /etc/powerdns/pdns.d/panvera-cache.conf 640 root:pdns

keys=/var/lib/powerdns/dnssec
install -d -m 700 $keys
chown -fhR pdns:pdns $keys || true # its journal comes and goes
if [ ! -e $keys/keys.sqlite3 ]; then
  rm -f $keys/new
  runuser -u pdns -- pdnsutil create-bind-db $keys/new >&2
  mv $keys/new $keys/keys.sqlite3
fi

# PowerDNS takes the port on all addresses, and doesn't start while systemd-resolved has it on one. Postfix and
# SpamAssassin remember what that says about name servers.
printf '[Resolve]\nDNSStubListener=no\n' | put - /etc/systemd/resolved.conf.d/panvera.conf
if ss -Hlnu src 127.0.0.53:53 | grep -q .; then
  systemctl restart systemd-resolved >&2
  ! grep -q '^nameserver 127\.0\.0\.53' /etc/resolv.conf || ln -sfn ../run/systemd/resolve/resolv.conf /etc/resolv.conf
  systemctl try-restart postfix@- spamd >&2 || true
fi

bound_guests pdns 53 60
if has_systemd; then
  service_restart pdns
else
  await sh -c '! pdns_control rping'
  pdns_server --daemon --guardian --setuid=pdns --setgid=pdns >&2
fi
await pdns_control rping
echo "DNS pdns"
