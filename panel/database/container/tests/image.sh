#!/bin/bash
# Tests have no network. This makes an image of the system's own MariaDB that behaves as the published ones do, serves
# it as 127.0.0.1:5000/mariadb:10.11, and has the panel offer it. It runs in the installation's folder.
set -eu
name=127.0.0.1:5000/mariadb:10.11 root=/tmp/image

mkdir -p $root/{tmp,run/mysqld,var/lib/mysql,etc/mysql/conf.d,usr/{bin,sbin,lib/mysql/plugin,lib64,share}}
for folder in bin sbin lib lib64; do ln -s usr/$folder $root/$folder; done
chmod 1777 $root/tmp $root/run/mysqld
mapfile -t programs < <(type -P mariadbd mariadb my_print_defaults resolveip bash dash sed cat chown chmod mkdir \
  dirname basename expr ls sleep id uname grep hostname rm touch tr)
for file in "${programs[@]}" /usr/bin/mariadb-install-db $(ldd "${programs[@]}" | grep -o '/[^ :]*\.so[^ :]*' | sort -u); do
  folder=$root$(realpath "$(dirname "$file")")
  mkdir -p "$folder" && cp -L "$file" "$folder"
done
cp -a /usr/share/mysql $root/usr/share
ln -s dash $root/usr/bin/sh
ln -s mariadb $root/usr/bin/mysql
ln -s mariadbd $root/usr/sbin/mysqld
printf '%s\n' root:x:0:0::/: mysql:x:999:999::/: >$root/etc/passwd
printf '[mysqld]\nskip-name-resolve\ninnodb-log-file-size=4M\n!includedir /etc/mysql/conf.d/\n' \
  >$root/etc/mysql/my.cnf

cat >$root/entry <<'ENTRY'
#!/bin/bash
if [ ! -d /var/lib/mysql/mysql ]; then
  [ -n "$MYSQL_ALLOW_EMPTY_PASSWORD" ] || exit 1
  printf '%s\n' "FLUSH PRIVILEGES;" "CREATE USER root@'%';" "GRANT ALL ON *.* TO root@'%' WITH GRANT OPTION;" >/tmp/root.sql
  mariadb-install-db --datadir=/var/lib/mysql --auth-root-authentication-method=normal --skip-test-db \
    --skip-name-resolve --extra-file=/tmp/root.sql >/dev/null
  echo "MariaDB init process done. Ready for start up."
fi
exec mariadbd "$@"
ENTRY
chmod +x $root/entry
tar -C $root -c . | docker import -c 'ENTRYPOINT ["/entry"]' -c 'ENV PATH=/usr/sbin:/usr/bin' - $name

printf 'version: 0.1\nstorage: {filesystem: {rootdirectory: /tmp/registry}}\nhttp: {addr: "127.0.0.1:5000"}\n' >/tmp/registry.yml
systemd-run -q docker-registry serve /tmp/registry.yml
timeout 120 sh -c "until docker push $name; do sleep 0.2; done"
docker rmi $name
sed -i 's|<image>|&127.0.0.1:5000/|' etc/templates/panvera_docker_images.xml
