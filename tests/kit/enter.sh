# Runs as the first process of new name spaces: lays a layer above this machine's files, fills in what the kernel gives,
# and becomes systemd in there. $1: an empty folder; $2: the folder of the test, kept visible.
set -e
root=$1 M=$1/m
mount --make-rprivate /
mount -t tmpfs -o size=8g,mode=755 tmpfs "$root"
mkdir -p "$root/up" "$root/work" "$M"
mount -t overlay overlay -o "lowerdir=/,upperdir=$root/up,workdir=$root/work" "$M"
mount -t proc proc "$M/proc"
mount -t sysfs sysfs "$M/sys"
mount -t cgroup2 cgroup2 "$M/sys/fs/cgroup"
mount -t tmpfs -o mode=755 tmpfs "$M/dev"
for n in null zero full random urandom tty; do touch "$M/dev/$n"; mount --bind "/dev/$n" "$M/dev/$n"; done
mkdir -p "$M/dev/pts" "$M/dev/shm"
mount -t devpts devpts "$M/dev/pts" -o newinstance,ptmxmode=0666
ln -s pts/ptmx "$M/dev/ptmx"
ln -s /proc/self/fd "$M/dev/fd"
for n in 0:stdin 1:stdout 2:stderr; do ln -s "/proc/self/fd/${n%:*}" "$M/dev/${n#*:}"; done
mount -t tmpfs tmpfs "$M/dev/shm"
mount -t tmpfs tmpfs "$M/run"
mkdir -p "$M/run/lock"
mount -t tmpfs -o mode=1777 tmpfs "$M/tmp"
mkdir -p "$M$2"
mount --bind "$2" "$M$2"
ip link set lo up 2>/dev/null || true
echo 0123456789abcdef0123456789abcdef >"$M/etc/machine-id"
# These want hardware, or start a server that a test did not ask for.
for unit in systemd-udevd systemd-networkd systemd-resolved systemd-logind getty@tty1 postgresql; do
  ln -sfn /dev/null "$M/etc/systemd/system/$unit.service"
done
for unit in nginx apache2 postfix exim4 dovecot mariadb vsftpd proftpd pure-ftpd named nsd pdns docker; do
  rm -f "$M/etc/systemd/system/"*.wants/"$unit".service
done
exec chroot "$M" env -i container=throwaway "PATH=$PATH" /lib/systemd/systemd --system --unit=multi-user.target
