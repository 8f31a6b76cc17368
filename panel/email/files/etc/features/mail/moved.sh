#!/bin/sh
# The panel has written all domains and boxes for a new mail server: from now on that refuses for good whom it doesn't
# know, and looks again at the mail that has come from this server's programs. See is_moving in mail.sh.
set -eu
sleep 5 # servers read their tables some seconds after a change
[ ! -s var/email.set-aside ] || exit 0 # the next change has begun
if [ -e /etc/exim4/moving ]; then
  rm /etc/exim4/moving
  exim4 -qff >/dev/null 2>&1 &
fi
if [ -e /etc/postfix/moving ]; then
  postconf -X soft_bounce
  postfix reload
  postsuper -r ALL
  rm /etc/postfix/moving
fi
if [ -e /etc/mail/moving.db ]; then
  rm /etc/mail/moving.db
  sendmail -Ac -q >/dev/null 2>&1 &
fi
