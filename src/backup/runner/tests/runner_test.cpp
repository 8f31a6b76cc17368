#include <kit/panel.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The older backups, from a plan to a customer who has everything back.
namespace {

struct BackupRunner : testkit::PanelTest {
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    InPanel("echo 'Option EnableOldBackup' >>etc/panvera.conf; mkdir -p /srv/kept");
    Restart();
    Must("backup.storages.edit sok=ok type=local path=/srv/kept name=kept");
    Must(
        "backup.plan.edit sok=ok id=night name=Nightly module_user=on backup_type=inc full_period=weekly "
        "full_weekday=desc_wday0 archiver=tgz storage=1 dlimit=9 wlimit=8 mlimit=7 rewrite_today=on");
    AddUser("bob");
    AddUser("cid");
    InPanel("cd /var/www/bob/data && mkdir -p docs && echo one >docs/a && echo old >docs/old && chown -R bob: docs");
    Must("scheduler.edit sok=ok su=bob run_every=every_day command=/bin/true");
  }

  static testkit::Output Save() { return InPanel("sbin/backuprun -m panvera --plan night backup"); }
  static std::string Texts(const std::string& request, const std::string& xpath) {
    return axo_xml::XmlString(Must("-o xml " + request)).GetNode(xpath).Str();
  }
  static std::string Newest() {
    const std::string name = InPanel("ls -d etc/.panvera-backup/backups/backup_* | tail -n 1 | tr -d '\n'").text;
    return name.substr(name.rfind("backup_") + 7);
  }
  static testkit::Output Restore(const std::string& items, const std::string& options = "") {
    return InPanel("sbin/backuprun -m panvera --backup " + Newest() + " --behavior edit_existant " + options +
                   " --data '" + items + "' restore");
  }
};

TEST_F(BackupRunner, ACustomerComesBackFromTheLastOfSeveralNights) {
  const std::string home = "cd /var/www/bob/data && ";
  for (const std::string changes : {"true", "echo two >docs/a; rm docs/old; mkdir docs.bak; echo new >docs.bak/x",
                                    "mv docs/a 'docs/ä b'; mkdir -m 700 empty; ln -s /etc/passwd link",
                                    "echo again >docs/old; mkdir -p docs/$(printf 'd/%.0s' $(seq 600))"}) {
    // In a second of their own: what changes while it is looked at is saved again.
    InPanel(home + "{ " + changes + "; } && find docs* link empty -user root -exec chown -h bob: {} +; sleep 1");
    EXPECT_THAT(Save().text, HasSubstr("<ok/>")) << Complaints();
  }
  const std::string tree = home + "find . -printf '%P %u %g %m %y %l\\n' | sort; cat docs/* docs.bak/x";
  const std::string before = InPanel(tree).text;
  EXPECT_EQ(InPanel("tar tzf $(ls -d /srv/kept/backup_* | tail -n 1)/bob/user-*.tgz | grep 'docs/[^d]'").text,
            "./var/www/bob/data/docs/old\n");

  Must("user.delete elid=bob");
  Must("user.edit sok=ok name=first passwd=secret5");  // takes his number
  const auto restored = Restore("user-bob--");
  EXPECT_THAT(restored.text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel(tree).text, before) << InPanel("tail -n 60 var/backuprun.log").text;
  EXPECT_EQ(Call("whoami authinfo=bob:bob-secret").code, 0);
  EXPECT_THAT(InPanel("crontab -u bob -l").text, HasSubstr("/bin/true"));
  EXPECT_EQ(InPanel("ls -A tmp/.panvera-backup").text, ".backuptmpdir\nbanners\n");
  // Who was suspended since stays so, whatever he was when he was saved.
  Must("user.suspend elid=bob");
  Restore("user-bob--");
  EXPECT_THAT(Must("user.edit elid=bob"), HasSubstr("active: off"));
  EXPECT_THAT(InPanel("crontab -u bob -l").text, HasSubstr("###"));
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  Must("user.resume elid=bob");
  InPanel("rm -r /var/www/bob");  // as when its disk has died
  Restore("user-bob--");
  EXPECT_EQ(InPanel("cat /var/www/bob/data/docs/old").text, "again\n");
  EXPECT_THAT(Must("user.edit elid=bob"), HasSubstr("active: on"));
  EXPECT_THAT(InPanel("crontab -u bob -l").text, Not(HasSubstr("###")));
  InPanel("rm -r /var/www/bob/data/docs/d");

  // What is there already may be what an earlier restore left when it broke off.
  InPanel("rm /var/www/bob/data/docs/old; sbin/backuprun -m panvera --backup " + Newest() +
          " --behavior skip_existant --data user-bob-- restore");
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("A restore left something out"));
}

TEST_F(BackupRunner, AWholeRestoreBringsNobodyWhatAnEarlierCustomerOfHisNameHad) {
  const std::string page = "/var/www/eve/data/page";
  AddUser("eve");
  InPanel("echo old >" + page + "; chown eve: " + page);
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  Must("user.delete elid=eve");
  InPanel("sleep 1");
  AddUser("eve");
  Restore("user-eve--", "--whole on");
  EXPECT_THAT(InPanel("ls " + page + "; tail -n 5 var/backuprun.log").text,
              AllOf(HasSubstr("No such file"), HasSubstr("may be another customer's")));
  // Nor what one of another server had, who is called like an older customer here.
  InPanel("sqlite3 etc/panvera.db \"UPDATE users SET create_time='2020-01-01 00:00:00' WHERE name='eve'\"");
  Restart();
  Restore("user-eve--", "--whole on");
  EXPECT_NE(InPanel("ls " + page).code, 0);
  Must("user.delete elid=eve");
  for (int time = 0; time < 2; ++time) {  // the second one knows him again
    Restore("user-eve--", "--whole on");
    EXPECT_EQ(InPanel("cat " + page + "; rm " + page).text, "old\n");
  }
  // Accounts of early versions don't say when they were made.
  InPanel("sqlite3 etc/panvera.db \"UPDATE users SET create_time=NULL WHERE name='eve'\"; echo old >" + page);
  Restart();
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  Must("user.delete elid=eve");
  Restore("user-eve--", "--whole on");
  EXPECT_EQ(InPanel("cat " + page).text, "old\n");
  Must("user.delete elid=eve");
}

