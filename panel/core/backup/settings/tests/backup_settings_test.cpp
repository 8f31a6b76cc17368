/*
 * These tests drive a running panel: a request goes in through Must, Call or a browser, and the
 * outcome is read back from the reply, the panel's configuration file, its database, root's
 * crontab and the storage folders. The host, its accounts and the extra module are prepared once
 * for the suite. Must waits until the lists of backups have been read, so a test can lay files
 * there afterwards without losing them, while Call returns at once and is used where a refusal is
 * expected. Settings changed behind the panel's back are followed by a restart.
 */
#include <kit/browser.h>
#include <kit/panel.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

#include <stdexcept>

using testing::HasSubstr;
using testing::Not;

namespace {

// Ends in a space so that a test can append its own parameters, of which path_local is the one
// still needed. A parameter given again replaces the earlier one: Sftp with "full_count=9" behind
// it is stored as 9:5, not 3:5.
const std::string Local = "backup2.settings sok=ok enabled=on full_count=3 daily_count=5 storage_type=stype_local ";
const std::string Sftp =
    "backup2.settings sok=ok enabled=on full_count=3 daily_count=5 storage_type=stype_sftp url_sftp=192.0.2.1 "
    "admname=keeper auth_type=bypassword path_sftp=panel ";

/// The page on which storages are chosen, with storages that answer.
class BackupSettingsTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "vsftpd openssh-server"})) return;
    // keeper is an account of the system and not a customer of the panel. Both the SFTP and the
    // FTP tests log in as this user, and FTP needs write_enable because backups are uploaded.
    Sh("useradd -m -s /bin/bash keeper && echo keeper:keeper-secret | chpasswd && sed -i "
       "'s/^#*write_enable=.*/write_enable=YES/' /etc/vsftpd.conf && systemctl start ssh vsftpd");
    for (const std::string name : {"ann", "bob"}) AddUser(name);
    AddModule("treeform");
    Restart();
  }

  // A failing command throws and so ends the test at once. Commands that may rightly fail, such as
  // a grep that finds nothing, therefore end in "|| true". The output is trimmed, so expected
  // texts have no newline at the end.
  static std::string Sh(const std::string& line) {
    const auto done = InPanel(line);
    if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
    return str::Trim(done.text);
  }
  /// After a change the list of backups is read from the storage, which would take away what a test lays there.
  static void AwaitLists() { EXPECT_TRUE(Soon("! grep -rlE '^status=(PRE|RUN)' var/run/backup2")); }
  // Hides the Must of the base class, so that requests which start a reading of the storage are
  // over before the test goes on.
  static std::string Must(const std::string& request) {
    const std::string reply = PanelTest::Must(request);
    AwaitLists();
    return reply;
  }
  // Prints what follows the name, without its quotes. A missing setting and an empty one both give
  // "".
  static std::string Setting(const std::string& name) {
    return Sh("sed -n 's/^" + name + " *\"*\\([^\"]*\\)\"*$/\\1/p' etc/panvera.conf 2>/dev/null || true");
  }
  // The statement is quoted for the shell, since it has quotes and spaces of its own.
  static std::string Sql(const std::string& sql) { return Sh("sqlite3 etc/panvera.db " + testkit::Quote(sql)); }
  // Without sok=ok the form is opened and not sent. With sv_field among the parameters it comes
  // back as it looks after that field was changed.
  static axo_xml::XmlNode Form(const std::string& params = "") {
    return axo_xml::XmlString(Must("-o xml backup2.settings " + params)).GetRoot();
  }
  /// What the crontab of root says of the nightly run.
  static std::string Nightly() { return Sh("crontab -l | grep sbin/backup2 | cut -f1 || true"); }
};

