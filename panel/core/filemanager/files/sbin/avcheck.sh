#!/bin/sh
# avcheck.sh REPORT USER COMMAND: runs that line of shell as the user. The report gets its exit status and the beginning
# of what it said, and is there only when it is whole.
# shellcheck disable=SC1091 # inturn.sh lies there in the installation
set -eu
umask 077
. sbin/inturn.sh

# Each scanner has all signatures in memory, more than 1 GB.
await_turn avcheck 2
mkdir -p "$(dirname "$1")"

# The scanner is the user's own process. He can halt it, and would keep the turn if that came with it. Nor does he get the
# environment, for root's cron may have started the panel, with an administrator's passwords.
scan() {
  status=0
  (cd / && nice timeout -s KILL 6h env -i PATH="$PATH" runuser -u "$2" -- sh -c "$3") 2>&1 </dev/null || status=$?
  echo $status >"$1.status"
}
# He can also have it say as much as he likes, which no quota would count.
scan "$@" 9>&- | timeout 361m sh -c 'head -c 300000; exec cat >/dev/null' >"$1.words" 9>&- || :
{
  cat "$1.status"
  head -n 50 "$1.words"
  [ "$(wc -l <"$1.words")" -le 50 ] || echo ...
} >"$1.new"
rm "$1.words" "$1.status"
mv "$1.new" "$1"
