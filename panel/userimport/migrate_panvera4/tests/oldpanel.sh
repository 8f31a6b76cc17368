#!/bin/bash
# Makes a stand-in for the previous major version's panel in /usr/local/panvera. Only for a throwaway system.
#
# Its client answers a call with the file replies/FUNCTION, replies/FUNCTION,ELID or replies/FUNCTION@USER, or with an
# empty document, and writes each call into the file "calls". Lists have a row in each line. A "/" is a "_" there.
set -eu
mkdir -p /usr/local/panvera/{bin,sbin,etc,replies}
cd /usr/local/panvera
printf '#!/bin/sh\ntest "$1" = -v\n' >bin/panvera
cat >sbin/axoctl <<'CLIENT'
#!/bin/bash
[ "$1 $2 $3 $4" = "-m panvera -o xml" ] && [ "$PWD" = /usr/local/panvera ] || exit 1
function=$5; shift 5
(IFS=' '; echo "$function${*:+ $*}") >>calls
reply=$function
for param; do
  case $param in elid=*) reply+=,${param#*=} ;; su=*) reply+=@${param#*=} ;; esac
done
reply=${reply//\//_}
case $function in
  wwwdomain.dropall) echo '<doc/>' >replies/wwwdomain ;;
  access.edit) case "$*" in *sok=*) sed -i 's/<status>[^<]*</<status>allow</' replies/access ;; esac ;;
  axoadmin.edit) case "$*" in *sok=*) sed -i 's/<atype>[^<]*</<atype>allow</' "replies/$reply" ;; esac ;;
  firewallexpert.delete) sed -i '0,/<elem>/{/<elem>/d}' replies/firewallexpert ;;
esac
cat -- "replies/$reply" 2>/dev/null || echo '<doc/>'
CLIENT
chmod 755 bin/panvera sbin/axoctl

reply() { printf '<doc>\n%s\n</doc>\n' "$2" >"replies/${1//\//_}"; }
rows() { # FUNCTION ROW...
  local name=$1; shift
  reply "$name" "$(printf '<elem>%s</elem>\n' "$@")"
}
functions() { local all=(); for name; do all+=("<name>$name</name>"); done; rows eventlist "${all[@]}"; }

rows feature '<name>apache</name><active/><version>2.2 itk</version>' '<name>php</name><active/>' \
  '<name>nginx</name><active/>' '<name>dns</name><active/><version>bind 9</version>' '<name>mysql</name><active/>' \
  '<name>ftp</name><active/><version>pureftpd</version>' '<name>pop3</name><active/>' '<name>smtp</name><active/>' \
  '<name>greylist</name><active/>' '<name>fw</name><active/>' '<name>webmail</name><active/>' '<name>pgsql</name>'
rows optionlist '<Quota>on</Quota>' '<name>x</name><value>on</value>'
rows paramlist '<MTA>exim</MTA>' '<POP3>dovecot</POP3>'
rows pathlist '<DefaultHomeDir>/var/www</DefaultHomeDir>' '<exim-passwd>/etc/old.passwd</exim-passwd>' \
  '<aliases>/etc/aliases</aliases>' '<httpd.conf>/etc/httpd.conf</httpd.conf>'
functions preset user axoadmin dbconf db ftp domain domain.slave domain.slave.edit domain.prop wwwdomain

rows preset '<name>Basic</name>'
reply preset.edit,Basic '<name>Basic</name><disklimit>0</disklimit><bandwidthlimit>0</bandwidthlimit><phpfcgi>on</phpfcgi>'
rows user '<name>anna</name>' '<name>boris</name><disabled/>' '<name>gone</name>'
reply user.edit,anna '<name>anna</name><preset>Basic</preset><disklimit>1000</disklimit>'
reply user.edit,boris '<preset>custom</preset><owner>root</owner><ssl>on</ssl>'
rows axoadmin '<name>chief</name><uid0/>' '<name>helper</name><disabled/>'
reply axoadmin.edit,helper "$(printf '%s\n' '<atype>deny_partial</atype>' '<fname>wwwdomain email  wwwdomain</fname>')"
rows access '<name>cert</name><status>allow_partial</status>' '<name>oldtool</name><status>deny</status>'
reply access.edit,cert '<userlist>anna boris</userlist>'
reply access.edit,oldtool '<userlist>anna</userlist>'
rows dbconf '<name>local</name>'
reply dbconf.edit,local \
  '<name>local</name><dbtype>mysql</dbtype><addr>localhost</addr><user>root</user><passwd>a#"b</passwd>'
