#!/bin/sh
# account.sh FILE [CHANGE]: writes the backup of a cPanel account "acct", as versions of today make it: the site main.test with
# mail and a database, and a second domain, shop.test, in a folder of the first. CHANGE is shell for that backup's folder.
set -eu
file=$(realpath "$1"); work=$(mktemp -d); trap 'rm -rf "$work"' EXIT
cd "$work"; mkdir cpmove-acct; cd cpmove-acct
mkdir -p cp userdata dnszones mysql cron apache_tls sslcerts sslkeys

printf 'pkgacct version: 10\narchive version: 4\n' >version
echo /home/acct >homedir_paths
echo 1024 >quota
echo /usr/local/cpanel/bin/noshell >shell
openssl passwd -6 -salt salt old-secret >shadow
cat >cp/acct <<'END'
# cPanel user file
USER=acct
DNS=main.test
DNS1=shop.test
IP=203.0.113.10
MAXSQL=unlimited
MAXPOP=unlimited
MAXFTP=unlimited
MAXADDON=0
HASCGI=1
END

site() { # NAME DOCROOT ALIASES
  cat >"userdata/$1" <<END
---
customlog:
  -
    format: combined
    target: /etc/apache2/logs/domlogs/$1
documentroot: $2
group: acct
hascgi: 1
homedir: /home/acct
ip: 203.0.113.10
ipv6: ~
phpopenbasedirprotect: 0
port: 80
serveradmin: webmaster@$1
serveralias: $3
servername: $1
user: acct
END
  sed 's/^port: 80/port: 443/' "userdata/$1" >"userdata/$1_SSL"
  echo '{"documentroot":"/"}' >"userdata/$1.cache"
}
site main.test /home/acct/public_html 'mail.main.test www.main.test'
site shop.main.test /home/acct/public_html/shop.test 'shop.test www.shop.test www.shop.main.test'
printf -- '---\naddon_domains:\n  shop.test: shop.main.test\nmain_domain: main.test\n' >userdata/main
echo '{}' >userdata/main.cache
openssl req -x509 -newkey rsa:2048 -nodes -days 90 -subj /CN=main.test \
  -addext subjectAltName=DNS:main.test,DNS:www.main.test,DNS:mail.main.test -keyout key -out certificate 2>/dev/null
cat key certificate >apache_tls/main.test; rm key certificate
mkdir -p domainkeys/private
openssl genrsa 2048 >domainkeys/private/main.test 2>/dev/null

cat >dnszones/main.test.db <<'END'
; cPanel first:11.110.0.5 latest:11.110.0.5
; Zone file for main.test
$TTL 14400
main.test.	86400	IN	SOA	ns1.old.test.	host.old.test.	(
						2026080701 ;Serial Number
						3600 ;refresh
						1800 ;retry
						1209600 ;expire
						86400 )
main.test.	86400	IN	NS	ns1.old.test.
main.test.	14400	IN	A	203.0.113.10
main.test.	14400	IN	MX	0	main.test.
mail	14400	IN	CNAME	main.test.
www	14400	IN	CNAME	main.test.
ftp	14400	IN	A	203.0.113.10
blog	14400	IN	CNAME	pages.far.test.
main.test.	14400	IN	TXT	"v=spf1 +a +mx ~all"
default._domainkey	14400	IN	TXT	( "v=DKIM1; k=rsa; p=MIIB"
	"IjANBg\;" )
_sip._tcp	14400	IN	SRV	0 5 5060 sip.far.test.
main.test.	14400	IN	CAA	0 issue "far.test"
END

password=*$(printf secret-wp | openssl dgst -sha1 -binary | openssl dgst -sha1 -r | cut -c1-40 | tr a-f A-F)
cat >mysql.sql <<END
GRANT USAGE ON *.* TO 'acct'@'localhost' IDENTIFIED BY PASSWORD '*0123456789ABCDEF0123456789ABCDEF01234567';
GRANT ALL PRIVILEGES ON \`acct\\_shop\`.* TO 'acct'@'localhost';
GRANT USAGE ON *.* TO 'acct_wp'@'localhost';
GRANT SELECT, INSERT, LOCK TABLES ON \`acct\\_shop\`.* TO 'acct_wp'@'localhost';
END
cat >mysql.sql-auth.json <<END
[{"user":"acct_wp","host":"localhost","auth_plugin":"mysql_native_password","pass_hash":"$(printf %s "$password" | od -An -vtx1 | tr -d ' \n')"}]
END
cat >mysql/acct_shop.sql <<'END'
CREATE TABLE `goods` (`name` varchar(20));
INSERT INTO `goods` VALUES ('green tea');
END
echo 'CREATE DATABASE acct_shop' >mysql/acct_shop.create
echo 'CREATE TABLE t (x int);' >mysql/roundcube.sql

cat >cron/acct <<'END'
SHELL="/usr/local/cpanel/bin/jailshell"
MAILTO=""
HOME=/home/acct
*/5 * * * * /usr/local/bin/php /home/acct/public_html/shop.test/cron.php >/dev/null 2>&1
@daily cd ~/public_html && ./tidy +\%F
END
cat >proftpdpasswd <<'END'
acct:$6$salt$x:1001:1001:acct:/home/acct:/bin/ftpsh
designer@shop.test:$1$salt$IWTGMihwpsKeahrI36ojM/:1001:1001:acct:/home/acct/public_html/shop.test:/bin/ftpsh
END

mkdir -p homedir/public_html/shop.test homedir/etc/main.test homedir/.cpanel \
  homedir/mail/main.test/info/cur homedir/mail/main.test/info/new homedir/mail/main.test/info/tmp \
  homedir/mail/main.test/info/.Sent/cur
cd homedir
ln -s public_html www
echo '<?php echo "Hello from ", "main";' >public_html/index.php
echo 'The shop' >public_html/shop.test/index.html
mkdir -p public_html/secret .htpasswds/public_html/secret
printf 'Options -Indexes\nAuthType Basic\nAuthName "Members"\nAuthUserFile "%s"\n<RequireAny>\nrequire valid-user\n</RequireAny>\nDeny from all\nSatisfy Any\n' \
  /home/acct/.htpasswds/public_html/secret/passwd >public_html/secret/.htaccess
echo "ann:$(openssl passwd -apr1 -salt salt Ann-secret-17)" >.htpasswds/public_html/secret/passwd
echo 'The plan' >public_html/secret/plan.txt
echo "info:$(openssl passwd -6 -salt salt Mail-secret-17):20000::::::" >etc/main.test/shadow
printf 'From: far@far.test\r\nTo: info@main.test\r\nSubject: Old mail\r\n\r\nHello\r\n' \
  >'mail/main.test/info/cur/1700000000.M1P1.old.test:2,S'
printf '3 V1700000000 N9 G%032d\n8 W66 :1700000000.M1P1.old.test\n' 7 >mail/main.test/info/dovecot-uidlist
printf 'Subject: Sent long ago\r\n\r\n' | gzip >'mail/main.test/info/.Sent/cur/1700000001.M1P1.old.test:2,S'
printf 'V\t2\n\nINBOX\nSent\n' >mail/main.test/info/subscriptions
echo '{"__version":8.1,"main.test":{"account_count":1,"accounts":{"info":{"diskquota":"262144000"}}}}' \
  >.cpanel/email_accounts.json
chmod 750 public_html
cd "$work"
[ -z "${2:-}" ] || (cd cpmove-acct; sh -c "$2")  # what is different in this one
tar czf "$file" cpmove-acct