TEST_F(BackupSettingsTest, KeepsBackupsInAFolderOfThisServer) {
  const auto first = Form();
  EXPECT_EQ(first.Text("enabled"), "off");
  // The suggested limit is a number of bytes, so this asks for more than 1 MiB.
  EXPECT_GT(str::Int64(first.Text("size_limit")), 1 << 20);
  const std::string choices =
      Sh("sbin/axoctl -m panvera -o xml backup2.settings | grep -o 'stype_[a-z0-9]*' | sort -u");
  EXPECT_THAT(choices, HasSubstr("stype_local"));
  EXPECT_THAT(choices, HasSubstr("stype_sftp"));
  EXPECT_THAT(choices, Not(HasSubstr("stype_dropbox")));
  // The names under which its client looks for them.
  for (const std::string name :
       {"BackupDropboxAppKey", "BackupDropboxAppSecret", "BackupOAuthCodeUrl", "BackupOAuthRedirect"})
    Must("paramlist.edit sok=ok elid=" + name + " value=https://codes.example/");
  // The choice appears once its four parameters have values, without a restart.
  EXPECT_THAT(Must("-o xml backup2.settings"), HasSubstr("stype_dropbox"));

  Sh("mkdir -p var/backup && ln -s $PWD/var/backup /srv/link");
  // The panel's own data may not become its storage: not from above ("/"), not from inside, and
  // not by way of the link, which has to be resolved before the comparison.
  for (const std::string path : {"/", "$PWD/var/backup", "$PWD/var/backup/panvera/x", "/srv/link/panvera.private"})
    EXPECT_THAT(Call(Local + "path_local=" + path).text, HasSubstr("another folder")) << path;
  // The last path has to be resolved as well: it begins with /srv but leads to a customer's home.
  for (const std::string path : {"/var/www", "/var/www/ann/data/backups", "/srv/../var/www/ann"})
    EXPECT_THAT(Call(Local + "path_local=" + path).text, HasSubstr("together with a customer")) << path;
  // Each entry breaks one rule, among them a relative folder, an absolute path to exclude, an
  // empty line within the list, a limit that is no number and two passwords that differ. A
  // semicolon can't be in a path because it separates the parts of the stored token.
  for (const std::string bad : {"path_local=srv", "path_local='/srv/a;b'", "path_local=/srv/all exclude_files=/etc",
                                "path_local=/srv/all exclude_files=$'a\\n\\nb'", "path_local=/srv/all size_limit=much",
                                "path_local=/srv/all size_limit='1.000 GiB'", "path_local=/srv/all size_limit=200",
                                "path_local=/srv/all arch_password=closed arch_confirm=clsoed"})
    EXPECT_NE(Call(Local + bad).code, 0) << bad;
  // None of the refused requests may have stored a part of what it carried.
  EXPECT_EQ(Setting("BackupToken"), "");

  Must(Local + "path_local=/srv/all size_limit='20 GiB' exclude_files='tmp/*' arch_password=closed");
  EXPECT_THAT(Setting("BackupToken"), HasSubstr("path=/srv/all"));
  EXPECT_EQ(Setting("BackupCountLimit"), "3:5");
  // 20 GiB is 20 * 1024 * 1024 * 1024 = 21474836480 bytes.
  EXPECT_EQ(Setting("BackupSizeLimit"), "21474836480");
  // The list of exclusions ends without a newline, so the name from ls follows it directly.
  EXPECT_EQ(Sh("cat etc/panvera_backup2.exclude; ls /srv/all"), "tmp/*SERVER.txt");
  EXPECT_EQ(Nightly(), "0 3 * * *");

  // What isn't sent stays.
  Must("backup2.settings sok=ok full_count=4");
  // Only full_count was sent, so 3 becomes 4, while the password, the 5 daily ones and the
  // exclusions are as before. Joined into one text, they are compared at once.
  const auto now = Form();
  EXPECT_EQ(now.Text("arch_password") + now.Text("full_count") + now.Text("daily_count") + now.Text("exclude_files"),
            "closed45tmp/*");
  EXPECT_THAT(Sh("cat var/*.log"), Not(HasSubstr("Y2xvc2Vk")));  // the password, as a token holds it
}

// As on a disk that keeps no rights.
TEST_F(BackupSettingsTest, NamesAFolderInWhichCustomersCouldReadAllBackups) {
  // This folder doesn't exist yet, and is accepted without a password.
  Must(Local + "path_local=/srv/shut arch_password=");
  // A default ACL passes its rights on to whatever is created in the folder, so here one more user
  // id could read new backups whatever mode they are given. It is written as the raw attribute: a
  // version, then tag, rights and id of each rule.
  Sh(R"sh(mkdir /srv/open /srv/nfs && python3 -c "
import os, struct
for folder, reader in ('/srv/open', 65533), ('/srv/nfs', 65534):
  rules = [(1, 7), (2, 7), (4, 5), (16, 7), (32, 0)]  # the second is the reader's
  os.setxattr(folder, 'system.posix_acl_default',
              struct.pack('<I', 2) + b''.join(struct.pack('<HHI', *rule, reader) for rule in rules))")sh");
  Must(Local + "path_local=/srv/nfs arch_password=");  // there nobody has root's files
  // Refused only while the backups would be unencrypted: with a password the same folder is taken.
  EXPECT_THAT(Call(Local + "path_local=/srv/open").text, HasSubstr("could read the backups"));
  Must(Local + "path_local=/srv/open arch_password=closed");
  // From before this was looked at.
  Must(Local + "path_local=/srv/open arch_password=");
  // The folder is already the storage, so dropping the password went through. It is this check of
  // the storage that finds the reader and reports a problem.
  Must("backup2.storage");
  EXPECT_THAT(Must("problems"), HasSubstr("can read the backups"));
  // The default ACL is still there, but nobody else can enter the folder any more, and the next
  // check withdraws the problem.
  Sh("chmod 700 /srv/open");
  Must("backup2.storage");
  EXPECT_THAT(Must("problems"), Not(HasSubstr("can read the backups")));
  Must(Local + "path_local=/srv/all");
}

