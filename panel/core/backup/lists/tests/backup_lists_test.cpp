// The pages on which backups are seen, restored and deleted, over real backups in a folder of this server.
#include <database/tests/dbkit.h>
#include <kit/browser.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

#include <stdexcept>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// The trailing space lets a test append a further parameter, as in Settings +
// "arch_password=first". path_local is the folder in which later tests look for the stored copies,
// such as /srv/all/bob/2026-01-18.
const std::string Settings =
    "backup2.settings sok=ok enabled=on storage_type=stype_local path_local=/srv/all full_count=3 daily_count=5 ";

// The tests share one server: the set-up makes the shop database and the backups of 2026-01-04
// once, and the tests read these without deleting them. Further backups get dates of their own, so
// a new test should take an unused one. bob, for instance, must not get a backup of 2026-01-05,
// since a request for it is expected to fail. A test that deletes shop or changes the archive
// password puts it back before it ends.
class BackupListsTest : public dbkit::On<dbkit::MariaDb> {
 protected:
  static void SetUpTestSuite() {
    On::SetUpTestSuite();
    // With an obstacle reported, the set-up stops before its first command, as Sh would throw at
    // the first one that fails.
    if (!testkit::System::Obstacle().empty()) return;
    AddDatabase("shop", "ann");
    // The 7 is what later tests look for to see that this very table came back. The second
    // server's table of the same name holds 8 instead.
    As("shop", "shop", "CREATE TABLE t (n INT); INSERT INTO t VALUES (7)");
    Must("admin.edit sok=ok name=boss passwd=boss-secret confirm=boss-secret");
    Must(Settings);
    // The names are awkward on purpose: quote, ampersand, tab, line break, a byte that isn't valid
    // UTF-8, and a comma with a space, which also separates the names in a list of rows. chown -h
    // changes the link itself and not the file it points to.
    Sh(R"(cd /var/www/ann/data; mkdir -p "Tom's & Jerry"/$'a\tb' www; echo old >"Tom's & Jerry"/$'a\tb'/page
      for i in page $'line\nend' $'\xff' 'a, b'; do echo old >www/"$i"; done; ln -s page www/link; chown -hR ann:ann .)");
    Backup("2026-01-04", {"ann", "bob", "root"});
  }

  // A failing command throws, so a bare Sh("[ ! -e ... ]") is a check in itself. With commands
  // joined by semicolons the last one decides the code. The output is trimmed, so expected texts
  // have no line break at the end.
  static std::string Sh(const std::string& line) {
    const auto done = InPanel(line);
    if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
    return str::Trim(done.text);
  }
  // The users are saved one after another, and each backup is finished when its call returns. The
  // date is given and not taken from the clock, so tests can name the folders outright.
  static void Backup(const std::string& date, const StringVector& users) {
    for (const std::string& user : users) Sh("sbin/backup2 --user " + user + " --date " + date);
  }
  /// A line for each row: its cells as "name=value".
  static std::string Rows(const std::string& request) {
    std::string lines;
    for (const auto& row : axo_xml::XmlString(Must("-o xml " + request)).GetNodes("/doc/elem")) {
      for (auto cell = row.FirstChild(); cell; cell = cell.Next())
        if (cell.Name() != "finished" && cell.Name() != "duration" && cell.Name() != "time")
          lines += cell.Name() + "=" + cell.Str() + " ";
      lines += "\n";
    }
    return lines;
  }
  // A restore has a file such as restore2.ann here while it runs, so an empty find means that all
  // are through. A missing folder counts as finished too, since find then prints nothing to
  // standard output. Call this before a step that a running restore could disturb.
  static testing::AssertionResult AllRestored() {
    return Soon("[ -z \"$(find var/run/restore2* -name 'restore2.*')\" ]");
  }
  // The error may be a type, a parameter or the name of a form, since it is sought anywhere in the
  // reply. The request is printed with a failure, which tells the rows of a table of cases apart.
  static void ExpectRefused(const std::string& request, const std::string& error) {
    const auto reply = Call("-o xml " + request);
    EXPECT_NE(reply.code, 0) << request;
    EXPECT_THAT(reply.text, HasSubstr(error)) << request;
  }
};

