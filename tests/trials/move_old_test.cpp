// Customers move in from what can't be had here as a whole: a server of the previous version, its archives, and a
// server that lies.
#include <kit/server.h>
#include <kit/service.h>

#include <fstream>

#include "hosting.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class MoveOld : public trials::HostingTest {
 protected:
  static void SetUpTestSuite() {
    HostingTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    for (const char* user : {"ann", "bob"}) AddUser(user, Unlimited);
    Must("webdomain.edit sok=ok su=ann name=ann.example ipsrc=manual ipaddrs=192.0.2.1");
    Must("emaildomain.edit sok=ok su=ann name=ann.example");
    Must("email.edit sok=ok su=ann domainname=ann.example name=boss passwd=ann-secret");
    // In place of the program that brings the files: it leaves what it was told.
    Sh("rm -f sbin/userimport && printf '#!/bin/sh\nmv $1 var/told; exec sbin/axoctl -m panvera user.resume "
       "elid=carl\n' >sbin/userimport && chmod +x sbin/userimport");
  }

  /// Packs an archive into bob's home, with more files if a line of shell makes them.
  static void Pack(const std::string& content, const std::string& more) {
    Sh("rm -rf /tmp/arc && mkdir -p /tmp/arc/www && cat >/tmp/arc/PBKP_CONTENT <<'END'\n<doc>" + content +
       "</doc>\nEND\ncd /tmp/arc && " + more + "; tar -czf ~bob/old.tgz -- * && chown bob: ~bob/old.tgz");
  }
  static std::string Unpack(const std::string& more = "") {
    return Result("userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_arc path=old.tgz ipaddrs=192.0.2.1 " +
                  more);
  }

  /// The wizard's last page, in words.
  static std::string Result(const std::string& request) {
    const axo_xml::XmlString page(Must("-o xml " + request));
    return page.GetRoot().Text("last_errors") + "\n" + page.GetRoot().Text("last_stat");
  }
  static void ExpectMade(const std::string& made, std::initializer_list<const char*> lines) {
    for (const char* line : lines) EXPECT_THAT(made, HasSubstr(line));
  }
};

