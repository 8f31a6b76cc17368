#!/bin/sh
# dump.sh FILE [CHANGE]: writes Plesk's backup of a customer "jdoe": the site main.test with a subdomain, a mailbox, a
# database, an FTP account and jobs. With FORM=old it is as older versions made them. CHANGE is shell for its folder.
set -eu
file=$(realpath "$1"); work=$(mktemp -d); trap 'rm -rf "$work"' EXIT
cd "$work"; mkdir dump files
domain=clients/jdoe/domains/main.test
mkdir -p dump/$domain/databases/shop_1 dump/$domain/mailnames/info dump/.discovered
if [ "${FORM:-}" = old ]; then base=; else base=$domain; fi

pack() { # ARCHIVE: what stands in "files"
  tar caf "dump/$domain/$1" -C files .; rm -rf files; mkdir files
}
mkdir -p files/httpdocs/secret files/shop.main.test files/private
echo '<?php echo "Hello from ", "main";' >files/httpdocs/index.php
echo 'The shop' >files/shop.main.test/index.html
echo mine >files/private/notes
echo 'The plan' >files/httpdocs/secret/plan.txt
chmod 750 files/httpdocs
pack backup_user-data_2608071937.tgz
cat >files/backup_sqldump_2608071937 <<'END'
CREATE TABLE `goods` (`name` varchar(20));
INSERT INTO `goods` VALUES ('green tea');
END
if [ "${FORM:-}" = old ]; then dump=backup_sqldump_2608071937.tgz; else dump=backup_sqldump_2608071937.tzst; fi
pack databases/shop_1/$dump
mkdir -p files/info/Maildir/cur files/info/Maildir/new files/info/Maildir/tmp files/info/Maildir/.Sent/cur
printf 'From: far@far.test\r\nTo: info@main.test\r\nSubject: Old mail\r\n\r\nHello\r\n' \
  >'files/info/Maildir/cur/1700000000.M1P1.old.test:2,S'