// Goes the customer's way by clicks, from the list of dates down to a folder, then restores one
// folder, some files and a database.
TEST_F(BackupListsTest, ACustomerRestoresWhatHeChooses) {
  testkit::Browser browser(system());
  LogIn(browser, "ann");
  browser.Press("nav a[href='?func=backup2.list']");
  browser.Press("tbody td a");
  // The last row is data, as .system stands before it.
  browser.Press("tbody tr:last-child td a");
  browser.Press("tbody td a");
  browser.Press("tbody td a");
  // The tab in the folder's name is shown as a question mark, while the links on the way down
  // still found the folder.
  EXPECT_EQ(browser.Text(".subject"), "2026-01-04/ data/ Tom's & Jerry/ a?b/");
  // The link is left out because echo would write through it into page.
  Sh("cd /var/www/ann/data; rm -r Tom*; for i in www/*; do [ -L \"$i\" ] || echo new >\"$i\"; done");
  // The second link of the path is data/, so this goes two folders up, to where Tom's & Jerry is a
  // row that can be ticked.
  browser.Press(".subject a:nth-child(2)");
  browser.Tick("tbody tr:first-child input");
  browser.Press(".do-restore");
  EXPECT_THAT(browser.Text("tbody tr:first-child"), HasSubstr("Being restored"));
  EXPECT_TRUE(Soon("cat /var/www/ann/data/Tom*/*/page", "old"));
  browser.Press("tbody tr:last-child td a");
  for (const char* row : {"1", "2", "3"}) browser.Tick("tbody tr:nth-child(" + std::string(row) + ") input");
  browser.Press(".do-restore");
  EXPECT_TRUE(Soon("cat /var/www/ann/data/www/* | grep -c old", "3"));
  EXPECT_EQ(browser.Errors(), "");

  Must("db.delete su=ann elid=" + Key("shop"));
  // A second click would take back what is written once it is there.
  const std::string order = "backup2.list.db.restore su=ann plid=2026-01-04/.system elid=db.mysql.shop";
  Must(order);
  // This has to follow the first order at once, while that restore is still under way.
  EXPECT_THAT(Call(order).text, HasSubstr("being restored already"));
  EXPECT_TRUE(Soon("mariadb -N shop -e 'SELECT n FROM t'", "7"));
}

