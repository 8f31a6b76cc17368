#include <kit/panel.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

using testing::HasSubstr;
using testing::Not;

namespace {

/// The ways in and out of backups.
class BackupPagesTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "curl pigz"})) return;
    for (const std::string name : {"ann", "bob"}) AddUser(name);
    InPanel("sbin/webgated 192.0.2.1 1500");
  }

  /// Opens an address of the panel as a browser does in which that user is logged in, and gives what the command that
  /// reads the answer prints.
  static std::string Browse(const std::string& user, const std::string& address, const std::string& reader = "cat") {
    const std::string curl = "curl -ksSL -b /tmp/" + user + " -c /tmp/" + user + " 'https://192.0.2.1:1500";
    if (InPanel("test -e /tmp/" + user).code != 0) {
      Must("session.newkey username=" + user + " key=0123456789abcdef");
      InPanel(curl + "/panvera?func=auth&key=0123456789abcdef'");
    }
    return InPanel(curl + address + "' | " + reader).text;
  }

  static axo_xml::Xml Page(const std::string& request) { return axo_xml::XmlString(Must("-o xml " + request)); }
  /// The notice about his restores that ann reads above each list.
  static std::string Notice() {
    std::string text;
    for (const auto& banner : Page("problems su=ann").GetNodes("/doc/banner[starts-with(@id, 'backup2_')]"))
      text += banner.GetProp("id") + " " + banner.GetProp("status") + " " + banner.GetProp("info") + "\n";
    return text;
  }
};

TEST_F(BackupPagesTest, ARestoreEndsWithANoticeAndItsReport) {
  const std::string file = "var/backup2_restore_report.ann.xml";
  const auto write = [&](const std::string& attributes, const std::string& rows) {
    InPanel("echo " + testkit::Quote("<doc " + attributes + ">" + rows + "</doc>") + " >" + file);
  };
  const std::string row = "<elem date=\"2026-01-04 03:00:00\" name=\"a.txt\" owner=\"ann\" type=\"file\"/>";
  EXPECT_EQ(Notice(), "");
  const struct {
    std::string attributes, rows, notice;
  } cases[] = {
      {"type=\"restore\"", row, ""},  // it is still running
      {"finalized=\"yes\" type=\"restore\"", "", "backup2_restore_success 3 \n"},
      {"finalized=\"yes\"", "", "backup2_load_success 3 \n"},
      {"finalized=\"yes\" type=\"restore\"", row, "backup2_has_error 2 backup2.report\n"},
      {"finalized=\"yes\" type=\"import\" badchars=\"yes\"", row, "backup2_load_has_error_badchars 2 backup2.report\n"},
      {"broken", "", ""},
  };
  for (const auto& c : cases) {
    write(c.attributes, c.rows);
    EXPECT_EQ(Notice(), c.notice) << c.attributes << c.rows;
  }

  write("finalized=\"yes\" type=\"restore\"",
        row + "<elem type=\"get_data\" code=\"2\"/><elem type=\"db\" code=\"0\"/><elem type=\"db\" code=\"1\"/>" +
            "<elem type=\"db\" code=\"5\"/><elem type=\"webdomain\" name=\"a.example\"><error type=\"exists\" " +
            "object=\"webdomain\" lang=\"en\"><param name=\"object\" type=\"msg\" msg=\"site\">webdomain</param>" +
            "<param name=\"value\">a.example</param><param name=\"where\" level=\"29\">host7</param>" +
            "<msg>On host7 there is a.example</msg></error></elem>");
  std::string reasons;
  for (const auto& text : Page("backup2.report su=ann").GetNodes("/doc/elem/reporttext")) reasons += text.Str() + "\n";
  EXPECT_THAT(reasons,
              testing::StartsWith("The file was not written\nThis part of the backup could not be fetched or "
                                  "unpacked\nThe database was not restored.\nThe database was not restored. 1. "
                                  "Its dump could not be loaded\nThe database was not restored. 5\n"));
  EXPECT_THAT(reasons, HasSubstr("a.example"));
  EXPECT_THAT(reasons, Not(HasSubstr("host7")));
  EXPECT_THAT(InPanel("cat " + file).text, HasSubstr("viewed=\"yes\""));
  EXPECT_TRUE(Page("backup2.report su=bob").GetNodes("/doc/elem").empty());

  Must("dismiss id=problems su=ann");
  EXPECT_NE(Notice(), "");
  Must("dismiss id=backup2_has_error su=ann");
  EXPECT_EQ(Notice(), "");
  EXPECT_TRUE(Page("backup2.report su=ann").GetNodes("/doc/elem").empty());
}

TEST_F(BackupPagesTest, WhoMayHaveABackupDownloadsIt) {
  InPanel("mkdir -p /var/www/ann/data/'a, b' && echo mine >/var/www/ann/data/'a, b'/x && echo no >/var/www/ann/data/y");
  EXPECT_NE(Call("backup2.list.download elid=2026-01-04 su=ann").code, 0);
  Must("backup2.settings sok=ok enabled=on storage_type=stype_local path_local=/srv/all full_count=2 daily_count=2");
  Must("user.edit sok=ok elid=ann backup=on");
  EXPECT_EQ(InPanel("sbin/backup2").code, 0);
  const std::string date = str::Trim(InPanel("ls var/backup/panvera/ann").text);

  const std::string func = "/panvera?func=backup2.";
  EXPECT_THAT(Browse("ann", func + "list.download&elid=" + date, "tar tz"), HasSubstr("data/y\n"));
  const std::string part = func + "list.type.download&plid=" + date + "/data&elid=a,%20,%20b";
  EXPECT_THAT(Browse("ann", part, "tar tz"), AllOf(HasSubstr("data/a, b/x\n"), Not(HasSubstr("data/y"))));
  EXPECT_THAT(Browse("root", func + "superlist.download&elid=ann&plid=" + date, "tar tz"), HasSubstr("data/y\n"));
  const std::string roots = func + "superlist.roots.download&plid=" + date + "/root/etc&elid=passwd,%20shadow";
  EXPECT_EQ(Browse("root", roots, "tar tz"), "etc/passwd\netc/shadow\n");

  const struct {
    std::string who, call;
  } refused[] = {
      {"ann", "backup2.list.download elid=../ann/" + date},
      {"ann", "backup2.list.type.download elid=data plid=2001-01-01"},
      {"ann", "backup2.superlist.download elid=ann plid=" + date},
      {"adm", "backup2.superlist.download elid=root plid=" + date},
      {"adm", "backup2.superlist.roots.download elid=passwd plid=" + date + "/root/etc"},
  };
  Must("admin.edit sok=ok name=adm passwd=adm-secret");
  for (const auto& c : refused) EXPECT_NE(Call(c.call + " su=" + c.who).code, 0) << c.who << " " << c.call;

  // With another password the archive can't be opened, so there is nothing to send.
  InPanel("printf '\\nkey_hash=other' >>var/backup/panvera/ann/" + date + "/" + date + ".ann.info");
  EXPECT_FALSE(Page("backup2.superlist.download elid=ann plid=" + date).GetNode("/doc/ok"));
}

}  // namespace
