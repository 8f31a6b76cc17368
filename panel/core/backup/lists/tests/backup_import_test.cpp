#include <kit/panel.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

using testing::HasSubstr;
using testing::Not;

namespace {

/// The ways in and out of backups, without a backup.
class BackupPagesTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    for (const std::string name : {"ann", "bob"}) AddUser(name);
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

}  // namespace
