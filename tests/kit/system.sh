#!/usr/bin/env bash
# Copies of this machine that vanish: an overlay above its files, in name spaces of their own.
#
#   system.sh layer "INSTALLED" "OFFERED"   prints the file that holds what these Debian packages add to this machine
#   system.sh with "INSTALLED" COMMAND...   becomes COMMAND, which sees the packages; processes, network and /tmp are shared
#   system.sh boot LAYER FOLDER             as the first process of new name spaces: becomes systemd; FOLDER stays visible
#
# Packages are only downloaded on the machine itself. Each set is installed once, and kept as the overlay's upper folder.
set -eu
self=$(readlink -f "$0")
cache=/var/cache/panvera-tests
up=$cache/mnt/up root=$cache/mnt/root
tar=(tar --xattrs --xattrs-include='*' --numeric-owner) # an overlay tells by attributes what was removed
apt=(apt-get -qq -y --no-install-recommends -o "Dir::Cache::archives=$cache/debs" -o Debug::NoLocking=1
  # A machine made from an image has apt read all lists again at each call.
  -o "Dir::Cache::pkgcache=$cache/debs/packages.bin" -o "Dir::Cache::srcpkgcache=$cache/debs/sources.bin")
mkdir -p $cache/mnt $cache/debs/partial $cache/none/partial

# Only in a mount name space of its own.
overlay() {
  mount --make-rprivate /
  if [ -n "${DISK:-}" ]; then mount -o loop "$DISK" $cache/mnt; else mount -t tmpfs -o size=8g,mode=755 tmpfs $cache/mnt; fi
  mkdir $up $cache/mnt/work $root
  [ -z "$1" ] || "${tar[@]}" -C $up -xpf "$1"
  mount -t overlay overlay -o "lowerdir=/,upperdir=$up,workdir=$cache/mnt/work" $root
  mount -t tmpfs -o mode=755 tmpfs $root/run
  mkdir -m 1777 $root/run/lock
}

own_kernel_files() {
  mount -t proc proc $root/proc
  mount -t sysfs sysfs $root/sys
  mount -t tmpfs -o mode=755 tmpfs $root/dev
  for n in null zero full random urandom tty; do touch $root/dev/$n; mount --bind /dev/$n $root/dev/$n; done
  mkdir $root/dev/pts $root/dev/shm
  mount -t devpts devpts $root/dev/pts -o newinstance,ptmxmode=0666
  ln -s pts/ptmx $root/dev/ptmx
  ln -s /proc/self/fd $root/dev/fd
  for n in 0:stdin 1:stdout 2:stderr; do ln -s "/proc/self/fd/${n%:*}" "$root/dev/${n#*:}"; done
  mount -t tmpfs tmpfs $root/dev/shm
  mount -t tmpfs -o mode=1777 tmpfs $root/tmp
  ip link set lo up
  hostname server.example
  echo server.example >$root/etc/hostname
  printf '127.0.0.1\tlocalhost\n127.0.1.1\tserver.example server\n::1\tlocalhost ip6-localhost\n' >$root/etc/hosts
}

# Not chroot: whoever enters the name space later, as `docker exec` does, would land in the machine's own root folder.
enter() {
  cd $root
  pivot_root . .
  umount -l .
  cd /
}

download() {
  flock $cache/debs.lock "${apt[@]}" --download-only install "$@" 2>/dev/null ||
    { flock $cache/debs.lock apt-get -qq update && flock $cache/debs.lock "${apt[@]}" --download-only install "$@"; }
}

# Downloads packages with what they need, and puts the files into the source that the system's apt will have.
offer() {
  download "$@"
  "${apt[@]}" -o "Dir::Cache::archives=$cache/none" --print-uris install "$@" |
    while read -r _ file _; do cp -n "$cache/debs/$file" "$root/srv/debs/${file/\%3a/-}"; done
}

# shellcheck disable=SC2086 # lists of packages
make_layer() {
  local file=$1 installed=$2 offered=$3
  download $installed
  overlay ""
  if [ -n "$offered" ]; then
    mkdir -p $root/srv/debs
    offer $installed
    for package in $offered; do offer $package; done # one by one: they may exclude each other
    (cd $root/srv/debs && dpkg-scanpackages -m . >Packages 2>/dev/null)
  fi
  unshare -m -n -p -f -u --kill-child "$self" install $installed
  "${tar[@]}" -C $up -cf "$file.new" .
  mv "$file.new" "$file"
}

