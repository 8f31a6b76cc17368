#include <kit/panel.h>
#include <libaxo/axoxml.h>

using testing::HasSubstr;

namespace {

/// What amy makes, in this order.
const char* const Customer[] = {
    "domain.edit name=amy.example ip=192.0.2.1",
    "domain.record.edit plid=amy.example name=note rtype=txt ttl=77 value='one, two'",
    "sslcert.csr.edit name=asked domain=amy.example code=XX state=XX city=XX org=XX department=XX email=a@b.example",
    "webdomain.edit name=amy.example aliases='www.amy.example *.amy.example' ipsrc=manual ipaddrs=192.0.2.1 secure=on "
    "redirect_http=on php=on php_mode=php_mode_fcgi_nginxfpm home=www/elsewhere dirindex='start.html a.php' "
    "email=master@amy.example",
    "webdomain.edit name=closed.example ipaddrs=192.0.2.1 php=off",
    "webdomain.suspend elid=closed.example",
    "webdomain.error.edit plid=amy.example code=404 uri=/missing.html",
    "webdomain.redirect.edit plid=amy.example path=/old url=https://far.example/new",
    "webdomain.diraccess.add plid=amy.example path=/closed name=ann passwd=amy-secret",
    "webdomain.diraccess.user.edit plid=amy.example/closed name=ben passwd=amy-secret",
    "emaildomain.edit name=amy.example secure=on secure_alias=post.amy.example",
    "email.edit name=box domainname=amy.example passwd=amy-secret aliases='info sales' forward=friend@far.example",
    "email.suspend elid=box@amy.example",
    "email.responder elid=box@amy.example arenable=on arsubj=Away arbody='Back soon'",
    "ftp.user.edit name=amy_ftp passwd=amy-secret home=/www",
    "scheduler.edit schedule_type=type_expert input_min=7 input_hour=5 input_dmonth='*' input_month='*' "
    "input_dweek=1-5 command='date +%F' description=Mine",
    "scheduler.prop mailto=friend@far.example path=/usr/bin:/bin",
    "phpconf.settings plid=native time_zone=Europe/Berlin memory_limit=200",
    "usrparam lang=de email=amy@far.example",
};

/// A line for each object and field, with all that stands above it.
void Describe(const axo_xml::XmlNode& node, const std::string& above, StringSet& lines) {
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const std::string place = above + child.GetProp("name") + " " + child.GetProp("elid") + child.GetProp("active");
    lines.insert(child.Name() == "param" ? place + "= " + child.Str() : place);
    if (child.Name() != "param") Describe(child, place + ": ", lines);
  }
}

class MetadataTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "nginx logrotate php8.2-cgi php8.2-cli php8.2-fpm bind9 bind9-utils ssl-cert "
                            "exim4-daemon-heavy dovecot-core dovecot-imapd dovecot-pop3d dovecot-lmtpd dovecot-sieve "
                            "vsftpd libpam-pwdfile"}))
      return;
    Software("+nginx +php +phpfpm +bind +vsftpd +exim +dovecot");
  }

  static StringSet Dump(const std::string& user) {
    Must("backup2.metadata command=dump user=" + user + " filename=tmp/" + user + ".xml");
    StringSet lines;
    Describe(axo_xml::XmlString(InPanel("cat tmp/" + user + ".xml").text).GetRoot(), "", lines);
    return lines;
  }
  /// Returns the report.
  static std::string Restore(const std::string& user, const std::string& file) {
    Must("backup2.metadata command=restore report_owner=root user=" + user + " filename=" + file);
    return InPanel("cat var/backup2_restore_report.root.xml; rm var/backup2_restore_report.root.xml").text;
  }
};

void ExpectSame(const std::string& when, const StringSet& before, const StringSet& after) {
  for (const auto& line : before)
    if (!after.contains(line)) ADD_FAILURE() << when << ", lost: " << line;
  for (const auto& line : after)
    if (!before.contains(line)) ADD_FAILURE() << when << ", new: " << line;
}