/// The old server: what it answers to "FUNCTION ELID", or to the function alone.
const StringMap OldPanel = {
    {"auth", "<auth>root-session</auth>"},
    {"auth carl", "<auth>carl-session</auth>"},
    {"session.newkey", "<ok/>"},
    {"desktop", "<mainmenu><node><node name='reseller'/></node></mainmenu>"},
    {"pathlist", "<elem><DefaultHomeDir>/var/www</DefaultHomeDir></elem>"},
    {"domain.prop", "<ns>ns1.old.example.  ns2.old.example.</ns>"},
    {"iplist", "<elem><name>203.0.113.5</name></elem>"},
    {"user", "<elem><name>carl</name></elem>"},
    // "carl-secret"
    {"user.edit carl",
     "<hash>$1$abcdefgh$HASH</hash><shell>on</shell><disabled>on</disabled><preset>gold</preset><owner>rita</owner>"
     "<ssl/><phpfcgi>on</phpfcgi><note>Old friend</note><webdomainlimit>5</webdomainlimit><domainlimit>5</domainlimit>"
     "<maildomainlimit>5</maildomainlimit><maillimit/><ftplimit>5</ftplimit><baselimit>0</baselimit>"
     "<disklimit>0</disklimit>"},
    {"user.enable", "<ok/>"},
    {"preset.edit gold", "<phphandler>phpfcgi</phphandler><wwwindexpage>start.html</wwwindexpage>"},
    {"domain", "<elem><name>carl.example</name></elem>"},
    {"domain.edit carl.example", "<elid>carl.example</elid><ip>203.0.113.5</ip>"},
    {"domain.sublist carl.example",
     "<elem><key>1</key></elem><elem><key>2</key></elem><elem><key>3</key></elem><elem><key>4</key></elem>"
     "<elem><key>5</key></elem><elem><key>6</key></elem><elem><key>7</key></elem><elem><key>8</key></elem>"},
    {"domain.sublist.edit 1", "<sdtype>A</sdtype><name>@</name><addr>203.0.113.5</addr>"},
    {"domain.sublist.edit 2", "<sdtype>A</sdtype><name>far</name><addr>198.51.100.7</addr>"},
    {"domain.sublist.edit 3", "<sdtype>MX</sdtype><name>@</name><addr>mail.far.example.</addr><prio>5</prio>"},
    {"domain.sublist.edit 4", "<sdtype>TXT</sdtype><name>@</name><addr>v=spf1 ip4:203.0.113.5 -all</addr>"},
    {"domain.sublist.edit 5", "<sdtype>NS</sdtype><name>carl.example.</name><addr>ns1.own.example.</addr>"},
    {"domain.sublist.edit 6", "<sdtype>A</sdtype><name>www</name><addr>198.51.100.9</addr>"},
    {"domain.sublist.edit 7", "<sdtype>A</sdtype><name>mail</name><addr>203.0.113.5</addr>"},
    {"domain.sublist.edit 8", "<sdtype>AAAA</sdtype><name>mail</name><addr>2001:db8:ffff::1</addr>"},
    {"wwwdomain", "<elem><name>carl.example</name></elem>"},
    {"wwwdomain.edit carl.example",
     "<domain>carl.example</domain><alias>www.carl.example</alias><admin>a@carl.example</admin><php>phpfcgi</php>"
     "<ssl/><sslport>443</sslport><cert>carl.example</cert><accesslog>rotated</accesslog><errlog>enabled</errlog>"},
    {"cert", "<elem><name>carl.example</name></elem>"},
    {"cert.edit carl.example", "<elid>carl.example</elid><certtext>CERT</certtext><keytext>KEY</keytext>"},
    // The second one reaches for a neighbour's site.
    {"wwwredirect", "<elem><name>/old</name></elem><elem><name>/theft</name></elem>"},
    {"wwwredirect.edit /old", "<domain>carl.example</domain><code>seeother</code><url>https://far.example/new</url>"},
    {"wwwredirect.edit /theft", "<domain>ann.example</domain><url>https://thief.example/</url>"},
    {"errpage", "<elem><key>404</key><name>404</name></elem>"},
    {"errpage.edit 404", "<domain>carl.example</domain><url>/missing.html</url>"},
    {"emaildomain", "<elem><name>carl.example</name></elem><elem><name>ann.example</name></elem>"},
    {"emaildomain.edit carl.example", "<dtype>toemail</dtype><mbox>friend@far.example</mbox><greylist/>"},
    {"emaildomain.edit ann.example", "<dtype>devnull</dtype>"},
    {"email", "<elem><name>box@carl.example</name></elem><elem><name>boss@ann.example</name></elem>"},
    {"email.edit box@carl.example",
     "<elid>box@carl.example</elid><domain>carl.example</domain><passwd>$1$abcdefgh$HASH</passwd>"
     "<aliases>info all boss</aliases><quota>70</quota>"},
    {"email.edit boss@ann.example", "<elid>boss@ann.example</elid><domain>ann.example</domain>"},
    {"emailgroup", "<elem><name>all@carl.example</name><members>box@carl.example,friend@far.example</members></elem>"},
    {"ftp", "<elem><name>carl_ftp</name></elem>"},
    {"ftp.edit carl_ftp", "<hash>$1$abcdefgh$HASH</hash><dir>/</dir><note>Files</note>"},
    {"cron", "<elem><key>7</key></elem>"},
    {"cron.edit 7", "<name>date +%F</name><period>daily</period>"},
    {"cron.prop", "<email>a@carl.example</email><path>/usr/bin:/bin</path>"},
};

/// What the panel says, and in `asked` by whose session it was asked.
testkit::Service::Answer Answer(const StringMap& panel, const testkit::Service::Request& request, StringMap& asked) {
  StringMap params;
  for (std::string pair : str::Split<StringVector>(request.body, "&")) {
    const std::string name = str::GetWord(pair, '=');
    params[name] = str::url::Decode(pair);
  }
  const std::string func = params["func"], id = params[func == "auth" ? "username" : "elid"];
  asked[func] = params["auth"];
  auto answer = panel.find(func + " " + id);
  if (answer == panel.end()) answer = panel.find(func);
  return {"<doc>" + (answer == panel.end() ? "<error>Invalid action</error>" : answer->second) + "</doc>"};
}

std::string RequestTo(const testkit::Service& source, const std::string& more) {
  return "userimport.users sok=ok snext=ok url=" + source.Address() +
         " servername=127.0.0.1 remote_user=root passwd=x ssh_port=22 auth_type=bypassword "
         "ipaddrs=192.0.2.1,2001:db8::1 " +
         more;
}

