#!/usr/bin/perl
# Says "full" when a box has no room for a letter. sendmail.mc asks with SIZE:ADDRESS, and Dovecot knows.
use strict;
use warnings;
use IO::Socket::UNIX;

$SIG{ALRM} = sub { exit };
alarm 2;    # the box's owner can make Dovecot wait
my ($size, $address) = split /:/, $ARGV[0], 2;
my $dovecot = IO::Socket::UNIX->new('/run/dovecot/panvera-quota') or exit;
print $dovecot "request=smtpd_access_policy\nrecipient=$address\nsize=$size\n\n";
print 'full' if (<$dovecot> // '') =~ / 5\.2\.2 /;