/// That takes hours, and the night's plan begins meanwhile.
TEST_F(BackupRunner, NobodyIsSavedWhileHeComesBack) {
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  InPanel("sbin/backuprun -m panvera --backup " + Newest() +
          " --behavior edit_existant --data user-bob-- restore >/dev/null & run=$!;"
          "until [ -e var/restoring/bob ]; do sleep 0.01; done; kill -STOP $run; sleep 1;"
          "sbin/backuprun -m panvera --plan night backup; kill -CONT $run; wait");
  EXPECT_THAT(InPanel("cat etc/.panvera-backup/backups/backup_" + Newest() + "/info").text,
              AllOf(HasSubstr("<name>cid"), Not(HasSubstr("<name>bob"))));
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("could not save everything"));
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel("cat etc/.panvera-backup/backups/backup_" + Newest() + "/info; ls -A var/restoring").text,
              HasSubstr("<name>bob"));
}

TEST_F(BackupRunner, WhoseRestoreWasKilledKeepsTheBackup) {
  Must(
      "backup.plan.edit sok=ok id=one name=One module_user=on backup_type=full archiver=tgz storage=1 dlimit=1 "
      "rewrite_today=on");
  const auto save = [] { InPanel("sleep 1; sbin/backuprun -m panvera --plan one backup"); };
  save();
  const std::string first = Newest(), state = "var/run/panvera.backup.restore/backuprun." + first;
  InPanel("mkdir -p $(dirname " + state + "); echo status=ERR >" + state);
  save();
  EXPECT_EQ(InPanel("ls /srv/kept/backup_" + first).code, 0);
  InPanel("rm " + state);
  save();
  EXPECT_TRUE(Soon("! ls /srv/kept/backup_" + first));
  Must("backup.plan.delete elid=one");
}

TEST_F(BackupRunner, AJobThatRunsAtAnotherTimeNowIsNoSecondOne) {
  Must("scheduler.edit sok=ok su=cid run_every=every_day time_hour=3 command=/bin/true");
  const auto table = [] { return InPanel("crontab -l -u cid").text; };
  const std::string saved = table();
  EXPECT_THAT(Save().text, HasSubstr("<ok/>")) << Complaints();
  InPanel("crontab -l -u cid | sed 's/^0 3/0 5/' | crontab -u cid -");
  const std::string moved = table();
  EXPECT_THAT(Restore("user-cid--", "--behavior skip_existant").text, HasSubstr("<ok/>"));
  EXPECT_EQ(table(), moved);
  EXPECT_THAT(Restore("user-cid--").text, HasSubstr("<ok/>"));
  EXPECT_EQ(table(), saved);
}

TEST_F(BackupRunner, AFolderThatIsLinkedToAnotherDiskIsToldToBeMissing) {
  InPanel(
      "mkdir /srv/big && chown cid /srv/big && cd /var/www/cid/data && ln -s /srv/big big && ln -s . here && "
      "ln -s /usr/share shared && ln -s loop loop && ln -s /var/www/bob/data his");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("grep -ho '[^>]*: all that lies.*[^<]' etc/.panvera-backup/backups/backup_" + Newest() + "/*").text,
            "/var/www/cid/data/big: all that lies in /srv/big</warning>\n");
  InPanel("cd /var/www/cid/data && rm -r big here shared loop his /srv/big");
}

// What a customer starts himself: his files come back, and nothing that the provider has changed since.
TEST_F(BackupRunner, ACustomerGetsHisFilesAndNothingElse) {
  InPanel("cd /var/www/cid/data && mkdir -p site && echo mine >site/page && chown -R cid: site");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  Must("user.edit sok=ok elid=cid limit_shell=on");
  InPanel("cd /var/www/cid/data && rm -r site && ln -s /srv site");
  EXPECT_THAT(Restore("user-bob--", "--initiator cid").text, HasSubstr("<msg>You may not"));
  EXPECT_THAT(Restore("user-cid--", "--initiator cid").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("cat /var/www/cid/data/site/page; ls /srv").text, "mine\nkept\n");
  EXPECT_THAT(Must("user.edit elid=cid"), HasSubstr("limit_shell: on"));

  // One file, by its path in the backup, into a folder that leads elsewhere now.
  const std::string file = "sbin/backuprun -m panvera --backup " + Newest() +
                           " --data user-cid-- --initiator cid --file /var/www/cid/data/site/page restorefiles";
  InPanel("echo changed >/var/www/cid/data/site/page");
  EXPECT_THAT(InPanel(file).text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("cat /var/www/cid/data/site/page").text, "mine\n");
  // The folder around the item's own, which the pages show first; and items by a file, since there can be thousands.
  for (const std::string& call : {str::Replace(file, "/data/site/page ", " "),
                                  "echo -n 'user-cid--' >etc/.panvera-backup/restore_" + Newest() +
                                      "; sbin/backuprun -m panvera --behavior edit_existant --backup " + Newest() +
                                      " --data @ --initiator cid restore"}) {
    InPanel("echo changed >/var/www/cid/data/site/page");
    EXPECT_THAT(InPanel(call).text, HasSubstr("<ok/>")) << call;
    EXPECT_EQ(InPanel("cat /var/www/cid/data/site/page").text, "mine\n");
  }
  // An altered storage can call an item so.
  InPanel("echo ours >/srv/ids");
  Restore("@/srv/ids");
  EXPECT_EQ(InPanel("cat /srv/ids && rm /srv/ids").text, "ours\n");
  InPanel("cd /var/www/cid/data && rm -r site && ln -s /srv site");
  EXPECT_THAT(InPanel(file).text, HasSubstr("<error>"));
  EXPECT_EQ(InPanel("ls /srv").text, "kept\n");
  // The folder around his home is his own too.
  InPanel("cd /var/www/cid && rm data/site && mv data aside && ln -s /srv data");
  EXPECT_THAT(InPanel(file).text, HasSubstr("<error>"));
  EXPECT_EQ(InPanel("ls /srv; cd /var/www/cid && rm data && mv aside data").text, "kept\n");
}

