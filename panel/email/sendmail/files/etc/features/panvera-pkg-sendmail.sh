#!/bin/sh
# Sendmail takes mail in, hands it to Dovecot, and sends mail out.
set -eu
. etc/features/common.sh
. etc/features/mail.sh
folders=/etc/tmpfiles.d/panvera-sendmail.conf

if [ "$1" != on ]; then
  service_stop sendmail
  wake_dovecot
  timeout 60 sendmail -q >&2 || true
  keep_queue sendmail /usr/libexec/sendmail/sendmail
  service_stop saslauthd
  rm -f $folders
  retire_tables
  # Debian gives them to Sendmail's user. Postfix would make its maps as that user, and can't even be installed then.
  rm -f /etc/aliases.db
  for file in /etc/mail /etc/aliases; do [ ! -e $file ] || chown root:root $file; done
  # If it is installed again, Debian's part is to open the queue to the sites' scripts.
  [ ! -e /etc/mail/sendmail.conf ] || sed -i 's/^HANDS_OFF=.*/HANDS_OFF="No";/' /etc/mail/sendmail.conf
  exit
fi

etc/features/sendmail/name.sh
printf '[Service]\nExecStartPre=-%s/etc/features/sendmail/name.sh\n' "$PWD" |
  put - /etc/systemd/system/sendmail.service.d/panvera-name.conf
default_certificate
put_once "$mail_cert" /etc/mail/server.crt
put_once "$mail_key" /etc/mail/server.key 600
make_tables sendmail
sed "s|@GREETING@|$(address_name)|g" etc/features/sendmail/sendmail.mc | put - /etc/mail/sendmail.mc 644 root:smmsp
put etc/features/sendmail/submit.mc /etc/mail/submit.mc 644 root:smmsp
sed "s|@PANEL@|$PWD|" etc/features/sendmail/deliver.sh | put - /etc/mail/deliver.sh 755
put etc/features/sendmail/full.pl /etc/mail/full.pl 755
sendmail_configure sendmail
sendmail_configure submit
for table in virtusertable access owners; do
  # As the panel does it: sendmail.mc asks for a suspension by its tag, and "%3" is what follows a name's "+". 65: a key has
  # two lines, and the first one counts.
  etc/features/mail/map.sh "/etc/mail/$table" \
    'sed "/^[^#:]*[[:space:]]550 Account disabled/s/^/Held:/; s/%1@/%1%3@/" "$table" |
      makemap hash "$table" || [ $? = 65 ]' >&2
done
for table in /etc/mail/aliases /etc/aliases; do etc/features/sendmail/newaliases.sh $table >&2; done
# Debian's part makes all maps anew at each start, and lets everybody read the forwards of all boxes. Whoever can read a
# map can also lock it, and Sendmail would wait for him with everybody's mail. Without that part no cron job sends what
# the sites' scripts have written while Sendmail was down, so a daemon does.
keep_copy /etc/mail/sendmail.conf
[ ! -e /etc/mail/sendmail.conf ] || sed -i 's/^HANDS_OFF=.*/HANDS_OFF="Yes";/; s/^MSP_MODE=.*/MSP_MODE="Daemon";/
  s/^MSP_INTERVAL=.*/MSP_INTERVAL="1m";/' /etc/mail/sendmail.conf
rm -f /etc/mail/Makefile
chmod 640 /etc/mail/aliases.db /etc/aliases.db
# As it comes, any user can put a file where another's mail belongs, which then waits in the queue.
chmod 3775 /var/mail
# And write to a file in here, until no daemon has room for its own in /run, and none starts.
printf 'd /run/sendmail 2755 root smmta\nd /run/sendmail/mta 2750 root smmta\n' | put - $folders
! has_systemd || systemd-tmpfiles --create $folders >&2

put etc/features/sendmail/saslauthd /etc/default/saslauthd
put etc/features/sendmail/sasl.conf /etc/mail/sasl/Sendmail.conf.2 640 smmta:smmsp
# Debian's part leaves these two out while the server's name has no address yet, and then nobody can log in to send.
ln -sf /etc/mail/sasl/Sendmail.conf.2 /usr/lib/sasl2/Sendmail.conf
usermod -aG sasl smmta
service_restart saslauthd
restarts_freely sendmail
chmod o+x /usr/libexec/sendmail/sendmail
if is_moving; then echo '@ yes' | makemap hash /etc/mail/moving; fi
bound_guests sendmail '{ 25, 465, 587 }' 60
service_restart sendmail
await listens 25
await test -S /var/run/saslauthd/mux
# That asks there: if an administrator has closed the port, nobody can log in to send.
! service dovecot status >/dev/null 2>&1 || await listens 143

# After a hang-up Sendmail starts anew at once; a restart leaves the port closed for five seconds.
cat <<END
MTA sendmail
path sendmail-newaliases etc/features/sendmail/newaliases.sh /etc/mail/aliases
path sendmail-restart start-stop-daemon -Kq -s HUP -p /run/sendmail/mta/sendmail.pid -n sendmail-mta || service sendmail restart
END
