#!/bin/sh
# hold.sh DOMAIN|NUMBER: what the domain's suspended and deleted boxes have sent and still waits is held, or what the
# programs of the account with that number have sent, if that is suspended or deleted: somebody may have had the password,
# and sent thousands. That of the others goes on. What else is held is the administrator's.
set -eu
export LC_ALL=C
cd /var/spool/postfix
# The panel lets a suspended account expire in the first days of 1970.
open=$(getent passwd "$1" | cut -d: -f1 | xargs -r getent shadow | cut -d: -f8 | grep -qvx '[12]' && echo "$1") || true
# "A" and a length stand before each attribute in these files, and all of them before the text. Whoever has the password
# can write the same there, and so much of it that a search would take days. A length can be a line end, and what follows
# would pass for another letter's line. The file's second number is the place of the text, which Postfix begins with the
# number of the account whose program has sent it. A signature leaves a mark on that line's first letters.
find incoming active deferred hold -type f |
  perl -ne '
    chomp;
    open my $letter, "<", $_ or next;
    read $letter, my $head, 16384;
    my ($place) = $head =~ /^C. *\d+ +(\d+)/s or next;
    seek $letter, $place, 0;
    read $letter, my $text, 1000;
    $head = substr $head, 0, $place if $place; # it has none while the letter arrives
    my ($login, $domain) = $text =~ /^(?:N..?Received: by |p.[ \d]{15})[^()]*\([^()]*, from userid ((\d+))\)/s;
    ($login, $domain) = $head =~ /A..?sasl_username=([^\@\s]+\@([a-z0-9.-]+))/s or next if !$login;
    print m{^(\w+)}, " ", m{(\w+)$}, " $login $domain\n"' |
  awk -v domain="$1" -v open="$open" '
    BEGIN { working[open] }
    FILENAME != "-" { sub(/:.*/, ""); working[$0]; next }
    $4 != domain { next }
    $3 in working { if ($1 == "hold") print $2 | "postsuper -H -"; next }
    $1 != "hold" { print $2 | "postsuper -h -" }' /etc/dovecot/dovecot.passwd -