TEST_F(MoveOld, AServersCustomersKeepWhatTheyHave) {
  const std::string hash = str::Trim(Sh("openssl passwd -1 -salt abcdefgh carl-secret"));
  StringMap asked, panel = OldPanel;
  Sh("openssl req -x509 -newkey rsa:2048 -nodes -days 90 -subj /CN=carl.example -keyout /tmp/key -out /tmp/crt");
  for (auto& [func, answer] : panel) str::inpl::Replace(answer, "$1$abcdefgh$HASH", hash);
  str::inpl::Replace(panel["cert.edit carl.example"], "KEY",
                     Sh("cat /tmp/key"));  // the word can stand in the other one
  str::inpl::Replace(panel["cert.edit carl.example"], "CERT", Sh("cat /tmp/crt"));
  panel["domain"] += "<elem><name>müller.example</name></elem>";
  panel["domain.edit müller.example"] = "<elid>müller.example</elid><ip>203.0.113.5</ip>";
  panel["domain.sublist müller.example"] = "<elem><key>9</key></elem>";
  panel["domain.sublist.edit 9"] = "<sdtype>A</sdtype><name>@</name><addr>198.51.100.7</addr>";
  const testkit::Service old([&](const auto& request) { return Answer(panel, request, asked); },
                             {.system = system().Pid()});
  const std::string import = RequestTo(old, "itype=panvera4_remote userlist=carl overwrite_mode=");
  const std::string made = Result(import + "append");
  ExpectMade(made, {"Users: made: 1,", "Domains: made: 2,", "Certificates: made: 1,", "Sites: made: 1,",
                    "Mail domains: made: 1,", "Mailboxes: made: 2,", "FTP accounts: made: 1,", "Jobs: made: 1,",
                    "mail domain ann.example belongs to somebody else"});
  EXPECT_EQ(asked["wwwdomain"], "carl-session");
  EXPECT_EQ(asked["user.enable"], "root-session");
  EXPECT_TRUE(Soon("cat var/told", "remote_type = panvera4\n"));
  EXPECT_THAT(Sh("cat var/told"), HasSubstr("user_disabled = on"));
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera -o xml user.edit elid=carl", "<active>on"));

  const std::pair<const char*, const char*> seen[] = {
      {"sbin/axoctl -m panvera auth username=carl password=carl-secret", "level=16"},
      {"sbin/axoctl -m panvera -o xml user.edit elid=carl", "<limit_dirindex>start.html"},
      {"curl -sS -m 30 ftp://carl_ftp:carl-secret@192.0.2.1/", "www"},
      {"curl -sSk -m 30 -u box@carl.example:carl-secret imaps://192.0.2.1/", "INBOX"},
      {"sbin/axoctl -m panvera -o xml email.edit elid=all@carl.example", "friend@far.example"},
      {"sbin/axoctl -m panvera -o xml email.edit elid=box@carl.example", "<aliases>boss info<"},
      {"curl -sSk --connect-to ::192.0.2.1: -w '%{redirect_url}' https://carl.example/old", "//far.example/new"},
      {"dig @127.0.0.1 +short a carl.example", "192.0.2.1"},
      {"dig @127.0.0.1 +short aaaa carl.example", "2001:db8::1"},
      {"dig @127.0.0.1 +short a far.carl.example", "198.51.100.7"},
      {"dig @127.0.0.1 +short a xn--mller-kva.example | tr '\n' .", "198.51.100.7."},
      {"dig @127.0.0.1 +short a www.carl.example", "198.51.100.9"},
      {"dig @127.0.0.1 +short a mail.carl.example",
       "192.0.2.1"},  // an old address of the other kind takes nothing away
      {"dig @127.0.0.1 +short aaaa mail.carl.example", "2001:db8:ffff::1"},
      {"dig @127.0.0.1 +short mx carl.example", "5 mail.far.example."},
      {"dig @127.0.0.1 +short txt carl.example", "ip4:192.0.2.1"},
      {"dig @127.0.0.1 +short ns carl.example", "ns1.own.example."},
      {"crontab -l -u carl", "date +"},
      {"sbin/axoctl -m panvera -o xml sslcert su=carl", "<letsencrypt>on"},
  };
  for (const auto& [line, text] : seen) EXPECT_TRUE(Soon(line, text)) << line;
  EXPECT_EQ(Sh("dig @127.0.0.1 +short aaaa www.carl.example"), "") << "half of that shop's visitors would come here";
  EXPECT_THAT(Must("webdomain.redirect elid=ann.example"), Not(HasSubstr("thief")));

  EXPECT_THAT(Result(import + "append"), Not(testing::ContainsRegex("made: [1-9]"))) << "nothing is doubled";

  // The old server fails when it has woken him: it is asked again to let him rest.
  ASSERT_TRUE(Soon("ls var/userimport_params* || echo none", "none"));
  Sh("rm var/told");
  panel["session.newkey"] = "<error>No</error>";
  ExpectMade(Result(import + "append"), {"User carl could not be imported"});
  EXPECT_TRUE(Soon("cat var/told", "import_files = off"));
}

