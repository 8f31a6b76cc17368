#!/usr/bin/env bash
# install.sh BUILT HOME: lays a built installation over the one that runs. What the panel has written there stays, and
# so does every file outside its programs that an administrator has edited.
# install.sh --finish HOME: puts the rest of a new version in place, if a kill has stopped that halfway.
set -euo pipefail
[ "$1" = --finish ] || built=$(readlink -f "$1")
umask 022
mkdir -p "$2"
cd "$2"
mkdir -p -m 750 var
exec 9>var/install.lock
flock 9

# A new version is first written to $new, so that a full disk leaves the old one whole. Complete, it is called $next, and
# takes only renames: they can be begun again.
new=.update.new next=.update
rm -rf $new
finish() {
  [ -d $next ] || return 0
  xargs -rd '\n' rm -f <$next/gone || true # where a folder has come into a file's place it stays
  mapfile -t folders < <(cd $next/files && find . -type d)
  for folder in "${folders[@]}"; do
    [ -d "$next/files/$folder" ] || continue # it went with the one around it
    if [ ! -d "$folder" ]; then
      clear_way "$folder"
      mv -T "$next/files/$folder" "$folder"
      continue
    fi
    find "$next/files/$folder" -maxdepth 1 ! -type d -printf '%f\n' | while read -r file; do
      [ ! -d "$folder/$file" ] || [ -L "$folder/$file" ] || clear_way "$folder/$file"
    done
    find "$next/files/$folder" -maxdepth 1 ! -type d -exec mv -ft "$folder" {} +
  done
  [ ! -f $next/installed ] || mv -f $next/installed var/installed
  mv $next $new
  rm -rf $new
}
# A folder of the last version can be a file now, and a file a folder. What an administrator has there stays beside it.
clear_way() {
  if [ -e "$1" ] || [ -L "$1" ]; then rmdir "$1" 2>/dev/null || mv -T --backup=numbered "$1" "$1.old"; fi
}
finish
[ "$1" != --finish ] || exit 0

# What each file was when it was installed, by which an edited one is known.
declare -A was now here
[ ! -f var/installed ] || while read -r sum file; do was[$file]=$sum; done <var/installed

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

trap 'rm -rf $new' EXIT
mkdir -p $new/files
changed=()
for file in "${!now[@]}"; do
  echo "${now[$file]} $file" >&3
  [ "${here[$file]:-}" != "${now[$file]}" ] || continue
  if ! edited "$file"; then
    changed+=("$file")
  elif [ "${was[$file]:-}" != "${now[$file]}" ]; then
    echo "You have edited $PWD/$file, so it stays. The new one is $built/$file."
  fi
done 3>$new/installed
for file in "${!was[@]}"; do
  [ -z "${now[$file]:-}" ] || continue
  if ! edited "$file"; then
    echo "$file" >&3
  else
    echo "You have edited $PWD/$file, so it stays. The new version has no such file."
  fi
done 3>$new/gone
[ ${#changed[@]} = 0 ] || tar -C "$built" -cf - "${changed[@]}" | tar -C $new/files -xmf - --no-same-owner
chmod -R go=rX $new/files
sync -f .
mv $new $next
finish

# Where the panel listens: the administrator's from now on. Another panel may have the usual port.
[ -f etc/webgated.conf ] || {
  port=1500
  # Downwards: customers' programs may open those above, also before the panel does.
  while grep -qs "^ *[0-9]*: [0-9A-F]*:$(printf %04X $port) [0-9A-F:]* 0A " /proc/net/tcp{,6}; do port=$((port - 1)); done
  addresses=('*') # of IPv4; some servers have none, or only Docker's or a private network's
  case $(ip -4 route show default):$(hostname -I) in :*:*) addresses+=(::) ;; esac
  printf "listen {\n\tip %s\n\tport $port\n\tredirect\n}\n" "${addresses[@]}" >etc/webgated.conf
}
