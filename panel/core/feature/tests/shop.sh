#!/bin/sh
# Makes a few tiny packages the only source of a throwaway system, and describes them to the panel in place of its own.
# Their daemons are listeners on ports of 127.0.0.1. What goes wrong is chosen by files: /run/break-DEB fails the
# maintainer script of that package.
set -eu
shop=/srv/shop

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
  status) exec pgrep -r S,R,D -f '^listener $1' ;;
  stop | restart | force-reload) while pkill -r S,R,D -f '^listener $1'; do sleep 0.05; done ;;
esac
[ \$1 != stop ] || exit 0
cat /etc/$1.port >>/run/$1.ports
perl -MIO::Socket::INET -e '\$s = IO::Socket::INET->new(LocalAddr => "127.0.0.1:\$ARGV[0]", Listen => 9, ReuseAddr => 1)
  or die "port \$ARGV[0]: \$!\n"; \$0 = "listener $1"; exit if fork; while (\$c = \$s->accept) { print \$c "$1"; close \$c }' \$(cat /etc/$1.port)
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
for name in lang-lib lang-back tool store; do deb $name; done
deb lang 'Depends: lang-lib'
deb ftpa-extra 'Depends: ftpa'
deb tool-user 'Depends: tool'
for root in "$shop"/src/*; do dpkg-deb -Znone -b "$root" $shop >/dev/null; done
(cd $shop && dpkg-scanpackages . >Packages 2>/dev/null)
rm -rf /etc/apt/sources.list.d/* /etc/apt/apt.conf.d/* /var/lib/apt/lists/* /usr/sbin/policy-rc.d
echo 'Acquire::Retries 0; Dpkg::Options { "--force-unsafe-io"; };' >/etc/apt/apt.conf.d/trial
printf 'deb [trusted=yes] file:%s ./\ndeb [trusted=yes] file:/nowhere ./\n' $shop >/etc/apt/sources.list

rm etc/features/*.xml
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
  <feature name="db">
    <package name="store" sysname="pkg-store" debs="store"><dbserver name="Store" type="trial" username="boss"/></package>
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
setup ftpa 7021 'TrialFtp a'
setup ftpb 7022 'TrialFtp b'
cat >etc/features/pkg-store.sh <<'EOF'
#!/bin/sh
[ "$1" != password ] || cat >>/run/store.passwords
EOF
chmod +x etc/features/pkg-store.sh
