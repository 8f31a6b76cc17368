/*
 * Drives an installed product through its command line, from backup to restore, and checks the
 * replies, the archives in /srv/here and the files on the disk. The set-up runs once: it makes bob
 * and two machines, starts the server, and adds a storage and the plan night. Backup runs that
 * plan and waits in Done for the task to end, and the id it returns goes into the requests that
 * follow. The tests share this state, so what one leaves in bob's home, var/dump or the plan is
 * there for the next.
 */
#include <core/tests/corekit.h>

#include <filesystem>

// The pages of backups in a product with virtual machines, which is an installation of its own (tests/cavorto).
namespace {

using testing::HasSubstr;
using testing::Not;

class Cavorto : public testkit::SystemTest {
 protected:
  static void SetUpTestSuite() {
    corekit::Install(testkit::PanelDir(), testkit::SourceDir(), "/src/cavortobackup/tests/cavorto");
    for (const auto& page : std::filesystem::directory_iterator(testkit::SourceDir() + "/src/backup/kit/pages"))
      std::filesystem::copy(page, "etc/xml/");
    for (const char* program : {"axoctl", "cavortobackuprun", "jobrunner"})
      std::filesystem::create_symlink("../bin/launcher", std::string("sbin/") + program);
    testkit::SystemTest::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    Run("useradd -m bob; echo letter >/home/bob/letter; chown bob: /home/bob/letter; echo path >var/dump");
    // The disk is 200 MB long but nearly all hole, with three bytes at 5000000. Without notrunc dd
    // would cut the file off behind them.
    for (const std::string name : {"m1", "m2"})
      Run("mkdir -p /var/lib/vm/" + name + "; cd /var/lib/vm/" + name + "; truncate -s 200M disk; echo " + name +
          " | dd of=disk bs=1 seek=5000000 conv=notrunc; echo 512 >memory");
    Run("{ setsid bin/core cavorto >>core.out 2>&1 & }");
    // Waits about 30 seconds at most, 300 times 100 ms. If the server is still not there, the loop
    // just ends and the first Must fails.
    for (int i = 0; i < 300 && !corekit::Socket("tmp/cavorto.sock").Connected(); ++i) usleep(100000);
    // This storage is the number 1 in Plan, and the 1 that the tests write behind the id of a
    // backup.
    Must("backup.storages.edit sok=ok type=local name=here path=/srv/here");
    Must(Plan + "id=night name=Nightly module_user=on autostart=on run_every=every_day time_hour=3 time_min=5");
  }

  static testkit::Output Run(const std::string& line) { return system().Run(line); }
  static testkit::Output Call(const std::string& request) { return Run("sbin/axoctl -m cavorto " + request); }
  static std::string Must(const std::string& request) {
    const auto reply = Call(request);
    EXPECT_EQ(reply.code, 0) << request << "\n" << reply.text;
    return reply.text;
  }
  static std::string Texts(const std::string& request, const std::string& xpath) {
    return corekit::Texts(axo_xml::XmlString(Must("-o xml " + request)), xpath);
  }
  /// Waits until no task runs, and returns the newest backup.
  static std::string Done() {
    // Sleeps before the first look, so that a task just asked for can start. pgrep ends with a
    // code other than 0 when it finds none; after about 60 seconds the loop gives up.
    for (int i = 0; i < 600; ++i) {
      usleep(100000);
      if (Run("pgrep -f sbin/cavortobackuprun").code != 0) break;
    }
    // The last name in the order of ls, less the 7 characters of "backup_". With no backup at all
    // substr would throw.
    return str::Trim(Run("ls etc/.cavorto-backup/backups | tail -n 1").text).substr(7);
  }
  static std::string Backup() {
    Must("backup.plan.run elid=night");
    return Done();
  }