/// One who has moved a database to a second server gets back the old one beside it.
TEST_F(BackupListsTest, ADatabaseComesBackOnItsOwnServer) {
  // Its own data folder, port, socket and pid file let it run beside the first server, and
  // --no-defaults keeps the first one's configuration away from it. setsid and the redirected
  // output let it live on after the shell has returned.
  Sh("mariadb-install-db --user=mysql --datadir=/srv/second >/dev/null;"
     "(setsid mariadbd --no-defaults --user=mysql --datadir=/srv/second --port=3307 --socket=/run/mysqld/second.sock"
     " --pid-file=/srv/second/pid >/dev/null 2>&1 &)");
  const std::string second = "mariadb --no-defaults -N -S /run/mysqld/second.sock ";
  ASSERT_TRUE(Soon(second + "-e 'SELECT 5'", "5"));
  // The panel will use this account to set up databases with their users, and an account can pass
  // on only those rights that it holds with GRANT OPTION.
  Sh(second +
     "-e \"CREATE USER far@localhost IDENTIFIED BY 'far-secret'; GRANT ALL ON *.* TO far@localhost WITH GRANT "
     "OPTION\"");
  Must("db.server.edit sok=ok name=Second type=mysql host=127.0.0.1:3307 username=far password=far-secret");
  Must("db.edit sok=ok su=ann name=shop server=Second username=shop password=shop-secret");
  // From here two databases are called shop. The 8 must stay on the second server through the
  // restores below, while 7 may appear only on the first.
  Sh(second + "shop -e 'CREATE TABLE t (n INT); INSERT INTO t VALUES (8)'");
  Must("db.delete su=ann elid=" + Key("shop"));
  Must("backup2.list.db.restore su=ann plid=2026-01-04/.system elid=db.mysql.shop");
  EXPECT_TRUE(Soon("mariadb -N shop -e 'SELECT n FROM t'", "7"));
  EXPECT_EQ(Sh(second + "shop -e 'SELECT n FROM t'"), "8");

  // Nor does an archive that she has kept herself go over the new one.
  ASSERT_TRUE(AllRestored());
  // With the table emptied, a 7 can come only from the archive. The pattern has to match a single
  // file, since cp takes several sources only when the target is a folder.
  Sh("mariadb shop -e 'DELETE FROM t'; cp /srv/all/ann/2026-01-04/F*.tgz /var/www/ann/data/kept.tgz");
  testkit::Browser browser(system());
  LogIn(browser, "ann");
  browser.Open(PanelUrl + "?func=backup2.list.import");
  browser.Type("[name=type]", "type_local");
  browser.Type("[name=local]", "kept.tgz");
  browser.Press("form.sheet button.main");
  EXPECT_TRUE(Soon("mariadb -N shop -e 'SELECT n FROM t'", "7"));
  EXPECT_TRUE(AllRestored());
  EXPECT_EQ(Sh(second + "shop -e 'SELECT n FROM t'"), "8");

  // Who only gets what is missing has it there.
  Must("db.delete su=ann elid=" + Key("shop"));
  // The database on the second server counts as present, so the report must not mention shop. The
  // report is removed in the same command, or the next test that reads bob's would find old
  // entries in it.
  EXPECT_THAT(Sh("sbin/restore2 --user ann --date custom --present completed --report-owner bob --report-type import;"
                 "cat var/backup2_restore_report.bob.xml; rm var/backup2_restore_report.bob.xml"),
              Not(HasSubstr("shop")));
  EXPECT_EQ(Sh(second + "shop -e 'SELECT n FROM t'"), "8");
  Must("backup2.list.db.restore su=ann plid=2026-01-04/.system elid=db.mysql.shop");
  EXPECT_TRUE(Soon("mariadb -N shop -e 'SELECT n FROM t'", "7"));
  Sh("rm -r /var/www/ann/data/kept.tgz var/backup/panvera/ann/custom /srv/all/ann/custom");

  // What the second server has lost, with its accounts, comes back there too.
  Backup("2026-01-07", {"ann"});
  // Deleting the row from the privilege table takes effect only with FLUSH PRIVILEGES; without it
  // the old account would go on working from memory.
  Sh(second + "-e \"DROP DATABASE shop; DELETE FROM mysql.global_priv WHERE User = 'shop'; FLUSH PRIVILEGES\"");
  Sh("sbin/restore2 --user ann --date 2026-01-07 --report-owner bob; rm var/backup2_restore_report.bob.xml");
  // Logging in as shop with the old password proves that the account has come back along with the
  // data.
  EXPECT_EQ(Sh("mariadb --no-defaults -N -h 127.0.0.1 -P 3307 -u shop -pshop-secret shop -e 'SELECT n FROM t'"), "8");
  Must("backup2.superlist.delete elid=2026-01-07");
}

/// Other panels' backups don't always tell it, and the site doesn't know the new one.
TEST_F(BackupListsTest, ADatabaseUsersMadeUpPasswordIsReported) {
  AddDatabase("moved", "ann");
  Must("backup2.metadata command=dump user=ann filename=tmp/ann.xml");
  Must("db.delete su=ann elid=" + Key("moved"));
  // In sed the & stands for the matched text, so each name="password" is kept and followed by
  // generated="yes".
  Sh("sed -i 's/name=\"password\"/& generated=\"yes\"/g' tmp/ann.xml");
  Must("backup2.metadata command=restore type=db user=ann report_owner=bob filename=tmp/ann.xml name=" + Key("moved"));
  EXPECT_THAT(Sh("cat var/backup2_restore_report.bob.xml; rm var/backup2_restore_report.bob.xml"),
              HasSubstr("backup2_load_change_field"));
  Must("db.delete su=ann elid=" + Key("moved"));
}

