#!/bin/sh
# Makes a few tiny packages the only source of a throwaway system, and describes them to the panel in place of its own.
# Their daemons are listeners on ports of 127.0.0.1. What goes wrong is chosen by files: /run/break-DEB fails the
# maintainer script of that package.
set -eu
[ "$(cat /run/systemd/container)" = throwaway ]
shop=/srv/shop
mkdir -p $shop
# It answers with its name, and keeps its output open as careless daemons do.
cat >$shop/listen.pl <<'EOF'
use IO::Socket::INET;
my ($name, $port) = @ARGV;
my $socket = IO::Socket::INET->new(LocalAddr => "127.0.0.1:$port", Listen => 9, ReuseAddr => 1) or die "port $port: $!\n";
if (my $pid = fork) { open my $file, '>', "/run/$name.pid"; print $file "$pid\n"; exit }
while (my $client = $socket->accept) { print $client $name }
EOF

# deb NAME [CONTROL-LINE]
deb() {
  root=$shop/src/$1
  mkdir -p "$root/DEBIAN"
  printf 'Package: %s\nVersion: 1:1.5-2\nArchitecture: all\nMaintainer: t <t@example.org>\nDescription: trial\n%b\n' \
    "$1" "${2-Section: misc}" >"$root/DEBIAN/control"
  cat >"$root/DEBIAN/postinst" <<EOF
#!/bin/sh
[ ! -e /run/break-$1 ] || { echo "$1 is out of order"; exit 1; }
[ ! -x /etc/init.d/$1 ] || { update-rc.d $1 defaults && invoke-rc.d $1 start; }
EOF
  chmod +x "$root/DEBIAN/postinst"
}

# daemon NAME: listens on the port in /etc/NAME.port, and tells in /run/NAME.ports of each one that it ever had.
daemon() {
  root=$shop/src/$1
  mkdir -p "$root/etc/init.d"
  echo 7000 >"$root/etc/$1.port"
  printf '/etc/%s.port\n/etc/init.d/%s\n' "$1" "$1" >"$root/DEBIAN/conffiles"
  printf '#!/bin/sh\ninvoke-rc.d %s stop\n' "$1" >"$root/DEBIAN/prerm"
  cat >"$root/etc/init.d/$1" <<EOF
#!/bin/sh
### BEGIN INIT INFO
# Provides: $1
# Required-Start:
# Required-Stop:
# Default-Start: 2 3 4 5
# Default-Stop: 0 1 6
### END INIT INFO
. /lib/lsb/init-functions
case \$1 in
  status) exec start-stop-daemon --status --pidfile /run/$1.pid ;;
  stop | restart | force-reload) start-stop-daemon --stop --oknodo --retry 10 --remove-pidfile --pidfile /run/$1.pid ;;
esac
[ \$1 != stop ] || exit 0
cat /etc/$1.port >>/run/$1.ports
exec perl $shop/listen.pl $1 \$(cat /etc/$1.port)
EOF
  chmod +x "$root/DEBIAN/prerm" "$root/etc/init.d/$1"
}

# setup NAME PORT SETTING
setup() {
  cat >"etc/features/pkg-$1.sh" <<EOF
#!/bin/sh
set -eu
. etc/features/common.sh
[ "\$1" = on ] || { service_stop $1; exit; }
port=$2
echo \$port | put - /etc/$1.port
service_restart $1
await listens \$port
echo "$3"
EOF
  chmod +x "etc/features/pkg-$1.sh"
}

for name in back front ftpa ftpb; do
  case $name in ftp?) deb $name 'Provides: ftpd\nConflicts: ftpd' ;; *) deb $name ;; esac
  daemon $name
