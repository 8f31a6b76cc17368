#!/bin/sh
# Mail is signed by Exim itself, and for the other servers by OpenDKIM. The keys are the same for all.
set -eu
. etc/features/common.sh
. etc/features/mail.sh

keys=/etc/opendkim/keys

# Exim would go on signing with keys that it can read.
if [ "$1" != on ]; then
  milter_hook 90-opendkim
  postfix_hook signers 90-opendkim
  reload_mta
  service_stop opendkim
  [ ! -d $keys ] || chown -hR root:root $keys
  exit
fi

if is_on exim; then account=Debian-exim; else account=opendkim; fi
install -d /etc/opendkim
install -d -m 750 -o root -g $account $keys
find $keys -mindepth 1 -maxdepth 1 -type f -exec chown -h $account:$account {} +

if is_on exim; then
  milter_hook 90-opendkim
  service_stop opendkim
  # Nobody keeps them up now.
  for table in /etc/opendkim/KeyTable /etc/opendkim/SigningTable; do [ ! -e $table ] || mv -f $table $table.old; done
else
  # A line for each key that was made under Exim.
  for record in "$keys"/*.txt; do
    [ -e "$record" ] || continue
    domain=$(basename "$record" .txt) selector=$(sed 's/\._domainkey.*//; q' "$record")
    echo "$selector._domainkey.$domain $domain:$selector:$keys/$domain.private"
  done | put_once - /etc/opendkim/KeyTable
  sed -nE 's/^([^# ]+) ([^:]+):.*/\2 \1/p' /etc/opendkim/KeyTable | put_once - /etc/opendkim/SigningTable
  put etc/features/opendkim/own-domain.lua /etc/opendkim/own-domain.lua
  take_over etc/features/opendkim/opendkim.conf /etc/opendkim.conf
  # Earlier versions hadn't these lines.
  for line in 'SignHeaders *,+list-unsubscribe-post' 'On-Default accept'; do
    grep -qi "^${line%% *}" /etc/opendkim.conf || echo "$line" >>/etc/opendkim.conf
  done
  socket=$(filter_socket opendkim opendkim)
  sed -i "s|^Socket[[:space:]].*|Socket			local:$socket|" /etc/opendkim.conf
  restarts_freely opendkim
  # Root would write the number of the process into a folder of this account's.
  printf '[Service]\nUser=opendkim\n' | put - /etc/systemd/system/opendkim.service.d/panvera-user.conf
  service_restart opendkim
  await test -S "$socket"
  # The last one: what a filter changes after it breaks the signature.
  milter_hook 90-opendkim "$socket"
  if is_on postfix; then
    postfix_hook signers 90-opendkim "unix:${socket#/var/spool/postfix/}"
    chgrp opendkim /etc/mail/owners
  fi
  reload_mta
fi

cat <<END
path opendkim-keyspath $keys
path opendkim-genkey $(command -v opendkim-genkey)
path opendkim-srvc service opendkim
END
