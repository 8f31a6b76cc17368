#!/bin/sh
# Asks the server's package manager. Exit status 0 means that there is an answer.
#
#   pkginfo.sh show PACKAGE...     names or patterns: a line for each one that is installed: its name, a tab, its version
#                                  as the software's makers write it, without the "1:" that Debian puts before some
#   pkginfo.sh kept                the same for all packages that are to stay, also while they are being upgraded
#   pkginfo.sh content PACKAGE     its files, one in a line
#   pkginfo.sh list -i [PATTERN]   the installed packages whose names match the extended regular expression, if any
#   pkginfo.sh contentmask PATTERN for each of those a line "package: NAME", and then its files
#   pkginfo.sh rdepend PACKAGE     the installed packages that depend on it
if command -v dpkg-query >/dev/null; then
  show() { dpkg-query -W -f '${db:Status-Status} ${Package}\t${Version}\n' "$@" 2>/dev/null | sed -n 's/\t[0-9]*:/\t/; s/^\(installed\|triggers-[a-z]*\) //p' | grep .; }
  kept() { dpkg-query -W -f '${db:Status-Want} ${db:Status-Status} ${Package}\t${Version}\n' | sed -n 's/\t[0-9]*:/\t/; s/^\(install\|hold\) \(installed\|unpacked\|half-[a-z]*\|triggers-[a-z]*\) //p' | grep .; }
  content() { dpkg-query -L -- "$1"; }
  # One run for all: an empty line parts the packages' lists.
  contents() { dpkg-query -L -- "$@" | awk -v names="$*" 'BEGIN { split(names, name); print "package: " name[++n] }
    { print $0 == "" ? "package: " name[++n] : $0 }'; }
  rdepend() {
    all=$(dpkg-query -W -f '${db:Status-Status} ${Package} ,${Depends},${Pre-Depends}\n') || return
    echo "$all" | awk -v named="$1" '$1 != "not-installed" && $1 != "config-files" {
      n = split($0, needs, / *[,|] */)
      for (i = 2; i <= n; i++) { sub(/[ :(].*/, "", needs[i]); if (needs[i] == named) { print $2; next } }
    }'
  }
else
  show() { rpm -qa --qf '%{NAME}\t%{VERSION}-%{RELEASE}\n' "$@" | grep -P '\t'; }
  kept() { show; }
  content() { rpm -ql -- "$1"; }
  contents() { for package; do echo "package: $package" && content "$package" || return; done; }
  rdepend() { rpm -q --quiet -- "$1" && { rpm -q --qf '%{NAME}\n' --whatrequires -- "$1" | grep -v '^no package' || true; }; }
fi
list() {
  all=$(show '*') || return
  echo "$all" | cut -f1 | grep -E -e "$1" || [ $? = 1 ]
}
case $1 in
  show) shift; show "$@" ;;
  kept) kept ;;
  content) content "$2" ;;
  list) list "${3-}" ;;
  contentmask)
    packages=$(list "$2") || exit
    # shellcheck disable=SC2086  # one word for each
    [ -z "$packages" ] || contents $packages ;;
  rdepend) rdepend "$2" ;;
  *) echo "unknown question: $1" >&2; exit 2 ;;
esac
