# shellcheck shell=sh
# Where the two name servers keep the panel's zones, and how zones move from one to the other. src/dns/server.cpp names
# the same places.

# places SERVER: sets statements, zones, slaves and group.
places() {
  if [ "$1" = bind ]; then
    statements=/etc/bind/named.conf.local zones=/etc/bind/zones slaves=/var/cache/bind group=bind
  else
    statements=/etc/powerdns/named.conf zones=/etc/powerdns/zones slaves=/var/lib/powerdns/zones.slave.d group=pdns
  fi
}

# unstated: of the files or statements that it reads, those whose file the server doesn't know. With a double it wouldn't start,
# and an administrator's own statement can have "Example.com.", but names the file too.
unstated() {
  awk -F'"' -v statements="$statements" '
    function file(path) { sub(/.*\//, "", path); return tolower(path) }
    BEGIN { while ((getline <statements) > 0) for (i = 2; i <= NF; i += 2) known[file($i)] }
    !(file(NF > 1 ? $4 : $0) in known)'
}

# take_zones SERVER OTHER: makes the server's folders, and moves the panel's zones from the other server into them. The
# old ones go last, so a run that was cut off can be repeated. Slave zones are fetched anew.
take_zones() (
  exec 9>>var/dns.lock
  flock 9
  places "$2"
  old_statements=$statements old_zones=$zones old_slaves=$slaves
  places "$1"
  # Customers have accounts on this server, and must not read each other's zones.
  install -d -m 750 -o root -g "$group" "$zones" "$zones/signed"
  # It has another number once the package was purged and has come back. Somebody may be saving a zone meanwhile.
  chgrp -fhR "$group" "$zones" || true
  put_once /dev/null "$statements"
  [ -e "$old_statements" ] || exit 0

  work=$(mktemp -d)
  trap 'rm -rf "$work"' EXIT
  # Ours are the files that say so, and the slave statements that stand in one line as the panel writes them.
  [ ! -d "$old_zones" ] ||
    find "$old_zones" -maxdepth 1 -type f -exec grep -l '^; The panel writes this file' {} + >"$work/files" || true
  touch "$work/files"
  slave="^zone \"[^\"]*\" { type slave; file \"$old_slaves/[^\"]*\"; masters {[^}]*}; };\$"
  {
    sed "s|.*/||; h; s|%2F|/|g; G; s|\(.*\)\n\(.*\)|zone \"\1\" { type master; file \"$zones/\2\"; };|" "$work/files"
    sed -n "\|$slave|s|\"$old_slaves/|\"$slaves/|p" "$old_statements"
  } >"$work/coming"
  [ -s "$work/coming" ] || exit 0

  xargs -r -d '\n' -a "$work/files" install -m 640 -o root -g "$group" -t "$zones"
  unstated <"$work/coming" | cat "$statements" - >"$work/new"
  put "$work/new" "$statements" 644 "root:$group"
  awk -F'"' -v coming="$work/coming" 'FILENAME == coming { gone[$2]; next } !(/^zone .* };$/ && $2 in gone)' \
    "$work/coming" "$old_statements" >"$work/old"
  put "$work/old" "$old_statements"
  xargs -r -d '\n' -a "$work/files" rm -f
)

# state_zones SERVER: names those of the panel's zones to the server that it doesn't know. A purge of its package takes the
# statements, and leaves the files.
state_zones() (
  exec 9>>var/dns.lock
  flock 9
  places "$1"
  missing=$(find "$zones" -maxdepth 1 -type f -exec grep -l '^; The panel writes this file' {} + | unstated |
    while read -r file; do
      name=${file##*/}
      [ ! -f "$zones/signed/$name" ] || file=$zones/signed/$name
      printf 'zone "%s" { type master; file "%s"; };\n' "$(printf %s "$name" | sed 's|%2F|/|g')" "$file"
    done)
  [ -z "$missing" ] || { awk 1 "$statements" && echo "$missing"; } | put - "$statements" 644 "root:$group"
)
