#!/bin/sh
# For each name two lines, "STATE PASSWORD SHELL": what the panel says of the account, and what the server has.
# The second also names his jobs, and whatever else is amiss. Both are empty for a name that nobody knows.
for name; do
  printf '%s\n' "$(sqlite3 -separator ' ' etc/panvera.db "SELECT active, safepasswd, shell FROM users
    WHERE name='$name' AND level<>29")"
  if ! account=$(getent passwd "$name"); then
    printf '%s\n' "$(getent group "$name"; ls -d /var/www/"$name" /var/spool/cron/crontabs/"$name" 2>/dev/null)"
    continue
  fi
  shadow=$(getent shadow "$name" | cut -d: -f2,8)
  case $shadow in
  !*:1) state=off mark='### ' ;;
  [!!]*:) state=on mark= ;;
  *) state="half($shadow)" ;;
  esac
  hash=${shadow%:*}
  printf '%s' "$state ${hash#!} ${account##*:}"
  if [ "$(id -u "$name")" != 0 ]; then
    [ "$(stat -c %U:%G /var/www/"$name" /var/www/"$name"/data | xargs) $(id -nG "$name")" = \
      "$name:axohomes $name:$name $name axosecure" ] || printf ' homeless'
    case $(grep true /var/spool/cron/crontabs/"$name" 2>/dev/null) in
    '') ;;
    "$mark"5*) printf ' jobs' ;;
    *) printf ' wrong jobs' ;;
    esac
  fi
  echo
done
find /var/www var/userconf -name '*.todelete.*' 2>/dev/null
# The end of his connections may come a second later.
grep -rLs pkill var/unfinished || true