// The customer's lists and the server's own are checked cell by cell against the backups of the
// set-up.
TEST_F(BackupListsTest, RowsNameWhatIsInABackup) {
  EXPECT_EQ(Rows("backup2.list.type su=ann elid=2026-01-04"), "id=.system name=.system \nid=data name=data \n");
  EXPECT_THAT(Rows("backup2.list.db su=ann plid=2026-01-04 elid=.system"),
              AllOf(HasSubstr("elname=db.mysql.shop name=shop db_type=mysql size="), Not(HasSubstr("metadata"))));
  // A name with bytes that can't be shown gets a kname of decimal codes joined by ||: 108, 105,
  // 110, 101 are "line", 10 is the line break and 101, 110, 100 are "end". A single byte keeps the
  // separator, as in 255||. The size of 4 is "old" with its line break.
  EXPECT_EQ(Rows("backup2.list.files su=ann plid=2026-01-04/data elid=www"),
            "kname=a, b name=a, b type=file size=4 fileson=yes \n"
            "kname=108||105||110||101||10||101||110||100 name=line?end type=file size=4 fileson=yes \n"
            "kname=link name=link link=link -> page \n"
            "kname=page name=page type=file size=4 fileson=yes \n"
            "kname=255|| name=? type=file size=4 fileson=yes \n");
  EXPECT_THAT(Rows("backup2.superlist.roots plid=2026-01-04 elid=root"),
              HasSubstr("kname=etc name=etc type=dir undo_type=off"));
  EXPECT_THAT(Rows("backup2.superlist.roots plid=2026-01-04/root/var/spool/cron elid=crontabs"),
              HasSubstr("kname=root name=root type=file"));
}

/// A small archive that a customer brings can name more than the panel's memory holds.
TEST_F(BackupListsTest, AnEndlessFolderIsCut) {
  // A copied backup gets a list of 150000 files below data in place of its archives. The tabs
  // between the columns are already real ones when the shell sees them, as C++ turns each \t into
  // a tab.
  Sh("cd var/backup/panvera/ann; cp -r 2026-01-04 2026-01-03; cd 2026-01-03;"
     "mv *.info 2026-01-03.ann.info; rm *.tgz; (echo data; seq -f data/%07g 150000) |"
     "sed 's/$/\tann\tann\t0644\tfile\t1\t1\t1.0\t2026-01-03/' | gzip >2026-01-03.ann.tgz");
  // The reply goes to a file because of its size. grep -o puts each match on a line of its own, so
  // wc counts rows even if the XML has no line breaks. Of the 150000 names 100000 are shown, with
  // a notice of the limit.
  EXPECT_EQ(Sh("sbin/axoctl -m panvera -o xml backup2.list.files su=ann plid=2026-01-03 elid=data >/tmp/rows;"
               "grep -o 'id=\"recordlimit' /tmp/rows; grep -o '<kname>' /tmp/rows | wc -l; rm -r "
               "var/backup/panvera/ann/2026-01-03"),
            "id=\"recordlimit\n100000");
}

// Each case asks for something outside the caller's rights or smuggles a path or an option into a
// name, and must be refused with the error beside it.
TEST_F(BackupListsTest, NobodyReachesBeyondHisOwnBackups) {
  // The requests pass through a shell, hence the inner quotes: they keep source*new from being
  // expanded, and $'x\n--files' becomes a name of two lines whose second looks like an option.
  const struct {
    const char *request, *error;
  } cases[] = {
      {"backup2.list.type su=bob elid=2026-01-05", "missed"},
      {"backup2.list.type su=bob elid=../ann/2026-01-04", "list_type"},
      {"backup2.list.files su=bob plid=2026-01-04/../../ann elid=data", "plid"},
      {"backup2.list.files su=bob plid=2026-01-04 elid=..", "elid"},
      {"backup2.list.files.restore su=bob plid=../ann/2026-01-04 elid=data", "plid"},
      {"backup2.superlist.roots su=boss plid=2026-01-04 elid=root", "access"},
      {"backup2.superlist.users.restore2 su=boss plid=2026-01-04 elid=root", "access"},
      {"backup2.superlist.users.restoreas sok=ok su=boss plid=2026-01-04 elid=root namesource=bob", "access"},
      {"backup2.superlist.users.restoreas sok=ok plid=2026-01-04 elid=bob namesource=root", "namesource"},
      {"backup2.superlist.users.restoreas sok=ok plid=2026-01-04 elid=bob namesource=boss", "namesource"},
      {"backup2.superlist.users.restoreas sok=ok plid=2026-01-04 elid=bob 'namesource=source*new' newname=ann",
       "newname"},
      {"backup2.superlist.users.restoreas sok=ok plid=2026-01-04 elid=bob 'namesource=source*new' "
       "newname=$'x\\n--files'",
       "newname"},
      // With the package of that name he would get root's rights.
      {"backup2.superlist.users.restoreas sok=ok su=boss plid=2026-01-04 elid=bob 'namesource=source*new' "
       "newname=docker",
       "name_reserved"},
      {"backup2.superlist.users.delete plid=2026-01-04 elid=..", "elid"},
  };
  for (const auto& c : cases) ExpectRefused(c.request, c.error);
  // No refused request may have left a restore running or waiting for bob. ls fails if the folder
  // doesn't exist, and without "|| true" Sh would throw.
  EXPECT_THAT(Sh("ls var/run/restore2 2>&1 || true"), Not(HasSubstr("bob")));
}

