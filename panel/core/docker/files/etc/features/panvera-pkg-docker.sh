#!/bin/sh
set -eu
. etc/features/common.sh

if [ "$1" != on ]; then
  ! has_systemd || service_stop docker.socket # it would start the engine again
  service_stop docker
  free_ports docker
  exit
fi

# The images run their server as user 999, and give him the data. The panel counts its users from 500 on, and the one
# who got that number could read and change every database in a container.
holder=$(getent passwd 999 | cut -d: -f1)
if [ -z "$holder" ]; then
  useradd --system --uid 999 --gid nogroup --home-dir /nonexistent --shell /usr/sbin/nologin container-mysql >&2
elif getent passwd 999 | cut -d: -f6 | grep -q "/$holder/data\$"; then
  echo "The user $holder has the number 999, so the databases in containers would be his. He needs another one." >&2
  exit 1
fi

# With the next start: what an administrator has set in /etc/default/docker counts more.
printf '[Service]\nEnvironment="DOCKER_OPTS=--userland-proxy-path=%s/sbin/dockerproxy.sh"\n' "$PWD" |
  put - /etc/systemd/system/docker.service.d/panvera-address.conf
# While the engine restarts any program could take a container's port. The panel gives its databases those from 3310 on.
# Earlier versions kept more of them, also that of a remote desktop (3389), which nobody reached any more.
sed -i 's/3310-3399/3310-3329/' /etc/panvera-docker.nft 2>/dev/null || true
bound_guests docker 3310-3329 60 root
if stays_down docker; then exec cat "etc/panvera.conf.d/$PACKAGE.conf"; fi
# An engine that runs is left alone: a restart would stop all of its containers.
docker info >/dev/null 2>&1 || service_restart docker
! has_systemd || systemctl -q enable docker
await docker info
# Earlier versions made the databases' settings without these: one connection could take all prepared queries, in MySQL 8
# only root made triggers, a log of 30 days filled the disk, a customer's program could keep it from starting, tables
# with large files came back from no backup, and one user could take all connections, or the disk for temporary tables.
# They hold from its next start.
for setting in 'max_prepared_stmt_count = 1048576' 'loose_log_bin_trust_function_creators = 1' \
  'loose_innodb_use_native_aio = 0' 'loose_binlog_expire_logs_seconds = 86400' \
  'max_allowed_packet = 64M' 'max_user_connections = 100' \
  'loose_tmp_disk_table_size = 5G' 'loose_innodb_temp_data_file_path = ibtmp1:12M:autoextend:max:5G'; do
  grep -sL "${setting% = *}" /etc/tvomysql/*/custom.cnf |
    xargs -r -d '\n' sed -i "0,/^\[mysqld\]\$/s//&\n$setting/" || true
done
# MySQL would pass over an administrator's own number of days.
grep -sl '^ *\(loose[-_]\)\?expire[-_]logs[-_]days' /etc/tvomysql/*/custom.cnf |
  xargs -r -d '\n' sed -i '/^loose_binlog_expire_logs_seconds = 86400$/d' || true

# By an earlier version, those that are open to all addresses listened on the loopback only, where no site reached them.
ps -C docker-proxy -o args= | sed -n 's/.* -host-ip 127\.0\.0\.1 -host-port \([0-9]*\) .*/\1/p' | while read -r port; do
  docker ps --filter "publish=$port" --format '{{.ID}} {{.Ports}}' | sed -n "s/ .*\<0\.0\.0\.0:$port->.*//p"
done | sort -u | xargs -r docker restart -t 60 >&2 || true
# A container sees this address when a program of the server connects to its published port.
address=$(ip -4 -o address show dev docker0 | sed -n '1s/.* inet \([0-9.]*\).*/\1/p')
[ -n "$address" ] || { echo "The containers' network, docker0, has no address." >&2; exit 1; }

echo "Option DockerInstalled"
echo "DockerIntIp $address"
