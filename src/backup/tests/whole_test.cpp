/*
 * Makes a storage, a plan and a backup in the browser, with the real program, then deletes what
 * the panel knows of them and gets the data back. This is done twice: first from the storage's
 * disk, which the panel searches, and then from downloaded copies that are uploaded to an empty
 * storage. The steps build on one another, so their order matters.
 */
#include <kit/browser.h>
#include <kit/panel.h>
#include <libaxo/axostr.h>

// The older backups as an administrator meets them, from the first click to a server that was lost.
namespace {

using testing::HasSubstr;

struct OldBackupsAtWork : testkit::PanelTest {
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    InPanel("echo 'Option EnableOldBackup' >>etc/panvera.conf");
    Restart();
    AddUser("bob");
    // The file belongs to bob and has a known content, by which the test later sees that it was
    // restored.
    InPanel("cd /var/www/bob/data && echo one >page && chown bob: page");
  }

  // Goes through the web server as root, for the calls that carry a file: -F sends a form with
  // uploads. It runs in the panel's folder, where the downloaded copies are kept too.
  static testkit::Output Curl(const std::string& params) {
    return InPanel("curl -sSk https://127.0.0.1:1500/panvera -F authinfo=root:" + std::string(RootPassword) + " " +
                   params);
  }
};

TEST_F(OldBackupsAtWork, ALostServersBackupsAreFoundOnTheirStorage) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=backup.storages");
  browser.Press("button.do-new");
  browser.Press("button.main");
  browser.Type("[name=name]", "Second disk");
  browser.Type("[name=path]", "/srv/kept");
  browser.Press("button.main");
  browser.Open(PanelUrl + "?func=backup.plan");
  browser.Press("button.do-new");
  browser.Type("[name=id]", "night");
  browser.Type("[name=name]", "Every night");
  browser.Tick("[type=checkbox][name=module_admin]");  // root's home is large
  browser.Press("button.main");
  EXPECT_THAT(browser.Text("table"), HasSubstr("Every night"));

  // cron's own line, once
  InPanel("crontab -l | grep backup.plan.run | cut -f2 | sh");
  ASSERT_TRUE(Soon("ls tmp/.panvera-backup/banners", "backup_success_night"));
  // cut drops the seven characters of "backup_". This gives one id only as long as there is a
  // single backup.
  const std::string id = str::Trim(InPanel("ls etc/.panvera-backup/backups | cut -c8-").text);
  browser.Open(PanelUrl + "?func=backups");
  EXPECT_THAT(browser.Text("#content"),
              testing::AllOf(HasSubstr("A backup was made: 'Every night'"), HasSubstr("Second disk")));
  EXPECT_EQ(browser.Errors(), "");

  // One .lst in the archive shows that the backup's listing travels with the data, so a copy at
  // home is enough to restore from.
  EXPECT_EQ(
      Curl("-F func=backups.download -F 'elid=" + id + " 1' -o kept.tar && tar tf kept.tar | grep -c '\\.lst$'").text,
      "1\n");
  // All that is left of the server is a disk, and a copy at home.
  const std::string loss = "rm -r etc/.panvera-backup tmp/.panvera-backup";
  // With the account deleted, bob and his page can come only from the backup.
  Must("user.delete elid=bob");
  InPanel(loss);
  Restart();
  // The panel has forgotten its storages, so this one gets the number 1 again. search_backups=on
  // makes it look for the backups that already lie there.
  Must("backup.storages.edit sok=ok type=local name=disk path=/srv/kept search_backups=on");
  Must("backups.restore sok=ok behavior=edit_existant elid='" + id + " 1'");
  EXPECT_TRUE(Soon("cat /var/www/bob/data/page", "one"));
  EXPECT_TRUE(Soon("ls tmp/.panvera-backup/banners", "restore_success"));
  // The password has come back with the account as well.
  EXPECT_EQ(Call("whoami authinfo=bob:bob-secret").code, 0);

  // Somebody else brings a backup, with an administrator of his own.
  Must("admin.edit sok=ok name=eve passwd=eve-secret-1");
  Must("backup.plan.edit sok=ok id=hers name=hers backup_type=full archiver=tgz storage=1 dlimit=1");
  Must("backup.plan.datafilter.edit sok=ok plid=hers include=on type=admin allnames=one name=eve");
  InPanel("sbin/backuprun -m panvera --plan hers backup");
  // The ids sort by time, so the last is the backup just made.
  const std::string hers = str::Trim(InPanel("ls etc/.panvera-backup/backups | cut -c8- | tail -n 1").text);
  Curl("-F func=backups.download -F 'elid=" + hers + " 1' -o hers.tar");
  for (const char* call : {"admin.delete elid=eve", "user.delete elid=bob"}) Must(call);
  InPanel(loss);
  Restart();
  // This storage is a new, empty folder, and its backups aren't searched for. What is restored
  // from here on can come only from the uploads.
  Must("backup.storages.edit sok=ok type=local name=new path=/srv/new");
  EXPECT_THAT(Curl("-F func=backups.upload -F sok=ok -F storage=1 -F file=@hers.tar -F out=xml").text,
              HasSubstr("<ok"));
  Must("backupdata.restore sok=ok behavior=skip_existant elid=admin-eve-- version=" + hers);
  // An administrator out of an uploaded backup does come back, but the panel has to report it as a
  // problem.
  EXPECT_TRUE(Soon("cat etc/panvera_problems.db*", "others could have changed this administrator"));
  EXPECT_THAT(Curl("-F func=backups.upload -F sok=ok -F storage=1 -F file=@kept.tar -F out=xml").text,
              HasSubstr("<ok"));
  // kept.tar dates from before the first loss and must still be accepted by a panel that has lost
  // its records twice.
  Must("backupdata.restore sok=ok behavior=edit_existant elid=user-bob-- version=" + id);
  EXPECT_TRUE(Soon("cat /var/www/bob/data/page", "one"));
}

}  // namespace