// Follows one backup through the deletion of its user, his return under a new and under his old
// name, and the arrival of strangers who bear that name.
TEST_F(BackupListsTest, ADeletedUserComesBack) {
  AddUser("cid");
  Sh("echo old >/var/www/cid/data/page; chown cid:cid /var/www/cid/data/page");
  Backup("2026-01-05", {"cid"});
  Must("user.delete elid=cid");
  // A user without a backup of this day is listed with one of another day: ann's row has the key
  // 2026-01-04/ann and is marked as foreign.
  EXPECT_THAT(Rows("backup2.superlist.users elid=2026-01-05"),
              AllOf(HasSubstr("name=cid deleted="), HasSubstr("kname=2026-01-04/ann"), HasSubstr("foreign=on")));
  Must("backup2.superlist.users.restoreas sok=ok plid=2026-01-05 elid=cid 'namesource=source*new' newname=sid");
  ExpectRefused("backup2.superlist.users.restore2 plid=2026-01-05 elid=cid", "exists");
  EXPECT_TRUE(Soon("cat /var/www/sid/data/page", "old"));
  EXPECT_TRUE(AllRestored());
  // The day within elid counts here, not the one in plid: cid has no backup of 2026-01-04.
  Must("backup2.superlist.users.restore2 plid=2026-01-04 elid=2026-01-05/cid");
  EXPECT_TRUE(Soon("cat /var/www/cid/data/page", "old"));
  EXPECT_TRUE(Soon("! grep deleted var/backup/panvera/cid/*/*.info"));
  EXPECT_THAT(Rows("backup2.list su=cid"), HasSubstr("date=2026-01-05"));

  // Now somebody else has his name. A backup that was being made doesn't go on with him, and he isn't shown one that
  // the storage keeps.
  Sh("cd var/backup/panvera/cid; mkdir custom; printf 'type=custom\\nfinished=x' >custom/custom.cid.info;"
     "(setsid flock -s custom/.backup.inuse sleep 60 >/dev/null 2>&1 &)");
  EXPECT_THAT(Rows("backup2.list su=cid"), HasSubstr("date=custom"));
  // The loop runs until the pid file exists and the process could be stopped. Frozen like this,
  // the backup is certain to be unfinished when its user is deleted.
  Sh("(setsid sbin/backup2 --user cid --date 2026-01-06 >/dev/null 2>&1 &);"
     "until kill -STOP $(sed -n s/^pid=//p var/run/backup2/backup2.cid); do sleep 0.01; done 2>/dev/null");
  Must("user.delete elid=cid");
  // The brackets keep pgrep from finding the shell that runs it: the pattern matches "backup2",
  // but its own text reads "[b]ackup2".
  EXPECT_TRUE(Soon("! pgrep -f '[b]ackup2 --user cid'"));
  AddUser("cid");
  Sh("echo hers >/var/www/cid/data/page");
  // The request itself succeeds, hence Must; it is the notice in the reply that tells that the
  // name is taken.
  EXPECT_THAT(Must("-o xml backup2.superlist.users.restore2 plid=2026-01-05 elid=cid"),
              HasSubstr("backup2_name_taken"));
  Sh("sbin/restore2 --user cid --date 2026-01-05 --report-owner root");  // as if it had waited behind others
  EXPECT_EQ(Sh("cat /var/www/cid/data/page"), "hers");
  EXPECT_EQ(Rows("backup2.list su=cid"), "");
  // Without -f this fails if custom is gone, so it also shows that the folder was still there
  // while the list above was empty.
  Sh("rm -r var/backup/panvera/cid/custom");

  // Nor those of somebody who was never here, but on the lost server whose storage this one has taken over.
  Must("user.delete elid=cid");
  // Without these lines nothing in the backups says that their user was deleted, and they must
  // still be kept from the new cid.
  Sh("sed -i /^deleted/d var/backup/panvera/cid/*/*.info");
  AddUser("cid");
  EXPECT_EQ(Rows("backup2.list su=cid"), "");

  // An administrator who is shown only some users gets no stranger's data by making one of that name.
  Must("admin.edit sok=ok name=lea passwd=lea-secret confirm=lea-secret");
  Must("userrights.filter sok=ok plid=lea elid=user fullname=hers active=any");
  // cid now passes lea's filter, so it isn't the filter on users that hides his backups from her.
  Must("user.edit sok=ok elid=cid fullname=hers");
  EXPECT_EQ(Rows("backup2.superlist.users su=lea elid=2026-01-05"), "");
  ExpectRefused(
      "backup2.superlist.users.restoreas sok=ok su=lea plid=2026-01-05 elid=cid 'namesource=source*new' newname=kit",
      "missed");
}