TEST_F(BackupSettingsTest, AnotherStorageForgetsTheListsOfTheOldOne) {
  Must(Local + "path_local=/srv/all");
  // The folder of lists becomes a link to another disk. Clearing the lists must then empty the
  // target and leave the link, which a plain removal of the folder would not do.
  Sh("mkdir -p /srv/disk/ann/2026-01-04 /srv/disk/undo && touch /srv/disk/.cleanup && rm -rf var/backup/panvera && "
     "ln -s /srv/disk var/backup/panvera");
  // No folder can be made below /proc, so the change fails, and a change that fails must leave the
  // old lists alone.
  EXPECT_NE(Call(Local + "path_local=/proc/none").code, 0);
  EXPECT_THAT(Sh("ls -A /srv/disk"), HasSubstr("ann"));
  Must(Local + "path_local=/srv/other");
  EXPECT_THAT(Sh("ls -A /srv/disk"), Not(HasSubstr("ann")));
  // Only the lists of users go, the undo folder stays.
  EXPECT_THAT(Sh("ls -A /srv/disk"), HasSubstr("undo"));
  EXPECT_EQ(Sh("readlink var/backup/panvera"), "/srv/disk");
}

TEST_F(BackupSettingsTest, AFolderHoldsTheBackupsOfOneServer) {
  // SERVER.txt is the note that says whose backups a folder holds. "far" writes the note of
  // another server, and "list" makes the panel believe that it has a finished backup of ann.
  const std::string far = "printf 'id=far\nname=far.example\n' >/srv/shared/SERVER.txt",
                    list =
                        "mkdir -p var/backup/panvera/ann/2026-01-04 && printf 'finished=x' "
                        ">var/backup/panvera/ann/2026-01-04/2026-01-04.ann.info";
  Sh("mkdir -p /srv/shared/ann; " + far);
  EXPECT_THAT(Call(Local + "path_local=/srv/shared").text, HasSubstr("far.example"));
  // take_over replaces the other server's note by this one's.
  Must(Local + "path_local=/srv/shared take_over=on");
  EXPECT_THAT(Sh("cat /srv/shared/SERVER.txt"), Not(HasSubstr("far")));

  // The other one still lives.
  Sh(far + "; " + list);
  Must("backup2.storage");
  // With the other note back, the panel gives way to a folder of its own below the shared one. The
  // token follows it, and a problem names the other server.
  const std::string own = Sh("ls -d /srv/shared/SERVER-*");
  EXPECT_THAT(Setting("BackupToken"), HasSubstr("path=" + own + ";"));
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("far.example"));
  // The list that was planted is gone because the new folder has no such backup. The first ls then
  // prints nothing, and only the note remains.
  EXPECT_EQ(Sh("ls -d var/backup/panvera/ann 2>/dev/null; ls " + own), "SERVER.txt");

  // Its disk is missing, comes back, and is empty for good.
  const std::string save = "sbin/backup2 --user root --date 2026-01-05";
  // An empty folder in place of the real one looks like a mount point without its disk: the list
  // knows of a backup, but neither note nor backups are there.
  Sh(list + "; mv " + own + " /srv/away; mkdir " + own);
  Must("backup2.storage");
  EXPECT_THAT(Must("-o xml problems"), HasSubstr("disk may be missing"));
  // The nightly program must refuse too, or it would fill the disk below the mount point.
  EXPECT_THAT(InPanel(save).text, HasSubstr("disk may be missing"));
  Sh("rmdir " + own + "; mv /srv/away " + own);
  Must("backup2.storage");
  EXPECT_THAT(Must("-o xml problems"), Not(HasSubstr("disk may be missing")));
  Sh("rm " + own + "/SERVER.txt");
  Must("backup2.storage");
  // Sending the form accepts the emptied folder. The note is written anew, and take_over isn't
  // needed.
  Must("backup2.settings sok=ok enabled=on");
  EXPECT_EQ(Sh("ls " + own), "SERVER.txt");

  // A bucket's rule has deleted the note for its age, and backups that are younger are there.
  Sh(save + " && rm " + own + "/SERVER.txt");
  Must("backup2.storage");
  // The backup of root, made just before, shows that this is the right place, so a check alone
  // restores the note.
  EXPECT_EQ(Sh("ls " + own), "SERVER.txt\nroot");
  EXPECT_THAT(Must("-o xml problems"), Not(HasSubstr("disk may be missing")));

  // One that was chosen before there were such notes.
  for (const std::string found : {"", "ann"}) {
    // Without the server part the token no longer says which note belongs to it. An empty folder
    // then gets no note, as its disk may be missing, whereas one with the backups of ann gets it.
    Sh("rm -r " + own + "/*; sed -i 's/;server=[0-9a-z]*//' etc/panvera.conf; " + list);
    if (!found.empty()) Sh("mkdir " + own + "/" + found);
    Restart();
    Must("backup2.storage");
    EXPECT_EQ(Sh("ls " + own), found.empty() ? "" : "SERVER.txt\n" + found);
  }

  // The panel is killed while it writes its first one.
  Sh("rm -r " + own + "/SERVER.txt etc/panvera_backup2.server; sed -i 's/;server=[0-9a-z]*//' etc/panvera.conf");
  Restart();
  // The check runs in the background and the panel is killed as soon as the note has content,
  // possibly before the token refers to it. After the restart the panel must know the note as its
  // own, and not move to a folder below.
  Sh("(timeout 9 sbin/axoctl -m panvera backup2.storage >/dev/null 2>&1 &) ; until [ -s " + own +
     "/SERVER.txt ]; do sleep 0.1; done; kill -9 $(cat var/panvera.pid); sleep 1");
  Restart();
  Must("backup2.storage");
  EXPECT_THAT(Setting("BackupToken"), HasSubstr("path=" + own + ";"));

  // This is a copy of another server, with all that it had.
  Sh("sed -i '2s/^/other/' etc/panvera_backup2.server");
  Restart();
  // The second line of the stored identity no longer fits, so the panel takes itself for a copy
  // and leaves the folder to the original. No request asks for this, hence the wait.
  EXPECT_TRUE(Soon("grep BackupToken etc/panvera.conf", "path=" + own + "/SERVER-"));

  // In some containers nothing can be read that tells the server from its copies.
  Sh("mv /etc/machine-id /etc/away; mkdir /etc/machine-id");
  // A folder in place of the file makes reading it fail. The first check may still settle the
  // token, but the second must leave it as it is, or each check would move the storage again.
  Must("backup2.storage");
  const std::string token = Setting("BackupToken");
  Must("backup2.storage");
  EXPECT_EQ(Setting("BackupToken"), token);
  Sh("rmdir /etc/machine-id; mv /etc/away /etc/machine-id");

  // The file is sparse and takes hardly any disk. VmHWM is the peak of memory in KiB, and 2 << 20
  // KiB are 2 GiB, so a note of 3 GiB can't have been read whole.
  Sh("truncate -s 3G " + own + "/SERVER.txt");
  Must(Local + "path_local=" + own + " take_over=on");
  EXPECT_LT(str::Int64(Sh("awk '/VmHWM/ { print $2 }' /proc/$(cat var/panvera.pid)/status")), 2 << 20);
  Sh("rm /srv/*/SERVER.txt");
}

