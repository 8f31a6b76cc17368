# shellcheck shell=sh
# What the set-up scripts of mail servers and filters share; read it after common.sh.

# The certificate that the servers show where a domain has none of its own.
mail_cert=/etc/ssl/certs/ssl-cert-snakeoil.pem
mail_key=/etc/ssl/private/ssl-cert-snakeoil.key
# Another one for the name "localhost", which this server's programs trust: Laravel, Symfony and others use TLS wherever it
# is offered, and send nothing where the certificate has another name.
local_cert=/usr/local/share/ca-certificates/panvera-localhost.crt
local_key=/etc/ssl/private/panvera-localhost.key

# default_certificate: makes both, unless they are there.
default_certificate() {
  if [ ! -s "$mail_cert" ] || [ ! -s "$mail_key" ]; then make-ssl-cert generate-default-snakeoil --force-overwrite; fi
  if [ ! -s $local_cert ] || [ ! -s $local_key ]; then
    mkdir -p /usr/local/share/ca-certificates
    openssl req -x509 -newkey rsa:2048 -nodes -days 7300 -subj /CN=localhost -keyout $local_key -out $local_cert \
      -addext subjectAltName=DNS:localhost,IP:127.0.0.1,IP:::1 -addext basicConstraints=critical,CA:FALSE
    # As update-ca-certificates does it, which begins a thousand programs.
    ln -sf $local_cert /etc/ssl/certs/panvera-localhost.pem
    cat $local_cert >>/etc/ssl/certs/ca-certificates.crt
    openssl rehash /etc/ssl/certs || true
  fi
} >&2

# address_name: prints the name of this server's address where hosters' images call the server only "web1": others would
# refuse its letters by that. Exim looks by itself; see exim4.conf.
address_name() (
  name=$(hostname -f || hostname)
  case $name in
  *.home | *.internal | *.lan | *.local | *.localdomain | *.novalocal) ;;
  *.*) exit ;;
  esac
  route=$(ip -4 route get 203.0.113.1 || ip -6 route get 2001:db8::) || exit 0
  address=$(echo "$route" | sed -n 's/.* src \([^ ]*\).*/\1/p')
  dig +short +time=3 +tries=2 -x "$address" | sed -n 's/^\([A-Za-z0-9.-]*\)\.$/\1/p' | head -n 1
)

# restarts_freely SERVICE: systemd gives up on a service after five quick starts, and a restore asks for hundreds.
restarts_freely() {
  printf '[Unit]\nStartLimitIntervalSec=0\n' | put - "/etc/systemd/system/$1.service.d/panvera.conf"
}

