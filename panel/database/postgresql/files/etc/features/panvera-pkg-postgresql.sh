#!/bin/sh
set -eu
. etc/features/common.sh

# An upgrade leaves two, and that without the data has a higher port. The settings of a version that was removed stay, too.
version=$(pg_lsclusters -h | sort -k3,3n -k1,1Vr | awk '$2 == "main" &&
  !system("test -e /usr/lib/postgresql/" $1 "/bin/postgres") { print $1; exit }')

case $1 in
on)
  spare_databases
  bound_guests postgresql 5432 60 postgres
  # It needs a segment of shared memory to start, and a customer's program can take all that the system has. And when the
  # kernel ends a query for want of memory, the others go on after a moment. The rules hold before it begins: the service
  # that has them comes after it.
  printf '[Service]\nPrivateIPC=yes\nOOMPolicy=continue\nExecStartPre=-+/usr/sbin/nft -f /etc/panvera-postgresql.nft\n' |
    put - /etc/systemd/system/postgresql@.service.d/panvera-memory.conf
  if [ -z "$version" ]; then
    version=$(basename "$(printf '%s\n' /usr/lib/postgresql/* | sort -V | tail -n 1)")
    pg_createcluster --locale C.UTF-8 "$version" main >&2
  fi
  hba=/etc/postgresql/$version/main/pg_hba.conf
  # As the account that the folder belongs to: it can make the path lead anywhere.
  as_server() (cd / && runuser -u postgres -- "$@")
  # An earlier panel took "192.168.001.010" for a host's name. With such a line PostgreSQL doesn't start.
  number='(0[xX][0-9A-Fa-f]+|[0-9]+)'
  as_server sed -Ei "/^host(\t[^\t]*){2}\t$number(\.$number){0,3}\tmd5\$/d" "$hba"
  # After a boot one of its addresses can be late, and it would answer there only from its next start on. Debian starts it
  # with an environment of its own.
  environment=/etc/postgresql/$version/main/environment
  as_server grep -qs '^LD_PRELOAD' "$environment" ||
    echo "LD_PRELOAD = '$PWD/lib/lateaddress.so'" | as_server sh -c 'cat >>"$0"' "$environment"
  ! stays_down postgresql || exit 0
  # The service "postgresql" only asks its clusters to start, and succeeds whether they do or not.
  if has_systemd; then
    [ "$(systemctl is-enabled postgresql)" != disabled ] || systemctl -q enable postgresql
    systemctl reset-failed "postgresql@$version-main" 2>/dev/null || true
  else
    update-rc.d postgresql enable >&2
  fi
  pg_ctlcluster "$version" main status >/dev/null || pg_ctlcluster "$version" main start >&2
  await pg_isready -q -h localhost
  ! has_systemd || systemctl start postgresql >&2 # else "Services" shows it as stopped, and nobody watches it

  # A customer's account on this server can have the name of another's database user, and would need no password. Accounts
  # from before the panel keep that way in.
  any='^local[[:space:]]+all[[:space:]]+all[[:space:]]+peer[[:space:]]*$'
  if as_server grep -qE "$any" "$hba"; then
    earlier=$(as_server psql -XAtqc "SELECT rolname FROM pg_roles WHERE rolcanlogin AND rolname <> 'postgres'" |
      while read -r role; do ! id -- "$role" >/dev/null 2>&1 || echo "local all \"$role\" peer"; done)
    lines=$(as_server sed -E "s/$any/local all all md5/" "$hba")
    printf '%s\n' "$earlier" "$lines" | as_server sh -c 'umask 027 && cat >"$0.new" && mv "$0.new" "$0"' "$hba"
    pg_ctlcluster "$version" main reload >&2
  fi
  # Databases from older servers bring md5 hashes of passwords, which Debian's lines refuse. These take both kinds.
  as_server sed -Ei 's/^(host +all +all +(127\.0\.0\.1\/32|::1\/128) +)scram-sha-256$/\1md5/' "$hba"
  # In databases from before version 15, as an upgraded server has them, everybody may make functions, and one that fits better
  # than the server's own runs in its place, with the rights of whoever asks. So in those that are open to all, customers no
  # longer may, but for a database's owner, and whom he has given rights on it. They are the accounts with a limit of
  # connections, or, from earlier versions of the panel, those that enter a database which is closed to others. Nor do we run
  # what is there, or wait for what they have begun. Of the others, who has nothing there gets no right: it would keep him from
  # being deleted.
  safe='PGOPTIONS=-csearch_path=pg_catalog -cdefault_transaction_read_only=off -clock_timeout=10s'
  as_server env "$safe" psql -XAtqc "SELECT datname FROM pg_database
    WHERE NOT datistemplate AND has_database_privilege('public', oid, 'CONNECT')" |
    while read -r db; do
      as_server env "$safe" PGDATABASE="$db" psql -Xq1 -v ON_ERROR_STOP=1 -f - >&2 <<'SQL' || true
