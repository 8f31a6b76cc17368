#!/bin/sh
# Asks the server's package manager. Exit status 0 means that there is an answer.
#
#   pkginfo.sh show PACKAGE...     names or patterns: a line for each one that is installed: its name, a tab, its version
#                                  as the software's makers write it, without the "1:" that Debian puts before some
if command -v dpkg-query >/dev/null; then
  show() { dpkg-query -W -f '${db:Status-Status} ${Package}\t${Version}\n' "$@" 2>/dev/null | sed -n 's/\t[0-9]*:/\t/; s/^\(installed\|triggers-[a-z]*\) //p' | grep .; }
else
  show() { rpm -qa --qf '%{NAME}\t%{VERSION}-%{RELEASE}\n' "$@" | grep -P '\t'; }
fi
case $1 in
  show) shift; show "$@" ;;
  *) echo "unknown question: $1" >&2; exit 2 ;;
esac