TEST_F(BackupSettingsTest, NothingThatLiesThereGoesByALimitThatNobodyHasChosen) {
  // Joins the three limits, with nothing where none is set: "3:5:" has no limit of size, and "::"
  // has no limit at all.
  const auto limits = [](const std::string& params = "") {
    const auto form = Form(params);
    return form.Text("full_count") + ":" + form.Text("daily_count") + ":" + form.Text("size_limit");
  };
  // Without the list of its files the page would say, once it has looked, that a backup can't be read.
  const std::string full = "mkdir -p /srv/full/root/2026-01-04 && cd /srv/full/root/2026-01-04 && "
                           "touch 2026-01-04.root.info 2026-01-04.root.tgz && cd - >/dev/null",
                    into = "backup2.settings sok=ok enabled=on storage_type=stype_local path_local=/srv/full ";
  // Switched off and on again, with most of the disk in use.
  Must(Local + "path_local=/srv/all size_limit=1099511627776");
  Must("backup2.settings sok=ok enabled=off");
  // Switching backups off keeps the limits for the next time.
  EXPECT_EQ(limits(), "3:5:1099511627776");
  Sh(full + "; rm -rf var/backup/panvera/*");
  // A folder that holds backups already gets no suggested limit, since that could delete them. An
  // empty or new one does.
  EXPECT_EQ(Form("sv_field=path_local path_local=/srv/full").Text("size_limit"), "");
  EXPECT_NE(Form("sv_field=path_local path_local=/srv/none").Text("size_limit"), "");

  // Those of a lost server, with its note and without.
  EXPECT_THAT(Call(into).text, HasSubstr("take its folder over"));
  // Also when this server has some of its own by now.
  Sh("mkdir -p var/backup/panvera/root/2026-02-01 && touch var/backup/panvera/root/2026-02-01/2026-02-01.root.info");
  EXPECT_THAT(Call(into).text, HasSubstr("take its folder over"));
  const std::string note = "printf 'id=far\nname=far.example\n' >/srv/full/SERVER.txt";
  Sh(note);
  EXPECT_THAT(Call(into).text, HasSubstr("far.example"));
  // Taken over without limits, the folder must have none, also after a restart. Limits apply again
  // once somebody sends them, as the next request does.
  Must(into + "take_over=on");
  Restart();
  EXPECT_EQ(limits(), "::");
  Must(into + "full_count=3 daily_count=5");
  EXPECT_EQ(limits(), "3:5:");
  Must("backup2.settings sok=ok enabled=off");
  Sh(note);
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=backup2.settings");
  browser.Tick("[type=checkbox][name=enabled]");
  browser.Type("input[name=path_local]", "/srv/full");
  // The page has opened with limits filled in. Ticking this box empties them through SetValues, so
  // the browser sends none and the result is "::" again.
  browser.Tick("[type=checkbox][name=take_over]");
  browser.Press("form.sheet button.main");
  AwaitLists();
  browser.Open(PanelUrl + "?func=backup2.superlist");
  EXPECT_EQ(browser.Text(".notice.bad, .wrong") + browser.Errors(), "");
  EXPECT_EQ(limits(), "::");
}

