#!/bin/sh
# SpamAssassin marks spam. Exim asks it at each delivery, the other servers through a milter.
set -eu
. etc/features/common.sh
. etc/features/mail.sh

ours=etc/features/spamassassin
settings=/etc/spamassassin/local.cf

if [ "$1" != on ]; then
  exim_hook delivery spamassassin
  milter_hook 20-spamassassin
  reload_mta
  service_stop spamass-milter
  service_stop spamd
  free_ports spamd
  ! has_systemd || systemctl -q disable --now spamassassin-maintenance.timer 2>/dev/null || true
  exit
fi

# Its rules are of the day on which Debian has built the package. With this key it fetches new ones each day, as Debian
# sets it up where GnuPG was there before it.
keys=/var/lib/spamassassin/sa-update-keys
if [ ! -s $keys/pubring.gpg ] && [ ! -s $keys/pubring.kbx ]; then
  su -s /bin/sh -c "mkdir -p -m 700 $keys &&
    sa-update --gpghomedir $keys --import /usr/share/spamassassin/GPG.KEY" debian-spamd >&2
fi
! has_systemd || systemctl -q enable --now spamassassin-maintenance.timer >&2
if is_on exim; then score=0; else score=-10000; fi
sed "s/__SCORE__/$score/" $ours/panvera.cf | put - /etc/spamassassin/panvera.cf
put_once $ours/spamc.conf /etc/spamassassin/spamc.conf
keep_copy $settings
# What the panel's form shows for a file without that line.
grep -qs '^rewrite_header' $settings || printf '\nrewrite_header\tSubject ****SPAM*****\n' >>$settings
# It stands in each letter that is marked. As it comes, that is "@@CONTACT_ADDRESS@@".
grep -qs '^report_contact' $settings || printf '\nreport_contact\tyour administrator\n' >>$settings
# Each letter would wait three times as long for a name server that is silent.
grep -qs '^rbl_timeout' $settings || printf '\nrbl_timeout\t5\n' >>$settings
take_over $ours/spamd /etc/default/spamd
put $ours/service.conf /etc/systemd/system/spamd.service.d/panvera-service.conf
restarts_freely spamd
# It has five places. With another mail server others ask.
if is_on exim; then clients="Debian-exim, mail"; else clients=spamass-milter; fi
rm -f /etc/panvera-spamd.nft
bound_guests spamd 783 60 '' "$clients"
service_restart spamd
await spamc -d 127.0.0.1 -K

if is_on exim; then
  milter_hook 20-spamassassin
  service_stop spamass-milter
  exim_hook delivery spamassassin $ours/exim.conf
else
  take_over $ours/spamass-milter /etc/default/spamass-milter
  socket=$(filter_socket spamassassin spamass-milter)
  sed -i "s|^SOCKET=.*|SOCKET=$socket|" /etc/default/spamass-milter
  put $ours/milter.conf /etc/systemd/system/spamass-milter.service.d/panvera-restart.conf
  restarts_freely spamass-milter
  service_restart spamass-milter
  await test -S "$socket"
  exim_hook delivery spamassassin
  milter_hook 20-spamassassin "$socket"
fi
reload_mta

cat <<END
path spamassassin-localcf $settings
path spamassassin-restart service spamd restart
END
