#!/bin/sh
# Postfix takes mail in, hands it to Dovecot, and sends mail out.
set -eu
. etc/features/common.sh
. etc/features/mail.sh

socket=/etc/dovecot/conf.d/99-panvera-postfix.conf

if [ "$1" != on ]; then
  wake_dovecot
  if postqueue -f >&2; then sleep 5; fi
  service_stop postfix@-
  service_stop postfix
  postfix stop >&2 || true # an administrator may have started it by hand
  keep_queue postfix /usr/sbin/postdrop
  # Dovecot doesn't start with a socket whose user or folder is gone.
  rm -f "$socket" /etc/postfix/domainips
  [ ! -e /etc/postfix/master.cf ] || sed -i '/^smtp_[^[:space:]]*\tunix .*syslog_name=postfix-/d' /etc/postfix/master.cf
  retire_tables
  exit
fi

default_certificate
# Sendmail leaves a package behind, which takes two of these tables and all maps along when somebody purges it. So that
# is done now.
if [ -e /var/lib/dpkg/info/sendmail-base.postrm ]; then
  for table in access local-host-names; do
    [ ! -e "/etc/mail/$table" ] || cp -p "/etc/mail/$table" "/etc/mail/$table.kept"
  done
  sbin/pkgapt.sh --keep-down purge -- sendmail-base
fi
for table in /etc/mail/*.kept; do [ ! -e "$table" ] || mv -f "$table" "${table%.kept}"; done
make_tables postfix
put_once /dev/null /etc/postfix/domainips
put_once /usr/share/postfix/main.cf.debian /etc/postfix/main.cf
for file in main.cf master.cf; do keep_copy "/etc/postfix/$file"; done
# Else whoever adds a filter of his own to smtpd_milters finds out when an update has taken it away.
grep -q Panvera /etc/postfix/main.cf ||
  sed -i "1i # Panvera's settings are written anew with each update. Write what you change here also into\\n\
# /etc/postfix/local.cf: its lines are then put in again." /etc/postfix/main.cf
# An earlier version of the panel hadn't the option; see main.cf.
sed -i 's/\(postfix-[^ ]*\) \(-o smtp_bind_address6=\)/\1 -o smtp_address_preference=ipv6 \2/' /etc/postfix/master.cf
etc/features/postfix/maps.sh /etc/mail/owners /etc/mail/virtusertable /etc/mail/aliases >&2
# As the panel does it: a ban that stands behind a suspension goes on to hold. See main.cf.
etc/features/mail/map.sh /etc/mail/access 'postmap "$table"
  awk "/^[^#].*550 Account disabled/ { held[\$1]; next } \$1 in held { print \"from:\" \$0 }" "$table" |
    postmap -i "$table"' >&2
etc/features/postfix/senders.sh /etc/mail/owners /etc/mail/virtusertable /etc/mail/senders >&2
etc/features/mail/map.sh /etc/aliases 'postalias "$table"' >&2
# Whoever can read a map can lock it, and Postfix would wait for him with everybody's mail.
chmod 640 /etc/aliases.db

cat $local_key $local_cert | put - /etc/postfix/localhost.pem 600
etc/features/postfix/certificates.sh >&2
host=$(hostname)
case $host in *.*) ;; *) host=$(hostname -f) || host=$(hostname) ;; esac
smtpd="inet n - y - - smtpd -o smtpd_client_restrictions=permit_sasl_authenticated,reject"
postconf -M submission/inet 2>/dev/null | grep -q . ||
  postconf -M "submission/inet=submission $smtpd -o smtpd_tls_security_level=encrypt"
postconf -M submissions/inet smtps/inet 2>/dev/null | grep -q . ||
  postconf -M "submissions/inet=submissions $smtpd -o smtpd_tls_wrappermode=yes"
# As it comes, a hundred slow hosts to which one customer writes keep everybody's letters here.
postconf -F lmtp/unix/process_limit=400 smtp/unix/process_limit=500
# Reports on deliveries go through a service of their own, for panvera_reports and panvera_rounds in main.cf.
# An administrator's filter for sites' letters would refuse to return what it dislikes.
postconf -M 'reports/unix=reports unix n - y - 0 cleanup -o header_checks=$panvera_reports -o body_checks=$panvera_rounds'
# And neither these nor sites' letters, whose size has been looked at before, are too large here: what can't be returned is
# tried again each minute, for ever.
postconf -P reports/unix/non_smtpd_milters= reports/unix/message_size_limit=0
# What sites and jobs send goes through another one, which has it signed; see panvera_account in main.cf. Where an
# administrator has checks or filters of his own for it, or none by receive_override_options, these count, and nothing is
# signed here: without that check anybody could name another account.
postconf -M 'sites/unix=sites unix n - y - 0 cleanup'
postconf -P 'sites/unix/header_checks=$panvera_account' sites/unix/nested_header_checks= \
  sites/unix/milter_macro_daemon_name=sites 'sites/unix/non_smtpd_milters=$panvera_signers' \
  sites/unix/message_size_limit=0 \
  'pickup/unix/cleanup_service_name=${{$receive_override_options$header_checks$non_smtpd_milters}=={}?{sites}:{cleanup}}'
for service in trace bounce defer; do
  postconf -P $service/unix/cleanup_service_name=reports $service/unix/internal_mail_filter_classes=bounce
done
# Once Postfix is set up these are the administrator's.
kept='inet_interfaces|message_size_limit|myhostname'
[ -n "$(postconf -h panvera_users 2>/dev/null)" ] || kept=none
[ -z "$(postconf -n smtp_helo_name)" ] || kept="$kept|smtp_helo_name"
greeting=$(address_name)
greeting=${greeting:-$host}
# As the panel does it: the letters of a domain by which an administrator has called the server since aren't its own.
# Debian's Sendmail has put the server's name into the first of these files.
! { grep -qixF "$host" /etc/mail/local-host-names &&
  awk '{ print $1 }' /etc/mail/virtusertable | grep -qixF "@$host"; } || host=server.$host
# In one call: each waits until the last change of main.cf is a second old.
{
  sed '/^#/d; /^$/d' etc/features/postfix/main.cf | sed -z 's/\n  */ /g' | grep -vE "^($kept) ="
  postfix_filters milters
  postfix_filters policies
  postfix_filters signers
  echo "panvera_host = $host"
  echo "panvera_greeting = \${{\$myhostname} == {$host} ? {$greeting} : {\$myhostname}}"
  [ -n "$(postconf -h smtpd_tls_cert_file smtpd_tls_chain_files)" ] ||
    printf '%s\n' "smtpd_tls_cert_file = $mail_cert" "smtpd_tls_key_file = $mail_key" "smtpd_tls_security_level = may" \
      "smtp_tls_security_level = may"
  case $(postconf -h tls_server_sni_maps) in
    '' | "inline:{localhost=/etc/postfix/localhost.pem}") echo "tls_server_sni_maps = hash:/etc/postfix/certificates" ;;
  esac
} | xargs -d '\n' postconf -e
[ ! -e /etc/postfix/local.cf ] ||
  sed '/^#/d; /^$/d' /etc/postfix/local.cf | sed -z 's/\n[ \t]\+/ /g' | xargs -rd '\n' postconf -e
