#!/bin/bash
# Makes the server around the stand-in for the old panel: two customers with their sites, a suspended one, and a zone. Only for a
# throwaway system, after oldpanel.sh.
set -eu
cd /usr/local/panvera/replies
reply() { printf '<doc>\n%s\n</doc>\n' "$2" >"$1"; }
rm -f backupplan firewallexpert domain.slave brand access axoadmin db dbconf ftp@anna
reply feature '<elem><name>apache</name><active/><version>2.2 itk</version></elem><elem><name>php</name><active/></elem>
<elem><name>dns</name><active/><version>bind 9</version></elem>'
reply optionlist '<elem><MailDir>on</MailDir></elem>'
reply user '<elem><name>anna</name></elem><elem><name>boris</name></elem><elem><name>carl</name><disabled/></elem>'
reply user.edit,anna '<preset>custom</preset><ssl>on</ssl><phpmod>on</phpmod><phpfcgi>on</phpfcgi><webdomainlimit>5</webdomainlimit>'
for user in boris carl; do reply user.edit,$user '<preset>custom</preset><phpmod>on</phpmod><webdomainlimit>5</webdomainlimit>'; done
reply domain.prop '<ns>ns1.example.</ns><ns>ns2.example.</ns>'
reply domain '<elem><name>a.example</name><owner>anna</owner></elem>'
reply wwwdomain '<elem><name>a.example</name></elem><elem><name>plain.example</name></elem>
<elem><name>carl.example</name></elem>'

useradd -m -d /var/www/anna/data -s /bin/bash anna
useradd -m -d /home/boris boris
useradd -m -d /home/carl carl
install -d -o carl -g carl /home/carl/www /home/carl/www/carl
echo 'Who has not paid' >/home/carl/www/carl/index.html
root=/var/www/anna/data/www/a.example plain=/home/boris/www/plain
install -d -o anna -g anna /var/www/anna/data/www $root $root/private
install -d -o boris -g boris /home/boris/www $plain
echo '<?php echo "PHP of ", exec("whoami");' >$root/who.php
echo 'For members' >$root/private/index.html
echo 'Nothing here' >$root/404.html
printf 'AuthType Basic\nAuthName x\nAuthUserFile %s\nRequire valid-user\n' /var/www/anna/data/users >$root/private/.htaccess
echo "joe:$(openssl passwd -apr1 joes-secret)" >/var/www/anna/data/users
echo 'Plain text' >$plain/index.html
cp $root/who.php $plain
chown -R anna: /var/www/anna/data
chown -R boris: $plain

openssl req -x509 -newkey rsa:2048 -nodes -days 9 -subj '/O=Anna and co/CN=a.example' -addext \
  'subjectAltName=DNS:a.example' -keyout key -out crt 2>/dev/null
reply cert.edit,mine@anna "<certtext>$(cat crt)</certtext><keytext>$(cat key)</keytext>"
reply wwwdomain.edit,a.example "<owner>anna</owner><docroot>$root</docroot><ip>192.0.2.1</ip><alias>www.a.example</alias>
<charset/><admin>anna@a.example</admin><index>index.php index.html</index><ssl>on</ssl><sslport>443</sslport>
<cert>mine</cert><php>phpmod</php><autosubdomain>asdnone</autosubdomain><accesslog>enabled</accesslog>
<errlog>enabled</errlog>"
bare() {
  reply wwwdomain.edit,$1 "<owner>$2</owner><docroot>$3</docroot><ip>192.0.2.1</ip><charset/><admin>$2@$1</admin>
<index>index.html</index><ssl>off</ssl><php>$4</php><autosubdomain>asdnone</autosubdomain>
<accesslog>enabled</accesslog><errlog>enabled</errlog>"
}
bare plain.example boris $plain phpmod
bare carl.example carl /home/carl/www/carl phpnone
reply diraccess@anna '<elem><name>www/a.example/private</name></elem>'

cat >/etc/httpd.conf <<END
<VirtualHost 192.0.2.1:80 >
	ServerName a.example
	DocumentRoot $root
	AssignUserID anna anna
	php_admin_value open_basedir "/var/www/anna/data:."
	ErrorDocument 404 /404.html
	Redirect temp /old https://b.example/
</VirtualHost>
<Directory $root>
	Options +Includes
</Directory>
<VirtualHost 192.0.2.1:80 >
	ServerName plain.example
	DocumentRoot $plain
	AssignUserID boris boris
	<IfModule mod_alias.c>
		Redirect /by-hand http://elsewhere.example/
	</IfModule>
</VirtualHost>
<Directory $plain>
	Options -Indexes
</Directory>
<VirtualHost 192.0.2.1:80 >
	ServerName carl.example
	DocumentRoot /home/carl/www/carl
	AssignUserID carl carl
</VirtualHost>
END

printf '$TTL 60\n@ IN SOA ns1 root 1 60 60 60 60\n@ NS ns1\n@ A 192.0.2.1\nns1 A 192.0.2.1\n' >/etc/bind/a.example
printf 'zone "a.example" {\n\ttype master;\n\tfile "/etc/bind/a.example";\n};\n' >>/etc/bind/named.conf