printf 'Subject: Sent long ago\r\n\r\n' >'files/info/Maildir/.Sent/cur/1700000001.M1P1.old.test:2,S'
printf 'INBOX\nINBOX.Sent\n' >files/info/Maildir/courierimapsubscribed
[ "${FORM:-}" = old ] || { mv files/info/Maildir/* files/info/Maildir/.Sent files; rm -r files/info; }
pack mailnames/info/backup_mailbox_2608071937.tgz

openssl req -x509 -newkey rsa:2048 -nodes -days 90 -subj /CN=main.test -addext subjectAltName=DNS:main.test,DNS:*.main.test \
  -keyout key -out certificate 2>/dev/null
cat >domain.xml <<END
<domain name="main.test" owner-name="jdoe">
  <preferences>
    <domain-alias name="other.test" web="true"/>
  </preferences>
  <properties>
    <ip><ip-type>shared</ip-type><ip-address>203.0.113.10</ip-address></ip>
    <dns-zone email="host@main.test" type="master">
      <dns-zone-param name="ttl" value="86400"/><dns-zone-param name="refresh" value="10800"/>
      <dnsrec type="NS" src="main.test." dst="ns1.old.test."/>
      <dnsrec type="A" src="main.test." dst="203.0.113.10"/>
      <dnsrec type="CNAME" src="www.main.test." dst="main.test."/>
      <dnsrec type="CNAME" src="blog.main.test." dst="pages.far.test."/>
      <dnsrec type="MX" src="main.test." dst="mail.main.test." opt="10"/>
      <dnsrec type="TXT" src="main.test." dst="v=spf1 +a ~all"/>
      <dnsrec type="TXT" src="default._domainkey.main.test." dst="v=DKIM1; p=MIIB;"/>
      <dnsrec type="SRV" src="_sip._tcp.main.test." dst="sip.far.test." opt="0 5 5060"/>
    </dns-zone>
  </properties>
  <limits-and-permissions>
    <limit name="max_db">1</limit><limit name="max_site">1</limit><limit name="max_box">-1</limit><limit name="disk_space">1073741824</limit>
    <permission name="manage_phosting_php" value="true"/><permission name="manage_phosting_ssl" value="true"/>
  </limits-and-permissions>
  <mailsystem>
    <properties><ip><ip-address>203.0.113.10</ip-address></ip></properties>
    <mailusers>
      <mailuser name="info" mailbox-quota="104857600">
        <properties><password type="plain">Mail-secret-17</password></properties>
        <preferences>
          <alias>hello</alias><alias>office</alias>
          <autoresponders><autoresponder status="off" subject="QXdheQ=="><text>QmFjayBzb29u</text></autoresponder></autoresponders>
          <mailbox type="mdir"><content><cid type="mailbox" path="${base:+$base/}mailnames/info"><content-file size="1">backup_mailbox_2608071937.tgz</content-file></cid></content></mailbox>
        </preferences>
      </mailuser>
    </mailusers>
    <preferences><catch-all>info@main.test</catch-all></preferences>
  </mailsystem>
  <databases>
    <database name="shop_1" type="mysql" version="8.0" charset="utf8mb4">
      <content><cid type="sqldump" path="${base:+$base/}databases/shop_1"><content-file>$dump</content-file></cid></content>
      <dbuser name="shop_user"><password type="plain">Shop-secret-17</password></dbuser>
    </database>
    <database name="stats" type="postgresql"/>
  </databases>
  <certificates>
    <certificate name="Lets Encrypt">
      <signing-request>kept</signing-request>
      <certificate-data>$(cat certificate)</certificate-data>
      <private-key>$(cat key)</private-key>
    </certificate>
  </certificates>
  <phosting www-root="httpdocs">
    <content><cid type="user-data" path="$base"><content-file>backup_user-data_2608071937.tgz</content-file></cid></content>
    <preferences>
      <pdir name="secret" title="Members"><pduser name="ann"><password type="plain">Ann-secret-17</password></pduser></pdir>
      <sysuser name="main_sys" home="/"><password type="crypt">$(openssl passwd -6 -salt salt Sys-secret-17)</password>
        <scheduled-tasks>
          <scheduled-task command="/opt/plesk/php/8.2/bin/php /var/www/vhosts/main.test/httpdocs/cron.php" minute="0" hour="3" day-of-month="*" month="*" day-of-week="1"/>
          <scheduled-task command="curl https://shop.main.test/cron" minute="5" hour="4" day-of-month="*" month="jan" day-of-week="sun" email="jdoe@far.test"/>
        </scheduled-tasks>
      </sysuser>
    </preferences>
    <ftpusers>
      <ftpuser name="designer"><sysuser home="/httpdocs"><password type="plain">Ftp-secret-17</password></sysuser></ftpuser>
    </ftpusers>
    <sites>
      <site name="shop.main.test"><phosting www-root="shop.main.test"/></site>
    </sites>
  </phosting>
</domain>
END
account='<users><user name="jdoe"><properties><password type="plain">Jdoe-secret-17</password></properties></user></users>'
if [ "${FORM:-}" = old ]; then
  cat >dump/dump-header <<END
<dump-header><dump-info content-included="true" encryption-type="none" dump-original-version="11.0.9" fullname="/backups/full.xml"/>
<content-index><object type="domain" name="main.test" info-file="/backups/$domain/main.test.xml"/>
<object type="client" name="jdoe" info-file="clients/jdoe/jdoe.xml"/></content-index></dump-header>
END
  { echo '<migration-dump>'; cat domain.xml; echo '</migration-dump>'; } >dump/$domain/main.test.xml
  echo "<migration-dump><client name=\"jdoe\">$account</client></migration-dump>" >dump/clients/jdoe/jdoe.xml
else
  { echo '<migration-dump dump-version="18.0.60" content-included="true"><client name="jdoe">'; echo "$account<domains>"
    cat domain.xml; echo '</domains></client></migration-dump>'; } >dump/backup_info_2608071937.xml
fi
[ -z "${2:-}" ] || (cd dump; sh -c "$2")  # what is different in this one
cd dump; tar cf "$file" $(ls -A)