# Earlier versions'. One had raised Postfix's own bounds.
old=$(sed -En 's/^(panvera_(unknown|led|led_on|lost|back|colleagues)) *=.*/\1/p' /etc/postfix/main.cf)
case $old in *colleagues*) old="$old virtual_alias_expansion_limit duplicate_filter_limit" ;; esac
# shellcheck disable=SC2086
[ -z "$old" ] || postconf -X $old
# Where all mail leaves by the provider's server, these have the log-in there. As an editor and postmap make them, every
# customer could read that.
postconf -hx smtp_sasl_password_maps | tr -s ', ' '\n' | sed -n 's|^[a-z]*:/|/|p' | while read -r table; do
  chmod -f go= "$table" "$table.db" || true
done
postfix check >&2

install -d -m 750 -g postfix /var/spool/postfix/panvera-dovecot
put etc/features/postfix/dovecot.conf "$socket"
service_reload dovecot
chmod o+x /usr/sbin/postdrop
if is_moving && [ "$(postconf -h soft_bounce)" = no ]; then
  touch /etc/postfix/moving
  postconf -e soft_bounce=yes
fi
bound_guests postfix '{ 25, 465, 587 }' 40 # of Postfix's 100
service_restart postfix
# That unit only stands for the instances.
! has_systemd || stays_down postfix || systemctl start postfix@- >&2
await listens 25
await test -S /var/spool/postfix/panvera-dovecot/auth

cat <<END
MTA postfix
path postfix-master /etc/postfix/master.cf
path postfix-domainips /etc/postfix/domainips
END
