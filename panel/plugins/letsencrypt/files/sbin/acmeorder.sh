#!/bin/sh
# acmeorder.sh ID URL CUSTOMER: gets the certificate of a row of letsencrypt_ssl from the authority with that directory,
# and tells the panel what came of it. The panel starts it as a long task, one at a time for each customer, whom it names
# by his account's number.
# shellcheck disable=SC1091,SC2154 # inturn.sh lies there in the installation, and sets `turn`
set -eu
cd "$(dirname "$0")/.."
. sbin/inturn.sh
id=$1 url=$2
home=var/letsencrypt
tried=$home/tried.$3 # is there when the customer's last order hasn't succeeded
proved=$home/proved # the hook writes there who has proved a name last, under the name's sum

step() {
  step=$1
  shift
  sbin/axoctl -m panvera "letsencrypt.order.$step" elid="$id" "$@"
}
# It keeps each answer in memory, and one without an end would take all that the server has.
client() (
  ulimit -v 1000000
  LC_ALL=C timeout --foreground 900 uacme -c "$account" -a "$url" "$@"
)

# Without the names in `silent`.
order() {
  step begin without="$silent" >"$work/reply" || { cat "$work/reply"; return 1; }
  sed -n 's/^request: //p' "$work/reply" | base64 -d >"$work/cert.csr"
  [ -s "$work/cert.csr" ] || { ! grep -q '^refused' "$work/reply"; return; }
  # The server has one account, whose key uacme keeps there. For weeks the authority asks for no other proof of a name.
  # But what another customer has proved may lead elsewhere by now, so this one needs an account of his own for it.
  account=$home
  for name in $(sed -n 's/^names: //p' "$work/reply"); do
    by=$proved/$(echo "$name" | sha256sum | cut -c -64)
    [ ! -e "$by" ] || [ "$(cat "$by")" = "$ACME_CUSTOMER" ] || account=$home/account.$ACME_CUSTOMER
  done
  mkdir -p "$account"
  # Two orders that find no key would each make one.
  exec 7>"$account/lock"
  flock 7
  # A kill or a full disk can leave it empty, and no order would succeed any more.
  [ -s "$account/private/key.pem" ] || rm -f "$account/private/key.pem"
  # Asked each time, for the authority may be another one now.
  client -y new >"$work/reply" 2>&1 || grep -q 'already exists' "$work/reply" || { cat "$work/reply"; return 1; }
  exec 7>&-
  # uacme gives up at a kind of proof without a token, such as dns-persist-01, if it stands before ours. But authorities
  # mix them anew each time, and what is proved stays so.
  tries=30
  until client -h sbin/acmehook.sh issue "$work/cert.csr" >"$work/reply" 2>&1; do
    tries=$((tries - 1))
    grep -q '^uacme: failed to parse challenge' "$work/reply" && [ $tries -gt 0 ] || { cat "$work/reply"; return 1; }
    sleep 1
  done
  step 'done' crt="$(cat "$work/cert-cert.pem")" without="$silent"
}

# A name that has given no answer, neither to the hook nor to the authority, is left out of the next try. Each ends at
# the first such name.
orders() {
  silent=
  until order; do
    [ -s "$ACME_SILENT" ] || return
    silent="$silent $(sort -u "$ACME_SILENT" | tr '\n' ' ')"
    : >"$ACME_SILENT"
  done
}

umask 077
# Authorities take some hundred orders of an account in three hours, and one customer must not use them up by orders
# that fail, or that he begins again and again.
for _ in $(seq 60); do
  [ -n "$(find "$tried" -newermt '1 minute ago' 2>/dev/null)" ] || break
  sleep 1
done
await_turn letsencrypt 8
work=$home/order$turn
rm -rf "$work"
mkdir -p "$work" $proved
touch "$tried"
export ACME_CUSTOMER="$3" ACME_SILENT="$PWD/$work/silent" # for the hook
: >"$ACME_SILENT"
failed() { step failed output="$(tail -c 8000 "$work/log" | tr -cd '\n -~')" "$@"; }
if ! orders >"$work/log" 2>&1; then
  # One that was issued and can't be kept, as on a full disk, is ordered again the next day: there are five in a week.
  if [ "$step" = 'done' ]; then failed unused=on; else failed; fi
elif ! step use >"$work/log" 2>&1; then
  failed unused=on
else
  rm -f "$tried"
fi
rm -rf "$work"