# exim_hook PLACE NAME [FILE]: puts a filter's lines into Exim's configuration, or takes them out without FILE.
# exim4.conf tells where the places are: main, rcpt, rcpt-last, data and delivery. Restarting Exim is the caller's.
exim_hook() (
  folder=/etc/exim4/panvera/$1.d
  if [ $# -gt 2 ]; then put "$3" "$folder/$2" || exit; else rm -f "$folder/$2"; fi
  [ -d "$folder" ] || exit 0
  # Exim can't include a folder.
  find "$folder" -type f ! -name '.*' | sort | xargs -r cat | put - "$folder.conf"
)

# postfix_hook PLACE NAME [VALUE]: adds a filter to one of the lists in Postfix's main.cf, or takes it out without VALUE.
# The places are milters ("unix:FOLDER/socket", below Postfix's spool), signers, the same for what sites send, and policies
# ("check_policy_service unix:..."), which is asked last at RCPT. Filters run in the order of their names. Reloading
# Postfix is the caller's.
postfix_hook() (
  folder=/etc/postfix/panvera/$1.d
  if [ $# -gt 2 ]; then printf '%s\n' "$3" | put - "$folder/$2" || exit; else rm -f "$folder/$2"; fi
  [ -d "$folder" ] && command -v postconf >/dev/null || exit 0
  postconf -e "$(postfix_filters "$1")"
)

# postfix_filters PLACE: prints the setting with that list.
postfix_filters() {
  echo "panvera_$1 = $(cat "/etc/postfix/panvera/$1.d"/* 2>/dev/null | paste -sd,)"
}

# sendmail_hook NAME [FILE]: puts a filter's lines of m4, such as INPUT_MAIL_FILTER, into Sendmail's configuration, or
# takes them out without FILE. Filters run in the order of their names. Restarting Sendmail is the caller's.
sendmail_hook() (
  folder=/etc/mail/panvera/milters.d
  if [ $# -gt 1 ]; then put "$2" "$folder/$1" || exit; else rm -f "$folder/$1"; fi
  [ -d "$folder" ] || exit 0
  find "$folder" -type f ! -name '.*' | sort | xargs -r cat | put - "$folder.m4" || exit
  is_on sendmail && [ -e /usr/share/sendmail/cf/m4/cf.m4 ] && [ -e /etc/mail/sendmail.mc ] || exit 0
  sendmail_configure sendmail
)

# filter_socket NAME USER: prints the path of the socket at which a filter is to listen, and makes its folder: only that
# user and the mail server can enter it. At a port any customer could ask in the mail server's name; and while the filter
# restarts he could take its place, and read everybody's mail.
filter_socket() (
  folder=/var/spool/panvera-$1 group=root
  if is_on exim; then group=Debian-exim; fi
  if is_on postfix; then folder=/var/spool/postfix/panvera-$1 group=postfix; fi
  install -d -m 2750 -o "$2" -g $group "$folder"
  echo "$folder/socket"
)

# milter_hook NAME [SOCKET]: the same for a milter, with Postfix or Sendmail. Mail passes while it is down.
milter_hook() {
  if [ $# -gt 1 ] && is_on postfix; then
    postfix_hook milters "$1" "unix:${2#/var/spool/postfix/}"
  else
    postfix_hook milters "$1"
  fi
  if [ $# -gt 1 ] && is_on sendmail; then
    echo "INPUT_MAIL_FILTER(\`$1', \`S=local:$2, T=S:4m;R:4m;E:10m')dnl" | sendmail_hook "$1" -
  else
    sendmail_hook "$1"
  fi
}

# reload_mta: the mail server takes up its hooks, if one runs.
reload_mta() {
  for mta in exim4 postfix sendmail; do
    if is_on "${mta%4}" && service "$mta" status >/dev/null 2>&1; then
      # A mistake in its files would end these two. Postfix looks by itself.
      case $mta in exim4) exim4 -bV ;; sendmail) sendmail -bP ;; esac >/dev/null || return
      service "$mta" reload
      await listens 25
    fi
  done
} >&2

# take_over SOURCE FILE: puts our file in the place of Debian's. Once it is ours, it is the administrator's to edit.
take_over() {
  grep -qs Panvera "$2" || put "$@"
}

# sendmail_configure NAME: makes NAME.cf of NAME.mc.
sendmail_configure() (
  text=$(m4 "/etc/mail/$1.mc") && printf '%s\n' "$text" | put - "/etc/mail/$1.cf" 644 root:smmsp
)

# exim_queue, postfix_queue, sendmail_queue: print a line for each message, with tabs between its name in the queue, the
# sender in "<>", and the recipients that still wait for it. A quoted address may have blanks.
exim_queue() {
  exim4 -bp | awk '{ gsub(/\t/, " ") }
    /^ *[0-9]+[smhdwy] / { if (line) print line; match($0, /<.*>/); line = $3 "\t" substr($0, RSTART, RLENGTH); next }
    /^         / { line = line "\t" substr($0, 11) } END { if (line) print line }'
}

# Forwards and responders of a box BOX@DOMAIN are BOX+DOMAIN or BOX+DOMAIN+ at the server's own name, which says nothing to
# others.
postfix_queue() {
  postqueue -p 2>/dev/null | awk -v own="@$(postconf -h panvera_host)" '{ gsub(/\t/, " ") }
    /^[0-9A-Za-z]+[*!#]? +[0-9]+ / {
      if (line) print line; line = $1; sub(/[*!#]$/, "", line)
      for (i = 0; i < 6; ++i) sub(/^[^ ]+ +/, "") # the name, the size and the time
      line = line "\t<" ($0 == "MAILER-DAEMON" ? "" : $0) ">"; next }
    /^ +[^ (]/ {
      sub(/^ +/, ""); at = length($0) - length(own)
      if (substr($0, at + 1) == own && match($0, /[+][^+@]+[.][^+@]+[+]?@/))
        $0 = substr($0, 1, RSTART - 1) "@" substr($0, RSTART + 1, at - RSTART - (substr($0, at, 1) == "+"))
      line = line "\t" $0 }
    END { if (line) print line }'
}

# A box stands in Sendmail's queue with a backslash before the at sign, and Exim would take that for no address. What
# a script has sent may have its recipients as they stand in the letter: "Doe, Ann" <ann@...>.
sendmail_queue() {
  find /var/spool/mqueue /var/spool/mqueue-client -name 'qf*' | while read -r file; do
    awk -v line="$file" '
      function bare(address) { return match(address, /<[^<>]*>$/) ? substr(address, RSTART + 1, RLENGTH - 2) : address }
      { gsub(/\t/, " ") }
      /^S/ { sender = bare(substr($0, 2)); line = line "\t<" (sender == "MAILER-DAEMON" ? "" : sender) ">" }
      /^R/ { sub(/^R([A-Za-z]*:)?/, ""); sub(/\\@/, "@"); line = line "\t" bare($0) }
      END { print line }' "$file"
  done
}

exim_message() { exim4 -Mvc "$1"; }
postfix_message() { postcat -bhq "$1"; }
# Its queues aren't root's, and may have links to any file.
sendmail_message() {
  LC_ALL=C awk '/^H/ { sub(/^H(\?[^?]*\?)?/, ""); shown = !/^Return-Path:/; if (shown) print; next }
    /^[ \t]/ { if (shown) print; next } { shown = 0 }' "$1" && echo &&
    dd status=none iflag=nofollow bs=64k if="$(dirname "$1")/df${1##*/qf}"
}

# Which box has logged in to send it, or else the account whose site it was.
exim_login() { exim4 -Mvh "$1" | sed -n 's/^--*auth_id //p; /^$/q'; }
postfix_login() {
  postcat -eq "$1" | sed -n 's/^named_attribute: sasl_username=//p'
  postcat -hq "$1" | sed -n '/^Received:/ { s/^Received: by .* from userid \([0-9]*\))$/\1/p; q }' |
    xargs -r sh -c 'id -nu "$0" || echo "$0"'
}
# Of a site's letter the first line can be empty.
sendmail_login() {
  sed -n 's/^\${box_login}\(.\)/\1/p; s/^\${script_owner}//p; s/^\$_\(.*\)@localhost$/\1/p' "$1" |
    sed 's/+3D/=/g; s/+2B/+/g'
}

exim_drop() { exim4 -Mrm "$1"; }
postfix_drop() { postsuper -d "$1"; }
sendmail_drop() { rm "$1" "$(dirname "$1")/df${1##*/qf}"; }

# wake_dovecot: starts it if it is down. What waits only for a box is to reach it by the server that is going: the next
# one would forward it a second time.
wake_dovecot() {
  service dovecot status >/dev/null 2>&1 || { service_reload dovecot && await doveadm who; } || true
} >&2

# keep_queue exim|postfix|sendmail PROGRAM: what waits in the queue of a server that has been stopped is put aside for the
# next one, which gets it from sbin/mailqueue.sh. No other program would ever read that queue. So PROGRAM, by which the
# scripts of sites would still fill it, is closed to them and tells them so; the part "on" opens it again.
keep_queue() {
  if [ -e "$2" ]; then
    chmod o-x "$2"
    # Deliveries outlast their server. What one of them holds can't be read, and would be left behind if it fails. They
    # get ten seconds, for the other host may have the message already.
    start-stop-daemon --stop --quiet --oknodo --exec "$2" --retry -0/10/TERM/5/KILL/5
  fi
  install -d -m 700 var/mailqueue
  "$1_queue" >var/mailqueue/list
  while IFS=$(printf '\t') read -r id sender recipients; do
    [ -n "$recipients" ] || continue
    # What a suspended or deleted box or customer has sent stays there: the next server couldn't tell, and would send it.
    login=$("$1_login" "$id" </dev/null)
    case $login in
    *@*) cut -d: -f1 /etc/dovecot/dovecot.passwd | grep -qixFe "$login" || continue ;;
    ?*) getent shadow "$login" | cut -d: -f8 | grep -qvx '[12]' || continue ;; # the day on which his account has expired
    esac
    # Not every server says that the disk is full, but sed does. What a script has sent may still name who is to stay
    # unseen.
    { "$1_message" "$id" </dev/null || echo "$id" >var/mailqueue/failed; } |
      LC_ALL=C sed '0,/^$/ { /^[ \t]/!h; x; /^bcc:/I { x; d }; x }' >var/mailqueue/message
    if [ -e var/mailqueue/failed ]; then # it has just been delivered, or can't be read
      rm var/mailqueue/failed
      continue
    fi
    # After a kill the same message takes the same place, and isn't sent twice.
    file=var/mailqueue/$({ echo "$id"; cat var/mailqueue/message; } | sha1sum | cut -c 1-40)
    printf '%s\t%s\n' "$sender" "$recipients" | tr '\t' '\n' >var/mailqueue/envelope
    sync var/mailqueue/message var/mailqueue/envelope
    mv var/mailqueue/message "$file"
    mv var/mailqueue/envelope "$file.envelope"
    "$1_drop" "$id" </dev/null
  done <var/mailqueue/list
  rm -f var/mailqueue/list var/mailqueue/message var/mailqueue/envelope
  rmdir --ignore-fail-on-non-empty var/mailqueue
} >&2

# set_aside FOLDER TABLE...: the panel is to write these anew for the server that comes next. After a failed change that
# is the same one again, so it has to be told.
set_aside() (
  folder=$1
  shift
  if grep -qs "^[^#]" "$folder/owners"; then echo moving >var/email.set-aside; fi
  for table; do [ ! -e "$folder/$table" ] || mv -f "$folder/$table" "$folder/$table.old"; done
  touch var/email.set-aside
)

# written_since SYSNAME FOLDER: whether the panel, which knew no other server yet, has written tables for this one after it
# was switched off. Domains that were deleted under the next server would still stand there.
written_since() {
  [ ! -e "etc/panvera.conf.d/panvera-pkg-$1.conf" ] && grep -qs "^[^#]" "$2/owners"
}

# is_moving: whether there are mail domains that the panel has yet to write. Until then the server must refuse nobody for
# good, as it knows none of them. etc/features/mail/moved.sh ends that.
is_moving() {
  [ -s var/email.set-aside ]
}

# owners_table FILE MODE [OWNER]: whose each mail domain is. An earlier version of the panel hadn't it, and is told to write all.
owners_table() {
  [ -e "$1" ] || touch var/email.set-aside
  put_once /dev/null "$@"
}

# system_aliases: whoever reads one of these addresses at the server's name gets certificates for it, with which he could
# pose as the panel. A customer of that name has none of their mail. One that stands in the file stays as it is: with
# "root: admin" root's mail would go in circles. "root: admin@elsewhere.example" is another one.
# Postfix takes letters to mailer-daemon from everybody. If nobody had them, they would go back to whomever they name.
system_aliases() {
  put_once /dev/null /etc/aliases
  known=$(sed "s/#.*//; s/@$(hostname -f || hostname)//g; s/@localhost//g" /etc/aliases | tr ',:"\\[:blank:]' '\n')
  missing=$(for name in admin administrator hostmaster mailer-daemon postmaster webmaster; do
    echo "$known" | grep -qix "$name" || echo "$name: root"
  done)
  [ -z "$missing" ] || { awk 1 /etc/aliases && echo "$missing"; } | put - /etc/aliases
}

# make_tables SYSNAME: the tables in /etc/mail, which Postfix and Sendmail have in common.
make_tables() {
  if written_since "$1" /etc/mail; then retire_tables; fi
  # Debian's Sendmail makes it a link to /etc/aliases. That file stays the administrator's.
  [ ! -L /etc/mail/aliases ] || rm /etc/mail/aliases
  system_aliases
  put_once /dev/null /etc/mail/local-host-names
  for table in virtusertable access aliases; do put_once /dev/null "/etc/mail/$table" 640; done
  owners_table /etc/mail/owners 640
}

# retire_tables: sets them aside.
retire_tables() {
  set_aside /etc/mail virtusertable aliases local-host-names access owners
  (cd /etc/mail && rm -f virtusertable.db aliases.db access.db owners.db senders senders.db)
  [ ! -e /etc/mail/access.old ] ||
    sed -E '/^[^[:space:]]+\t(OK|REJECT|550 Account disabled)$/d' /etc/mail/access.old | put - /etc/mail/access 640
}
