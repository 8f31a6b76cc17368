#!/usr/bin/env bash
# install.sh BUILT HOME: lays a built installation over the one that runs. What the panel has written there stays, and
# so does every file outside its programs that an administrator has edited.
set -eu
built=$(readlink -f "$1")
umask 022
mkdir -p "$2"
cd "$2"
mkdir -p -m 750 var
exec 9>var/install.lock
flock 9

# What each file was when it was installed, by which an edited one is known.
list=var/installed
declare -A was now
[ ! -f $list ] || while read -r sum file; do was[$file]=$sum; done <$list

sum() {
  if [ -L "$1" ]; then echo "link:$(readlink "$1")"; elif [ -f "$1" ]; then md5sum <"$1" | cut -c1-32; fi
}
edited() {
  [[ $1 != @(bin|sbin|lib)/* && -n $2 && $2 != "${was[$1]:-}" ]]
}

# First everything is written aside, so that a full disk leaves the old version whole.
new=var/install.new
rm -rf $new
mkdir $new
trap 'rm -rf $new' EXIT
changed=()
while read -r file; do
  now[$file]=$(sum "$built/$file")
  here=$(sum "$file")
  [ "$here" != "${now[$file]}" ] || continue
  if edited "$file" "$here"; then
    [ "${was[$file]:-}" = "${now[$file]}" ] || echo "You have edited $PWD/$file, so it stays. The new one is $built/$file."
    continue
  fi
  mkdir -p "$(dirname "$file")"
  cp -P "$built/$file" $new/${#changed[@]}
  [ -L "$built/$file" ] || chmod go=rX $new/${#changed[@]}
  changed+=("$file")
done < <(cd "$built" && find . \( -path ./var -o -path ./tmp -o -path './etc/panvera*' -o -path './etc/*.cache' \) -prune \
  -o ! -type d -printf '%P\n' | sort)
for file in "${!now[@]}"; do echo "${now[$file]} $file"; done >$new/list
sync -f .

for number in "${!changed[@]}"; do mv -fT "$new/$number" "${changed[$number]}"; done
for file in "${!was[@]}"; do
  [ -n "${now[$file]:-}" ] || edited "$file" "$(sum "$file")" || rm -f "$file"
done
mv -f $new/list $list

# Where the panel listens: the administrator's from now on.
[ -f etc/webgated.conf ] || printf 'listen {\n\tip *\n\tport 1500\n\tredirect\n}\n' >etc/webgated.conf