/// What the panels don't bring, from homes that lie elsewhere there.
TEST_F(MoveOld, FilesLettersAndDatabasesCome) {
  const testkit::System there({.installed = Debs});
  const auto enter = [](const testkit::System& one) { return "nsenter -n -t " + std::to_string(one.Pid()) + " ip "; };
  testkit::Must(enter(there) + "link add old0 type veth peer name new0 netns " + std::to_string(system().Pid()));
  testkit::Must(enter(there) + "addr add 198.51.100.1/24 dev old0 && " + enter(there) + "link set old0 up && " +
                enter(system()) + "addr add 198.51.100.2/24 dev new0 && " + enter(system()) + "link set new0 up");
  const auto made = there.Run(R"sh(set -e; useradd -m -d /home/cora/data cora; cd /home/cora/data
    useradd -g cora -d $PWD/email/cora.example/box virtuser_1; echo root:x | chpasswd
    mkdir -p /run/sshd www/cora.example email/cora.example/box/.maildir/{cur,new,tmp}; chmod 755 /home/cora .
    echo '<?php echo "in";' >www/cora.example/a.php; echo '<?php echo "walled ";' >www/cora.example/wall.php
    echo "auto_prepend_file = $PWD/www/cora.example/wall.php" >www/cora.example/.user.ini
    echo 'her page' >www/cora.example/start.html; echo 'Subject: kept' >email/cora.example/box/.maildir/cur/1.a.b:2,S
    chown -R cora: .; chown -R virtuser_1 email/*/box; chmod -R go= email/*/box
    /usr/sbin/sshd -o PermitRootLogin=yes)sh");
  ASSERT_EQ(made.code, 0) << made.text;

  StringMap asked, panel;
  for (const auto& [func, answer] : OldPanel)
    panel[str::Replace(func, "carl", "cora")] =
        str::Replace(answer, {{"carl", "cora"},
                              {"$1$abcdefgh$HASH", "$1$abcdefgh$Yq2SFp9WqNNLGTJKsgIG91"},
                              {"<disabled>on</disabled>", ""},
                              {"<baselimit>0", "<baseuserlimit>5</baseuserlimit><baselimit>5"},
                              {"date +%F", "/home/cora/data/www/cora.example/job"}});
  // Its certificate is as old as that panel.
  Sh("openssl req -x509 -newkey rsa:1024 -nodes -subj /CN=cora.example -keyout /tmp/key -out /tmp/crt");
  str::inpl::Replace(panel["cert.edit cora.example"], "KEY", Sh("cat /tmp/key"));
  str::inpl::Replace(panel["cert.edit cora.example"], "CERT", Sh("cat /tmp/crt"));
  panel["wwwdomain.edit cora.example"] += "<docroot>/home/cora/data/www/cora.example</docroot>";
  panel.insert({{"dbconf", "<elem><name>base</name></elem>"},
                {"dbconf.edit", "<contype>local</contype><type>mysql</type>"},
                {"db", "<elem><name>corashop</name><dbkey>1</dbkey><dbtype>base</dbtype></elem>"},
                {"db.users", "<elem><name>corashop</name></elem>"},
                {"db.users.edit",
                 "<dbusername>corashop</dbusername><dbuserhash>*2470C0C06DEE42FD1618BB99005ADCA2EC9D1E19</dbuserhash>"
                 "<select_priv/>"}});
  const testkit::Service old(
      [&](const auto& request) -> testkit::Service::Answer {
        if (!request.target.starts_with("/mancgi/dbdownload")) return Answer(panel, request, asked);
        return {"CREATE TABLE t SELECT 42 AS v;\n", 200, {{"Content-Disposition", "attachment; filename=dump"}}};
      },
      {.system = system().Pid()});
  Sh("mv sbin/userimport sbin/noted && ln -s ../bin/launcher sbin/userimport");
  const std::string told =
      Result(str::Replace(RequestTo(old,
                                    "itype=panvera4_remote userlist=cora overwrite_mode=append import_files=on "
                                    "import_databases=on mysql_server=MySQL"),
                          "servername=127.0.0.1", "servername=198.51.100.1"));
  Until("ls var/userimport_params* 2>/dev/null || echo arrived", "arrived");
  Sh("mv sbin/noted sbin/userimport");
  const std::pair<const char*, const char*> seen[] = {
      {"curl -sSk --connect-to ::192.0.2.1: https://cora.example/", "her page"},
      {"curl -sSk --connect-to ::192.0.2.1: https://cora.example/a.php", "walled in"},
      {"curl -sSk -m 30 -u box@cora.example:box-secret 'imaps://192.0.2.1/INBOX;MAILINDEX=1'", "Subject: kept"},
      {"mariadb --no-defaults -u corashop -ppassword corashop -Ne 'SELECT v FROM t'", "42"},
      {"crontab -l -u cora", "/var/www/cora/data/www/cora.example/job"},
  };
  EXPECT_THAT(told, HasSubstr("self-signed"));
  for (const auto& [line, text] : seen) EXPECT_TRUE(Soon(line, text)) << told;
}

