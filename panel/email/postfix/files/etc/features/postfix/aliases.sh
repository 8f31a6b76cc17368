#!/bin/sh
# aliases.sh DOMAINS TABLE: prepares a copy of the aliases for Postfix's map. Each box's entry BOX+DOMAIN is parted in two.
# What leads to domains of this server goes to "BOX+DOMAIN+", which Postfix follows at once and by no way twice; see
# panvera_colleagues in main.cf. The rest it delivers one by one, and notices there when another server sends it back.
set -eu
# With an earlier version's settings Postfix would lose what is parted: they hold until it is set up again.
grep -qs '^virtual_alias_maps *=.*panvera_colleagues' /etc/postfix/main.cf || exit 0
domains=$1
[ -e "$domains" ] || domains=/dev/null # until this mail server is set up
awk -F'[:,][[:blank:]]*' '
  FILENAME == ARGV[1] { here[$1]; next }
  !/^[^#":[:blank:]]+\+[^":]*:/ { print; next }
  {
    near = far = ""
    for (i = 2; i <= NF; ++i)
      if ($i ~ /^[^"@]+@/ && substr($i, index($i, "@") + 1) in here) near = near ", " $i
      else if ($i != "") far = far ", " $i
    if (near != "") print $1 "+: " $1 near
    print $1 ": " (far == "" ? "\"/dev/null\"" : substr(far, 3))
  }' "$domains" "$2" >"$2.new"
cat "$2.new" >"$2" # which keeps its mode
rm "$2.new"