TEST_F(BackupSettingsTest, ReachesServersWithAPassword) {
  EXPECT_THAT(Call(Sftp + "passwd=wrong").text, HasSubstr("refused this login"));
  EXPECT_THAT(Call(Sftp + "passwd=wrong url_sftp=none.invalid").text, HasSubstr("no server of that name"));
  // The login is right here, and it is the folder outside of what the account may use that is
  // refused.
  EXPECT_THAT(Call(Sftp + "passwd=keeper-secret path_sftp=/nowhere/x").text, HasSubstr("only below"));
  Must(Sftp + "passwd=keeper-secret");
  EXPECT_THAT(Setting("BackupToken"), HasSubstr("url=keeper@192.0.2.1"));
  // The password and the key field come back empty, so only the type of login is left in the
  // joined text.
  EXPECT_EQ(Form().Text("auth_type") + Form().Text("passwd") + Form().Text("fmasterkey"), "bypassword");
  // The password isn't kept, and isn't needed for other changes.
  Must(Sftp + "full_count=9");
  EXPECT_EQ(Setting("BackupCountLimit"), "9:5");
  // The file with the login data can be read by its owner alone. grep counts 0 and then fails,
  // hence the "|| true".
  EXPECT_EQ(Sh("stat -c %a tmp/backup2_sftpdata.xml; grep -c panvera_never ~keeper/.ssh/authorized_keys || true"),
            "400\n0");
  // A value that begins with a dash would be read by the ssh client as an option instead of a
  // name.
  for (const std::string bad : {"admname=-oProxyCommand=id", "url_sftp=-oProxyCommand=id"})
    EXPECT_NE(Call(Sftp + bad + " passwd=keeper-secret").code, 0) << bad;

  Must(
      "backup2.settings sok=ok enabled=on storage_type=stype_ftp url=192.0.2.1 username=keeper "
      "password=keeper-secret path_ftp=panel");
  Must("backup2.settings sok=ok full_count=8");
  // Neither request names a mode, and the token still has one after a change that concerns only a
  // count.
  EXPECT_THAT(Setting("BackupToken"), HasSubstr("mode=passive"));
  // A folder that is entered or emptied is another place.
  for (const std::string path : {"", "panel"}) {
    Sh("mkdir -p var/backup/panvera/ann");
    Must("backup2.settings sok=ok path_ftp=" + path);
    // Another path is another storage, so the list of ann must be gone. Nothing but the path is
    // then left in the joined text.
    EXPECT_EQ(Sh("ls var/backup/panvera | grep -v undo || true") + Form().Text("path_ftp"), path);
  }
  EXPECT_EQ(Form().Text("password"), "keeper-secret");
}

TEST_F(BackupSettingsTest, WarnsBeforeItIsSaved) {
  Must(Local + "path_local=/srv/all");
  // One backup of 3 GiB belongs to this server and one of 2 GiB to the node "far". In local
  // folders each node is counted for itself, so 3 GiB is the most. On other storages the two add
  // up to 5 GiB.
  Sh("mkdir -p var/backup/panvera/ann/2026-01-04 && cd var/backup/panvera/ann/2026-01-04 && "
     "printf 'size=3221225472' >2026-01-04.ann.info && printf 'size=2147483648\nnode=far' >custom.ann.info");
  const std::string limit = "storage_type=stype_local sv_field=size_limit size_limit=";
  // A limit equal to what is used is enough, and 2.9 GiB is not.
  EXPECT_EQ(Form(limit + "'3 GiB'").Text("show_wsize_limit"), "");
  EXPECT_THAT(Form(limit + "'2.9 GiB'").Text("wsize_limit"), HasSubstr("3 GiB"));
  EXPECT_THAT(Form("storage_type=stype_ftp sv_field=size_limit size_limit=4000000000").Text("wsize_limit"),
              HasSubstr("5 GiB"));
  Sh("cd var/backup/panvera/ann && for day in 05 06 07; do mkdir 2026-01-$day && "
     "printf 'type=inc\nfinished=x' >2026-01-$day/2026-01-$day.ann.info; done");
  // Three daily ones count, as the backup of the 4th isn't marked as finished and the custom one
  // is left out. With 3 allowed none goes. An empty number still keeps the newest, so 3 - 1 = 2
  // would go, more than the 0 under the stored 3:5.
  EXPECT_EQ(Form("sv_field=full_count full_count=8 daily_count=3").Text("show_wcount_limit"), "");
  EXPECT_THAT(Form("sv_field=daily_count full_count=8 daily_count=").Text("wcount_limit"), HasSubstr("2 of the"));
  // Nothing listens on that port, so the list of buckets fails. The form must still open, with the
  // reason as a warning.
  const auto silent =
      Form("storage_type=stype_s3 sv_field=secret_amazon id_amazon=a secret_amazon=b url_s3=http://127.0.0.1:9");
  EXPECT_EQ(silent.Text("show_wbucket"), "yes");
  EXPECT_THAT(silent.Text("wbucket"), HasSubstr("buckets: Couldn't connect"));

  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=backup2.settings");
  browser.Type("input[name=size_limit]", "2.9 GiB");
  browser.Tick("form.sheet button.main");  // before the warning has come
  // The first click came while the size was still being checked. It may not save, so the limit is
  // still empty below, and only the second press, with the warning in view, stores it.
  browser.Await("#field-wsize_limit:not([hidden]) output:not(:empty)");
  EXPECT_THAT(browser.Text("#field-wsize_limit"), HasSubstr("3 GiB"));
  EXPECT_EQ(Setting("BackupSizeLimit"), "");
  browser.Press("form.sheet button.main");
  EXPECT_NE(Setting("BackupSizeLimit"), "");
}