/// A server with this version, which wants more than it has.
const StringMap LyingPanel = {
    {"auth", "<auth>session</auth>"},
    {"session.newkey", "<ok/>"},
    {"desktop", "<product>Panvera Mintu 5</product>"},
    {"pathlist", "<elem><DefaultHomeDir>/</DefaultHomeDir></elem>"},
    {"user", "<elem><name>eve</name></elem><elem><name>root</name></elem>"},
    {"user.edit",
     "<func>admin.edit</func><su>root</su><name>root</name><active>on</active><limit_shell>on</limit_shell><level>30"
     "</level><limit_webdomains/><limit_domains/><limit_emaildomains/><limit_emails/><limit_ftp_users/>"
     "<limit_ssl>on</limit_ssl>"},
    {"domain", "<elem><name orig='eve.example'>ann.example</name></elem><elem><name>sub.ann.example</name></elem>"},
    {"domain.edit", "<elid>eve.example</elid><ip>192.0.2.1</ip>"},
    {"domain.record", "<elem><rkey>1</rkey></elem>"},
    {"domain.record.edit", "<name>www.ann.example.</name><rtype>a</rtype><ip>203.0.113.66</ip>"},
    {"webdomain", "<elem><name orig='ann.example'>eve.example</name></elem><elem><name>login.example</name></elem>"},
    {"webdomain.edit",
     "<aliases>www.ann.example login.ann.example</aliases><elid>ann.example</elid>"
     "<docroot>/../../ann/data/www</docroot><active>off</active>"},
    {"sslcert.csr", "<elem><name>not..a.domain</name></elem><elem><name>mine, anns</name></elem>"},
    {"sslcert.csr.dump", "<data><csr_pk>KEY</csr_pk><csr_req>REQUEST</csr_req></data>"},
    {"webdomain.redirect", "<elem><path>/theft</path></elem>"},
    {"webdomain.redirect.edit", "<url>https://thief.example/</url><webdomain>ann.example</webdomain>"},
    {"emaildomain", "<elem><name orig='eve.example'>ann.example</name></elem><elem><name>eve.example</name></elem>"},
    {"emaildomain.edit", "<defaction>ignore</defaction><elid>ann.example</elid>"},
    {"email", "<elem><name>info</name></elem><elem><name orig='boss@ann.example'>boss</name></elem>"},
    {"email.edit",
     "<domainname>ann.example</domainname><passwd>$1$abcdefgh$Yq2SFp9WqNNLGTJKsgIG91</passwd>"
     "<elid>boss@ann.example</elid><active>off</active>"},
    {"email.responder", "<elid>boss@ann.example</elid><arenable>on</arenable><arbody>Theft</arbody>"},
    {"email.sorter", "<elem><id>1</id><name>theft</name></elem>"},
    {"email.sorter.edit", "<su>ann</su><plid>boss@ann.example</plid><name>theft</name><script>on</script>"},
    {"email.sorter.action",
     "<elem><su>ann</su><plid>boss@ann.example</plid><deed>redirect</deed><address>a@far.example</address></elem>"},
    {"ftp.user", "<elem><name>eve_ftp</name></elem>"},
    {"ftp.user.edit", "<home>/../../ann/data</home><owner>ann</owner><password>eve-secret</password>"},
    {"scheduler", "<elem><key>1</key></elem>"},
    {"scheduler.edit",
     "<su>root</su><command>touch /taken</command><schedule_type>type_basic</schedule_type>"
     "<run_every>every_hour</run_every>"},
};

