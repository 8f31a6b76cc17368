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
  exit
fi

put $ours/panvera.cf /etc/spamassassin/panvera.cf
keep_copy $settings
# What the panel's form shows for a file without that line.
grep -qs '^rewrite_header' $settings || printf '\nrewrite_header\tSubject ****SPAM*****\n' >>$settings
take_over $ours/spamd /etc/default/spamd
put $ours/stop.conf /etc/systemd/system/spamd.service.d/panvera-stop.conf
restarts_freely spamd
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