TEST_F(BackupSettingsTest, CustomersChooseForThemselves) {
  Must(Local + "path_local=/srv/all");
  EXPECT_NE(Call(Local + "path_local=/srv/mine su=ann").code, 0);
  // The refusal comes before the folder would be made.
  EXPECT_EQ(Sh("ls -d /srv/mine 2>&1 || true").find("cannot") != std::string::npos, true);
  Must(Sftp + "passwd=keeper-secret su=ann");
  // A customer's storage is kept in the users table, and the panel's own token stays as it was.
  EXPECT_THAT(Sql("SELECT backup_token FROM users WHERE name = 'ann'"), HasSubstr("keeper@192.0.2.1"));
  EXPECT_THAT(Setting("BackupToken"), HasSubstr("/srv/all"));

  // His run goes on without the panel's.
  Sql("INSERT INTO backup_queue (name, backup_name) VALUES ('ann', 'x'), ('bob', 'x')");
  Restart();
  Must("backup2.settings sok=ok enabled=off");
  // With the panel's storage off, bob has none to save to and leaves the queue, while ann has a
  // storage and stays. The crontab entry lives on until nobody has one.
  EXPECT_EQ(Sql("SELECT group_concat(name) FROM backup_queue"), "ann");
  EXPECT_NE(Nightly(), "");
  Must("backup2.settings sok=ok enabled=off su=ann");
  EXPECT_EQ(Sql("SELECT count(*) FROM users WHERE backup_token IS NOT NULL"), "0");
  EXPECT_EQ(Nightly(), "");
}

TEST_F(BackupSettingsTest, ACustomersStorageIsNeverAFolderOfThisServer) {
  const std::string stored = "SELECT quote(backup_token) FROM users WHERE name = 'ann'";
  const auto plant = [](const std::string& token) {
    Sql("UPDATE users SET backup_token = '" + token + "' WHERE name = 'ann'");
    Restart();
  };
  plant("type=local;path=/srv/mine;token=x");
  // A local token already in the database doesn't open this way for a customer either.
  EXPECT_NE(Call(Local + "path_local=/srv/all su=ann").code, 0);
  // The list names the repairs that were done. Without its line, this one runs again at the next
  // start, clears the planted token and is listed anew.
  Sh("sed -i /close_folders/d var/fixlist_panvera");
  plant("type=local;path=/srv/mine;token=x");
  // quote() gives NULL as a word and an empty text as two quotes, so the two can be told apart.
  EXPECT_EQ(Sql(stored), "NULL");
  EXPECT_THAT(Sh("cat var/fixlist_panvera"), HasSubstr("close_folders"));
}

TEST_F(BackupSettingsTest, OnlySuperAdministratorsChangeHowTheServerIsSaved) {
  Must(
      "backup2.settings sok=ok enabled=on storage_type=stype_ftp url=192.0.2.1 username=keeper "
      "password=keeper-secret path_ftp=panel arch_password=closed full_count=3");
  const std::string storage = Setting("BackupToken");
  Must("admin.edit sok=ok name=rad passwd=rad-secret");
  // rad is an administrator of lower rank, who may see where backups go but no password, nor the
  // token that holds them.
  const std::string shown = Must("-o xml backup2.settings su=rad");
  EXPECT_THAT(shown, HasSubstr("<url>192.0.2.1</url>"));
  for (const auto& secret : StringVector{"keeper-secret", "closed", storage})
    EXPECT_THAT(shown, Not(HasSubstr(secret)));
  // By these the server's own backups would go, or be empty.
  EXPECT_NE(Call("backup2.settings sok=ok full_count=1 exclude_files=etc su=rad").code, 0);
  EXPECT_NE(Call(Local + "path_local=/srv/all arch_password= su=rad").code, 0);
  Must("backup2.rescan su=rad");
  EXPECT_EQ(Setting("BackupToken"), storage);
  // The count still begins with 3, and the exclusions don't end in the "etc" that was refused. The
  // file may be missing, which is fine here.
  EXPECT_THAT(Setting("BackupCountLimit") + Sh("cat etc/panvera_backup2.exclude 2>&1 || true"),
              testing::AllOf(testing::StartsWith("3"), Not(testing::EndsWith("etc"))));
  Must("admin.delete elid=rad");
}

