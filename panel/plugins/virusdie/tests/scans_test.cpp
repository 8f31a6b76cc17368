/*
 * Takes the scanner through its life on one host: installation, scans by hand and by night,
 * settings, backup, update and removal. The tests build on each other in this order, as a later
 * one finds the scanner, the files and the settings that earlier ones have left. `packed`,
 * `offered` and `config_link` decide what the vendor hands out, and an empty `packed` makes an
 * installation or update fail. Results are read back from the panel's pages, from the disk and
 * from the database.
 */
#include "vendor.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

const std::string Home = "/var/www/bob/data";
// Unquoted, a shell would split this at the blanks, run `id`, put in $HOME and end the command at
// the semicolon.
const std::string OddHome = "/var/www/eve/my \"`id`\" $HOME\\;";
const std::string Malware = "echo X5O-EICAR-STANDARD-ANTIVIRUS-TEST-FILE >";

struct Scans : VirusdieTest {
  static void SetUpTestSuite() {
    if (!HostWithVendor()) return;
    AddUser("bob", "limit_db=3 limit_virusdie=on");
    AddUser("ann", "limit_virusdie=on limit_virusdie_autorun=on");
    AddUser("eve", "limit_virusdie=on limit_virusdie_autorun=on");
    // Two shells read the scanner's line.
    InPanel("mv /var/www/eve/data " + testkit::Quote(OddHome));
    // The path has no single quote, so it can stand in the statement as it is.
    Sql("UPDATE users SET home='" + OddHome + "' WHERE name='eve'");
    // The home was changed behind the panel's back.
    Restart();
  }

  static std::string Sh(const std::string& line) { return InPanel(line).text; }
  static std::string Sql(const std::string& query) { return Sh("sqlite3 etc/panvera.db " + testkit::Quote(query)); }
};

TEST_F(Scans, AFirstInstallationNeedsTheKeysAndBringsAllOrNothing) {
  EXPECT_THAT(Must("virusdie.settings"), HasSubstr("not_installed"));
  EXPECT_NE(Call("virusdie").code, 0);
  EXPECT_THAT(Call("virusdie.settings sok=ok").text, HasSubstr("VirusdieApiKey"));
  packed = "";
  EXPECT_NE(Call("virusdie.settings sok=ok").code, 0);
  EXPECT_EQ(Sh("ls /usr/local/vdserver /usr/local/bin/vdscan 2>/dev/null; ls tmp | grep virusdie_pack"), "");
  packed = "3.1.9";
  EnterKeys();
  // The scanner's configuration now comes as a link to /etc/shadow. Writing through it would put
  // the keys there, so the installation has to fail, leave the file's mode at 640 and take back
  // what it has unpacked.
  config_link = "/etc/shadow";
  EXPECT_NE(Call("virusdie.settings sok=ok").code, 0);
  EXPECT_EQ(Sh("stat -c %a /etc/shadow; ls /usr/local/vdserver 2>/dev/null"), "640\n");
  config_link = "";
  Must("virusdie.settings sok=ok");
  EXPECT_THAT(Must("virusdie.settings"), AllOf(HasSubstr("current_version_info: 3.1.9"), HasSubstr("auto_update: on")));
  EXPECT_THAT(Sh("cat /usr/local/vdserver/config.json"),
              AllOf(HasSubstr("api-secret"), HasSubstr("db.example"), Not(HasSubstr("inject-secret"))));
  EXPECT_THAT(Sh("crontab -l"), HasSubstr("virusdie.runall"));
}

TEST_F(Scans, ACustomersScanRunsAsHeAndPassesOverWhatHeExcludes) {
  // Three infected files, of which only bad.php may be reported: bob excludes cache himself, logs
  // is passed over without his doing.
  Sh("cd " + Home + " && mkdir -p logs cache && " + Malware + "bad.php && " + Malware + "logs/old && " + Malware +
     "cache/x && chown -R bob: .");
  Must("virusdie.userexcludes.edit sok=ok su=bob filename=./cache// is_directory=on");
  Must("virusdie.userrun su=bob");
  ASSERT_TRUE(Soon("ls " + Home + "/virusdie/*.tar.gz"));
  // "./cache//" has become a full path with one slash at its end. The panel adds the logs and the
  // scanner's own folder.
  EXPECT_EQ(Sh("cat " + Home + "/virusdie/userexcludes.txt"),
            Home + "/cache/\n" + Home + "/logs/\n" + Home + "/virusdie/\n");
  // The list and the archive: both belong to bob, not to root.
  EXPECT_EQ(Sh("stat -c %U " + Home + "/virusdie/*"), "bob\nbob\n");
  EXPECT_THAT(Sh("tar xzOf " + Home + "/virusdie/*.tar.gz --wildcards '*/scan.json'"),
              AllOf(HasSubstr("bad.php"), Not(HasSubstr("old")), Not(HasSubstr("cache"))));
  EXPECT_THAT(Must("virusdie"), testing::ContainsRegex("bob +on +off"));
}