install() {
  own_kernel_files
  mount --bind $cache/debs $root$cache/debs
  enter
  printf '#!/bin/sh\nexit 101\n' >/usr/sbin/policy-rc.d
  chmod 755 /usr/sbin/policy-rc.d
  rm -f /var/lib/man-db/auto-update # or all manuals are indexed
  # A machine made from an image has ssl-cert without the certificate that Dovecot's package counts on.
  ! command -v make-ssl-cert || make-ssl-cert generate-default-snakeoil
  DEBIAN_FRONTEND=noninteractive "${apt[@]}" --no-download -o Dpkg::Options::=--force-unsafe-io install "$@"
}

layer() {
  local name file
  name=$({
    for list in "$1" "$2"; do tr -s ' ' '\n' <<<"$list" | sort -u; echo :; done
    cat /var/lib/dpkg/status
    declare -p tar apt
    declare -f overlay own_kernel_files enter download offer make_layer install # what a layer comes from
  } | md5sum)
  file=$cache/${name%% *}.tar
  exec 9>"$file.lock"
  flock 9
  if [ ! -e "$file" ]; then
    find $cache -maxdepth 1 -ignore_readdir_race -name '*.tar*' -mtime +2 -delete
    unshare -m "$self" make_layer "$file" "$1" "$2" >"$file.log" 2>&1 9>&- || { tail -n 30 "$file.log" >&2; exit 1; }
  fi
  touch "$file"
  echo "$file"
}

with() {
  local file
  file=$("$self" layer "$1" "")
  exec unshare -m "$self" become "$file" "${@:2}"
}

become() {
  local here=$PWD
  overlay "$1"
  for shared in /proc /sys /dev /tmp; do mount --rbind $shared $root$shared; done
  enter
  cd "$here"
  exec "${@:2}"
}

boot() {
  shopt -s nullglob
  overlay "$1"
  own_kernel_files
  mount -t cgroup2 cgroup2 $root/sys/fs/cgroup
  mkdir -p "$root$2"
  mount --bind "$2" "$root$2"
  enter
  # As on most servers. For each more, nginx and others lay out megabytes whenever they start or reload.
  echo 0-1 >/run/cpus
  mount --bind /run/cpus /sys/devices/system/cpu/online
  chmod o+x /root # web servers read the panel's files, also when the checkout lies there
  echo 0123456789abcdef0123456789abcdef >/etc/machine-id
  # These want hardware, or serve nobody here. An empty unit is masked, and takes no process to make.
  for unit in systemd-{udevd,networkd,resolved,logind,modules-load,sysusers,tmpfiles-setup-dev,journal-flush}.service \
    {getty@tty1,kmod-static-nodes,modprobe@}.service \
    {dev-hugepages,dev-mqueue,sys-fs-fuse-connections,sys-kernel-config,sys-kernel-debug,sys-kernel-tracing}.mount; do
    : >"/etc/systemd/system/$unit"
  done
  # systemd runs each of these whenever it reads its units anew, as each package and service has it do. In here only
  # the one for old init scripts has something to say.
  mkdir -p /etc/systemd/system-generators
  for generator in /lib/systemd/system-generators/systemd-*; do
    [[ $generator == *-sysv-generator ]] || : >"/etc/systemd/system-generators/${generator##*/}"
  done
  # The panel raises Debian's number, but no administrator's. Each worker lays out that many places whenever nginx reloads.
  [ ! -e /etc/nginx/nginx.conf ] || sed -i 's/worker_connections 768;/worker_connections 1024;/' /etc/nginx/nginx.conf
  # Likewise how many processes Apache begins with and keeps: all systems together may have a thousand of its account's.
  prefork=/etc/apache2/mods-available/mpm_prefork.conf
  [ ! -e $prefork ] || sed -i -E 's/^((Start|MinSpare|MaxSpare)Servers[[:space:]].*)$/\1 /' $prefork
  # Nothing runs that a test did not ask for, but cron, which the machine itself may have switched off.
  find /etc/systemd/system/{multi-user,timers,sockets}.target.wants ! -type d -delete 2>/dev/null || true
  mkdir -p /etc/systemd/system/multi-user.target.wants
  ln -s /lib/systemd/system/cron.service /etc/systemd/system/multi-user.target.wants/
  perl -e 'for (@ARGV) { rename $_, "$1/K$2" if m|(.*)/S(.*)| && !/cron$/ }' /etc/rc[2-5].d/S*
  rm -f /var/lib/man-db/auto-update # or each package that comes or goes has all manuals indexed
  # There is no network: apt has what was offered, and daemons start as on any server.
  rm -rf /etc/apt/sources.list.d/* /var/lib/apt/lists/* /usr/sbin/policy-rc.d
  if [ -d /srv/debs ]; then echo 'deb [trusted=yes] file:/srv/debs ./'; fi >/etc/apt/sources.list
  exec env -i container=throwaway "PATH=/usr/local/sbin:/usr/local/bin:$PATH" /lib/systemd/systemd --system --unit=multi-user.target
}

"$@"
