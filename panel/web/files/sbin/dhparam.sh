#!/bin/sh
# Writes the Diffie-Hellman parameters that the web servers use. They are a published group (RFC 7919): a search for
# primes of one's own takes minutes, and is no safer.
set -eu

target=/etc/ssl/certs/dhparam4096.pem
new=$(mktemp "$target.XXXXXX")
trap 'rm -f "$new"' EXIT

openssl genpkey -genparam -algorithm DH -pkeyopt group:ffdhe4096 -out "$new"
chmod 644 "$new"
mv "$new" "$target" # a server never reads half of the file
