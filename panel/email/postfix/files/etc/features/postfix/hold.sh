#!/bin/sh
# hold.sh DOMAIN: what its suspended and deleted boxes have sent and still waits is held: somebody may have had the
# password, and sent thousands. That of its other boxes goes on. What else is held is the administrator's.
set -eu
export LC_ALL=C
cd /var/spool/postfix
# "A" and a length stand before each attribute in these files, and all of them before the text. Whoever has the password
# can write the same there, and so much of it that a search would take days.
find incoming active deferred hold -type f |
  perl -ne '
    chomp;
    open my $letter, "<", $_ or next;
    read $letter, my $head, 16384;
    my ($login, $domain) = $head =~ /A..?sasl_username=([^\@]+\@([a-z0-9.-]+))/s or next;
    print m{^(\w+)}, " ", m{(\w+)$}, " $login $domain\n"' |
  awk -v domain="$1" '
    FILENAME != "-" { sub(/:.*/, ""); open[$0]; next }
    $4 != domain { next }
    $3 in open { if ($1 == "hold") print $2 | "postsuper -H -"; next }
    $1 != "hold" { print $2 | "postsuper -h -" }' /etc/dovecot/dovecot.passwd -
