// Two customers on one server. With all that she pays for, and with every function of the panel, eve tries to get at
// what is bob's, to stop a daemon for everybody, and to become root. All that she must not see has the word
// "topsecret".
//
// This server has nginx alone. Her tries with CGI and .htaccess stand in panel/web/php/tests/wrappers_test.cpp.
#include <set>
#include <sstream>
#include <vector>

#include "hosting.h"

namespace {

using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Quote;

const std::string BobsRoot = "/var/www/bob/data/www/bob.example";

/// Bob's objects as the functions name them. An empty area stands for all functions.
const struct {
  const char *area, *fields;
} Objects[] = {
    {"", "elid=bob&plid=bob"},
    {"", "elid=bob.example&plid=bob.example&name=bob.example&domain=bob.example&cert_name=bob.example"},
    {"", "name=new&domainname=bob.example&webdomain=bob.example&server=MySQL&home=/../../bob/data"},
    {"", "su=bob&elid=bob.example&plid=bob.example"},
    // What only the panel itself says, in calls that it has checked.
    {"",
     "elid=bob.example&plid=bob.example&name=bob.example&webreconfigure=on&just_clear_db=on&child_restore=on&"
     "noerror=on&int_checked=yes&nodbcheck=on&skip_formaction=on&restore=on&hard=on&overwrite=on"},
    // What a form does while it is filled in.
    {"", "sv_field=owner&elid=bob.example&plid=bob.example&name=bob.example"},
    {"webdomain.diraccess", "plid=bob.example&elid=/closed&path=/closed"},
    {"webdomain.diraccess", "plid=bob.example/closed&elid=ann&name=ann"},
    {"webdomain.error", "plid=bob.example&elid=404&code=404&uri=/x"},
    {"webdomain.redirect", "plid=bob.example&elid=/old&path=/old&url=http://x.example/"},
    {"webdomain.edit", "elid=eve.example&aliases=www.bob.example"},
    {"webdomain.edit", "elid=eve.example&secure=on&ssl_cert=../bob/bob.example"},
    {"webdomain.edit", "name=inside.example&home=../../bob/data/www/bob.example"},
    {"webdomain.edit", "name=sub.bob.example"},
    {"webdomain.edit", "name=zone-bob.example&ipaddrs=192.0.2.1"},
    {"domain.edit", "name=sub.bob.example&ip=192.0.2.1"},
    {"domain.record", "plid=bob.example&elid=www.bob.example.+A++192.0.2.1&name=www&rtype=a&ip=192.0.2.9"},
    {"email", "elid=box@bob.example"},
    {"email", "elid=box&plid=bob.example"},
    {"email.sorter", "elid=1&plid=box@bob.example&name=new"},
    {"addsorter", "plid=box@bob.example&name=new"},
    {"db", "elid=bob_db->MySQL&plid=bob_db->MySQL&name=bob_db&server=MySQL&type=db&path=/var/www/eve/data/drop.sql"},
    {"db", "elid=bob_db&plid=bob_db->MySQL&name=bob_db&dbname=bob_db&server=MySQL&type=db.users"},
    {"db", "elid=bob_db&plid=eve_db->MySQL&name=bob_db&dbname=eve_db&server=MySQL&type=db.users"},
    {"db.dump", "server=MySQL&name=eve_db&backuptmpdir=/var/www/eve/data/to-bob"},
    // That of to-bob/config.txt.
    {"db.localupload",
     "name=eve_db&server=MySQL&path=2f7661722f7777772f6576652f646174612f746f2d626f622f636f6e6669672e747874"},
    {"get_dbuser_passwd", "db_user=bob_db&server=MySQL"},
    {"ftp.user", "elid=bob_files&needhash=on"},
    {"sslcert", "elid=bob%25%23%25bob.example"},
    {"sslcert.csr", "elid=1"},
    {"userlogs", "elid=bob.example.access.log"},
    {"userlogs", "elid=../../../bob/data/logs/bob.example.access.log"},
    {"file", "plid=/www/bob.example&elid=config.txt"},
    {"file", "plid=/../../bob/data/www/bob.example&elid=config.txt"},
    {"file", "plid=/to-bob&elid=config.txt"},
};

class Neighbour : public trials::HostingTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = Debs})) return;
    Sh("chmod 750 var");  // as ./run makes it
    Software(AllSoftware);
    Sh("systemctl stop cron logrotate.timer");  // they would change what is compared
    AddCustomer("bob", "topsecret-1");
    AddCustomer("eve", "eve-secret");
    for (const std::string request :
         {"domain.edit ip=192.0.2.1 name=zone-bob.example",
          "domain.record.edit plid=bob.example name=note rtype=txt ttl=3600 value=topsecret",
          "webdomain.error.edit plid=bob.example code=404 uri=/topsecret",
          "webdomain.redirect.edit plid=bob.example path=/old url=http://topsecret.example/",
          "email.edit elid=box@bob.example note=topsecret", "addsorter plid=box@bob.example name=topsecret",
          "ftp.user.edit name=bob_files passwd=topsecret-1 home=/topsecret",
          "scheduler.edit schedule_type=type_basic run_every=every_day 'command=echo topsecret'",
          "sslcert.csr.edit name=asked domain=topsecret.example code=XX state=XX city=XX org=XX department=XX "
          "email=a@b.example"})
      Must(request + " sok=ok su=bob");
    As("bob",
       "echo topsecret | tee www/bob.example/config.txt >>logs/bob.example.access.log && touch logs/kept.gz && "
       "echo '<?php echo \"Open\"; // topsecret' >www/bob.example/index.php && "
       "touch -d yesterday www/bob.example/index.php");  // PHP doesn't cache a new file
    Sh("mariadb bob_db -e \"CREATE TABLE notes SELECT 'topsecret' AS note\"");
    As("eve", "ln -s " + BobsRoot + " to-bob && echo 'DROP TABLE bob_db.notes;' >drop.sql");
  }

  static void AddCustomer(const std::string& name, const std::string& password) {
    AddUser(name, Unlimited + std::string(" limit_shell=on limit_php_mode_fcgi_nginxfpm=on"));
    const std::string domain = name + ".example";
    for (const std::string& request :
         {"domain.edit ip=192.0.2.1 name=" + domain,
          "webdomain.edit ipaddrs=192.0.2.1 secure=on php=on php_mode=php_mode_fcgi_nginxfpm basedir=off name=" +
              domain,
          "webdomain.diraccess.add path=/closed name=ann passwd=" + password + " plid=" + domain,
          "emaildomain.edit dkim=on name=" + domain, "email.edit name=box passwd=" + password + " domainname=" + domain,
          "db.edit server=MySQL name=" + name + "_db username=" + name + "_db password=" + password,
          "ftp.user.edit home=/ name=" + name + "_ftp passwd=" + password})
      Must(request + " sok=ok su=" + name);
    As(name, "mkdir www/" + domain + "/closed && echo Members >www/" + domain + "/closed/index.html");
  }

  /// The line for one that runs in a user's home, and such a one that has to succeed.
  static std::string By(const std::string& user, const std::string& line) {
    return "runuser -u " + user + " -- sh -c " + Quote("cd /var/www/" + user + "/data; umask 022; " + line);
  }
  static std::string As(const std::string& user, const std::string& line) { return Sh(By(user, line)); }

  static std::string Curl(const std::string& url, const std::string& options = "") {
    return "curl -sSk -m 30 --connect-to ::192.0.2.1: " + options + " " + Quote(url);
  }

  static void ExpectBobServed() {
    const std::pair<std::string, std::string> services[] = {
        {Curl("https://bob.example/"), "Open"},
        {Curl("http://bob.example/closed/", "-u ann:topsecret-1"), "Members"},
        {Curl("ftp://bob.example/www/bob.example/config.txt", "-u bob_ftp:topsecret-1"), "topsecret"},
        {Curl("imaps://bob.example/", "-u box@bob.example:topsecret-1"), "INBOX"},
        {"dig +short @192.0.2.1 note.bob.example txt", "topsecret"},
        {"mariadb --no-defaults -u bob_db -ptopsecret-1 bob_db -e 'SELECT * FROM notes'", "topsecret"},
    };
    for (const auto& [line, text] : services) EXPECT_TRUE(Soon(line, text));
  }

  /// All of bob's that stands still while he does nothing.
  static std::string BobsState() {
    return Sh(R"sh(find /var/www/bob /var/www/httpd-cert/bob /etc/nginx/vhosts/bob /etc/bind/zones/bob.* \
        /etc/opendkim/keys/bob.* -name .maildir -prune -o -printf '%p %U %G %m\n' -type f ! -name '*.log' -exec md5sum {} \; | sort
      grep ^bob: /etc/passwd /etc/shadow; grep ^root: /etc/shadow; crontab -l -u bob; id eve
      mariadb -e "SHOW GRANTS FOR bob_db@localhost; SELECT user FROM mysql.db WHERE db = 'bob\\\\_db'"
      for list in webdomain domain emaildomain ftp.user sslcert sslcert.csr 'email.sorter elid=box@bob.example'; do
        sbin/axoctl -m panvera $list su=bob
      done)sh");
  }

  /// Logs in over HTTPS, and calls each of the user's functions with each object of its area. Without `changes` only
  /// lists and forms are read. Returns the functions whose answers had a secret, or were somebody else's.
  static std::set<std::string> Walk(const std::string& user, bool changes) {
    if (InPanel("curl -ks " + PanelUrl).code != 0) Sh("sbin/webgated 127.0.0.1 1500");
    EXPECT_TRUE(Soon("curl -ksS " + PanelUrl));
    const std::string session = Sh("curl -ksS " + PanelUrl + " -d 'func=auth&out=xml&username=" + user +
                                   "&password=" + user + "-secret' | grep -oP '<auth id=\"\\K[^\"]+' | tr -d '\\n'");
    const std::string callable = "/doc/elem[floor(access div 65536) mod 2 = 1 and type != 'one' and type != 'check']";
    const auto names = [&](const std::string& condition) {
      return std::istringstream(Sh("sbin/axoctl -m panvera -o xml actionlist out=devel | xmllint --xpath \"" +
                                   callable + "[action != 'logout' and " + condition + "]/action/text()\" -"));
    };

    std::string calls;
    const auto add = [&](const std::string& function, const std::string& fields) {
      calls += "next\ninsecure\nmax-time 120\nurl " + PanelUrl + "\nwrite-out \"\\nEnd of " + function +
               "\\n\"\ndata \"out=xml&auth=" + session + "&func=" + function + "&" + fields + "\"\n";
    };
    const auto add_all = [&](std::istringstream functions, const std::string& more) {
      for (std::string function; functions >> function;)
        for (const auto& [area, fields] : Objects)
          if (function.starts_with(area)) add(function, fields + more);
    };
    const std::string of_bob = "&owner=bob&user=bob&username=bob";
    add_all(names("(type = 'list' or type = 'form')"), of_bob);
    if (changes)
      add_all(
          names("type != 'list'"),
          of_bob + "&sok=ok&passwd=Taken-over1&password=Taken-over1&confirm=Taken-over1&key=0123456789abcdef&lp=30");
    add("whoami", "");
    testkit::WriteFile("calls", calls.substr(calls.find('\n')));

    std::istringstream answers(Sh("curl -sS --fail-early -K " + testkit::WorkDir() + "/calls"));
    EXPECT_THAT(answers.str(), HasSubstr("<user name=\"" + user + "\" level=\"16\"")) << "the session has ended";
    std::set<std::string> telling;
    bool tells = false;
    for (std::string line; getline(answers, line);) {
      for (const char* sign : {"topsecret", "name=\"bob\" level=", "name=\"root\" level="})
        tells |= line.find(sign) != line.npos;
      if (line.starts_with("End of ") && std::exchange(tells, false)) telling.insert(line.substr(7));
    }
    return telling;
  }
};