TEST_F(MetadataTest, BringsAWholeCustomerBack) {
  AddUser("amy",
          "limit_domains=9 limit_emaildomains=9 limit_emails=9 limit_ftp_users=9 limit_webdomains=9 limit_shell=on "
          "limit_ssl=on limit_php_mode_fcgi_nginxfpm=on");
  for (const std::string line : Customer) Must(line + " sok=ok su=amy");
  const StringSet before = Dump("amy");
  EXPECT_EQ(InPanel("stat -c %a tmp/amy.xml; mv tmp/amy.xml tmp/kept.xml").text, "600\n");

  EXPECT_THAT(Restore("amy", "tmp/kept.xml"), testing::Not(HasSubstr("<elem")));
  ExpectSame("over the living", before, Dump("amy"));
  Must("user.delete elid=amy");
  EXPECT_THAT(Restore("amy", "tmp/kept.xml"), testing::Not(HasSubstr("<elem")));
  ExpectSame("made anew", before, Dump("amy"));
  EXPECT_TRUE(Soon("curl -sS -m 30 ftp://amy_ftp:amy-secret@192.0.2.1/", "elsewhere"));
  EXPECT_TRUE(
      Soon("curl -sSk -m 30 -o /dev/null -w '%{http_code}' --connect-to ::192.0.2.1: -u ben:amy-secret "
           "https://amy.example/closed/",
           "404"));

  Must("user.delete elid=amy");
  EXPECT_THAT(Restore("bob", "tmp/kept.xml"), testing::Not(HasSubstr("<elem")));
  EXPECT_EQ(Dump("bob").size(), before.size()) << "homes and owners are others, but nothing is missing";
}

/// Customers bring documents of their own, and administrators restore them.
TEST_F(MetadataTest, NoDocumentHasMoreRightsThanItsUser) {
  AddUser("eve");
  const std::string fields =
      "<param name='su'>root</param><param name='%73u'>root</param><param name='name'>evil</param>"
      "<param name='passwd'>evil-secret</param><param name='confirm'>evil-secret</param>";
  const auto evil = [&](const std::string& name) { return "<elem name='" + name + "'>" + fields + "</elem>"; };
  const auto record = [&](const std::string& name) {
    return "<elem name='user.edit' elid='" + name + "'><param name='name'>" + name +
           "</param><param name='backup_token'>evil</param><param name='level'>30</param>" + fields +
           evil("admin.edit") + "<list name='admin'>" + evil("admin.edit") + "</list></elem>";
  };
  const struct {
    std::string user, document;
    bool refused = true;
  } cases[] = {
      {"eve", evil("admin.edit")},
      {"eve", evil("admin.edit&amp;su=root")},
      {"eve", "<list name='admin'>" + evil("admin.edit") + "</list>"},
      {"root", evil("admin.edit")},  // these aren't hosting users
      {"root", record("root") + evil("admin.edit")},
      {"boss", evil("admin.edit")},
      {"boss", record("boss") + evil("admin.edit")},
      {"new", record("new"), false},
  };
  Must("admin.edit name=boss passwd=boss-secret confirm=boss-secret sok=ok");
  for (const auto& c : cases) {
    InPanel("printf %s " + testkit::Quote("<doc>" + c.document + "</doc>") + " >tmp/evil.xml");
    EXPECT_EQ(Restore(c.user, "tmp/evil.xml").find("<error") != std::string::npos, c.refused) << c.user << " " << c.document;
  }
  EXPECT_THAT(Must("admin") + Must("user"), testing::Not(HasSubstr("evil")));
  EXPECT_EQ(InPanel("sqlite3 etc/panvera.db \"select level, backup_token from users where name='new'\"").text, "16|\n");
  EXPECT_NE(Call("backup2.metadata command=restore user= filename=tmp/evil.xml").code, 0);
}

}  // namespace