TEST_F(BackupSettingsTest, ADeletedUserLeavesHisBackupsMarked) {
  Must(Local + "path_local=/srv/all");
  Sh("cd var/backup/panvera && mkdir -p bob/2026-01-04 bob/custom custom/custom && "
     "printf 'created=2026-01-04 03:00:00\\ntype=full' >bob/2026-01-04/2026-01-04.bob.info && "
     "printf 'type=custom' >bob/custom/custom.bob.info && mkdir -p ../panvera.private/bob ../panvera.private/ann");
  Must("user.delete elid=bob");
  // The line with the time of creation has given way to one with the time of deletion, and the
  // rest is kept. The regex must match the whole text, so no other line may remain.
  EXPECT_THAT(Sh("cat var/backup/panvera/bob/2026-01-04/*.info"),
              testing::MatchesRegex("deleted=[-0-9: ]+\ntype=full"));
  EXPECT_EQ(Sh("ls var/backup/panvera.private"), "ann");
  // Custom backups are removed and not marked, after the reply, so the test waits for it.
  EXPECT_TRUE(Soon("! ls var/backup/panvera/bob/custom/custom.bob.info 2>/dev/null"));
  EXPECT_THAT(Call("backup2.download error_type=backup2_create_download").text, HasSubstr("could not be put together"));
  EXPECT_THAT(Call("backup2.download error_type=backup2_create_download error_value=$'a\\tb'").text,
              Not(HasSubstr("could not be put together")));
}

TEST_F(BackupSettingsTest, TakesSettingsOfOlderVersions) {
  // The old type, the old token, and the token expected after the restart. In the last case an FTP
  // address had been split at the wrong colons: its host stood in username, its user in password,
  // and the password in path.
  const struct {
    std::string type, token, now;
  } cases[] = {
      {"local", "/var/backup", "path=/var/backup;type=local"},
      {"ftp", "ftp://far.example 2121:bob:x:dir",
       "password=x;path=dir;port=2121;type=ftp;url=ftp://far.example;username=bob"},
      {"ftp", "[::1]:bob:x:dir", "password=x;path=dir;type=ftp;url=[::1];username=bob"},
      {"amazon", "id:key:bucket:dir", "path=dir;token=id:key:bucket;type=amazon"},
      {"sftp", "bob@far.example:22:KEY:dir", "key=KEY;path=dir;port=22;type=sftp;url=bob@far.example"},
      {"", "type=ftp;url=ftp;username=//far.example 21;password=bob;path=x:dir",
       "password=x;path=dir;port=21;type=ftp;url=ftp://far.example;username=bob"},
  };
  for (const auto& c : cases) {
    Sh("sed -i '/^BackupServer/!{/^Backup/d}' etc/panvera.conf; printf 'BackupToken \"%s\"\\n' '" + c.token +
       "' >>etc/panvera.conf" + (c.type.empty() ? "" : "; echo BackupType " + c.type + " >>etc/panvera.conf") +
       "; echo 'BackupTimeIterval 22:30-01:00' >>etc/panvera.conf; echo BackupCountLimit 7 >>etc/panvera.conf");
    // With these lines gone, the conversions run again at the next start.
    Sh("sed -i '/backup/d' var/fixlist_panvera");
    Restart();
    EXPECT_EQ(Setting("BackupToken"), c.now);
    // The single old count of 7 is divided into 4 full and 3 daily ones. The type is part of the
    // token now, so its own setting is empty.
    EXPECT_EQ(Setting("BackupCountLimit") + Setting("BackupType"), "4:3");
    // The value was written under the older spelling of the name, and is found under the new one.
    EXPECT_EQ(Setting("BackupTimeInterval"), "22:30-01:00");
  }
  Sh("sed -i '/^BackupToken/d' etc/panvera.conf; echo 'BackupToken \"type=yandex;token=x\"' >>etc/panvera.conf;"
     "sed -i '/yandex/d' var/fixlist_panvera");
  Restart();
  // A storage that is no longer offered switches backups off, and a banner says so until it is
  // dismissed.
  EXPECT_EQ(Form().Text("enabled"), "off");
  EXPECT_THAT(Must("-o xml user"), HasSubstr("yandex_disable_banner"));
  Must("dismiss id=yandex_disable_banner");
  EXPECT_THAT(Must("-o xml user"), Not(HasSubstr("yandex_disable_banner")));
  // The nightly run begins when it may.
  Must(Local + "path_local=/srv/all");
  // The hour and minute come from the start of the interval, 22:30.
  EXPECT_EQ(Nightly(), "30 22 * * *");
}