// He had a folder, then a link in its place, and has the folder again: the last backup only knows the link.
TEST_F(BackupRunner, ALinkInABackupLeadsNowhere) {
  const std::string home = "cd /var/www/cid/data && ";
  InPanel("mkdir /srv/theirs && echo theirs >/srv/theirs/page");
  InPanel(home + "rm -rf site && mkdir site && echo mine >site/page && chown -R cid: site");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  InPanel(home + "rm -r site && ln -s /srv/theirs site");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  InPanel(home + "rm site && mkdir site && chown cid: site");
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera --backup " + Newest() +
                      " --data user-cid-- --initiator cid --file /var/www/cid/data/site/page restorefiles")
                  .text,
              HasSubstr("<error>"));
  EXPECT_EQ(InPanel(home + "ls site; cat /srv/theirs/page; rm -r /srv/theirs").text, "theirs\n");
}

// The program that packs his files runs as he does, and can add what no listing names. Where only links of a file's
// owner lead on, the web server would follow one of root's.
TEST_F(BackupRunner, ACustomersBackupBringsNoLinkOfRoots) {
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  InPanel("archive=$(ls /srv/kept/backup_" + Newest() +
          "/cid/user-*.tgz); mkdir -p /srv/x/var/www/cid/data && ln -s /etc/shadow /srv/x/var/www/cid/data/added && "
          "tar czf $archive -C /srv/x . && rm -r /srv/x");
  EXPECT_THAT(Restore("user-cid--", "--initiator cid").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("cd /var/www/cid/data && stat -c '%F %U %G' added && rm added").text, "symbolic link cid cid\n");
}

// Whoever can write to a storage would lead root's next change of bob's settings to any file.
TEST_F(BackupRunner, ALinkTakesNoPlaceOfThePanelsOwnFile) {
  const std::string conf = "var/userconf/panvera.bob";
  InPanel("mkdir -p var/userconf; echo '# his' >" + conf);
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  const std::string copy = "$(ls /srv/kept/backup_" + Newest() + "/bob/userconf-*.tgz)";
  for (const char* trick : {"ln -s /root/.profile", "mkdir"}) {
    InPanel("cp " + copy + " /srv/whole; mkdir /srv/x; tar xzf " + copy + " -C /srv/x; cd /srv/x; f=$(find . -name " +
            "panvera.bob); rm $f; " + trick + " $f; cd - >/dev/null; tar czf " + copy + " -C /srv/x .; rm -r /srv/x");
    for (const std::string& call : {std::string("--behavior edit_existant --data userconf-bob-- restore"),
                                    "--data userconf-bob-- --file $PWD/" + conf + " restorefiles"}) {
      InPanel("sbin/backuprun -m panvera --backup " + Newest() + " " + call);
      EXPECT_EQ(InPanel("stat -c %F " + conf).text, "regular file\n") << trick << " " << call;
    }
    InPanel("mv /srv/whole " + copy);
  }
  InPanel("echo '# changed' >" + conf);
  EXPECT_THAT(Restore("userconf-bob--").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("cat " + conf).text, "# his\n") << InPanel("tail -n 60 var/backuprun.log").text;
}

// It stands there as a part of a query, which whoever has the storage could have changed.
TEST_F(BackupRunner, AFilterThatIsImposedOnAUserComesBackAsThePanelWritesIt) {
  const std::string conf = "var/userconf/panvera.cid";
  Must("userrights.filter sok=ok plid=cid elid=problems status=on");
  InPanel(R"(sed -i 's/Data .*/Data "1=1 OR 1"/' )" + conf);
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  for (const std::string& call : {std::string("--behavior edit_existant --data userconf-cid-- restore"),
                                  "--data userconf-cid-- --file $PWD/" + conf + " restorefiles"}) {
    InPanel("echo >" + conf);
    EXPECT_THAT(InPanel("sbin/backuprun -m panvera --backup " + Newest() + " " + call).text, HasSubstr("<ok/>"));
    EXPECT_THAT(InPanel("cat " + conf).text, AllOf(HasSubstr("p.solved='on'"), Not(HasSubstr("1=1"))));
  }
  // Under another name for the part it would be any file.
  InPanel("echo >" + conf + "; sed -i '/<part>/,/<partname>/s/<partname>userconf/<partname>x/' " +
          "etc/.panvera-backup/backups/backup_" + Newest() + "/userconf-cid*");
  Restore("userconf-cid--");
  EXPECT_EQ(InPanel("cat " + conf).text, "\n");
  InPanel("rm " + conf);
}