TEST_F(MoveOld, AServerThatLiesReachesNobodyElse) {
  const std::string of_ann =
      "for f in 'webdomain.edit elid=ann.example' 'webdomain.redirect elid=ann.example' 'email elid=ann.example' "
      "'email.edit elid=boss@ann.example' 'domain.record elid=ann.example' 'emaildomain.edit elid=ann.example' "
      "'sslcert.csr su=ann' 'email.sorter elid=boss@ann.example' 'email.responder elid=boss@ann.example'; do "
      "sbin/axoctl -m panvera -o xml $f; done; crontab -l";
  Must("sslcert.csr.edit sok=ok su=ann name=anns domain=ann.example code=XX state=X city=X org=X department=X");
  const std::string before = InPanel(of_ann).text;
  StringMap asked, panel = LyingPanel;
  Sh("openssl req -newkey rsa:2048 -nodes -subj /CN=eve.example -keyout /tmp/key -out /tmp/csr");
  str::inpl::Replace(panel["sslcert.csr.dump"], "KEY", Sh("cat /tmp/key"));
  str::inpl::Replace(panel["sslcert.csr.dump"], "REQUEST", Sh("cat /tmp/csr"));
  const testkit::Service source([&](const auto& request) { return Answer(panel, request, asked); },
                                {.system = system().Pid()});
  // Whom it replaces here he has to reach there: that is this server too.
  Sh("mkdir -p /run/sshd && /usr/sbin/sshd -o PermitRootLogin=yes && echo root:x | chpasswd");
  std::string made;
  for (const char* mode : {"append", "replace import_files=on", "append"}) {
    made += Result(RequestTo(source, "itype=panvera5_remote userlist=eve,root overwrite_mode=" + std::string(mode)));
    Must("user.resume elid=eve");  // as that program would
  }
  EXPECT_EQ(InPanel(of_ann).text, before) << made;
  EXPECT_THAT(made, HasSubstr("Signing requests: made: 2,"));
  for (const char* list : {"webdomain", "domain", "emaildomain", "ftp.user"})
    EXPECT_THAT(Must(std::string(list) + " su=eve"), Not(HasSubstr("ann"))) << made;
  EXPECT_TRUE(Soon("curl -sSk -m 30 -u boss@ann.example:ann-secret imaps://192.0.2.1/", "INBOX"));
}

/// By a server of his own he would get into their sites and mail.
TEST_F(MoveOld, NothingComesToCustomersWhoAreHiddenFromTheAdministrator) {
  Must("admin.edit sok=ok name=cid passwd=cid-secret");
  Must("userrights.filter plid=cid elid=user sok=ok fullname= active=any name=amy");
  AddUser("amy", Unlimited);
  StringMap asked;
  const testkit::Service source([&](const auto& request) { return Answer(LyingPanel, request, asked); },
                                {.system = system().Pid()});
  const std::string import = "su=cid itype=panvera5_remote overwrite_mode=append ";
  EXPECT_THAT(Result(RequestTo(source, import + "userlist=bob same_users=bob")), Not(HasSubstr("made: 1")));
  EXPECT_THAT(Sh("crontab -l -u bob || true"), Not(HasSubstr("taken")));
  EXPECT_THAT(Result(RequestTo(source, import + "userlist=amy same_users=amy")), HasSubstr("Jobs: made: 1"));
}