/// A large customer comes back for hours, and the night's backups begin.
TEST_F(BackupListsTest, NobodyIsSavedWhileHeComesBack) {
  AddUser("eve");
  Backup("2026-01-05", {"eve"});
  // Holding the lock for six seconds stretches the restore, which has to wait for it. The short
  // sleep lets flock take the lock first.
  Sh("(setsid flock var/backup/panvera/eve/2026-01-05/.backup.inuse sleep 6 >/dev/null 2>&1 &); sleep 0.2");
  Must("backup2.superlist.users.restore2 plid=2026-01-05 elid=eve");
  EXPECT_TRUE(Soon("ls var/restoring/eve"));
  Sh("(setsid sbin/backup2 --user eve --date 2026-01-12 >/dev/null 2>&1 &); sleep 2");
  const std::string backup = "ls var/backup/panvera/eve/2026-01-12/*.info";
  // Two seconds into the backup the lock is still held, so nothing may be written yet. InPanel is
  // used because the command should fail here, and Sh would throw.
  EXPECT_NE(InPanel(backup).code, 0);
  EXPECT_TRUE(Soon(backup));
}

/// By a wrong "rm -rf", or since the disk with the homes has died.
TEST_F(BackupListsTest, ALostHomeComesBack) {
  AddUser("dan");
  Sh("echo old >/var/www/dan/data/page; chown dan:dan /var/www/dan/data/page");
  Backup("2026-01-05", {"dan"});
  // Rights and owners of both folders are noted before the loss, to be compared once they have
  // been made anew.
  const std::string look = "stat -c '%a %U %G' /var/www/dan /var/www/dan/data", before = Sh(look);
  // The added line makes /var/www a mount point that isn't mounted, as if the disk with the homes
  // were absent. fstab is kept aside and put back before the second attempt.
  Sh("rm -r /var/www/dan; cp /etc/fstab /etc/fstab.old; echo 'none /var/www tmpfs nofail 0 0' >>/etc/fstab");
  Must("backup2.superlist.users.restore2 plid=2026-01-05 elid=dan");
  EXPECT_TRUE(AllRestored());
  Sh("[ ! -e /var/www/dan ]");  // that disk is only missing, and would hide what comes meanwhile
  Sh("mv /etc/fstab.old /etc/fstab");
  Must("backup2.superlist.users.restore2 plid=2026-01-05 elid=dan");
  EXPECT_TRUE(Soon("cat /var/www/dan/data/page", "old"));
  EXPECT_TRUE(AllRestored());
  EXPECT_EQ(Sh(look), before);
  Sh("rm -r /var/www/dan/data");
  Must("backup2.list.files.restore su=dan plid=2026-01-05 elid=data");
  EXPECT_TRUE(Soon("cat /var/www/dan/data/page", "old"));
}

// A restore that is killed halfway must show up among the problems and in the report, and a later
// one that succeeds must take its place.
TEST_F(BackupListsTest, ABrokenOffRestoreIsTold) {
  // Random data hardly compresses, so the restore of these 300 MB lasts long enough to be caught
  // while running.
  Sh("rm -f var/backup2_restore_report.root.xml; head -c 300000000 /dev/urandom >/var/www/ann/data/large;"
     "chown ann: /var/www/ann/data/large");
  Backup("2026-01-06", {"ann"});
  Must("backup2.superlist.users.restore2 plid=2026-01-06 elid=ann");
  ASSERT_TRUE(Soon("cat var/run/restore2/restore2.ann", "status=RUN"));
  const std::string end = "kill -9 $(sed -n s/^pid=//p var/run/restore2/restore2.ann)";
  // The same command with another signal freezes the restore first, so that the report can be
  // opened while it is certainly unfinished. That look must not mark the report as viewed. SIGKILL
  // then ends even a stopped process.
  Sh(str::Replace(end, "-9", "-STOP"));
  Rows("backup2.report");  // what the others lack still stands there at the end
  Sh("! grep viewed var/backup2_restore_report.root.xml");
  Sh(end);
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml problems", "backup2_has_error"));
  EXPECT_THAT(Rows("backup2.report"), AllOf(HasSubstr("name=ann"), HasSubstr("Restore it once more")));
  Must("backup2.superlist.users.restore2 plid=2026-01-06 elid=ann");
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml problems", "backup2_restore_success"));
  Sh("rm /var/www/ann/data/large; rm -r var/backup/panvera/ann/2026-01-06 /srv/all/ann/2026-01-06");
}

