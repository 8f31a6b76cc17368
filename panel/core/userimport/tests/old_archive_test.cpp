// Archives of the previous version, on a server without any hosting software.
#include <kit/panel.h>

using testing::HasSubstr;
using testing::Not;

namespace {

class OldArchive : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    for (const char* user : {"ann", "bob"}) AddUser(user);
  }

  /// Packs an archive into bob's home, of what a line of shell makes.
  static void Pack(const std::string& content, const std::string& line) {
    const auto packed =
        InPanel("set -e; rm -rf /tmp/arc; mkdir /tmp/arc; cd /tmp/arc; cat >PBKP_CONTENT <<'END'\n<doc>" + content +
                "</doc>\nEND\n" + line + "\ntar -czf ~bob/old.tgz -- *; chown bob: ~bob/old.tgz");
    ASSERT_EQ(packed.code, 0) << packed.text;
  }
  static testkit::Output Import(const std::string& more = "path=old.tgz") {
    return Call("-o xml userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_arc ipaddrs=192.0.2.1 " + more);
  }
};

TEST_F(OldArchive, BringsFilesAndJobsAndTellsWhatThisServerCant) {
  Pack(
      "<cron><item><name>date +%F &gt;/dev/null 2&gt;&amp;1</name><period>daily</period></item></cron>"
      "<mysql><item><name>shop</name><filename>shop.sql</filename></item></mysql>",
      "mkdir -p www logs php-bin; for f in www/index.html shop.sql www/shop.sql php-bin/php; do echo old >$f; done");
  InPanel("cd ~bob && mkdir -p www && echo mine >www/index.html && chown -R bob: www");
  const auto made = Import();
  ASSERT_EQ(made.code, 0) << made.text;
  EXPECT_THAT(made.text, HasSubstr("Jobs: made: 1,"));
  EXPECT_THAT(made.text, HasSubstr("no software for what the user has there (db)"));
  EXPECT_THAT(InPanel("crontab -l -u bob").text, testing::ContainsRegex("date [+].*F >/dev/null 2>&1\n"));
  const std::string files = "cd ~bob && cat www/index.html www/shop.sql && stat -c %U www/shop.sql && ls -A . php-bin";
  EXPECT_THAT(InPanel(files).text, testing::StartsWith("mine\nold\nbob\n"));
  EXPECT_THAT(InPanel(files).text, Not(testing::ContainsRegex("PBKP|shop|php$|userimport")));

  ASSERT_EQ(Import("path=old.tgz overwrite=on").code, 0);
  EXPECT_THAT(InPanel(files).text, testing::StartsWith("old\nold\nbob\n"));
}

TEST_F(OldArchive, ReachesNothingButItsUser) {
  Pack(
      "<cert><item><elid>x.example</elid><filename type='key'>--to-command=touch /tmp/taken</filename>"
      "<filename type='cert'>--to-command=touch /tmp/taken</filename></item></cert>",
      "ln -s /etc/shadow shadow");
  EXPECT_THAT(Import().text, HasSubstr("extract_file"));
  EXPECT_NE(InPanel("ls /tmp/taken").code, 0);

  InPanel(
      "cp ~bob/old.tgz ~ann/; cd ~bob; ln -s ~ann/old.tgz link.tgz; head -c 100 old.tgz >half.tgz; mkfifo pipe.tgz");
  for (const char* path : {"/etc/shadow", "../../ann/data/old.tgz", "link.tgz", "half.tgz", "pipe.tgz", "none.tgz", ""})
    EXPECT_NE(Import("path=" + std::string(path)).code, 0) << path;
  EXPECT_NE(Call("userimport.panvera4_arc su=bob sok=ok snext=ok itype=panvera4_remote userlist=ann").code, 0);

  Must("admin.edit sok=ok name=rad passwd=rad-secret");
  const std::string by_rad =
      " sok=ok snext=ok itype=panvera4_arc ipaddrs=192.0.2.1 user=bob path=/home/ann/data/old.tgz";
  EXPECT_THAT(Call("-o xml userimport.panvera4_arc su=rad" + by_rad).text, HasSubstr("access_denied"));
}

TEST_F(OldArchive, LeavesNoHalfFileOnAFullDisk) {
  Pack("", "mkdir www; head -c 64000000 /dev/zero >www/large; echo whole >www/a");
  InPanel(
      "cp ~bob/old.tgz /tmp/ && mount -t tmpfs -o size=60828k none ~bob && cp /tmp/old.tgz ~bob && chown -R bob: ~bob");
  EXPECT_THAT(Import().text, testing::AnyOf(HasSubstr("no room"), HasSubstr("No space left")));
  EXPECT_EQ(InPanel("ls ~bob/www; umount ~bob").text.find("large"), std::string::npos);
}

/// Its steps can take hours, and he be suspended meanwhile.
TEST_F(OldArchive, BringsASuspendedCustomerNothing) {
  Pack("<cron><item><name>late</name><period>daily</period></item></cron>", "");
  Must("user.suspend elid=bob");
  Import();
  Must("user.resume elid=bob");
  EXPECT_THAT(InPanel("crontab -l -u bob").text, Not(HasSubstr("late")));
  Import();
  EXPECT_THAT(InPanel("crontab -l -u bob").text, HasSubstr("late"));
}

/// A list of small elements takes forty times its size in the panel's memory, and a page of them packs well.
TEST_F(OldArchive, ACustomersListIsSmall) {
  Pack("", "{ echo '<doc>'; yes '<a/>' | head -n 300000; echo '</doc>'; } >PBKP_CONTENT");
  EXPECT_THAT(Import().text, HasSubstr("PBKP_CONTENT"));
}

}  // namespace