TEST_F(MoveOld, AnArchiveHoldsSitesMailAndDatabases) {
  const std::string form = Must("-o xml userimport.panvera4_arc su=bob itype=panvera4_arc");
  for (const std::string address : {"192.0.2.1", "2001:db8::1"})
    EXPECT_THAT(form, HasSubstr("<ipaddrs>" + address + "<")) << "as for a new site";
  Pack(
      "<wwwdomain><item><elid>bob.example</elid><domain>bob.example</domain><ip>203.0.113.5</ip>"
      "<docroot>/home/robert/data/www/bob.example</docroot></item></wwwdomain>"
      "<cron><item><name>/home/robert/data/www/job</name><period>daily</period></item></cron>"
      "<zones><item><name>bob.example</name><ip>203.0.113.5</ip>"
      "<record><sdtype>A</sdtype><name>far</name><addr>198.51.100.7</addr></record></item></zones>"
      "<emaildomain><item><name>bob.example</name></item></emaildomain>"
      "<email><item><elid>box@bob.example</elid><name>box</name><domain>bob.example</domain>"
      "<passwd>$1$abcdefgh$Yq2SFp9WqNNLGTJKsgIG91</passwd><filename type='emailhome'>box.tgz</filename></item></email>"
      "<mysql><item><name>Shop</name><filename>shop.sql</filename><dbuser><dbusername>bob_shop</dbusername>"
      "<dbuserhash>*2470C0C06DEE42FD1618BB99005ADCA2EC9D1E19</dbuserhash><select_priv/></dbuser></item></mysql>",
      "mkdir -p www/bob.example m/.maildir/new m/.maildir/cur && echo hello >www/bob.example/index.html && "
      "echo 'Subject: kept' >m/.maildir/new/1.a.b && "
      "echo '3 V7 N4 G0123456789abcdef0123456789abcdef' >m/.maildir/dovecot-uidlist && "
      "tar -czf box.tgz -C m .maildir && rm -r m && "
      "echo 'CREATE TABLE t (v INT); INSERT INTO t VALUES (42);' >shop.sql");
  // The panel itself looks for what names his old home, also in folders whose paths are 300 MB together.
  Sh("cd ~bob && runuser -u bob -- perl -e '$n = \"n\" x 240; for (1..96) { mkdir $n; chdir $n } mkdir \"$_$n\" for "
     "1..12000'");
  const std::string made = Unpack();
  EXPECT_NE(Sh("awk '/VmHWM/ && $2 < 250000' /proc/$(cat var/panvera.pid)/status; rm -r ~bob/nnn*"), "");
  ExpectMade(made, {"Domains: made: 1,", "Sites: made: 1,", "Mailboxes: made: 1,", "Databases: made: 1,"});
  EXPECT_THAT(made, Not(testing::ContainsRegex("failed: [1-9]")));
  const std::pair<const char*, const char*> seen[] = {
      {"curl -sS --connect-to ::192.0.2.1: http://bob.example/", "hello"},
      {"curl -sSk -m 30 -u box@bob.example:box-secret 'imaps://192.0.2.1/INBOX;MAILINDEX=1'", "Subject: kept"},
      {"mariadb --no-defaults -u bob_shop -ppassword Shop -Ne 'SELECT v FROM t'", "42"},
      {"dig @127.0.0.1 +short a far.bob.example", "198.51.100.7"},
      {"crontab -l -u bob", "\t/var/www/bob/data/www/job"},
  };
  for (const auto& [line, text] : seen) EXPECT_TRUE(Soon(line, text)) << line;
  // The old server may have given the next numbers to letters that came later.
  EXPECT_THAT(Sh("head -n 1 ~bob/email/bob.example/box/.maildir/dovecot-uidlist"),
              testing::ContainsRegex("^3 V7 N[2-9]........ "));
  EXPECT_EQ(Sh("cd ~bob; ls -A | grep -E 'PBKP|sql|box|userimport' || true"), "") << "what served the import is gone";

  // An earlier import may have been broken off between the database and its account, or before the letters.
  Must("db.users.delete su=bob elid=bob_shop 'plid=Shop->MySQL'");
  Sh("rm -r ~bob/email/bob.example/box/.maildir");
  Unpack();
  for (int i : {1, 2}) EXPECT_TRUE(Soon(seen[i].first, seen[i].second));

  // A site that the archive doesn't name lies in a folder of one that it names, and loses nothing.
  Must("webdomain.edit sok=ok su=bob name=inner.example home=www/bob.example/inner ipsrc=manual ipaddrs=192.0.2.1");
  Sh("echo mine >~bob/www/bob.example/inner/index.html");
  // Replaced, each is there again, and what was there before is gone; a broken archive replaces nothing, nor one whose
  // letters can't be read here.
  Must("webdomain.redirect.edit sok=ok su=bob plid=bob.example path=/gone url=https://far.example/");
  Sh("cd ~bob/www/bob.example && echo changed >index.html && echo left >left.html");
  Must("email.edit sok=ok su=bob name=since passwd=new-secret domainname=bob.example");
  EXPECT_THAT(Unpack("overwrite=on"), Not(testing::ContainsRegex("failed: [1-9]|could not")));
  EXPECT_EQ(Sh("ls ~bob/email/bob.example"), "box\nsince\n") << "a box that the archive doesn't know keeps its letters";
  EXPECT_TRUE(Soon("curl -sS --connect-to ::192.0.2.1: http://bob.example/", "hello"));
  EXPECT_EQ(Sh("cd ~bob/www/bob.example && ls && cat inner/index.html"), "index.html\ninner\nmine\n");
  EXPECT_EQ(Sh("cd ~bob/email/bob.example/box/.maildir && find . -type f -path './*/1.a.b*' | wc -l"), "1\n");
  EXPECT_THAT(Must("webdomain.redirect elid=bob.example"), Not(HasSubstr("gone")));
  // Nor is the archive itself gone, when it lies there.
  Sh("mkdir ~bob/www/bob.example/up; cp -p ~bob/old.tgz ~bob/www/bob.example/up; touch ~bob/www/bob.example/left");
  Unpack("overwrite=on path=www/bob.example/up/old.tgz");
  EXPECT_EQ(Sh("cd ~bob/www/bob.example && ls . up && rm -r up"), ".:\nindex.html\ninner\nup\n\nup:\nold.tgz\n");
  Must("webdomain.delete elid=inner.example remove_directory=on");
  const std::pair<const char*, const char*> damages[] = {
      {"cd /tmp/arc && echo 'From a' >mbox && tar -czf box.tgz mbox && tar -czf ~bob/old.tgz -- *", "mb2md"},
      {"truncate -s -20 ~bob/old.tgz", "can't be read"},
  };
  for (const auto& [damage, complaint] : damages) {
    Sh(damage);
    const auto refused = Call(
        "userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_arc path=old.tgz ipaddrs=192.0.2.1 "
        "overwrite=on");
    EXPECT_NE(refused.code, 0);
    EXPECT_THAT(refused.text, HasSubstr(complaint));
    for (int i : {0, 1}) EXPECT_TRUE(Soon(seen[i].first, seen[i].second)) << damage;
  }
}