  static inline const std::string Plan =
      "backup.plan.edit sok=ok backup_type=inc full_period=weekly full_weekday=desc_wday0 archiver=tgz storage=1 "
      "dlimit=9 wlimit=8 mlimit=7 rewrite_today=off ";
};

TEST_F(Cavorto, MachinesComeBackFromTheBrowser) {
  const std::string full = Backup();
  EXPECT_EQ(Texts("backups", "/doc/elem/backup_type"), "full") << Run("cat var/*.log | tail -50").text;
  // A change, a deletion and a new file: the restore has to bring back this second state, without
  // the letter that the full backup holds.
  Run("echo more | dd of=/var/lib/vm/m1/disk bs=1 seek=9000000 conv=notrunc; rm /home/bob/letter; echo new "
      ">/home/bob/n");
  // From here on the settings come by backup.continue and their restore ends by restore.success;
  // nothing sets the file back.
  Run("echo later >var/dump");
  const std::string inc = Backup();
  EXPECT_EQ(Texts("backupdata.names elid=vm plid='" + inc + " 1'", "/doc/elem[name='m1' or name='m2']/system"),
            "Debian|Debian");

  Run("mkdir /before; cp -a /home/bob /var/lib/vm /before; rm -r /home/bob /var/lib/vm");
  Must("backups.restore sok=ok behavior=skip_existant elid='" + inc + " 1'");
  Done();
  EXPECT_EQ(Run("diff -r /home/bob /before/bob && diff -r /var/lib/vm /before/vm").text, "") << Run("cat var/*").text;
  // The two disks claim 400 MB, but du counts the blocks in use, so a restore that filled the
  // holes would fail here.
  EXPECT_LT(std::stoi(Run("du -sm /var/lib/vm").text), 5);
}

TEST_F(Cavorto, AFileComesBackFromTheArchiveThatHasIt) {
  Run("mkdir -p /home/bob/site; echo old >/home/bob/site/page; chown -R bob: /home/bob; chmod 700 /home/bob/site");
  Backup();
  Run("echo other >/home/bob/other");
  const std::string inc = Backup();  // the page lies in the one before
  Run("rm -r /home/bob/site");
  // Hexadecimal: /home/bob
  const std::string page = "backupdata.files.restore sok=ok elid=page plid='" + inc +
                           " 1/user/user-bob-/2f686f6d652f626f62/site' version=" + inc;
  EXPECT_THAT(Must("-o xml " + page), HasSubstr("file_restored"));
  EXPECT_EQ(Run("cat /home/bob/site/page; stat -c '%a %U' /home/bob/site").text, "old\n700 bob\n");

  // The copy lies outside the storage under another name, so the parameter archive has to say
  // which one it is: its path in the storage, "_" and the id.
  Run("cp /srv/here/backup_" + inc + "/vm-m1-*.tgz /root/one");
  const std::string archive = Run("cd /srv/here; ls backup_" + inc + "/vm-m1-*.tgz").text;
  const std::string name = str::Trim(archive) + "_" + inc;
  Must("extract_and_set_attrs destination=/root/m1 filename=/root/one archive=" + name);
  EXPECT_EQ(Run("cat /root/m1/memory").text, "512\n") << "the disk is as it was, and in the archive before";
  EXPECT_EQ(Call("extract_and_set_attrs destination=/root/m1 filename=/root/one archive=" + name + " su=ann").code, 1);

  Must("backups.delete sok=ok elid='" + inc + " 1'");
  EXPECT_THAT(Texts("backups", "/doc/elem/id"), Not(HasSubstr(inc)));
  EXPECT_THAT(Run("ls /srv/here").text, Not(HasSubstr(inc)));
}

TEST_F(Cavorto, ALinkInAnArchiveLeadsNowhere) {
  // Both folders have a file x. A restore that followed the link would write bob's text over the
  // other.
  Run("mkdir /home/bob/a /root/theirs; echo bob >/home/bob/a/x; echo theirs >/root/theirs/x; chown -R bob: /home/bob");
  Backup();
  Run("rm -r /home/bob/a; ln -s /root/theirs /home/bob/a");
  const std::string inc = Backup();
  const std::string archive = str::Trim(Run("cd /srv/here; find backup_" + inc + " -name 'user-bob*.tgz'").text);
  Must("extract_and_set_attrs destination=/root/bob filename=/srv/here/" + archive + " archive=" + archive + "_" + inc);
  EXPECT_EQ(Run("readlink /root/bob/a; cat /root/theirs/x").text, "/root/theirs\ntheirs\n");

  Run("rm /home/bob/a; mkdir /home/bob/a");
  // Without sok=ok the form only lists the versions to choose from. The newest backup isn't among
  // them, as a was a link there and held no x.
  const std::string file = "backupdata.files.restore elid=x plid=' /user/user-bob-/2f686f6d652f626f62/a' ";
  EXPECT_THAT(Must("-o xml " + file), testing::AllOf(HasSubstr("<val key="), Not(HasSubstr("key=\"" + inc))));
  EXPECT_EQ(Call(file + "sok=ok version=" + inc).code, 1);
  EXPECT_EQ(Run("ls /home/bob/a; cat /root/theirs/x").text, "theirs\n");
}

TEST_F(Cavorto, ADeletionThatFailsCostsNoArchive) {
  const std::string far = Texts("backup.storages.edit sok=ok type=local name=far path=/srv/far", "/doc/id");
  const std::string night = Plan + "elid=night name=Nightly autostart=on run_every=every_day time_hour=3 time_min=5";
  Must(str::Replace(night, "storage=1", "storage=1," + far));
  const std::string id = Backup();
  // A plain file in place of the folder makes the deletion fail in the second storage. The copy in
  // the first has to stay as well, though nothing is wrong there.
  Run("mv /srv/far /srv/away; touch /srv/far");
  EXPECT_EQ(Call("backups.delete sok=ok elid='" + id + " 1, " + id + " " + far + "'").code, 1);
  EXPECT_THAT(Run("ls /srv/here").text, HasSubstr("backup_" + id));
  EXPECT_THAT(Texts("backups", "/doc/elem/id"), HasSubstr(id + " 1|" + id + " " + far));
  Run("rm /srv/far; mv /srv/away /srv/far");
  Must("backups.delete sok=ok elid='" + id + " 1, " + id + " " + far + "'");
  EXPECT_THAT(Run("ls /srv/here /srv/far").text, Not(HasSubstr(id)));
  // Back to one storage, for the tests behind this one use the same plan.
  Must(night);
}

TEST_F(Cavorto, PlansRunWhenTheyAreSwitchedOn) {
  const std::string active = "/doc/elem/*[name()='cron' or name()='active']";
  EXPECT_EQ(Texts("backup.plan", active), "03:05|on");
  Must("backup.plan.disable elid=night");
  Must("backup.plan.edit sok=ok elid=night name=Nightly autostart=on run_every=every_day time_hour=3 time_min=5");
  EXPECT_EQ(Texts("backup.plan", active), "03:05|off") << "its form is no switch";
  // Cron has the minute first. The line end before it keeps a line such as "15 3" from matching.
  EXPECT_THAT(Run("crontab -l").text, Not(HasSubstr("\n5 3 ")));
  Must("backup.plan.enable elid=night");
  EXPECT_EQ(Texts("backup.plan", active), "03:05|on");
  Must(Plan + "id=idle name=Idle");
  Must("backup.plan.enable elid=idle");
  EXPECT_THAT(Run("crontab -l").text, testing::ContainsRegex("\n[0-9]+ [0-9]+ [^\n]*elid=idle"));
  for (const char* id : {"a.b", "a%b", "internal_storage", "-a", "_a", "banners", "'a b'"})
    EXPECT_EQ(Call(Plan + "name=x id=" + id).code, 1) << id;
}

TEST_F(Cavorto, RulesSayWhichFilesAndWhichMachines) {
  const std::string rules = "backup.plan.datafilter elid=night", form = "backup.plan.datafilter.edit plid=night ";
  const std::string id = Texts(form +
                                   "sok=ok include=off filtertype=ft_files system_files=off filename='*.iso' type=vm "
                                   "allnames=all owner='*'",
                               "/doc/id");
  EXPECT_EQ(Texts(rules, "/doc/elem[id='" + id + "']/filename"), "*.iso");
  EXPECT_EQ(Call(form + "sok=ok elid=" + id + " include=off filtertype=ft_files system_files=on filename=").code, 1);
  EXPECT_EQ(Texts(rules, "/doc/elem/type"), "user|vm") << "a refused change leaves the rule";
  // Without sok=ok the form shows what is stored: the old name and switch, and not those of the
  // refused call.
  EXPECT_EQ(Texts(form + "elid=" + id, "/doc/*[name()='filename' or name()='system_files' or name()='allnames']"),
            "*.iso|off|all");
  EXPECT_EQ(Call(form + "sok=ok include=on filtertype=ft_files system_files=on filename=/etc su=ann").code, 1);
  Must("backup.plan.datafilter.delete plid=night elid=" + id);
  EXPECT_EQ(Texts(rules, "/doc/elem/type"), "user");
}

}  // namespace