rows db '<name>shop</name><dbtype>local</dbtype><owner>anna</owner><size>5</size>'
rows ftp@anna '<name>anna</name><home>/var/www/anna/data</home>' '<name>guest</name>' '<name>root</name>'

rows domain '<name>a.example</name><owner>anna</owner><type/>' '<name>b.example</name><type>slave</type>'
rows domain.slave '<addr>192.0.2.5</addr>'
reply domain.slave.edit,192.0.2.5 '<addr>192.0.2.5</addr><user>root</user><passwd>secret</passwd><x/>'
reply domain.prop '<ns>ns1.example</ns><ns>ns2.example</ns><email>root.a.example.</email><ttl>5</ttl>'
rows firewallexpert '<from>10.0.0.0%2F8</from><port>80:*</port><protocol>All</protocol><action>REJECT</action>' \
  '<from/><port>1000:2000</port><protocol>TCP</protocol><action>accept</action>'
reply brand '<logo>Anna and co</logo><empty/><list><x>1</x></list>'

# A site in its own folder, one in all of anna's, and one that isn't ASCII.
rows wwwdomain '<name>a.example</name>' '<name>пример.example</name>' '<name>plain.example</name>'
reply wwwdomain.edit,a.example '<name>a.example</name><owner>anna</owner><docroot>/var/www/anna/data/www/a</docroot>
<ip>192.0.2.1</ip><ip6>2001:db8::1</ip6><alias>www.a.example  пример.a.example</alias><charset>cp1251</charset>
<ssl>on</ssl><sslport>443</sslport><cert>mine</cert><php>phpfcgi</php><autosubdomain>asdsubdir</autosubdomain>
<accesslog>rotated</accesslog><errlog>disabled</errlog><rotper>week</rotper><analper>day</analper><anallang>auto</anallang><unknown>1</unknown>'
reply wwwdomain.edit,пример.example '<owner>anna</owner><docroot>/var/www/anna/data/www</docroot><charset/><cert>lost</cert>
<ssl>on</ssl><php>phpnone</php><autosubdomain>asdnone</autosubdomain>'
reply cert.edit,mine@anna '<certtext>CERT</certtext><keytext>KEY</keytext>'
rows errpage,a.example '<name>404</name><url>/404.html</url>'
rows wwwredirect,a.example '<name>/old</name>'
reply wwwredirect.edit,/old '<name>/old</name><url>https://b.example/</url><code>temp</code>'
rows diraccess@anna '<name>www/a/private</name>' '<name>www/a</name>' '<name>elsewhere</name>'

rows backupplan '<id>1</id>' '<id>2</id>' '<id>3</id>'
reply backupplan.edit,1 '<name>Night #1</name><storage>local</storage><storagepath>backup</storagepath>
<overwrite>on</overwrite><dlimit>3</dlimit><period>weekly</period><starttime>03:30</starttime>'
reply backupplan.edit,2 '<name>restore 1</name><storage>ftp</storage><ftphost>f.example</ftphost><ftpdir>d</ftpdir>'
reply backupplan.edit,3 '<name>Cloud</name><storage>cloud</storage>'
rows backupplan.content,1 '<type>include</type><module>file</module><data>/usr/local</data>' \
  '<type>exclude</type><module>mysql</module><data>main-&gt;shop</data>' '<module>axodata</module><data>domain</data>' \
  '<name>odd</name><module>odd</module>'
