#!/bin/sh
# Postgrey has unknown senders try again. Exim and Postfix ask it last at RCPT, and take the mail while it is down.
set -eu
. etc/features/common.sh
. etc/features/mail.sh

exim_hook rcpt-last postgrey
postfix_hook policies postgrey
if [ "$1" != on ]; then
  reload_mta
  service_stop postgrey
  exit
fi

for list in clients recipients; do
  put_once /dev/null /etc/postgrey/whitelist_$list
  keep_copy /etc/postgrey/whitelist_$list
done
take_over etc/features/postgrey/default /etc/default/postgrey
socket=$(filter_socket postgrey postgrey)
sed -i -E "s#--(inet|unix)=[^ \"]*#--unix=$socket#" /etc/default/postgrey
put etc/features/postgrey/reload.conf /etc/systemd/system/postgrey.service.d/panvera-reload.conf
restarts_freely postgrey
service_restart postgrey
await test -S "$socket"

if is_on exim; then
  exim_hook rcpt-last postgrey etc/features/postgrey/exim.conf
else
  postfix_hook policies postgrey "check_policy_service { unix:${socket#/var/spool/postfix/}, default_action=DUNNO }"
fi
reload_mta

cat <<END
Greylisting postgrey
path postgrey-restart service postgrey reload || service postgrey restart
END
