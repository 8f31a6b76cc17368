#!/bin/sh
# acmehook.sh begin|done|failed TYPE NAME TOKEN ANSWER: uacme calls it for each challenge of the authority.
set -eu
method=$1 type=$2 name=$3 token=$4 answer=$5
[ "$type" = http-01 ] || exit 1
case $token in '' | *[!A-Za-z0-9_-]*) exit 1 ;; esac
case $name in '' | *[!A-Za-z0-9.-]*) exit 1 ;; esac # curl takes "[1-9999999]" for as many hosts

challenge() { sbin/axoctl -m panvera letsencrypt_challenge file_name="$token" "$@"; }

# The authority has reached the name. Behind some routers a server never gets an answer from itself.
if [ "$method" = 'done' ] && [ -n "${ACME_SILENT-}" ]; then
  : >"$ACME_SILENT"
  echo "$ACME_CUSTOMER" >"var/letsencrypt/proved/$(echo "$name" | sha256sum | cut -c -64)"
fi
[ "$method" = begin ] || { challenge action=delete >/dev/null; exit; }
challenge action=create content="$answer"

# The authority asks once, and the web servers may not have read a new site or alias yet. Whether the name leads here
# is still for the authority to say: from outside it may look different. While nginx reads its files anew, those of its
# processes that don't know them yet answer beside the others for a moment.
#
# The name may lead to a customer's own server, and that on to where only root gets an answer.
until=$(($(date +%s) + 15))
while [ "$(date +%s)" -lt $until ]; do
  got=$(setpriv --reuid nobody --regid nogroup --clear-groups curl -sfkL -m 3 --max-redirs 3 --proto-redir =http,https \
    "http://$name/.well-known/acme-challenge/$token" | head -c 200)
  [ "$got" != "$answer" ] || { sleep 1; exit 0; }
  sleep 1
done
[ -z "${ACME_SILENT-}" ] || echo "$name" >>"$ACME_SILENT"