done
for name in gate lang-lib lang-back tool dbconfig-mysql; do deb $name; done
deb store 'Conflicts: dbconfig-mysql'
# One has chores that need no set-up.
units=$shop/src/ftpb/lib/systemd/system
mkdir -p $units
printf '[Service]\nExecStart=true\n' >$units/chores.service
printf '[Timer]\nOnCalendar=yearly\n[Install]\nWantedBy=timers.target\n' >$units/chores.timer
cat >>$shop/src/ftpb/DEBIAN/postinst <<'EOF'
[ ! -d /run/systemd/system ] || { systemctl -q enable chores.timer && deb-systemd-invoke start chores.timer; }
EOF
echo 'deb-systemd-invoke stop chores.service chores.timer' >>$shop/src/ftpb/DEBIAN/prerm
deb lang 'Depends: lang-lib'
deb ftpa-extra 'Depends: ftpa'
deb tool-user 'Depends: tool'
for name in docker.io docker-ce; do deb $name 'Provides: dockerd\nConflicts: dockerd'; done
for root in "$shop"/src/*; do dpkg-deb -Znone -b "$root" $shop >/dev/null; done
(cd $shop && dpkg-scanpackages . >Packages 2>/dev/null)
rm -rf /etc/apt/sources.list.d/* /etc/apt/apt.conf.d/* /var/lib/apt/lists/* /usr/sbin/policy-rc.d
echo 'Acquire::Retries 0; Dpkg::Options { "--force-unsafe-io"; };' >/etc/apt/apt.conf.d/trial
printf 'deb [trusted=yes] file:%s ./\ndeb [trusted=yes] file:/nowhere ./\n' $shop >/etc/apt/sources.list

rm -f etc/features/*.xml lib/web.so lib/database.so lib/email.so
cat >etc/features/a.xml <<'EOF'
<features>
  <feature name="web">
    <package name="lang" sysname="pkg-lang" dispname="Lang" debs="lang" needs="back|front undescribed">
      <with package="back" debs="lang-back"/>
    </package>
    <package name="front" sysname="pkg-front" dispname="Front" debs="front" web="trial_front"/>
  </feature>
  <feature name="ftp">
    <packagegroup name="ftp">
      <package name="ftpa" sysname="pkg-ftpa" dispname="First FTP" debs="ftpa"/>
      <package name="ftpb" sysname="pkg-ftpb" dispname="Second FTP" debs="ftpb"/>
    </packagegroup>
  </feature>
  <feature name="tools" featuregroup="small">
    <package name="tool" sysname="pkg-tool" debs="tool" primary="yes"/>
    <package name="tool" sysname="pkg-tool" debs="tool-rpm" os="redhat"/>
    <package name="absent" sysname="pkg-absent" debs="too."/>
  </feature>
  <feature name="engine"><package name="docker" sysname="pkg-docker" debs="docker.io"/></feature>
  <feature name="served">
    <package name="nginx" sysname="pkg-nginx" debs="gate"/><package name="dovecot" sysname="pkg-dovecot" debs="gate"/>
  </feature>
  <feature name="lookup"><package name="lookup" sysname="pkg-lookup" debs="bind9-dnsutils"/></feature>
  <feature name="db">
    <package name="store" sysname="pkg-store" debs="store" needs="tool"><dbserver name="Store" type="trial" username="boss"/></package>
  </feature>
</features>
EOF
cat >etc/features/b.xml <<'EOF'
<features><feature name="web">
  <packagegroup name="back"><package name="back" sysname="pkg-back" dispname="Back" debs="back" web="trial_back"/></packagegroup>
</feature></features>
EOF
# shellcheck disable=SC2016
setup back '$(is_on front && echo 7081 || echo 7080)' 'Option Back'
setup front 7080 'Option Front'
setup ftpa 7021 'Option TrialFtp'
setup ftpb 7022 'Option TrialFtp'
cat >etc/features/pkg-store.sh <<'EOF'
#!/bin/sh
[ "$1" != password ] || cat >>/run/store.passwords
EOF
chmod +x etc/features/pkg-store.sh
cat >etc/xml/shop.xml <<'EOF'
<axodata>
  <mainmenu level="admin+"><node name="tools"><node name="ftp.reconfigure"/></node></mainmenu>
  <lang name="en"><messages name="menu"><msg name="menu_ftp.reconfigure">A page of FTP</msg></messages></lang>
</axodata>
EOF
