#!/bin/sh
set -eu
. etc/features/common.sh
conf=/etc/mysql/mariadb.conf.d/panvera.cnf

case $1 in
on)
  # An administrator's own "malloc" for all programs, such as jemalloc's, doesn't know the memory that lib/cleanmemory.so hands
  # out: the server wouldn't start.
  guard=cleanmemory
  ! grep -qs malloc /etc/ld.so.preload || guard=lateaddress
  guard_service mariadb $guard
  spare_databases
  bound_guests mariadb 3306 60 mysql
  put etc/features/mysql/temporary.conf /etc/systemd/system/mariadb.service.d/panvera-temporary.conf
  keep_folder cache/panvera-mariadb 700 mysql mysql
  # A customer's table can have 8,192 parts with two files each. As it comes, two such tables take all that the server may
  # open, also once nobody uses them: nobody else gets a connection, a new table, or the answer to a larger query.
  # And when scripts take all memory, the kernel ends the largest process: on a small server that is this one, for all
  # sites.
  #
  # For one that doesn't start, forums have people run "chmod -R 755 /var/lib/mysql", or 777: all customers would read all
  # databases from then on, or put others in their place. Or a link to /etc: so nothing here follows one, or runs as root.
  close='cd /var/lib/mysql || exit; chmod o-w .; find mysql -prune -perm /7 | grep -q . &&'
  close="$close find . -mindepth 1 ! -type l -exec chmod o= {} +"
  runuser -u mysql -- sh -c "$close" || true
  printf '[Service]\nLimitNOFILE=524288\nOOMScoreAdjust=-600\nExecStartPre=-/bin/sh -c "%s"\n' "$close" |
    put - /etc/systemd/system/mariadb.service.d/panvera-files.conf
  # As it comes, it keeps 128 MB of all tables together in memory, and large shops wait for the disk at each page. A part of
  # what the server has beyond 2 GB is for them.
  tables=$(awk '/^MemTotal/ { n = int(($2 / 1024 - 2048) / 8); if (n > 128) print "innodb_buffer_pool_size = " n "M" }' \
    /proc/meminfo)
  # A query that joins two tables without a condition fills the disk in seconds, and the server falls with the databases of
  # all. What temporary tables have taken there it gives back only when it ends. Some containers tell 0
  # as the disk's size, with which it wouldn't start.
  most=$(df --output=size -BM /var/cache | awk 'END { n = int($1 / 10); print (n > 1024 ? n : 1024) "M" }')
  temporary="tmp_disk_table_size = $most
innodb_temp_data_file_path = ibtmp1:12M:autoextend:max:$most"
  ! has_systemd ||
    { cat etc/features/mysql/temporary.cnf && echo "$temporary" && echo "$tables"; } |
    put - /etc/mysql/conf.d/00-panvera.cnf
  put_once etc/features/mysql/panvera.cnf $conf
  put etc/features/mysql/names.cnf ${conf%.cnf}-names.cnf # with the next start
  # Debian has switched it on with an update: from the next boot on the server listens to all hosts, whatever its settings
  # say, and starts again when it was stopped.
  if has_systemd && systemctl -q is-enabled mariadb.socket 2>/dev/null; then
    systemctl -q disable --now mariadb.socket
    touch $conf
  fi
  # A server that runs with that is left alone: this script also runs when phpMyAdmin comes or goes. But not one without
  # lib/cleanmemory.so, as from before an update: it shows each customer what others have in their databases.
  ! has_systemd || grep -qs $guard "/proc/$(cat /run/mysqld/mysqld.pid 2>/dev/null)/maps" || touch $conf
  if ! mariadb-admin -s ping >/dev/null 2>&1 || [ $conf -nt /run/mysqld/mysqld.pid ]; then
    service_restart mariadb
  elif has_systemd; then
    systemctl -q enable mariadb
  fi
  await mariadb-admin -s ping
  # One that was left alone would get it only with its next start.
  choom -n -600 -p "$(cat /run/mysqld/mysqld.pid)" >&2 || true
  # A server whose files were made by a mere "mariadb-install-db" opens all databases called "test_..." to every account, and
  # so an administrator's copy of a shop to customers, who get no such names. A replica that logs a change of its own can refuse
  # the next one of its source.
  mariadb -e "SET sql_log_bin = 0; DELETE FROM mysql.db WHERE User IN ('', 'PUBLIC') AND Db LIKE 'test%'; FLUSH PRIVILEGES" \
    >&2 || true
  # Sites that choose their time by a zone's name, such as "Europe/Berlin", fail on a server that knows none.
  if [ "$(mariadb -Ne 'SELECT COUNT(*) FROM mysql.time_zone_name' 2>/dev/null)" = 0 ]; then
    mariadb-tzinfo-to-sql /usr/share/zoneinfo 2>/dev/null | mariadb mysql >&2 || true
  fi
  show_php_its_extension
  echo "path mysql_restart service mariadb restart"
  ;;
off)
  service_stop mariadb
  free_ports mariadb
  rm -f /etc/mysql/conf.d/00-panvera.cnf # names a folder that isn't there when the package is installed anew
  ;;
password)
  # Programs and sites from before the panel may log in by the password that root has. The panel itself comes by the socket.
  # Guides' "ALTER USER" ends that way, and the server's own account gives it back.
  password=$(sed "s/[\\\\']/&&/g")
  sql="SET @kept = (SELECT IF(plugin = 'unix_socket', 'DO 1',
      CONCAT('ALTER USER root@localhost IDENTIFIED VIA mysql_native_password USING ', QUOTE(authentication_string),
        ' OR unix_socket')) FROM mysql.user WHERE User = 'root' AND Host = 'localhost'
      AND (plugin = 'unix_socket' OR plugin = 'mysql_native_password' AND authentication_string LIKE '*%')),
    @new = CONCAT('SET PASSWORD FOR root@localhost = ', QUOTE(PASSWORD('$password')));
    EXECUTE IMMEDIATE IFNULL(@kept, @new);"
  printf '%s\n' "$sql" | mariadb 2>/dev/null || printf '%s\n' "$sql" | runuser -u mysql -- mariadb >&2
  ;;
esac
