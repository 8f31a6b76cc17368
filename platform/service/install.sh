#!/usr/bin/env bash
# install.sh BUILT HOME: lays a built installation over the one that runs. What the panel has written there stays, and
# so does every file outside its programs that an administrator has edited.
set -euo pipefail
built=$(readlink -f "$1")
umask 022
mkdir -p "$2"
cd "$2"
mkdir -p -m 750 var
exec 9>var/install.lock
flock 9

# What each file was when it was installed, by which an edited one is known.
list=var/installed
declare -A was now here
[ ! -f $list ] || while read -r sum file; do was[$file]=$sum; done <$list

# sums FIND-ARGUMENT...: "SUM FILE" for each file and link that is found.
sums() {
  find "$@" -type l -printf 'link:%l %p\n' || true
  find "$@" -type f -exec md5sum {} +
}
while read -r sum file; do now[${file#./}]=$sum; done < <(cd "$built" &&
  sums . \( -path ./var -o -path ./tmp -o -path './etc/panvera*' -o -path './etc/*.cache' \) -prune -o)
[ -n "${now[bin/core]:-}" ] || { echo "There is no panel in $built." >&2; exit 1; }
while read -r sum file; do here[$file]=$sum; done < <(sums "${!now[@]}" "${!was[@]}" -maxdepth 0 2>/dev/null || true)

edited() {
  [[ $1 != @(bin|sbin|lib)/* && -n ${here[$1]:-} && ${here[$1]} != "${was[$1]:-}" ]]
}

# First everything is written aside, so that a full disk leaves the old version whole.
new=var/install.new
rm -rf $new
mkdir $new
trap 'rm -rf $new' EXIT
changed=()
for file in "${!now[@]}"; do
  [ "${here[$file]:-}" != "${now[$file]}" ] || continue
  if ! edited "$file"; then
    changed+=("$file")
  elif [ "${was[$file]:-}" != "${now[$file]}" ]; then
    echo "You have edited $PWD/$file, so it stays. The new one is $built/$file."
  fi
done
[ ${#changed[@]} = 0 ] || tar -C "$built" -cf - "${changed[@]}" | tar -C $new -xmf - --no-same-owner
chmod -R go=rX $new
for file in "${!now[@]}"; do echo "${now[$file]} $file"; done >$new/.list
sync -f .

for file in "${changed[@]}"; do
  [[ $file != */* || -d ${file%/*} ]] || mkdir -p "${file%/*}"
  mv -fT "$new/$file" "$file"
done
for file in "${!was[@]}"; do
  [ -n "${now[$file]:-}" ] || edited "$file" || rm -f "$file"
done
mv -f $new/.list $list

# Where the panel listens: the administrator's from now on.
[ -f etc/webgated.conf ] || printf 'listen {\n\tip *\n\tport 1500\n\tredirect\n}\n' >etc/webgated.conf
