#!/bin/sh
# The panel's one way to apt-get: one run at a time, no questions, and configuration files stay as they are.
#
#   pkgapt.sh [--keep-down] [ARGUMENT...]
#
# It first finishes what an interrupted run has left; without arguments that is all. With --keep-down no daemon is
# started or restarted: a new one would be open to the network with its stock settings. Only a simulation prints to the
# standard output.
set -eu
var=$(dirname "$0")/../var
policy=/usr/sbin/policy-rc.d
own=$policy.before-panvera

put_policy_back() {
  if ! grep -qs PANVERA_KEEP_DOWN $policy; then
    rm -f $own
  elif [ -e $own ] || [ -L $own ]; then
    mv -f $own $policy
  else
    rm $policy
  fi
}

keep_daemons_down() {
  trap put_policy_back EXIT
  trap 'exit 1' HUP INT TERM
  if [ -e $policy ] || [ -L $policy ]; then cp -a $policy $own; fi
  install -m 755 "$(dirname "$0")/../etc/dist/policy-rc.d" $policy.new
  mv -f $policy.new $policy
  export PANVERA_KEEP_DOWN=yes
}

mkdir -p "$var"
exec 9>"$var/packages.lock"
flock 9
put_policy_back
if [ "${1-}" = --keep-down ]; then
  shift
  keep_daemons_down
fi

# The lock is closed for the programs, or a daemon would inherit it.
# Pattern-Only: a name that no package has is an error, and not a regular expression for others.
apt() {
  apt-get -q -y -o DPkg::Lock::Timeout=600 -o Dpkg::Use-Pty=0 -o APT::Cmd::Pattern-Only=true \
    -o Dpkg::Options::=--force-confdef -o Dpkg::Options::=--force-confold "$@" </dev/null 9>&-
}

export DEBIAN_FRONTEND=noninteractive LC_ALL=C.UTF-8 UCF_FORCE_CONFFOLD=yes NEEDRESTART_SUSPEND=yes
dpkg --force-confdef --force-confold --configure -a >&2 9>&- || true
# Of a package that was being unpacked dpkg knows no more than that, and apt takes it for installed.
half=$(dpkg-query -W -f '${db:Status-Abbrev}${binary:Package}\n' | sed -n 's/^..R//p')
[ -z "$half" ] || apt install --reinstall $half >&2 || true
# Nor does it finish a removal, and apt would set such a package up again.
gone=$(dpkg-query -W -f '${db:Status-Abbrev}${binary:Package}\n' | sed -n 's/^r[HUF]. *//p')
[ -z "$gone" ] || apt remove $gone >&2 || true
[ $# -gt 0 ] || exit 0
case " $* " in
  *" --simulate "*) ;;
  *) exec >&2 ;;
esac
apt "$@"