// Backups made under the password "first" are used while the settings say "second": they stay
// closed until the old one is typed in or set again.
TEST_F(BackupListsTest, AnotherArchivePasswordIsAskedFor) {
  const std::string day = "plid=2026-01-11 'elid=ann, bob'", users = "backup2.superlist.users";
  Must(Settings + "arch_password=first");
  Sh("echo old >/var/www/ann/data/www/page");
  Backup("2026-01-11", {"ann", "bob", "root"});
  Must(Settings + "arch_password=second");
  EXPECT_THAT(Rows("backup2.list su=ann"), Not(HasSubstr("2026-01-11")));
  // The refusal names the form that asks for the password, which is the one the browser is led to
  // below.
  ExpectRefused(users + ".restore2 " + day, users + ".password");
  ExpectRefused(users + ".password sok=ok password=second " + day, "backup2_invalid_password");
  Sh("echo new >/var/www/ann/data/www/page");
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=" + users + "&elid=2026-01-11");
  for (const char* user : {"ann", "bob"}) browser.Tick("[value=" + std::string(user) + "]");
  browser.Press(".do-restore2");
  EXPECT_EQ(browser.Text("h1"), "Restore ann, bob");
  browser.Type("[name=password]", "first");
  browser.Press("form.sheet button.main");
  EXPECT_TRUE(Soon("cat /var/www/ann/data/www/page", "old"));
  EXPECT_TRUE(AllRestored());

  // The storage's lists are read again, and stay closed until the old password is back.
  Sh("rm -r var/backup/panvera/*/2026-01-11");
  Must("backup2.rescan");
  EXPECT_TRUE(Soon("ls var/backup/panvera/bob/2026-01-11", ".aes"));
  EXPECT_THAT(Rows(users + " elid=2026-01-11"), AllOf(HasSubstr("need_passwd"), HasSubstr("enc_index=on")));
  // Who ticks all rows, after the loss of a server, gets them all the same.
  Sh("rm -f var/backup2_restore_report.root.xml");
  Must(users + ".password sok=ok password=first plid=2026-01-11 'elid=ann, bob, root'");
  EXPECT_TRUE(AllRestored());
  // All three names in one entry and no elem in the report mean that everything came back, root's
  // part included.
  EXPECT_THAT(Sh("cat var/backup2_restore_report.root.xml"),
              AllOf(HasSubstr("\"ann bob root\""), Not(HasSubstr("<elem"))));
  Must(Settings + "arch_password=first");
  EXPECT_EQ(Rows("backup2.list.type su=ann elid=2026-01-11"), "id=.system name=.system \nid=data name=data \n");
  EXPECT_THAT(Rows(users + " elid=2026-01-11"), Not(HasSubstr("enc_index")));
  EXPECT_EQ(Sh("find var/backup/panvera/ann -name '*.aes'"), "");

  // This imitates a failed look into the storage. The page must still open and carry a notice; the
  // file is then removed, or later lists would show it as well.
  Sh("printf 'status=ERR\n[result]\nno answer' >var/run/backup2/backup2_copy");
  EXPECT_THAT(Must("-o xml backup2.superlist"), HasSubstr("backup2_look_failed"));
  Sh("rm var/run/backup2/backup2_copy");

  Must(Settings + "arch_password=second");
  // With another key_hash bob's backup no longer seems to share ann's password. One password can't
  // serve both, so they must be restored singly.
  Sh("sed -i s/^key_hash=.*/key_hash=x/ var/backup/panvera/bob/2026-01-11/*.info");
  ExpectRefused(users + ".restore2 " + day, users + ".single");
  // Leaves the archives unencrypted again for the tests that follow.
  Must(Settings + "arch_password=");
}