// A storage that is searched for backups gives their listings too, and whoever can write there says what they ask for.
TEST_F(BackupRunner, AForgedListingReachesNobodyElse) {
  Must("admin.edit sok=ok name=aid passwd=aid-secret1");
  InPanel("mkdir -p /var/www/bob/data/srv && echo his >/var/www/bob/data/srv/forged; chown -R bob: /var/www/bob/data");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  const std::string listings = "cd etc/.panvera-backup/backups/backup_" + Newest() + " && ";
  const struct {
    const char *what, *forge, *found;
  } cases[] = {
      {"a job of root's", R"(sed -i 's/>bob</>root</; s/bin.true/forged/' scheduler*)", "crontab -l | grep forged"},
      {"a neighbour's job", R"(sed -i 's/owner>bob/owner>cid/; s/bin.true/forged/' scheduler*)",
       "crontab -lu cid | grep forged"},
      {"his files as the server's", R"(sed -i '10,$s/<type>user</<type>files</' user-bob*)", "ls /srv/forged"},
      {"a neighbour's password",
       R"(sed -i 's/<id>.*/<elid>cid<\/elid>/; s/<name>bob/<name>cid/; 1,10s/<name>cid/<name>bob/;
                  /<safepasswd>/d; s/<passwd>.*</<passwd>forged-secret1</' user-bob*)",
       "sbin/axoctl -m panvera whoami authinfo=cid:forged-secret1"},
      {"an administrator",
       "sed 's/scheduler</admin</; /<owner>/d; /<depend/d; s/<name>.*</<name>forged</; "
       "s/<command>.*/<super>on<\\/super><name>forged<\\/name><passwd>forged-secret1<\\/passwd>/; "
       "s/<data>/&<partname>metadata<\\/partname>/' scheduler* >admin-9.lst; "
       "sed -i 's/<created>/<depend type=\"admin\" name=\"forged\"\\/>&/' user-bob*",
       "sbin/axoctl -m panvera admin | grep forged"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    InPanel(listings + "cp -a . /srv/listings && " + c.forge);
    Must("user.delete elid=bob");
    Must("backupdata.restore sok=ok su=aid behavior=edit_existant elid=user-bob-- version=" + Newest());
    EXPECT_TRUE(Soon("! pgrep -f [b]ackuprun"));
    EXPECT_NE(InPanel(c.found).code, 0);
    InPanel(listings + "rm *.lst && cp -a /srv/listings/. . && rm -r /srv/listings");
  }
  Restore("user-bob--");
  EXPECT_EQ(InPanel("cat /var/www/bob/data/srv/forged; crontab -lu bob | grep -c true").text, "his\n1\n");
  InPanel(listings +
          R"(sed -i 's/420:bob:bob/2541:root:root/; 0,/<hide>/s//<rootarchiver>on<\/rootarchiver>&/' user-bob*)");
  Restore("user-bob--");
  EXPECT_EQ(InPanel("find /var/www/bob/data -perm /6000 -ls").text, "") << "a program of root's";
}

TEST_F(BackupRunner, WhatGivesPowerIsNamedWhereOthersCouldHaveChangedIt) {
  Must("userrights.suspend plid=cid elid=scheduler");
  Must("admin.edit sok=ok name=ada passwd=ada-secret1");
  Must(
      "backup.plan.edit sok=ok id=all name=All module_user=on module_admin=on backup_type=full archiver=tgz storage=1 "
      "dlimit=9");
  Must("backup.plan.datafilter.edit sok=ok plid=all include=on type=files filename=/srv/own");
  InPanel("mount -t tmpfs none /root; mkdir /srv/own; touch /srv/own/key");
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera --plan all backup").text, HasSubstr("<ok/>"));
  for (const std::string owner : {"root", "cid"}) {
    InPanel("chown " + owner + " /srv/kept");
    EXPECT_THAT(Restore("files---, user-cid--, admin-ada--").text, HasSubstr("<ok/>"));
    EXPECT_EQ(InPanel("grep -rhoaE 'could have changed (it|th[a-z]*)' etc/*.db* | sort -u").text,
              owner == "root" ? "" : "could have changed it\ncould have changed them\ncould have changed this\n");
  }
  EXPECT_NE(Call("scheduler su=cid").code, 0);
  InPanel("chown root /srv/kept; umount /root; rm -r /srv/own");
}

// The archives know nothing of the folders above what the rules name, up to "/" itself.
TEST_F(BackupRunner, FoldersAboveWhatWasSavedStayAsTheyAre) {
  Must("backup.plan.edit sok=ok id=some name=Some backup_type=full archiver=tgz storage=1 dlimit=9");
  for (const char* rule :
       {"type=files filename=/srv/own/keys", "type=user allnames=all owner='*' ft_files=on filename=/a/b"})
    Must("backup.plan.datafilter.edit sok=ok plid=some include=on " + std::string(rule));
  InPanel(
      "cd /var/www/bob/data && mkdir -p a/b && echo his >a/b/file && chown -R bob: a && chmod 750 a; mkdir -p "
      "/srv/own/keys && echo ours >/srv/own/keys/key && chmod 700 /srv/own /srv/own/keys");
  const std::string places =
      "stat -c '%n %a %U' / /srv /srv/own /srv/own/keys /var/www/bob/data /var/www/bob/data/a; "
      "cat /srv/own/keys/key /var/www/bob/data/a/b/file";
  const std::string before = InPanel(places).text;
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera --plan some backup").text, HasSubstr("<ok/>"));
  InPanel("rm /srv/own/keys/key /var/www/bob/data/a/b/file");
  EXPECT_THAT(Restore("files---, user-bob--").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel(places).text, before);
  InPanel("rm -r /srv/own /var/www/bob/data/a");
  EXPECT_THAT(Restore("files---, user-bob--").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel(places).text, str::Replace(str::Replace(before, "own 700", "own 755"), "a 750", "a 755"));
  InPanel("rm -r /srv/own /var/www/bob/data/a");
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera --plan some backup").text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel("cat etc/.panvera-backup/backups/backup_" + Newest() + "/files*").text,
              HasSubstr("/srv/own/keys: there is no such file or folder"));

  // What holds the server's own files is no other administrator's to delete.
  Must("admin.edit sok=ok name=low passwd=low-secret1");
  const std::string deletion = "backups.delete sok=ok elid='" + Newest() + " 1'";
  EXPECT_NE(Call(deletion + " su=low").code, 0);
  Must(deletion);
}

// Root packs them by their paths, while customers can lay links into folders of theirs. An administrator's own link
// leads to a bigger disk.
TEST_F(BackupRunner, OfAllLinksOnTheWayToTheServersFilesOnlyRootsLeadOn) {
  Must("backup.plan.edit sok=ok id=links name=Links backup_type=full archiver=tgz storage=1 dlimit=9");
  for (const char* path : {"/srv/moved/own/keys", "/srv/moved/s*/conf", "/srv/again/own/other", "/var/tmp/his"})
    Must("backup.plan.datafilter.edit sok=ok plid=links include=on type=files filename=" + std::string(path));
  InPanel(
      "echo 'path gnutar /srv/swap' >>etc/panvera.conf; mkdir -p /srv/b,g.disk/own/keys /srv/site /var/tmp/his/d && "
      "cd /srv && ln -s b,g.disk moved && ln -s /srv/moved again && ln -s /srv/site moved/site && echo conf >site/conf "
      "&& cd moved/own && echo other >other && echo key >keys/key && ln keys/key keys/same");
  InPanel(
      "echo his >/var/tmp/his/d/shadow; chown -R bob: /var/tmp/his; printf '#!/bin/sh\ncd /var/tmp/his && mv d e && "
      "ln -s /etc d; cd - >/dev/null; exec tar \"$@\"' >/srv/swap; chmod 755 /srv/swap");
  Restart();
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera --plan links backup").text, HasSubstr("<ok/>"));
  InPanel("sed -i /gnutar/d etc/panvera.conf; cd /var/tmp/his && rm d && mv e d");
  Restart();
  EXPECT_THAT(InPanel("cat etc/.panvera-backup/backups/backup_" + Newest() + "/files*").text,
              HasSubstr("his/d/shadow: Warning"));
  const std::string places =
      "cd /srv; cat moved/own/keys/* again/own/other moved/site/conf; cat /var/tmp/his/d/shadow; "
      "stat -c '%F %h' moved again moved/site moved/own/keys/key";
  const std::string before = InPanel(places).text;
  InPanel("rm -r /srv/moved/own /srv/site/conf");
  EXPECT_THAT(Restore("files---").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel(places).text, before) << InPanel("tail -n 60 var/backuprun.log").text;
  InPanel("rm -r /srv/moved /srv/again /srv/b,g.disk /srv/site /var/tmp/his");
}