TEST_F(Scans, ExclusionsAreRelativeAndStayInTheHome) {
  // An empty `stored` means that the path is refused. "a/../../b" begins inside the home, but its
  // second step up leaves it. A path with a leading slash is taken as one below the home.
  const struct {
    const char *typed, *stored;
  } cases[] = {{"public_html//cache/", "public_html/cache"},
               {"./public_html/./tmp", "public_html/tmp"},
               {"/etc/passwd", "etc/passwd"},
               {"../other", ""},
               {"a/../../b", ""},
               {"/", ""}};
  for (const auto& c : cases) {
    const auto answer = Call(std::string("virusdie.userexcludes.edit sok=ok plid=ann filename=") + c.typed);
    EXPECT_EQ(answer.code == 0, *c.stored != 0) << c.typed;
    EXPECT_THAT(Must("virusdie.userexcludes elid=ann"), HasSubstr(c.stored));
  }
  const std::string id = Sql("SELECT id FROM virusdie_userexcludes WHERE filename='etc/passwd'");
  // It is stored already, from the third case above.
  EXPECT_THAT(Call("virusdie.userexcludes.edit sok=ok plid=ann filename=etc/passwd").text, HasSubstr("already"));
  // The record is ann's, so knowing its id must not help bob to change or delete it.
  EXPECT_NE(Call("virusdie.userexcludes.edit sok=ok su=bob filename=mine elid=" + id).code, 0);
  EXPECT_NE(Call("virusdie.userexcludes.delete sok=ok su=bob elid=" + id).code, 0);
}

TEST_F(Scans, SwitchingTheAntivirusLeavesAllOtherLimits) {
  // Leaves out the one limit that is to change. The rest must be the same afterwards, such as
  // limit_db with its 3.
  const std::string limits =
      "SELECT name, value FROM userprops WHERE users=(SELECT id FROM users WHERE name='bob') "
      "AND name<>'limit_virusdie' ORDER BY name";
  const std::string before = Sql(limits);
  EXPECT_THAT(before, HasSubstr("limit_db|3"));
  Must("virusdie.suspend elid=bob");
  EXPECT_NE(Call("virusdie.usersettings su=bob").code, 0);
  // With `elid` an administrator sets what holds for the scans that bob doesn't start himself.
  // Bob's own page therefore still shows autocure off and no max_age.
  Must("virusdie.usersettings sok=ok elid=bob enabled=on autorun=off autocure=on max_age=2024-01-31 maxreports=2");
  EXPECT_EQ(Sql(limits), before);
  EXPECT_THAT(Must("virusdie.usersettings elid=bob"),
              AllOf(HasSubstr("enabled: on"), HasSubstr("autocure: on"), HasSubstr("max_age: 2024-01-31")));
  EXPECT_THAT(Must("virusdie.usersettings su=bob"), AllOf(HasSubstr("autocure: off"), Not(HasSubstr("max_age"))));
}

TEST_F(Scans, ABackupBringsSettingsAndExclusionsBack) {
  AddUser("kim", "limit_virusdie=on");
  Must("virusdie.usersettings sok=ok elid=kim enabled=on autorun=on autocure=on maxreports=2");
  Must("virusdie.userexcludes.edit sok=ok su=kim filename=kept is_directory=on");
  // Both views are needed, as the administrator's choices and the user's own lie in different
  // columns.
  const auto settings = [] { return Must("virusdie.usersettings elid=kim") + Must("virusdie.usersettings su=kim"); };
  const std::string before = settings(), document = " user=kim filename=tmp/kim.xml";
  Must("backup2.metadata command=dump" + document);
  // Without the deletion the old records would pass for restored ones.
  Must("user.delete elid=kim");
  Must("backup2.metadata command=restore report_owner=root" + document);
  EXPECT_EQ(settings(), before) << Sh("cat tmp/kim.xml var/backup2_restore_report.root.xml");
  EXPECT_THAT(Must("virusdie.userexcludes su=kim"), HasSubstr("kept"));
}

TEST_F(Scans, NobodyKeepsTheNightlyRoundFromTheOthers) {
  // The exclusion list has a second hard link. The panel doesn't start ann's scan then, as the
  // count of 0 below shows, but eve's has to run all the same.
  Sh("mkdir -p /var/www/ann/data/virusdie && cd /var/www/ann/data/virusdie && touch userexcludes.txt && "
     "ln userexcludes.txt second && chown -R ann: .");
  // A newer version is offered, but there is no pack for it. The scans must go on with the old
  // scanner.
  offered = "3.1.10";  // an update that fails
  packed = "";
  Must("virusdie.runall");
  EXPECT_TRUE(Soon("ls " + testkit::Quote(OddHome) + "/virusdie/*.tar.gz"));
  // ann's place in the queue is cleared too, though she had no scan.
  EXPECT_TRUE(Soon("[ -z \"$(ls -A var/virusdie_queue)\" ] && echo empty", "empty"));
  EXPECT_EQ(Sql("SELECT count(*) FROM virusdie_reports r JOIN users u ON u.id=r.users WHERE u.name='ann'"), "0\n");
}