// Restoring a file of the server keeps the replaced one, with its content and rights, and undo
// changes the two about.
TEST_F(BackupListsTest, ARestoreOfTheServersFilesCanBeUndone) {
  Sh("chmod 640 /etc/motd; echo now >/etc/motd");
  // Who ticks all rows doesn't mean the server.
  EXPECT_THAT(Must("-o xml backup2.superlist.users.restore2 plid=2026-01-04 'elid=ann, root'"),
              HasSubstr("backup2_server_stays"));
  EXPECT_TRUE(AllRestored());
  EXPECT_EQ(Sh("cat /etc/motd"), "now");
  const std::string motd = " plid=2026-01-04/root/etc elid=motd";
  Must("backup2.superlist.roots.restore" + motd);
  EXPECT_TRUE(AllRestored());
  EXPECT_NE(Sh("cat /etc/motd"), "now");
  EXPECT_THAT(Rows("backup2.superlist.roots plid=2026-01-04/root elid=etc"),
              HasSubstr("kname=motd name=motd type=file undo_time"));
  Must("backup2.superlist.roots.undo" + motd);
  EXPECT_EQ(Sh("cat /etc/motd; stat -c %a /etc/motd"), "now\n640");
  // Undo on the folder reaches the files below it. As motd has just been undone itself, this takes
  // that back, and the text from the backup stands there again.
  Must("backup2.superlist.roots.undo plid=2026-01-04/root elid=etc");
  EXPECT_NE(Sh("cat /etc/motd"), "now");
  // No temporary files may be left behind, neither in /etc nor where the replaced files are kept.
  EXPECT_EQ(Sh("find /etc var/backup/panvera/undo -name '*panvera*' -newer etc/panvera.conf -name '*tmp*'"), "");
}

// An administrator such as boss neither sees nor deletes root's backup, and when he deletes a
// whole day, root's part of it remains.
TEST_F(BackupListsTest, OnlySuperAdministratorsDeleteTheServersOwn) {
  Backup("2026-01-19", {"bob", "root"});
  EXPECT_THAT(Rows("backup2.superlist.users su=boss elid=2026-01-19"), Not(HasSubstr("name=root")));
  ExpectRefused("backup2.superlist.users.delete su=boss plid=2026-01-19 elid=root", "access");
  Must("backup2.superlist.delete su=boss elid=2026-01-19");
  EXPECT_EQ(Sh("ls -d /srv/all/*/2026-01-19"), "/srv/all/root/2026-01-19");
  Must("backup2.superlist.delete elid=2026-01-19");
}

// Deleting must remove the copies in /srv/all, not just the rows in the panel, and must spare a
// backup that is being read.
TEST_F(BackupListsTest, DeletedBackupsLeaveTheStorage) {
  Backup("2026-01-18", {"ann", "bob", "root"});
  Must("tvostat");
  EXPECT_THAT(Sh("grep -rhA9 '\"backup\"' var --include=*.stat"), HasSubstr(R"("type" : "bydate", "total_count" : ")"));
  Must("backup2.superlist.users.delete plid=2026-01-18 elid=ann");
  EXPECT_EQ(Sh("ls -d /srv/all/*/2026-01-18"), "/srv/all/bob/2026-01-18\n/srv/all/root/2026-01-18");
  // Somebody downloads one of them.
  const std::string reading = "flock -s var/backup/panvera/bob/2026-01-18/.backup.inuse ";
  // flock holds bob's lock for as long as the delete request runs, which is why axoctl is called
  // through the shell here. root's backup of the day goes, bob's stays, and the reply says so.
  // Once the lock is free, the same request removes the rest.
  EXPECT_THAT(Sh(reading + "sbin/axoctl -m panvera -o xml backup2.superlist.delete elid=2026-01-18"),
              HasSubstr("backup2_not_deleted"));
  EXPECT_EQ(Sh("ls -d /srv/all/*/2026-01-18"), "/srv/all/bob/2026-01-18");
  Must("backup2.superlist.delete elid=2026-01-18");
  EXPECT_THAT(Rows("backup2.superlist"), Not(HasSubstr("2026-01-18")));
}

}  // namespace
