# What ./run and ./test share: the packages that the panel needs, and the build. Sourced from the checkout's folder.

say() { printf '\033[1m%s\033[0m\n' "$*"; }
die() { printf '%s\n' "$*" >&2; exit 1; }
# usage FILE: prints the comment at the head of a command, and ends it.
usage() { sed -n '2,${/^#/!q; s/^# //p}' "$1" >&2; exit 2; }

# install_packages WORD...: installs the Debian packages listed in `packages` behind one of the words.
install_packages() {
  local words missing policy
  words=$(IFS='|'; echo "$*")
  missing=$(awk -v w="^($words)\$" '$1 ~ w { print $2 }' packages | while read -r p; do
    dpkg-query -W -f '${db:Status-Status}' "$p" 2>/dev/null | grep -q '^installed$' || echo "$p"; done)
  [ -n "$missing" ] || return 0
  if [ "$(id -u)" != 0 ]; then
    say "Not root, so going on without these packages. To install them: apt-get install" $missing
    return 0
  fi
  say "Installing" $missing
  # A server that a package brings must not start here: the tests start their own, in a system that vanishes. The policy
  # holds for this run of apt only, so it does no harm when a kill leaves it behind.
  policy=/usr/sbin/policy-rc.d
  if [ -e $policy ]; then policy=; else install -m 755 platform/packages/files/etc/dist/policy-rc.d $policy; fi
  export DEBIAN_FRONTEND=noninteractive PANVERA_KEEP_DOWN=yes
  dpkg --configure -a >/dev/null 2>&1 # what a killed run has left
  local get="apt-get -qq -y --no-install-recommends -o DPkg::Lock::Timeout=600"
  $get install $missing >/dev/null 2>&1 || { $get update && $get install $missing >/dev/null; }
  local result=$?
  unset PANVERA_KEEP_DOWN
  [ -z "$policy" ] || rm -f $policy
  ! grep -qx cron <<<"$missing" || update-rc.d cron disable # only a server needs it: ./run switches it on
  [ $result = 0 ] || die "These packages could not be installed. Look at the message above, then run this command again."
}

# build [TARGET...]: compiles into build/, the installation into build/panel.
build() {
  command -v cmake >/dev/null && command -v ninja >/dev/null || die "cmake and ninja are missing: run this command as root, it installs them."
  # Also anew when the checkout was moved.
  [ -f build/build.ninja ] && grep -qxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" build/CMakeCache.txt ||
    cmake --fresh --preset release >/dev/null || die "The build could not be set up: the message above says what is missing."
  # An update is built beside busy sites, and each compiler takes up to 350 MB. Where memory runs out all the same, the kernel
  # is to end a compiler: else it ends the largest program, which is the database server.
  local jobs=${JOBS:-$(awk -v most=$(($(nproc) + 2)) '$1 == "MemAvailable:" { n = int($2 / 350000) }
    END { print n < 1 ? 1 : n < most ? n : most }' /proc/meminfo)}
  ({ echo 1000 >/proc/self/oom_score_adj; } 2>/dev/null; exec nice ninja -C build -j"$jobs" "$@") ||
    die "The build failed: the first error above tells where."
  ninja -C build -t cleandead >/dev/null # a page or library whose source is gone leaves the installation
}
