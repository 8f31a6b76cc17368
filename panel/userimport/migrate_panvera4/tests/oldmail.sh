#!/bin/bash
# Gives the stand-in of oldpanel.sh mail, delivered by Postfix into mbox files of system users. Only for a throwaway
# system.
set -eu
useradd -u 2001 -md /var/www/anna/data anna
useradd -u 3001 virtuser_1
useradd -u 3002 eva
printf '%s\n' '# comment' 'info@a.test virtuser_1' '@a.test virtuser_1' 'eva@a.test eva' 'old@a.test virtuser_9' >/etc/virtusertable

cd /usr/local/panvera/replies
rm wwwdomain backupplan
reply() { printf '<doc>\n%s\n</doc>\n' "$2" >"$1"; }
rows() { local name=$1; shift; reply "$name" "$(printf '<elem>%s</elem>\n' "$@")"; }
rows eventlist '<name>'{emaildomain,email,emailgroup,whitelist,spamassassin}'</name>'
rows paramlist '<MTA>postfix</MTA>'
rows pathlist '<DefaultHomeDir>/var/www</DefaultHomeDir>' '<MailHomeDir>email</MailHomeDir>' \
  '<virtusertable>/etc/virtusertable</virtusertable>'
reply user.edit,anna '<preset>custom</preset><maildomainlimit>5</maildomainlimit><maillimit>50</maillimit>'
rows emaildomain '<name>a.test</name><owner>anna</owner>' '<name>b.test</name><owner/>'
reply emaildomain.edit,a.test '<name>a.test</name><owner>anna</owner><dtype>toemail</dtype><mbox>all@a.test</mbox><srcip>10.0.0.1</srcip><elid>a.test</elid>'
rows email '<name>info@a.test</name><vacation/>' '<name>joe@a.test</name><disabled/>' '<name>sue@a.test</name><disabled/>' \
  '<name>kim@a.test</name>'
box() { reply "email.edit,$1@a.test" "<elid>$1@a.test</elid><name>$1</name><quota>50</quota><rmlocal>off</rmlocal><forward>x@y.test</forward><emailhome>/var/www/anna/data/email/a.test/$1</emailhome><hash>yes</hash>$2"; }
box info ''; box joe ''; box sue '<aliases>all office</aliases>'
box kim "<passwd>$(openssl passwd -1 kims-secret)</passwd>"
rows emailgroup '<name>all@a.test</name><members>info@a.test,eva@b.test</members>'
reply email.vacation,info@a.test '<elid>info@a.test</elid><arsubj>Away</arsubj><arbody>Back soon</arbody>'
rows email.sorter,info@a.test '<name>'{Nothing,Банк,Casino,'Copy "1"',Big,All,Program}'</name>'
rows whitelist '<sender>*@friend.test</sender>' '<sender>IPv6:2001:DB8::1</sender>' '<sender>*@</sender>'
reply spamassassin '<elid>x</elid><required_score>5</required_score>'

printf '%s' 'Pa\ss "wörd' | saslpasswd2 -pc -u a.test info
printf plain | saslpasswd2 -pc -u a.test joe

mkdir -p /var/www/anna/data/email/a.test/{info,joe}
cd /var/www/anna/data/email/a.test
letter() { printf 'From x@y Mon Jan  1 10:00:0%s 2024\nFrom: x@y\nSubject: %s\n\nhello\n\n' "$1" "$2"; }
{ letter 1 one; letter 2 two; } >info/mbox
letter 3 sent >info/Sent
cat >info/.procmailrc <<'RECIPES'
#Nothing
:0 c
/dev/null
#Банк
:0
* $ ($TVO_from).*bank\.example
$MAILDIR/.&BBEEMAQ9BDo-/

#Casino
:0
* HB ?? .*casino
/dev/null
#Copy "1"
:0 c
* H ?? .*say "hi"
! eva@b.test max@b.test
#Program
:0
* ! < 2048
| /bin/sh
#Big
:0
* > 20480
* ! B ?? .*invoice
"$MAILDIR/.Big/"
#All
:0
$MAILDIR/
RECIPES
chown -R virtuser_1: info; chmod -R go= info
