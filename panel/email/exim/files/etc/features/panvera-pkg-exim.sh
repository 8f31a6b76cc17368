#!/bin/sh
# Exim takes mail in, hands it to Dovecot, and sends mail out.
set -eu
. etc/features/common.sh
. etc/features/mail.sh

tables="domains passwd aliases domainips owners whitelist blacklist"
socket=/etc/dovecot/conf.d/99-panvera-exim.conf
halted=/etc/cron.d/panvera-exim

if [ "$1" != on ]; then
  service_stop exim4
  wake_dovecot
  # The boxes first: a host that doesn't answer can take all of a minute.
  for run in -qffl -qff; do timeout 60 exim4 $run >&2 || true; done
  keep_queue exim /usr/sbin/exim4
  # Dovecot doesn't start with a socket whose user is gone.
  rm -f "$socket" $halted
  # shellcheck disable=SC2086
  set_aside /etc/exim4 $tables
  exit
fi

keep_folder log/exim4 2750 Debian-exim adm
default_certificate
put_once "$mail_cert" /etc/exim4/exim.crt
put_once "$mail_key" /etc/exim4/exim.key 640 root:Debian-exim
put $local_cert /etc/exim4/localhost.crt
put $local_key /etc/exim4/localhost.key 640 root:Debian-exim
# shellcheck disable=SC2086
if written_since exim /etc/exim4; then set_aside /etc/exim4 $tables; fi
owners_table /etc/exim4/owners 640 root:Debian-exim
if grep -q ':[0-9]*$' /etc/exim4/owners; then touch var/email.set-aside; fi # an earlier version of the panel had other numbers
for table in $tables dnsbllist; do
  put_once /dev/null "/etc/exim4/$table" 640 root:Debian-exim
  # One that the panel has written while Exim was away is root's alone.
  chgrp Debian-exim "/etc/exim4/$table"
  chmod g+r "/etc/exim4/$table"
done
system_aliases
install -d -m 700 /etc/exim4/ssl
install -d -m 750 /var/spool/exim4
# What a purge of its packages has left there, as letters that wait, is another account's. Letters leave meanwhile.
chown -fhR Debian-exim:Debian-exim /etc/exim4/ssl /var/spool/exim4 || true
# Exim takes no option twice, so those that the administrator has set are left out here. Whoever has it judge letters by their
# signatures keeps these checked.
put_once /dev/null /etc/exim4/local.conf
# Where all mail left by another server before the panel, it goes on to: many clouds let none out otherwise.
if [ ! -e /etc/exim4/exim4.conf ] && [ ! -e /etc/exim4/routers.conf ]; then
  debian=/etc/exim4/update-exim4.conf.conf postfix=/etc/postfix/main.cf login=
  relay=$(sed -nE "/^dc_eximconfig_configtype='(smarthost|satellite)'/,\$ {
    s/^dc_smarthost='([A-Za-z0-9.-]+(::[0-9]+)?)'\$/\1/p }" $debian)
  # Postfix has gone for Exim, which as it comes sends nothing out.
  if grep -q "^dc_eximconfig_configtype='local'" $debian && [ -e $postfix ]; then
    # The last line counts: Debian's file has an empty one, and guides have theirs put behind it.
    setting() { sed -nE "s/[[:blank:]]+\$//; s/^$1[[:blank:]]*=[[:blank:]]*//p" $postfix | tail -n 1; }
    host=$(setting relayhost) table=$(setting smtp_sasl_password_maps)
    relay=$(echo "$host" | sed -nE 's/^\[?([A-Za-z0-9.-]+)\]?(:([0-9]+))?$/\1::\3/; T; s/::$//; p')
    case $table in
    '') ;;
    static:*) login=${table#*:} ;;
    *) login=$(awk -v host="$host" -v name="${relay%%::*}" '$1 == host || $1 == name {
        sub(/^[^ \t]+[ \t]+/, ""); print; exit }' "${table#*:}") || true ;;
    esac
    # Without its log-in that server would refuse all letters for good.
    [ -z "$table" ] || [ -n "$login" ] || relay=
  fi
  # Debian's Postfix proposes "smtp.localhost", and Exim freezes what would come back to this server.
  case $relay in localhost* | *.localhost* | 127.*) relay= ;; esac
  [ -z "$relay" ] || printf '%s\n' "${login#*:}" | etc/features/exim/relay.sh "$relay" "${login%%:*}"