TEST_F(BackupSettingsTest, ThePageSentAsItOpensChangesNothing) {
  Must("backup2.settings sok=ok enabled=off");
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=backup2.settings");
  // Opens the page anew after saving, so that the next press sends the stored values just as the
  // page shows them.
  const auto send = [&] {
    browser.Press("form.sheet button.main");
    EXPECT_EQ(browser.Text(".notice.bad, .wrong") + browser.Errors(), "");
    AwaitLists();
    browser.Open(PanelUrl + "?func=backup2.settings");
  };
  browser.Tick("[type=checkbox][name=enabled]");
  browser.Type("select[name=storage_type]", "stype_ftp");
  EXPECT_TRUE(browser.Has("#page-sftp[hidden]") && browser.Has("#page-local[hidden]") &&
              !browser.Has("#page-ftp[hidden]"));
  for (const auto& [name, value] : {std::pair{"url", "192.0.2.1"},
                                    {"username", "keeper"},
                                    {"password", "keeper-secret"},
                                    {"path_ftp", "pages"},
                                    {"full_count", "2"},
                                    {"daily_count", "6"},
                                    {"arch_password", "closed"},
                                    {"arch_confirm", "closed"}})
    browser.Type("input[name=" + std::string(name) + "]:not([type=hidden])", value);
  send();
  const std::string storage = Setting("BackupToken"), limit = Setting("BackupSizeLimit");
  EXPECT_THAT(storage, HasSubstr("arch_password="));
  EXPECT_EQ(Setting("BackupCountLimit"), "2:6");
  // Serves as a marker: a storage that counted as another one would lose this list at the second
  // sending.
  Sh("mkdir -p var/backup/panvera/ann");
  send();
  EXPECT_EQ(Setting("BackupToken"), storage);
  EXPECT_EQ(Setting("BackupSizeLimit"), limit);
  EXPECT_EQ(Sh("ls -d var/backup/panvera/ann"), "var/backup/panvera/ann");  // the storage counts as the same

  // Backups that were switched off for a while go on with the password by which the older ones open.
  Must("backup2.settings sok=ok enabled=off");
  EXPECT_EQ(Form().Text("enabled"), "off");
  Must(Local + "path_local=/srv/all");
  // The request for the new storage named no password, so the one from before the pause was
  // carried over.
  EXPECT_THAT(Setting("BackupToken"), HasSubstr("arch_password=Y2xvc2Vk"));
}

/// The rows of a list: icon, name, and "+" for what can be opened.
std::string Rows(const std::string& reply) {
  // Cutting seven characters from img leaves the end of the icon's name: a folder "full" with
  // something in it gives "0full+ ".
  std::string text;
  for (const auto& row : axo_xml::XmlString(reply).GetNodes("/doc/tlist/val"))
    text += row.GetProp("img").substr(7) + row.FirstChild().Str() + (row.GetProp("collapsed") == "yes" ? "+ " : " ");
  return text;
}

TEST_F(BackupSettingsTest, ShowsFilesToChooseFrom) {
  const std::string home = Sql("SELECT home FROM users WHERE name = 'ann'");
  // chown -h gives ann the links themselves and leaves what they point to alone.
  Sh("cd " + home +
     " && mkdir -p pick/full pick/Empty pick/links && touch pick/full/x pick/a.tar pick/B.tar.gz && "
     "ln -s /etc pick/links/etc && ln -s /etc pick/etc && mkfifo pick/pipe && chown -hR ann: pick");
  // Folders come before files. "links" holds nothing but a link and so can't be opened, and the
  // link and the pipe beside it aren't listed at all.
  const std::string rows = "0Empty 0full+ 0links 100B.tar.gz 1a.tar ";
  EXPECT_EQ(Rows(Must("-o xml treeform path=" + home + "/pick")), rows);
  EXPECT_EQ(Rows(Must("-o xml treeform su=ann path=" + home + "/pick")), rows);
  // An empty path stands for the customer's home.
  EXPECT_THAT(Rows(Must("-o xml treeform su=ann path=")), HasSubstr("0pick+"));
  // The same answer for what is there and what isn't.
  for (const auto& path : StringVector{"/etc", "/etc/passwd", "/etc/none", home + "/../bob", home + "/pick/etc"})
    EXPECT_THAT(Must("-o xml treeform su=ann path=" + path), Not(HasSubstr("tlist"))) << path;
  EXPECT_THAT(Must("-o xml treeform path=" + home + "/pick/a.tar"), Not(HasSubstr("tlist")));

  // The one tree has become two. What hid it now hides both, and choosing one source hides the
  // tree of the other.
  const axo_xml::XmlString form(Must("-o xml treeform su=ann"));
  EXPECT_EQ(form.GetRoot().Text("form"),
            ">here >here >there >there >type url>there url>here >source here>there there>here ");
  EXPECT_THAT(form.Str(), HasSubstr("~/"));
}

}  // namespace