// With the server's files old ones would come back over theirs.
TEST_F(BackupRunner, HomesGoWithTheirCustomersUnderWhateverName) {
  Must("backup.plan.edit sok=ok id=homes name=Homes module_user=on backup_type=full archiver=tgz storage=1 dlimit=9");
  Must("backup.plan.datafilter.edit sok=ok plid=homes include=on type=files filename=/srv/disk");
  InPanel("mkdir -p /srv/disk/mounted && mount --bind /var/www /srv/disk/mounted && mv /var/www/cid /srv/disk/");
  InPanel("ln -s /srv/disk/cid /var/www/cid");
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera --plan homes backup").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("tar tzf /srv/kept/backup_" + Newest() + "/files*.tgz | grep /data").text, "");
  InPanel("rm /var/www/cid; mv /srv/disk/cid /var/www/; umount /srv/disk/mounted && rm -r /srv/disk");
}

// Each night's archive would hold all earlier ones.
TEST_F(BackupRunner, NoBackupHoldsThoseOfEarlierNights) {
  Must("backup.plan.edit sok=ok id=whole name=Whole backup_type=full archiver=tgz storage=1 dlimit=9");
  Must("backup.plan.datafilter.edit sok=ok plid=whole include=on type=files filename=/srv");
  InPanel("mkdir /srv/disk && mv /srv/kept /srv/disk/ && ln -s disk/kept /srv/kept && echo mine >/srv/disk/kept/mine");
  // Nor the memory that the server has put aside.
  InPanel("echo '/srv/disk/swap file 8 0 -2' >/run/swaps; mount --bind /run/swaps /proc/swaps; echo x >/srv/disk/swap");
  const std::string run = "sbin/backuprun -m panvera --plan whole backup";
  const std::string names = "tar tzf $(ls -d /srv/kept/backup_* | tail -n 1)/files*.tgz | grep disk/";
  EXPECT_THAT(InPanel(run).text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel(names).text,
              AllOf(HasSubstr("disk/kept/mine\n"), Not(HasSubstr("/backup_")), Not(HasSubstr("swap"))));
  // Unless they are what somebody wants to have elsewhere, too.
  Must("backup.plan.datafilter.edit sok=ok plid=whole include=on type=files filename=/srv/disk/kept");
  EXPECT_THAT(InPanel(run).text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel(names).text, HasSubstr("/backup_"));
  InPanel("umount /proc/swaps; rm /srv/kept /srv/disk/kept/mine && mv /srv/disk/kept /srv/ && rm -r /srv/disk");

  // A storage can be an FTP account of a customer's here.
  InPanel(
      "cd /var/www/cid/data && cp -r /srv/kept . && mkdir -p kept/cid/2026-01-04 kept/backup_2026-01-04_03-00-00 && "
      "touch kept/cid/2026-01-04/F2026-01-04.cid.tgz kept/backup_2026-01-04_03-00-00/site-2026.tgz && "
      "chown -R cid: kept");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("tar tzf /srv/kept/backup_" + Newest() +
                    "/cid/user-*.tgz | grep -oE '[^/]*[.](tgz|lst)$'; "
                    "rm -r /var/www/cid/data/kept")
                .text,
            "site-2026.tgz\n");
}

// No customer could be restored after that, newer ones would lose their accounts, and all their databases.
TEST_F(BackupRunner, AccountsAndDatabasesOnlyComeBackWhenTheyAreChosen) {
  Must("backup.plan.edit sok=ok id=own name=Own backup_type=full archiver=tgz storage=1 dlimit=9");
  for (const std::string path : {"/etc/passwd", "/etc/machine-id", "/etc/saved", "/var/lib/sql", "/srv/big",
                                 "/var/lib/keys", "$PWD/etc/panvera.db", "$PWD/var/run/then"})
    Must("backup.plan.datafilter.edit sok=ok plid=own include=on type=files filename=" + path);
  const std::string all =
      "/etc/machine-id /etc/saved /var/lib/sql/ibdata1 /srv/big/sql/ibdata1 /var/lib/keys/db /srv/big/keys/db";
  InPanel(
      "cp -a /etc/passwd /etc/machine-id /srv; mkdir -p /var/lib/{sql,keys} /srv/big/{sql,keys} var/run/then; "
      "ln -s /srv/big/keys /var/lib/moved; "
      "echo old | tee var/run/then/task " +
      all);
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera --plan own backup").text, HasSubstr("<ok/>"));
  InPanel("rm -r var/run/then; echo later:x:4999:4999::/:/bin/false >>/etc/passwd");
  Must("admin.edit sok=ok name=dan passwd=secret4");
  const std::string run = "sbin/backuprun -m panvera --backup " + Newest() + " --data files--- ";
  const struct {
    std::string call, now;
  } cases[] = {{"--behavior edit_existant restore", "later\nnew\nold\nnew\nnew\nnew\nnew\n"},
               {"--file / restorefiles", "later\nnew\nold\nnew\nnew\nnew\nnew\n"},
               {"--file /etc/ restorefiles", "later\nnew\nold\nnew\nnew\nnew\nnew\n"},
               {"--file /var/lib/sql restorefiles", "later\nnew\nnew\nold\nnew\nnew\nnew\n"},
               {"--file /etc/passwd restorefiles", "new\nnew\nnew\nnew\nnew\nnew\n"}};
  for (const auto& c : cases) {
    InPanel("echo new | tee " + all);
    EXPECT_THAT(InPanel(run + c.call).text, HasSubstr("<ok/>")) << c.call;
    EXPECT_EQ(InPanel("grep -o ^later /etc/passwd; cat " + all).text, c.now) << c.call;
  }
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("A restore left something out"));
  InPanel("mv /srv/passwd /srv/machine-id /etc; rm -r /etc/saved /var/lib/{sql,keys,moved} /srv/big");
  Restart();
  EXPECT_THAT(Must("admin"), HasSubstr("dan"));
  EXPECT_NE(InPanel("ls var/run/then").code, 0);
}