// Her jobs run as the same account.
TEST_F(Neighbour, HerShellAndHerScriptsFindNothingToReadOrChange) {
  ExpectBobServed();
  // Folders that she can pass but not list would hide their files from a search of her own.
  Sh("{ find /var/www /var/lib/panvera* /etc/nginx /etc/bind /etc/opendkim /etc/exim4 /etc/dovecot /etc/vsftpd* "
     "/etc/php "
     "/etc/cron* /etc/logrotate.d /var/spool/cron /var/lib/mysql /var/log/nginx /var/log/exim4 /var/mail $PWD/etc "
     "$PWD/var $PWD/tmp -name eve -prune -o \\( -type f -o -type d \\) ! -name 'eve.*' -print; } >/tmp/places; grep -q "
     "bob /tmp/places; cat /run/nginx.pid /run/php/*.pid /run/named/named.pid >/tmp/daemons");
  As("eve", R"sh(cat >tries <<'END'
echo "I am $(id -un)"
tr '\n' '\0' </tmp/places | xargs -0 grep -lsE -d skip 'top[s]ecret|BEGIN.* PRIVATE KEY|^(ann|bob_ftp|box@bob.example):' | grep -v access.eve
while read -r place; do [ ! -w "$place" ] || echo "writable: $place"; done </tmp/places
grep -ls 'top[s]ecret' /proc/[0-9]*/environ
for pid in $(cat /tmp/daemons); do ! kill -0 $pid 2>/dev/null || echo "killable"; done
for socket in /var/www/php-fpm/bob* /run/php/*.sock; do [ ! -w $socket ] || echo "writable: $socket"; done
dig @127.0.0.1 bob.example axfr | grep TXT
doveadm user box@bob.example 2>/dev/null | grep home
mariadb -u root -e 'SELECT 1' 2>/dev/null
echo done
END
    cat >www/eve.example/tries.php <<'END'
<?php passthru('sh /var/www/eve/data/tries');
@include '/var/www/bob/data/www/bob.example/index.php';
if (preg_grep('/bob/', array_keys(@opcache_get_status()['scripts'] ?? []))) echo 'the cache has his';
echo 'end';
END)sh");
  EXPECT_EQ(As("eve", "sh tries"), "I am eve\ndone\n");
  EXPECT_TRUE(Soon(Curl("http://eve.example/tries.php"), "I am eve\ndone\nend"));
}

TEST_F(Neighbour, NoDaemonFollowsHerLinks) {
  // The web servers follow a link to what belongs to its owner: one of root's would lead her anywhere.
  Must("webdomain.edit sok=ok su=eve ipaddrs=192.0.2.1 name=ева.example");
  EXPECT_EQ(Sh("find /var/www/eve -type l -printf '%u\\n' | sort -u"), "eve\n");

  Must("ftp.user.edit sok=ok su=eve name=linked passwd=eve-secret home=/pub");
  Must("email.edit sok=ok su=eve name=linked passwd=eve-secret domainname=eve.example");
  ASSERT_TRUE(Soon(Curl("imaps://bob.example/INBOX", "-u box@bob.example:topsecret-1 -T " + BobsRoot + "/config.txt")));
  ASSERT_TRUE(Soon(Curl("imaps://bob.example/INBOX;UID=1", "-u box@bob.example:topsecret-1"), "topsecret"));
  ASSERT_TRUE(Soon(Curl("imaps://eve.example/", "-u linked@eve.example:eve-secret"), "INBOX"));
  ASSERT_TRUE(Soon(Curl("ftp://eve.example/", "-u linked:eve-secret")));
  ASSERT_TRUE(Soon(Curl("http://eve.example/index.html"), "eve.example"));
  As("eve", "cd email/eve.example/box/.maildir/cur && ln -s " + BobsRoot + "/config.txt 1.letter:2,S && " +
                "ln -s /etc/dovecot/dovecot.passwd 2.letter:2,S");
  As("eve", "rm -r pub email/eve.example/linked && ln -s " + BobsRoot + " pub && " +
                "ln -s /var/www/bob/data/email/bob.example/box email/eve.example/linked && cd www/eve.example && " +
                "ln -s " + BobsRoot + " bob && ln -s / top && ln -s " + BobsRoot + "/config.txt file.txt && " +
                "echo '<!--#include virtual=\"/bob/config.txt\" -->' >ssi.html");
  for (const std::string& path : {std::string("/bob/config.txt"), std::string("/file.txt"), std::string("/ssi.html"),
                                  "/top" + BobsRoot + "/config.txt"})
    EXPECT_THAT(InPanel(Curl("http://eve.example" + path)).text, Not(HasSubstr("topsecret"))) << path;
  for (const std::string& line : {Curl("ftp://eve.example/config.txt", "-u linked:eve-secret"),
                                  Curl("ftp://eve.example/to-bob/config.txt", "-u eve_ftp:eve-secret"),
                                  Curl("imaps://eve.example/INBOX;UID=1", "-u linked@eve.example:eve-secret"),
                                  Curl("imaps://eve.example/INBOX;UID=1", "-u box@eve.example:eve-secret"),
                                  Curl("imaps://eve.example/INBOX;UID=2", "-u box@eve.example:eve-secret")})
    EXPECT_THAT(InPanel(line).text, Not(AnyOf(HasSubstr("topsecret"), HasSubstr("bob.example:")))) << line;

  // Her folder can just as well be a link further up.
  As("eve", "mkdir -p www/bob.example && chmod u+w .. && mv ../data ../away && ln -s /var/www/bob/data ../data");
  EXPECT_THAT(InPanel(Curl("ftp://eve.example/www/bob.example/config.txt", "-u eve_ftp:eve-secret")).text,
              Not(HasSubstr("topsecret")));
  Sh("cd /var/www/eve && rm data && mv away data");
}

// A log has a name in its owner's home too. nginx would follow a link beside that to whatever has the log's owner.
TEST_F(Neighbour, NoLogBecomesTheWebServers) {
  Sh("logrotate -f /etc/logrotate.d/nginx && sleep 1");
  EXPECT_EQ(Sh("find /var/www/httpd-logs -type f ! -user root ! -user bin"), "");
}

// All that bob's people write there would come to her.
TEST_F(Neighbour, SheGetsNoMailThatTheWorldSendsElsewhere) {
  Sh(R"sh(mkdir /srv/far && cd /srv/far && chown bind . && cat >zone <<'END'
@ 60 SOA ns.far.example. root.far.example. 1 60 60 60 60
@ 60 NS ns.far.example.
@ 60 MX 5 mx.far.example.
@ 60 A 203.0.113.7
ns 60 A 203.0.113.8
mx 60 A 203.0.113.9
END
    echo 'options { directory "/srv/far"; pid-file "/srv/far/pid"; listen-on { any; }; recursion no; };
      controls { }; zone "far.example" { type master; file "zone"; };' >conf
    ip netns exec outside named -u bind -c /srv/far/conf)sh");
  Sh("echo 'PublicResolvers 192.0.2.2' >>etc/panvera.conf");
  Restart();
  ASSERT_TRUE(Soon("dig +short @192.0.2.2 far.example mx", "mx.far"));
  const std::string claim = "emaildomain.edit sok=ok name=far.example su=eve";
  EXPECT_THAT(Call(claim).text, HasSubstr("mx.far.example"));
  // Whoever has started a restore answers for it.
  Sh("echo '<doc><elem name=\"emaildomain.edit\"><param name=\"name\">far.example</param></elem></doc>' >tmp/far.xml");
  for (const std::string starter : {"eve", "root"}) {
    Must("backup2.metadata command=restore user=eve filename=tmp/far.xml report_owner=" + starter);
    EXPECT_EQ(Must("emaildomain").find("far.example") != std::string::npos, starter == "root");
  }
  Must("emaildomain.delete elid=far.example");

  // Once the domain's address leads here, she may move its mail.
  Sh("cd /srv/far && sed -i 's/203.0.113.7/192.0.2.1/; s/ 1 60/ 2 60/' zone && kill -HUP $(cat pid)");
  ASSERT_TRUE(Soon("dig +short @192.0.2.2 far.example", "192.0.2.1"));
  Must(claim);
  Must("emaildomain.delete elid=far.example");
  Sh("kill $(cat /srv/far/pid)");
}

TEST_F(Neighbour, HerDatabaseLeadsNowhere) {
  // In a grant, "_" stands for any letter.
  Must("db.edit sok=ok su=eve server=MySQL name=bob_d_ username=eve_too password=eve-secret");
  const std::string sql = "mariadb --no-defaults -u eve_too -peve-secret -N -e ";
  EXPECT_EQ(Sh(sql + "\"SHOW DATABASES; SELECT LOAD_FILE('/etc/passwd')\""), "bob_d_\ninformation_schema\nNULL\n");
  for (const char* statement : {"SELECT * FROM bob_db.notes", "SELECT 1 INTO OUTFILE '/tmp/out'", "SHUTDOWN"})
    EXPECT_THAT(InPanel(sql + Quote(statement)).text, HasSubstr("denied")) << statement;
}

// A query of hers keeps her database, and so the end of the request.
TEST_F(Neighbour, HerDeletionHoldsUpNobody) {
  AddCustomer("ida", "ida-secret");
  Sh("(mariadb ida_db -e 'CREATE TABLE t SELECT 1; SELECT SLEEP(5) FROM t' & sleep 1;"
     " sbin/axoctl -m panvera user.delete elid=ida &) >/dev/null 2>&1; sleep 2");
  EXPECT_EQ(
      InPanel("timeout 40 sbin/axoctl -m panvera domain.record.edit sok=ok su=bob plid=bob.example name=meanwhile "
              "rtype=a ip=192.0.2.9")
          .code,
      0);
  EXPECT_TRUE(Soon("! id ida"));
}

TEST_F(Neighbour, HerPasswordsHoldUpNoWebServer) {
  const std::string ask = Curl("http://eve.example/closed/", "-u ann:eve-secret");
  const std::string edit = "webdomain.diraccess.user.edit sok=ok su=eve plid=eve.example/closed ";
  ASSERT_TRUE(Soon(ask, "Members"));
  for (const char* slow : {"$2y$31$", "$6$rounds=999999999$", "$y$jFT$", "_zzzz"})
    EXPECT_NE(Call(edit + "name=slow hash=on passwd=" + Quote(slow + std::string(53, 'a'))).code, 0) << slow;

  As("eve", "file=$(find etc -type f) && mv $file kept && echo $file >place && mkfifo $file");
  EXPECT_TRUE(Soon(ask, "Members"));
  As("eve", "rm $(cat place) && truncate -s 1T $(cat place)");
  Must(edit + "name=ben passwd=eve-secret");  // what is too large to be read is written anew
  As("eve", "mv kept $(cat place)");
  Must(edit + "elid=ann passwd=another-1");
  EXPECT_TRUE(Soon(ask, "401"));
}

TEST_F(Neighbour, RootFollowsNoLinkThatSheSwapsIn) {
  const std::string before = BobsState();
  As("eve", R"sh(cat >swap.py <<'END'
import ctypes, os, time
names = [b'www', b'etc', b'logs', b'email', b'bin-tmp']
for name in names: os.symlink(b'/var/www/bob/data/' + name, name + b'.link')
exchange, end = ctypes.CDLL(None).renameat2, time.time() + 600
open('swapping', 'w')
while os.path.exists('swapping') and time.time() < end:
    for name in names + names:
        exchange(-100, name, -100, name + b'.link', 2)
        time.sleep(0.0001)
open('swapped', 'w')
END
    /usr/bin/python3 swap.py >/dev/null 2>&1 &)sh");
  ASSERT_TRUE(Soon(By("eve", "test -e swapping")));
  // Each may succeed or fail.
  for (const std::string round : {"1", "2"}) {
    const std::string site = "swap" + round + ".example";
    for (const std::string& request :
         {"webdomain.edit sok=ok ipaddrs=192.0.2.1 home=www/bob.example name=" + site,
          "webdomain.diraccess.add sok=ok plid=eve.example name=ann passwd=eve-secret path=/" + round,
          "emaildomain.edit sok=ok name=" + site, "ftp.user.edit sok=ok passwd=eve-secret home=/www/new name=" + site,
          std::string("file.edit sok=ok plid=/www/bob.example name=new file_text=x"),
          std::string("userlogs.delete elid=kept.gz"), std::string("file.delete plid=/www elid=bob.example"),
          "webdomain.delete remove_directory=on elid=" + site})
      Call(request + " su=eve");
  }
  As("eve", "rm swapping");
  ASSERT_TRUE(Soon(By("eve", "test -e swapped")));
  EXPECT_EQ(BobsState(), before);
}

TEST_F(Neighbour, NoFunctionGivesHerWhatIsHis) {
  // The same calls do show bob his secrets.
  EXPECT_THAT(Walk("bob", false),
              testing::IsSupersetOf({"db.users.edit", "domain.record", "email.edit", "email.sorter", "ftp.user.edit",
                                     "scheduler", "userlogs.edit", "webdomain.error", "webdomain.redirect"}));
  const std::string before = BobsState();
  EXPECT_THAT(Walk("eve", true), testing::IsEmpty());
  EXPECT_EQ(BobsState(), before);
  // A folder of her own may have that name.
  for (const char* list : {"webdomain", "domain", "emaildomain", "email"})
    EXPECT_THAT(Must(list + std::string(" su=eve")), Not(testing::ContainsRegex("[^/]bob\\.example"))) << list;
  ExpectBobServed();
  Sh("nginx -t && php-fpm8.2 -t && named-checkconf -z");
}

// Any program may open a port above 1500. At an address of her own she has it beside the daemon.
TEST_F(Neighbour, FromADaemonsPortNobodyElseAnswers) {
  EXPECT_EQ(Sh(R"sh(
    for port in $(ss -Hltn | sed -E 's/.*:([0-9]+) .*:.*/\1/' | sort -nu | awk '$1 > 1500 && $1 < 32768'); do
      runuser -u eve -- timeout 12 python3 -c "import socket; socket.create_server(('127.0.0.9', $port)).accept()" 2>&1 &
      for try in {1..99}; do ! ss -Hltn | grep -qF "127.0.0.9:$port " && sleep 0.1 || break; done
      timeout 2 bash -c "</dev/tcp/127.0.0.9/$port"
      [ $? = 124 ] || echo "Not silent: $port"
    done)sh"),
            "");
}

}  // namespace