fi
# Where all mail leaves by the provider's server, the log-in there stands in it. As an editor makes the file, every customer
# could read that.
for file in authenticators.conf passwd.client; do
  put_once /dev/null /etc/exim4/$file
  chgrp Debian-exim /etc/exim4/$file
  chmod o= /etc/exim4/$file
done
new=/etc/exim4/panvera/exim4.conf
awk 'FILENAME == ARGV[1] { sub(/^no_/, ""); if (match($0, /^[a-z0-9_]+/)) own[substr($0, 1, RLENGTH)]
    if (/^(acl_smtp_dkim|dmarc_)/) own["dkim_verify_keytypes"]; next }
  /^begin / { split("", own) }
  !more { skip = $2 == "=" && $1 in own }
  { more = /\\$/ }
  !skip' /etc/exim4/local.conf etc/features/exim/exim4.conf | put - $new
# When it refuses the file all the same, the old one stays: with this one nothing would be sent.
exim4 -C $new -bV >/dev/null
# Debian's Exim prefers this file to the one that it generates.
put $new /etc/exim4/exim4.conf
# Each minute there would be two lines for each letter that waits, or is frozen: a day of that can fill the disk. What is
# logged is the administrator's choice.
grep -qs log_selector /etc/exim4/local.conf || printf '\nlog_selector = -retry_defer -skip_delivery\n' >>/etc/exim4/local.conf
# Many a program sends a whole newsletter by one connection, and as it comes Exim refuses each thousandth letter there.
grep -qs smtp_accept_max_per_connection /etc/exim4/local.conf ||
  printf '\nsmtp_accept_max_per_connection = 0\n' >>/etc/exim4/local.conf
# Mail for the boxes that waits in the queue is not to do so for half an hour, nor until some silent hosts have had their
# five minutes each: it has a run of its own. What the administrator has set stays.
if [ -e /etc/default/exim4 ]; then
  keep_copy /etc/default/exim4
  sed -i "s/^QUEUEINTERVAL='30m'/QUEUEINTERVAL='1m'/; s/^QUEUERUNNER='combined'/QUEUERUNNER='separate'/
    s/^SMTPLISTENEROPTIONS=''/SMTPLISTENEROPTIONS='-ql1m'/" /etc/default/exim4
fi

put etc/features/exim/dovecot.conf "$socket"
service_reload dovecot
restarts_freely exim4
# Exim becomes a user of the server to deliver his letters, and a customer can halt that. Five such deliveries would
# keep everybody's deferred mail waiting. They end, and are tried again later.
# And one of its two daemons takes mail in, the other sends on what waits. Where one has crashed, the service seems to run.
put - $halted <<'END'
* * * * * root pkill -KILL --runstates T -x exim4
* * * * * root for pid in /run/exim4/exim.pid /run/exim4/eximqr.pid; do [ ! -e $pid ] || pgrep -F $pid -x exim4 >/dev/null || systemctl try-restart exim4; done
END
chmod o+x /usr/sbin/exim4
if is_moving; then touch /etc/exim4/moving; fi
bound_guests exim4 '{ 25, 465, 587 }' 60
service_restart exim4
await listens 25
await test -S /run/dovecot/auth-exim

cat <<END
MTA exim
path exim-whitelist /etc/exim4/whitelist
path exim-blacklist /etc/exim4/blacklist
path exim-dnsbllist /etc/exim4/dnsbllist
path exim-certdir /etc/exim4/ssl
path exim-restart service exim4 restart
END
