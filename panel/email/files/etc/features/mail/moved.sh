#!/bin/sh
# The panel has written all domains and boxes for a new mail server: from now on that refuses for good whom it doesn't
# know, and looks again at the mail that has come from this server's programs. See is_moving in mail.sh.
# Several may have left their mark, after a change that failed: one that doesn't run now keeps nobody's mail waiting.
set -eu
sleep 5 # servers read their tables some seconds after a change
[ ! -s var/email.set-aside ] || exit 0 # the next change has begun
if [ -e /etc/exim4/moving ]; then
  rm -f /etc/exim4/moving
  exim4 -qff >/dev/null 2>&1 &
fi
# Debian leaves its main.cf when it is removed, and this has to be done there once it is back.
if [ -e /etc/postfix/moving ] && [ -x /usr/sbin/postconf ]; then
  postconf -X soft_bounce
  if postfix reload; then postsuper -r ALL incoming active deferred || true; fi # what is held stays so
  rm -f /etc/postfix/moving
fi
if [ -e /etc/mail/moving.db ]; then
  rm -f /etc/mail/moving.db
  sendmail -Ac -q >/dev/null 2>&1 &
fi