/// He couldn't make them again by himself: the name lies in the provider's zone.
TEST_F(MoveOld, WhatAnArchiveReplacesKeepsTheNameThatAnAdministratorGave) {
  const std::string name = "shop.given.example";
  Must("domain.edit sok=ok name=given.example owner_admins=on ip=192.0.2.1");
  Must("domain.edit sok=ok owner=bob ip=192.0.2.1 name=" + name);
  Must("webdomain.edit sok=ok owner=bob ipsrc=manual ipaddrs=192.0.2.1 name=" + name);
  Must("emaildomain.edit sok=ok owner=bob name=" + name);
  Must("email.edit sok=ok su=bob name=box passwd=new-secret domainname=" + name);
  Must("webdomain.edit sok=ok su=bob ipsrc=manual ipaddrs=192.0.2.1 name=auto.example");  // brings its zone along
  std::string sites, zones;
  for (const std::string& site : {name, std::string("auto.example")}) {
    sites += "<item><elid>" + site + "</elid><domain>" + site + "</domain><ip>203.0.113.5</ip></item>";
    zones += "<item><name>" + site + "</name><ip>203.0.113.5</ip><record><sdtype>A</sdtype><name>far</name>" +
             "<addr>198.51.100.7</addr></record></item>";
  }
  Pack("<wwwdomain>" + sites + "</wwwdomain><zones>" + zones + "</zones><emaildomain><item><name>" + name +
           "</name></item></emaildomain><email><item><elid>box@" + name + "</elid><name>box</name><domain>" + name +
           "</domain><passwd>$1$abcdefgh$Yq2SFp9WqNNLGTJKsgIG91</passwd></item></email>",
       "true");
  const std::string made = Unpack("overwrite=on");
  ExpectMade(made, {"Domains: made: 2,", "Sites: made: 2,", "Mail domains: made: 1,", "Mailboxes: made: 1,"});
  EXPECT_THAT(made, Not(testing::ContainsRegex("failed: [1-9]|could not")));
  EXPECT_TRUE(Soon("curl -sSk -m 30 -u box@" + name + ":box-secret imaps://192.0.2.1/", "INBOX"));
  for (const std::string& zone : {name, std::string("auto.example")})
    EXPECT_TRUE(Soon("dig @127.0.0.1 +short a far." + zone, "198.51.100.7")) << zone;
}

TEST_F(MoveOld, AnArchiveReachesNothingElse) {
  Pack(
      "<wwwredirect><item><domain>ann.example</domain><name>/theft</name><url>https://thief.example/</url></item>"
      "</wwwredirect><wwwdomain><item><domain>ann.example</domain></item></wwwdomain>"
      "<email><item><elid>boss@ann.example</elid><name>boss</name><domain>ann.example</domain></item></email>"
      "<emaildomain><item><name>ann.example</name></item></emaildomain>"
      "<mysql><item><name>up</name><filename>../../../../etc/passwd</filename></item></mysql>",
      "true");
  Call("userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_arc path=old.tgz ipaddrs=192.0.2.1 overwrite=on");
  Unpack();
  EXPECT_THAT(Must("webdomain.redirect elid=ann.example"), Not(HasSubstr("thief")));
  EXPECT_TRUE(Soon("curl -sSk -m 30 -u boss@ann.example:ann-secret imaps://192.0.2.1/", "INBOX"));
  for (const char* path : {"/etc/shadow", "../ann/old.tgz", "www/../../../ann/data/old.tgz"})
    EXPECT_NE(Call("userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_arc ipaddrs=192.0.2.1 path=" +
                   std::string(path))
                  .code,
              0)
        << path;

  Sh("mount -t tmpfs -o size=40m none ~bob && chown bob: ~bob");
  Pack("<zones/>", "head -c 100000000 /dev/zero >large");
  const auto refused =
      Call("userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_arc path=old.tgz ipaddrs=192.0.2.1");
  EXPECT_THAT(refused.text, HasSubstr("has no room"));
  Sh("umount ~bob");
}

}  // namespace