TEST_F(Scans, MailsNeedAServerForThem) {
  EXPECT_THAT(Call("virusdie.settings sok=ok sendvdemail=on user_chunk=7").text, HasSubstr("mail server"));
  // The form is stored as a whole or not at all: the 7 sent along with the refused option hasn't
  // replaced the 5.
  EXPECT_THAT(Must("virusdie.settings"), HasSubstr("user_chunk: 5"));
  InPanel("echo 'SMTPServer 127.0.0.1' >>etc/panvera.conf");
  Must("virusdie.settings sok=ok sendvdemail=on");
  Must("virusdie.usersettings sok=ok su=bob sendvdemail=on");
  EXPECT_THAT(Must("usrparam authinfo=bob:bob-secret"), HasSubstr("sendvdemail: on"));
  // The panel writes to nobody whom a customer names until he has agreed.
  EXPECT_NE(Call("virusdie.usersettings sok=ok su=bob email=victim@example.com").code, 0);
  EXPECT_THAT(Must("virusdie.usersettings su=bob"), Not(HasSubstr("victim")));
  Must("virusdie.settings sok=ok sendvdemail=off");
  Must("virusdie.settings sok=ok sendvdemail=on");
  // Switching mails off for the panel takes the user's choice with it. Switching them on again
  // doesn't bring it back.
  EXPECT_THAT(Must("virusdie.usersettings su=bob"), HasSubstr("sendvdemail: off"));
}

TEST_F(Scans, NothingIsLeftOfADeletedUser) {
  Sh("mkdir -p var/virusdie/reports/eve var/virusdie_queue && touch var/virusdie_queue/eve");
  EXPECT_THAT(Must("user"), HasSubstr("virusdie_autorun"));
  Must("user.delete elid=eve");
  EXPECT_THAT(Sh("ls -A var/virusdie/reports var/virusdie_queue"), Not(HasSubstr("eve")));
  EXPECT_EQ(Sql("SELECT count(*) FROM virusdie_userexcludes WHERE users NOT IN (SELECT id FROM users)"), "0\n");
}

TEST_F(Scans, AFailedUpdateLeavesTheOldScannerWorking) {
  // `packed` is still empty from the nightly round, so there is nothing to install.
  EXPECT_NE(Call("virusdie.update").code, 0);
  // The version has no line break after it, so the scanner's empty list follows at once.
  EXPECT_EQ(Sh("cat /usr/local/vdserver/version.txt; runuser -u bob /usr/local/bin/vdscan -- -j /etc/hostname"),
            "3.1.9 stable[]\n");
  packed = "3.1.10";
  Must("virusdie.update");
  EXPECT_EQ(Sh("cat /usr/local/vdserver/version.txt"), "3.1.10 stable");
  EXPECT_THAT(Sh("ls var/virusdie"), HasSubstr("runvdscan.sh"));
}

TEST_F(Scans, RemovingTheScannerTakesAllButTheUsersFiles) {
  Must("virusdie.settings.uninstall sok=ok");
  EXPECT_EQ(Sh("ls -d /usr/local/vdserver /usr/local/bin/vdscan var/virusdie 2>/dev/null"), "");
  EXPECT_THAT(Sh("crontab -l"), Not(HasSubstr("virusdie")));
  EXPECT_EQ(Sql("SELECT count(*) FROM virusdie_reports"), "0\n");
  // What lies in a customer's home is his and survives the removal.
  EXPECT_THAT(Sh("ls " + Home + "/virusdie"), HasSubstr(".tar.gz"));
}

TEST_F(Scans, SettingsThatAnInterruptedUpgradeHasLeftComeBack) {
  // The state in the middle of an upgrade: the settings are in the temporary table and the real
  // one is empty.
  Sql("CREATE TABLE virusdie_usersettings_tmp AS SELECT * FROM virusdie_usersettings; DELETE FROM "
      "virusdie_usersettings");
  // Taking the entry out of the list of finished fixes makes the restart run this one again.
  Sh("sed -i /TVO-930_virusdie/d var/fixlist_panvera");
  Restart();
  // The 2 was set for bob when his antivirus was switched on again, so it can only have come back
  // from the temporary table.
  EXPECT_EQ(Sql("SELECT maxreports FROM virusdie_usersettings s JOIN users u ON u.id=s.users WHERE u.name='bob'"),
            "2\n");
}

}  // namespace