SELECT has_schema_privilege('public', 'public', 'CREATE') AS open \gset
\if :open
SELECT ARRAY(SELECT oid FROM pg_roles r WHERE rolconnlimit >= 0 OR NOT rolsuper AND EXISTS (SELECT FROM pg_database d
  WHERE has_database_privilege(r.oid, d.oid, 'CONNECT') AND NOT has_database_privilege('public', d.oid, 'CONNECT'))
) AS customers \gset
SELECT pg_terminate_backend(pid) FROM pg_stat_activity
  WHERE datname = current_database() AND backend_xid IS NOT NULL AND usesysid = ANY (:'customers');
SELECT format('GRANT CREATE ON SCHEMA public TO %I', rolname) FROM pg_roles r JOIN pg_database d ON datname = current_database()
  WHERE rolname = 'pg_database_owner' OR r.oid IN (SELECT refobjid FROM pg_shdepend
    WHERE (dbid, objid) = (0, d.oid) OR dbid = d.oid AND r.oid <> ALL (:'customers')) \gexec
REVOKE CREATE ON SCHEMA public FROM PUBLIC;
\endif
SQL
    done
  # As it comes, it shares memory among its processes by files in /dev/shm, which a customer's program can fill: large
  # queries would fail, and each start. From its next start on it has segments of its own for that, too.
  #
  # What a customer leaves in these would keep him from being deleted. His programs begin in "postgres", to list databases.
  #
  # A query that joins two tables without a condition would fill the disk for everybody. An index is sorted in files of that
  # kind too, so the limit is high: one that needs more would find no room itself.
  #
  # A database's owner chooses where its names are looked for, and after a mere "\dt" there his operator "=" would run
  # programs as "postgres". That has a choice of its own: the server's, and what stands in a database today, where it leaves
  # the server's operators first. PostgreSQL keeps it as its owner wrote it, which can be more than names.
  disk=$(df --output=size "$(pg_lsclusters -h | awk -v v="$version" '$1 == v && $2 == "main" { print $6 }')" | tail -n 1)
  (cd / && runuser -u postgres -- psql -Xq -v disk="$disk" postgres) >&2 <<'SQL'
SET search_path = pg_catalog;
ALTER SYSTEM SET dynamic_shared_memory_type = sysv;
SELECT 'ALTER SYSTEM SET temp_file_limit = ' || greatest(1048576, least(:disk / 4, 2147483647))
  FROM pg_settings WHERE name = 'temp_file_limit' AND source = 'default' \gexec
SELECT 'ALTER ROLE postgres SET search_path = ' || reset_val
  FROM pg_settings WHERE name = 'search_path' \gexec
SELECT format('ALTER ROLE postgres IN DATABASE %I SET %s', datname, setting)
  FROM pg_database JOIN pg_db_role_setting ON setdatabase = oid, unnest(setconfig) AS setting
  WHERE setrole = 0 AND setting ~ '^search_path=[\w"$, -]+$' AND setting !~* 'pg_catalog' \gexec
REVOKE CONNECT ON DATABASE template1 FROM PUBLIC;
REVOKE EXECUTE ON FUNCTION lo_creat(int), lo_create(oid), lo_from_bytea(oid, bytea) FROM PUBLIC;
SQL
  pg_ctlcluster "$version" main reload >&2
  # One query can use up the numbers of transactions that all databases share, in some five hours, and nobody could write any
  # more. PostgreSQL frees them once a tenth is used, or as an administrator has set it, unless somebody's connection keeps it
  # from that.
  put - /etc/cron.d/panvera-postgresql <<'END'
*/10 * * * * postgres PGOPTIONS=-csearch_path=pg_catalog psql -XAtqc "SELECT pg_terminate_backend(pid) FROM pg_stat_activity JOIN pg_roles ON rolname = usename WHERE NOT rolsuper AND (SELECT max(greatest(age(datfrozenxid), mxid_age(datminmxid))) FROM pg_database) > greatest(1000000000, 1.1 * current_setting('autovacuum_freeze_max_age')::bigint)" postgres >/dev/null 2>&1
END
  show_php_its_extension
  monitoring resume postgresql
  ;;
off)
  [ -z "$version" ] || ! pg_ctlcluster "$version" main status >/dev/null || pg_ctlcluster "$version" main stop >&2
  rm -f /etc/cron.d/panvera-postgresql
  service_stop postgresql
  free_ports postgresql
  ;;
password)
  password=$(sed "s/'/&&/g")
  cd /
  runuser -u postgres -- psql -Xq -v ON_ERROR_STOP=1 >&2 <<SQL
ALTER USER postgres WITH PASSWORD '$password';
SQL
  ;;
esac