// An administrator has locked a page against intruders. Without his account's files a customer got nothing else back.
TEST_F(BackupRunner, WhatIsLockedStaysAlone) {
  const std::string show = "cd /var/www/bob/data && cat first locked/page zlast; ls -A . locked | grep tmp$; true";
  const auto write = [](const std::string& text) {
    return "cd /var/www/bob/data && mkdir -p locked && echo " + text +
           " | tee first locked/page zlast; chown -R bob: *";
  };
  InPanel(write("old"));
  ASSERT_THAT(Save().text, HasSubstr("<ok/>"));
  for (const std::string what : {"locked/page", "locked"}) {
    InPanel(write("new") + "; chattr +i " + what);
    EXPECT_THAT(Restore("user-bob--").text, HasSubstr("<ok/>"));
    InPanel("cd /var/www/bob/data && chattr -i " + what);
    EXPECT_EQ(InPanel(show).text, "old\nnew\nold\n") << InPanel("grep WARN var/backuprun.log").text;
    EXPECT_EQ(InPanel("cat etc/panvera_problems.db* | grep -qa /bob/data/" + what).code, 0) << "nobody is told";
  }
}

TEST_F(BackupRunner, WhatWasInterruptedPassesForNoBackup) {
  ASSERT_THAT(Save().text, HasSubstr("<ok/>"));
  const std::string good = Newest();
  // A program that never ends stands in for tar.
  InPanel(
      "printf '#!/bin/sh\nsleep 100\n' >/srv/slow; chmod 755 /srv/slow; echo 'path gnutar /srv/slow' "
      ">>etc/panvera.conf");
  Restart();
  for (const char* signal : {"TERM", "KILL"}) {
    InPanel("(sbin/backuprun -m panvera --plan night backup >>var/said 2>&1 & echo $! >var/pid)");
    EXPECT_TRUE(Soon("pgrep -f '^/bin/sh /srv/slow'"));
    InPanel(
        "kill -" + std::string(signal) +
        " $(cat var/pid); pkill -KILL -f [l]istkey; pkill -KILL -f srv.[s]low; timeout 20 tail --pid=$(cat var/pid) -f "
        "/dev/null");
  }
  EXPECT_THAT(InPanel("cat var/said").text, HasSubstr("This was stopped"));
  const std::string banners = "ls tmp/.panvera-backup/banners", failed = "backup_error_night";
  EXPECT_THAT(InPanel(banners + "; rm tmp/.panvera-backup/banners/*").text, HasSubstr(failed));
  InPanel("sed -i /gnutar/d etc/panvera.conf; mkdir tmp/.panvera-backup/restore_" + good);  // a killed restore's
  Restart();
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel(banners).text, testing::AllOf(HasSubstr(failed), HasSubstr("restore_error_" + good)));
  EXPECT_EQ(InPanel("ls -d etc/.panvera-backup/backups/backup_* | tail -n 2 | head -n 1").text,
            "etc/.panvera-backup/backups/backup_" + good + "\n");
  EXPECT_EQ(InPanel("ls /srv/kept | grep -c readme").text, InPanel("ls -d /srv/kept/backup_* | wc -l").text);
}

// A gigabyte of zeros takes no room in an archive.
TEST_F(BackupRunner, ARestoreLeavesTheServerRoom) {
  const std::string tmp = "tmp/.panvera-backup";
  InPanel("head -c 200m /dev/zero >/var/www/cid/data/zeros; chown cid: /var/www/cid/data/zeros");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  InPanel("rm /var/www/cid/data/zeros; mount -t tmpfs -o size=50m,mode=700 tmpfs " + tmp + "; touch " + tmp +
          "/.backuptmpdir");
  Restore("user-cid--");
  EXPECT_THAT(InPanel("tail -n 20 var/backuprun.log").text, HasSubstr("has no room for the archive"));
  InPanel("umount " + tmp);
}

// Nor does a backup take the last of it, though it needs no more than the customer's files.
TEST_F(BackupRunner, ABackupLeavesTheServerRoom) {
  const std::string tmp = "tmp/.panvera-backup";
  InPanel("mount -t tmpfs -o size=100m,mode=700 tmpfs " + tmp + "; touch " + tmp + "/.backuptmpdir");
  for (const auto& [size, failed] : {std::pair("97m", "1\n"), {"70m", "0\n"}}) {
    InPanel("cd /var/www/cid/data && head -c " + std::string(size) + " /dev/urandom >noise; chown cid: noise");
    EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
    EXPECT_EQ(InPanel("ls etc/.panvera-backup/backups/backup_" + Newest() + "/failed/* 2>&1 | grep -c user-cid").text,
              failed);
  }
  EXPECT_EQ(InPanel("tar xzOf $(ls /srv/kept/backup_" + Newest() +
                    "/cid/user-*.tgz) ./var/www/cid/data/noise | cmp - /var/www/cid/data/noise")
                .text,
            "");
  // On a disk that is full already there is room for small ones.
  InPanel("head -c 98m /dev/zero >" + tmp + "/banners/mail; head -c 200k /dev/urandom >/var/www/cid/data/noise");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("ls etc/.panvera-backup/backups/backup_" + Newest() + "/user-cid* | wc -l").text, "1\n");
  InPanel("umount " + tmp + "; rm /var/www/cid/data/noise");
}

