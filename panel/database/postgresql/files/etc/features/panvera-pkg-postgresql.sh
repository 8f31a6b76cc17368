#!/bin/sh
set -eu
. etc/features/common.sh

version=$(pg_lsclusters -h | awk '$2 == "main" { print $1; exit }')

case $1 in
on)
  if [ -z "$version" ]; then
    version=$(basename "$(printf '%s\n' /usr/lib/postgresql/* | sort -V | tail -n 1)")
    pg_createcluster --locale C.UTF-8 "$version" main >&2
  fi
  # The service "postgresql" only asks its clusters to start, and succeeds whether they do or not.
  if has_systemd; then
    [ "$(systemctl is-enabled postgresql)" != disabled ] || systemctl -q enable postgresql
    systemctl reset-failed "postgresql@$version-main" 2>/dev/null || true
  else
    update-rc.d postgresql enable >&2
  fi
  pg_ctlcluster "$version" main status >/dev/null || pg_ctlcluster "$version" main start >&2
  await pg_isready -q -h localhost
  monitoring resume postgresql
  ;;
off)
  [ -z "$version" ] || ! pg_ctlcluster "$version" main status >/dev/null || pg_ctlcluster "$version" main stop >&2
  service_stop postgresql
  ;;
password)
  password=$(sed "s/'/&&/g")
  cd /
  runuser -u postgres -- psql -Xq -v ON_ERROR_STOP=1 >&2 <<SQL
ALTER USER postgres WITH PASSWORD '$password';
SQL
  ;;
esac