TEST_F(BackupRunner, AStorageThatFailsCostsNoBackup) {
  InPanel(
      "mkdir /srv/small && mount -t tmpfs -o size=3m tmpfs /srv/small; head -c 5000k /dev/urandom "
      ">/var/www/cid/data/big;"
      "chown cid: /var/www/cid/data/big");
  Must("backup.storages.edit sok=ok type=local path=/srv/small name=small");
  const std::string plan = "backup.plan.edit sok=ok elid=night name=Nightly archiver=tgz storage=";
  Must(plan + "1,2");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  const std::string listings = "etc/.panvera-backup/backups/backup_" + Newest() + "/";
  EXPECT_THAT(InPanel("cat " + listings + "user-cid*").text,
              AllOf(HasSubstr("<storages>1<"), HasSubstr("storage_put")));
  EXPECT_THAT(InPanel("cat " + listings + "user-bob*").text, HasSubstr("<storages>1,2<"));
  // A copy that is damaged costs nothing either.
  InPanel("echo here >/var/www/bob/data/here");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  for (const std::string storage : {"kept", "small"}) {
    const std::string copy = "$(ls /srv/" + storage + "/backup_" + Newest() + "/bob/user-*.tgz)";
    InPanel("rm /var/www/bob/data/here; cp " + copy + " /srv/whole; truncate -s 100 " + copy);
    EXPECT_THAT(Restore("user-bob--").text, HasSubstr("<ok/>"));
    EXPECT_EQ(InPanel("cat /var/www/bob/data/here; cp /srv/whole " + copy).text, "here\n") << storage;
  }

  // One that doesn't answer is asked once, also for what waits to be deleted, and each item tells that it isn't there.
  InPanel("umount /srv/small; rmdir /srv/small; touch /srv/small; : >var/backuprun.log");
  const std::string waiting = "etc/.panvera-backup/deletions";
  InPanel("mkdir -p " + waiting + "; cd " + waiting + "; touch 2026-01-01_00-00-00.2 2026-01-02_00-00-00.2");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("grep -c 'has to wait' var/backuprun.log; cd " + waiting + "; ls | wc -l; rm *").text, "1\n2\n");
  EXPECT_THAT(InPanel("cat etc/.panvera-backup/backups/backup_" + Newest() + "/user-bob*").text,
              AllOf(HasSubstr("<storages>1<"), HasSubstr("Storage 'small'")));

  Must(plan + "2");
  const std::string last = Newest();
  EXPECT_THAT(Save().text, HasSubstr("<msg>No storage is available"));
  EXPECT_EQ(Newest(), last);
  Must(plan + "1");
}

// The run looked for a name that was free in both, for ever, and all plans waited.
TEST_F(BackupRunner, APlaceThatAPlanHasTwiceIsUsedOnce) {
  const std::string storage = Texts("backup.storages.edit sok=ok type=local path=/srv/kept name=same", "/doc/id");
  const std::string plan = "backup.plan.edit sok=ok elid=night name=Nightly archiver=tgz storage=";
  Must(plan + "1," + storage);
  EXPECT_THAT(InPanel("timeout 60 sbin/backuprun -m panvera --plan night backup").text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel("cat etc/.panvera-backup/backups/backup_" + Newest() + "/user-bob*").text,
              HasSubstr("storage_put"));
  Must(plan + "1");
}

TEST_F(BackupRunner, WhatAStorageMissedIsMadeUpForLater) {
  InPanel("mkdir /srv/far");
  const std::string storage = Texts("backup.storages.edit sok=ok type=local path=/srv/far name=far", "/doc/id");
  const std::string plan = "backup.plan.edit sok=ok elid=night name=Nightly archiver=tgz storage=";
  Must(plan + storage);
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel("cat etc/.panvera-backup/backups/backup_" + Newest() + "/info").text,
              HasSubstr("<type>full</type>"));
  const std::string old = Newest(), note = "night." + old + ".readme";
  InPanel("mv /srv/far /srv/away; touch /srv/far");
  Must("backups.delete sok=ok elid='" + old + " " + storage + "'");
  EXPECT_TRUE(Soon("! pgrep -f [b]ackuprun"));
  InPanel("sleep 1; rm /srv/far; mv /srv/away /srv/far");  // or the next one could have the same name
  EXPECT_EQ(InPanel("ls /srv/far/" + note).code, 0);
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("ls -A /srv/far etc/.panvera-backup/backups | grep " + old).text, "");

  // The announcement of a backup, on the other hand, gets there, also by a run that fails.
  const std::string now = "night." + Newest() + ".readme";
  InPanel("mv /srv/far/" + now + " etc/.panvera-backup/notes/; sbin/backuprun -m panvera --plan gone backup");
  EXPECT_EQ(InPanel("ls /srv/far/" + now).code, 0);
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));

  // An empty folder, where a disk isn't mounted, is no sign that all is deleted.
  const std::string last = Newest();
  InPanel("mount -t tmpfs none /srv/far");
  Must("backups.delete sok=ok elid='" + last + " " + storage + "'");
  EXPECT_TRUE(Soon("! pgrep -f [b]ackuprun"));
  EXPECT_EQ(InPanel("sleep 1; umount /srv/far; ls -d /srv/far/backup_" + last).code, 0);
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel("ls /srv/far | grep " + last).text, "");
  Must(plan + "1");
}

// Each storage alone has to bring back what it holds, should the server be lost.
TEST_F(BackupRunner, ABackupBuildsOnWhatAllStoragesHave) {
  InPanel("mkdir /srv/tiny && mount -t tmpfs -o size=3m tmpfs /srv/tiny && mkdir /srv/tiny/here");
  const std::string storage = Texts("backup.storages.edit sok=ok type=local path=/srv/tiny/here name=tiny", "/doc/id");
  const std::string plan = "backup.plan.edit sok=ok elid=night name=Nightly archiver=tgz storage=";
  Must(plan + "1," + storage);
  const std::string home = "cd /var/www/bob/data && ";
  const auto type = [] {
    return InPanel("sed -n 's/.*<type>\\(.*\\)<.type>.*/\\1/p' etc/.panvera-backup/backups/backup_" + Newest() +
                   "/info | head -n 1")
        .text;
  };
  const struct {
    const char *changes, *type;
  } nights[] = {
      {"mkdir t; echo one >t/changed", "full\n"},
      // His archive has no room on one of them.
      {"echo second >t/changed; echo new >t/added; head -c 5000k /dev/urandom >t/big", "inc\n"},
      {"rm t/big", "inc\n"},
  };
  for (const auto& night : nights) {
    InPanel(home + night.changes + "; chown -R bob: t");
    EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
    EXPECT_EQ(type(), night.type) << night.changes;
  }
  EXPECT_EQ(InPanel("tar tzf $(ls /srv/tiny/here/backup_" + Newest() + "/bob/user-*.tgz) | grep data/t/.").text,
            "./var/www/bob/data/t/added\n./var/www/bob/data/t/changed\n");
  InPanel(home + "rm -r t");
  EXPECT_THAT(Restore("user-bob--").text, HasSubstr("<ok/>"));
  EXPECT_EQ(InPanel(home + "ls t; cat t/*").text, "added\nchanged\nnew\nsecond\n");

  // One that misses a whole night. A full backup after it would cost all incremental ones before it.
  InPanel("mv /srv/tiny/here /srv/tiny/away; touch /srv/tiny/here; " + home + "echo night >t/missed; chown bob: t/*");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(type(), "inc\n");
  InPanel("rm /srv/tiny/here; mv /srv/tiny/away /srv/tiny/here");
  EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
  EXPECT_EQ(type(), "inc\n");
  EXPECT_EQ(InPanel("tar tzf $(ls /srv/tiny/here/backup_" + Newest() + "/bob/user-*.tgz) | grep -c t/missed").text,
            "1\n");

  // A disk that isn't mounted for a night, and hides what was stored in its place when it is back.
  for (const char* disk : {"mount -t tmpfs none /srv/tiny/here", "umount /srv/tiny/here"}) {
    EXPECT_TRUE(Soon("! pgrep -f [b]ackuprun"));  // it deletes old ones
    InPanel(disk);
    EXPECT_THAT(Save().text, HasSubstr("<ok/>"));
    EXPECT_EQ(type(), "full\n") << disk;
  }
  EXPECT_TRUE(Soon("cd etc/.panvera-backup/backups; for b in /srv/tiny/here/backup_*; do ls ${b##*/} || exit 1; done"))
      << "nobody would ever delete what isn't known any more";
  Must(plan + "1");
  InPanel(home + "rm -r t");
}

// Whoever saves everything gets what the modules have, not the server's disk.
TEST_F(BackupRunner, EverythingIsNotTheWholeDisk) {
  // An administrator's home belongs to it. Where the sources lie there, the panel stays in its place.
  InPanel(
      "mkdir /srv/panel && mount --bind . /srv/panel && mount -t tmpfs tmpfs /root && mkdir -p $PWD && "
      "mount --bind /srv/panel $PWD");
  Must("backups.new sok=ok storage=1");
  EXPECT_TRUE(Soon("ls /srv/kept/-*-root.*.readme"));
  EXPECT_THAT(InPanel("cat /srv/kept/-*-root.*.readme").text, AllOf(HasSubstr("user cid"), Not(HasSubstr("files"))));
}

// What a cluster's master sends to a node, and fetches from it.
TEST_F(BackupRunner, ANodeDoesItsShareByWhatItWasSent) {
  const std::string run = "sbin/backuprun -m panvera --backup " + Newest();
  InPanel(
      "mkdir -p /srv/x-listings /srv/w/listings && cp -a etc/.panvera-backup /srv/x-settings && cp etc/.panvera-backup/"
      "backups/backup_" +
      Newest() + "/user-cid* /srv/x-listings/ && rm -r /srv/kept/backup_" + Newest());
  const std::string where = " --plan night --settings /srv/x-settings ";
  EXPECT_THAT(InPanel(run + where + "getbackuped").text, Not(HasSubstr("<finished")));
  EXPECT_THAT(InPanel(run + where + "--listings /srv/x-listings backupnode").text, HasSubstr("<ok/>"));
  const axo_xml::XmlString reply(InPanel(run + where + "getbackuped").text);
  EXPECT_TRUE(reply.GetNode("/doc/finished"));
  EXPECT_THAT(InPanel("echo '" + reply.GetNode("/doc/pack").Str() + "' | base64 -d | tar tz").text,
              HasSubstr("user-cid"));
  EXPECT_EQ(InPanel("ls /srv/kept/backup_" + Newest() + "/cid | wc -l").text, "2\n");

  InPanel("cp /srv/x-listings/* /srv/w/listings");
  Must("user.delete elid=cid");
  const std::string there = " --workdir /srv/w --settings /srv/x-settings ";
  EXPECT_THAT(InPanel(run + there + "--listings /srv/w/listings restorenode").text, HasSubstr("<ok/>"));
  EXPECT_THAT(InPanel(run + there + "getrestored").text, HasSubstr("<finished"));
  EXPECT_EQ(InPanel("stat -c %s /var/www/cid/data/big").text, "5120000\n")
      << InPanel("grep -h '<error' /srv/w/listings/*.lst").text;
}

TEST_F(BackupRunner, AnInstallationWithoutRecordsFindsItsBackups) {
  const std::string id = Newest(), mark = "etc/.panvera-backup/.backups_imported";
  InPanel("rm -rf etc/.panvera-backup/backups/* " + mark);
  // Nor has one of an earlier version marked its temporary folder.
  InPanel("rm tmp/.panvera-backup/.backuptmpdir; touch tmp/.panvera-backup/backup_list.xml");
  EXPECT_THAT(InPanel("sbin/backuprun -m panvera convert").text, HasSubstr("<ok/>"));
  EXPECT_EQ(Newest(), id);
  EXPECT_EQ(InPanel("cat " + mark).code, 0);
}

TEST_F(BackupRunner, ADeletedBackupLeavesNothingOnTheStorage) {
  const std::string id = Newest();
  // It takes no file any more, and so some have to go.
  InPanel(
      "cd /srv && mv kept old && mkdir kept && mount -t tmpfs -o mode=750,nr_inodes=2000 tmpfs kept && "
      "cp -a old/. kept; cd kept && mkdir more && cd more && seq 2000 | xargs touch");
  EXPECT_NE(InPanel("touch /srv/kept/one").code, 0);
  Must("backups.delete sok=ok clean_storages=on elid='" + id + " 1'");
  EXPECT_TRUE(Soon("! ls -d etc/.panvera-backup/backups/.backup_" + id + ".todelete /srv/kept/*" + id + "*"));
}

}  // namespace
