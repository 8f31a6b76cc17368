/*
 * Runs the steps of a backup in an emptied folder: settings from a scripted panel, the search for
 * a full backup to build on, the archiver, and the copy into a customer's own storage. Small shell
 * scripts take the place of the programs and log how they were called, so the tests compare
 * arguments and their order. Others look at what lies on disk afterwards, above all the .cleanup
 * journal and the .info side files, which decide whether a copy counts as finished or as remains.
 */
#include <backup_common/kit/journal.h>
#include <backup_common/kit/private_copy.h>
#include <backup_common/kit/run.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <kit/fakepanel.h>
#include <libaxo/axoenv.h>
#include <libaxo/axostr.h>
#include <storage/token.h>

#include <future>

using testkit::ReadFile;
using testkit::Shell;
using testkit::WriteFile;

namespace {

const std::string Local = "var/backup/panvera";

/// A job for which the panel has described this, beside the storage.
class Job {
 public:
  explicit Job(const std::string& description, const std::string& token = "type=local;path=storage")
      : panel_("tmp/panvera.adm.sock", {"<doc><storage slice_size='10M' local_dir='" + Local + "'>" + token +
                                        "</storage><local_dir>" + Local + "</local_dir>" + description + "</doc>"}),
        settings("panvera", "ann", "") {}

 private:
  // It must stay declared before settings: members are built in the order of their declaration,
  // and Settings needs the panel's answer while it is built.
  testkit::FakePanel panel_;

 public:
  const backup2::Settings settings;
};

class RunTest : public testing::Test {
 protected:
  void SetUp() override { Shell("rm -rf *; mkdir tmp sbin"); }

  /// A program that writes down what it was called with, one word a line, and ends with that status.
  static void Program(const std::string& name, int status = 0) {
    // Each call is appended, with the value of BACKUP_STORAGE in brackets before its arguments, so
    // one file shows the order of several calls. "no room" goes to standard output, where the
    // tests for failures look for it.
    WriteFile("sbin/" + name, "#!/bin/sh\n{ echo \"[$BACKUP_STORAGE]\"; printf '%s\\n' \"$@\"; } >>" + name +
                                  ".calls\necho no room\nexit " + std::to_string(status) + "\n");
    Shell("chmod +x sbin/" + name);
  }
};

TEST_F(RunTest, MarkersLieWhereNoCustomerCanReach) {
  // A customer may have a file of the same name as the panel's folder in the archive. It must
  // neither get in the way nor be changed.
  WriteFile("home/.system", "his own");
  {
    const Job job(
        "<files root='home'><folder>data</folder></files><exclude_file><exclude>tmp</exclude><exclude/></exclude_file>"
        "<system><spec type='xml' name='metadata'/></system>"
        "<system><spec type='db' name='mysql.shop'/><spec type='db' name='mysql.old-&gt;Second'/></system>"
        "<exclude_db><exclude>old</exclude></exclude_db>");
    const std::string system = job.settings.system();
    EXPECT_EQ(system.find(testkit::WorkDir() + "/" + Local + "/.backup2_"), 0) << system;
    // The exclusion "old" takes out both "mysql.old" and "mysql.old->Second", so of three
    // databases one marker is left beside the metadata.
    EXPECT_EQ(Shell("ls " + system).text, "db.mysql.shop\nxml.metadata\n");
    EXPECT_EQ(Shell("stat -c %a " + Local).text, "700\n");
    EXPECT_EQ(job.settings.root(), "home");
    EXPECT_EQ(job.settings.slice_size(), "10M");

    backup2::SetStorageEnv(job.settings, "pass;word");
    // The password contains ";", which separates the fields of a token, so it goes in encoded. The
    // fields come sorted by name.
    EXPECT_EQ(axo_env::GetEnv("BACKUP_TOKEN"), "arch_password=cGFzczt3b3Jk;path=storage;type=local");
  }
  // The folder with the markers is gone with the settings that made it.
  EXPECT_EQ(Shell("ls -A " + Local).text, "");
  EXPECT_EQ(ReadFile("home/.system"), "his own");

  const Job nothing(
      "<system><spec type='db' name='mysql.old'/></system><exclude_db><exclude>old</exclude></exclude_db>");
  // The one database is excluded, so nothing is left to back up, and root() must name an empty
  // folder and not the customer's files.
  EXPECT_TRUE(nothing.settings.empty());
  EXPECT_EQ(Shell("ls -A " + nothing.settings.root()).text, "");
}

TEST_F(RunTest, AnIncrementalBackupNeedsAFullOneOfTheSameWeekAndPassword) {
  const std::string token = "type=local;path=storage;arch_password=c2VjcmV0";
  const std::string hash = "\nkey_hash=" + backup2::BackupToken(token).Hash();
  const std::string times = "\ncreated=2026-01-05 01:00:00\nfinished=2026-01-05 02:00:00";
  const auto add = [](const std::string& date, const std::string& info) {
    const std::string stem = Local + "/ann/" + date + "/" + date + ".ann";
    WriteFile(stem + ".info", info);
    WriteFile(stem + ".tgz", "");
    return stem + ".tgz";
  };
  const Job job("", token);
  const auto found = [&](const std::string& date) { return backup2::LookupLastFull(job.settings, "ann", date); };

  // Each of these six must be turned down for a reason of its own: this one is from the week
  // before, the next has no key_hash, then come one marked as deleted, one that finished before it
  // was created, an incremental one, and one without an end.
  add("2026-01-03", "type=full" + hash + times);  // a Saturday
  add("2026-01-04", "type=full" + times);
  add("2026-01-05", "type=full\ndeleted=on" + hash + times);
  add("2026-01-06", "type=full" + hash + "\ncreated=2026-01-06 03:00:00\nfinished=2026-01-06 02:00:00");
  add("2026-01-07", "type=incremental" + hash + times);
  add("2026-01-08", "type=full" + hash + "\ncreated=2026-01-08 03:00:00");  // killed
  EXPECT_EQ(found("2026-01-09"), "");
  const std::string archive = "ann/2026-01-09/F2026-01-09.ann.tgz.part";
  // The last piece is part2, from which it follows that part1 must exist too. With part2 alone the
  // backup is refused, and with both it is found.
  const std::string told = "type=full" + hash + times + "\nlast-slice=" + archive + "2";
  const std::string base = add("2026-01-09", told + "\nseals=x");
  WriteFile("storage/" + archive + "2", "");
  EXPECT_EQ(found("2026-01-10"), "");  // the storage has lost a piece
  WriteFile("storage/" + archive + "1", "");
  EXPECT_EQ(axo_file::GoodPath(found("2026-01-10")), base);
  {
    // A server that refuses once hasn't lost it.
    WriteFile("tools/ssh",
              "#!/bin/sh\nmkdir asked 2>/dev/null && exit 255\nfor last; do :; done; exec sh -c \"$last\"");
    Shell("chmod +x tools/ssh");
    const std::string path = axo_env::GetEnv("PATH");
    axo_env::SetEnv("PATH", testkit::WorkDir() + "/tools:" + path);
    const Job busy("", str::Replace(token, "type=local", "type=sftp;url=own"));
    EXPECT_EQ(axo_file::GoodPath(backup2::LookupLastFull(busy.settings, "ann", "2026-01-10")), base);
    // Without this the test would also pass if ssh had not been called at all.
    EXPECT_TRUE(axo_file::Exists("asked"));
    // The environment belongs to the whole process, so later tests would otherwise find the false
    // ssh too.
    axo_env::SetEnv("PATH", path);
  }
  // A week begins on Sunday, so the full backup of 2026-01-09 can't serve any more, though it is
  // two days old.
  EXPECT_EQ(found("2026-01-11"), "");  // Sunday
  EXPECT_EQ(found("2026-01-09"), "exists");
  add("2026-01-09", told);  // without seals the storage may have somebody else's in its place
  EXPECT_EQ(found("2026-01-10"), "");
}

TEST_F(RunTest, TheArchiverGetsTheJob) {
  Program("tvotar");
  Program("backup2_copy");
  const Job job(
      "<command_prefix>nice  -n 10</command_prefix><files root='/home/ann'><folder>data</folder></files>"
      "<exclude_file><exclude>*.log</exclude><exclude/><exclude>data/tmp</exclude></exclude_file>"
      "<system><spec type='xml' name='metadata'/></system>");
  WriteFile("ann.info", "");
  WriteFile("base", "");
  backup2::BackupLocal(job.settings, "ann.info", "F.tgz", "new.tgz", "base");
  const std::string put = "sbin/backup2_copy --put --info-file ann.info";
  const std::string sent = ReadFile("tvotar.calls");
  // The pattern "*.log" is tied to the chosen folder and becomes "data*.log", the empty exclude is
  // dropped, and "data/tmp" passes as it is. The last pattern keeps archives of the panel itself
  // out. The two spaces in the command prefix may not become an empty argument, which nice would
  // try to run.
  EXPECT_EQ(sent,
            "[]\n--create\nF.tgz\n--slice\n10M\n--user\nann\n--root\n/home/ann\n--save-listing\nnew.tgz\n--base\n"
            "base\n--exclude\ndata*.log\n--exclude\ndata/tmp\n--exclude\n"
            "*/20[0-9][0-9]-[0-9][0-9]-[0-9][0-9]/[FI]20[0-9][0-9]-[0-9][0-9]-[0-9][0-9].*.tgz*\n--execute\nexec " +
                put +
                " --%c %p/%f\n--backup-hook\n.system/\n--backup-hook-execute\nexec sbin/backup2_sysdata --%c --user "
                "ann --manager panvera %p/%f\n" +
                job.settings.system() + "\ndata\n");
  // The listing is sent after the archive, in a call of its own, as the archiver has to finish it
  // first.
  EXPECT_EQ(ReadFile("backup2_copy.calls"), "[]\n--put\n--info-file\nann.info\n--isolated\n--no-delete\nnew.tgz\n");
  EXPECT_EQ(Shell("ls ann.info").code, 2);

  // First the upload of the listing fails, then the archiver itself. The successful archiver of
  // the first round says "no room" too, yet the error holds it once: the output is that of the
  // program that failed.
  for (const char* failing : {"backup2_copy", "tvotar"}) {
    Program(failing, 1);
    WriteFile("ann.info", "");
    try {
      backup2::BackupLocal(job.settings, "ann.info", "F.tgz", "new.tgz", "");
      ADD_FAILURE() << failing;
    } catch (const backup2::BackupFailed& error) {
      EXPECT_STREQ(error.what(), "Failed to create backup");
      EXPECT_EQ(error.output, "no room\n");
    }
    // After a success the side file is gone, but after a failure it must still be there for the
    // caller.
    EXPECT_EQ(Shell("ls ann.info").code, 0);
  }

  // He can have it say half a gigabyte.
  WriteFile("sbin/tvotar", "#!/bin/sh\necho first; seq 100000; echo last; exit 1\n");
  try {
    backup2::BackupLocal(job.settings, "ann.info", "F.tgz", "new.tgz", "");
    ADD_FAILURE();
  } catch (const backup2::BackupFailed& error) {
    // The script prints 588,906 bytes: 588,895 for the numbers and 11 for the words around them.
    // The middle is cut out, while the beginning and the end, where the reason of a failure may
    // stand, are kept.
    EXPECT_LT(error.output.size(), 70'000u);
    EXPECT_TRUE(error.output.starts_with("first\n1\n") && error.output.ends_with("\n100000\nlast\n"));
  }
}

TEST_F(RunTest, ASideFileFollowsTheArchivePassword) {
  const struct {
    std::string token, before, after;
  } cases[] = {
      {"type=local;path=other", "key_hash=x\nlast-slice=ann/2026-01-05/I2026-01-05.ann.tgz.aes.part2\nsize=100",
       "last-slice=new/I2026-01-05.ann.tgz.part2\nsize=100"},
      {"type=local;path=other;arch_password=c2VjcmV0",
       "base=ann/2026-01-04/F2026-01-04.ann.tgz\nlast-slice=ann/2026-01-05/I2026-01-05.ann.tgz\nsize=100",
       "base=ann/2026-01-04/F2026-01-04.ann.tgz.aes\nkey_hash=" +
           backup2::BackupToken("arch_password=c2VjcmV0").Hash() + "\nlast-slice=new/I2026-01-05.ann.tgz.aes\nsize=97"},
  };
  // Without a password key_hash goes, ".aes" leaves the name even before ".part2", and the size
  // stays at 100. With one, base and last-slice gain ".aes", key_hash is added and 100 becomes 97.
  // In both cases "new" replaces the folder of last-slice.
  for (const auto& c : cases) {
    WriteFile("ann.info", c.before);
    const axo_xml::XmlString storage("<doc><storage>" + c.token + "</storage></doc>");
    backup2::UpdateInfo(storage.GetNode("/doc/storage"), "ann.info", "new");
    EXPECT_EQ(ReadFile("ann.info"), c.after);
  }
  EXPECT_EQ(backup2::EncryptedSize("no number"), "-31");
}

TEST_F(RunTest, AUserGetsACopyWithItsBase) {
  const std::string first = "2026-01-04", second = "2026-01-05";
  // The archive goes into the storage, and its side file and listing into the local folder, as
  // after a finished backup. Each piece has its date as content.
  const auto add = [](const std::string& date, const std::string& archive, const std::string& more) {
    WriteFile("storage/ann/" + date + "/" + archive, date);
    const std::string stem = Local + "/ann/" + date + "/" + date + ".ann";
    WriteFile(stem + ".info", "last-slice=ann/" + date + "/" + archive + more);
    Shell("echo listing | gzip >" + stem + ".tgz");
  };
  add(first, "F2026-01-04.ann.tgz.part1", "");
  add(first, "F2026-01-04.ann.tgz.part2", "");
  add(second, "I2026-01-05.ann.tgz", "\nbase=ann/2026-01-04/F2026-01-04.ann.tgz");
  const axo_xml::XmlString job("<doc><storage local_dir='" + Local +
                               "'>type=local;path=storage</storage><backup local='yes'/><user_storage user='ann' "
                               "local_dir='var/backup/panvera.private/ann'>type=local;path=own</user_storage></doc>");
  const auto copy = [&] { backup2::CopyToPrivate(job, second, job.GetNode("/doc/user_storage")); };
  const std::string own = "var/backup/panvera.private/ann";

  Program("backup2_copy", 1);
  EXPECT_THROW(copy(), std::runtime_error);
  // The journal names 2026-01-04 although 2026-01-05 was asked for: the base is copied first, and
  // it already failed there. The line must stay so that the remains can be deleted later.
  EXPECT_EQ(ReadFile(own + "/.cleanup"), "type=local;path=own\t2026-01-04.ann\n");
  EXPECT_EQ(Shell("ls " + own).text, "") << "counts as a backup";

  Program("backup2_copy");
  Shell("rm *.calls " + own + "/.cleanup");
  copy();
  // The base is complete before the backup that builds on it begins. Within each, the last piece
  // goes before the first, then the listing, and the .info at the very end, so a copy that breaks
  // off has no .info yet.
  EXPECT_EQ(
      Shell("grep -E '^\\[a|/' backup2_copy.calls | sed -E 's,.*/,,'").text,
      "ann\n[ann]\nF2026-01-04.ann.tgz.part2\n[ann]\nF2026-01-04.ann.tgz.part1\n[ann]\n2026-01-04.ann.tgz\n[ann]\n"
      "2026-01-04.ann.info\nann\n[ann]\nI2026-01-05.ann.tgz\n[ann]\n2026-01-05.ann.tgz\n[ann]\n"
      "2026-01-05.ann.info\n");
  EXPECT_EQ(Shell("cd " + own + " && find . -type f -size +0 | sort").text,
            "./2026-01-04/2026-01-04.ann.info\n./2026-01-04/2026-01-04.ann.tgz\n./2026-01-05/2026-01-05.ann.info\n"
            "./2026-01-05/2026-01-05.ann.tgz\n");
  EXPECT_EQ(Shell("ls -A " + Local).text, "ann\n");

  // With a new password for the archives the whole chain opens.
  const std::string later = "2026-01-06", secret = ";arch_password=c2VjcmV0";
  add(later, "I2026-01-06.ann.tgz", "\nbase=ann/2026-01-04/F2026-01-04.ann.tgz");
  // This piece is left from a copy that was made without the password. It must go, as an encrypted
  // one now takes its place.
  Shell("mkdir -p own/ann/2026-01-04 own/ann/2026-01-05; touch own/ann/2026-01-04/F2026-01-04.ann.tgz.part1");
  job.GetNode("/doc/user_storage").SetContent("type=local;path=own" + secret);
  backup2::CopyToPrivate(job, later, job.GetNode("/doc/user_storage"));
  // The three are 2026-01-04, 2026-01-05 and 2026-01-06. The one in the middle isn't part of what
  // was asked for, but it builds on the same base and has to change with it.
  EXPECT_EQ(
      Shell("grep -l key_hash=" + backup2::BackupToken(secret.substr(1)).Hash() + " " + own + "/*/*.info | wc -l").text,
      "3\n");
  EXPECT_EQ(Shell("find own -name 'F*'").text, "");

  // The storage has put another customer's archive in the place of the listing.
  add("2026-01-07", "F2026-01-07.ann.tgz", "");
  // The listing is now a tar archive in gzip. It unpacks without an error, so what is inside has
  // to be looked at, not just whether gzip accepts it.
  Shell("rm *.calls; tar -C storage -cz ann | tee " + Local + "/ann/2026-01-07/2026-01-07.ann.tgz >/dev/null");
  EXPECT_THROW(backup2::CopyToPrivate(job, "2026-01-07", job.GetNode("/doc/user_storage")), std::runtime_error);
  // The archive had been sent by then, but the false listing must not follow it into the
  // customer's storage.
  EXPECT_EQ(Shell("grep 2026-01-07.ann.tgz backup2_copy.calls | sed -E 's,.*/,,'").text, "F2026-01-07.ann.tgz\n");
}

// Their nights begin in the same second.
TEST_F(RunTest, OneOfTwoServersWithACustomersFolderGetsTheNight) {
  Shell("mkdir -p own/ann/2026-01-05/@eaDir tmp");  // a NAS has added it
  // Gives 1 to a server that gets the place and 0 to one that is refused. The two share the
  // storage "own" but have their own local folder, journal and archive password.
  const auto take = [](const std::string& server) {
    const axo_xml::XmlString job("<doc><storage user='ann' local_dir='" + server +
                                 "'>type=local;path=own;arch_password=" + server + "</storage></doc>");
    try {
      backup2::Cleanup journal(server, "", "ann", "2026-01-05", false);
      backup2::TakePlace(job.GetNode("/doc/storage"), "2026-01-05", journal);
      return 1;
    } catch (const std::exception&) {
      return 0;
    }
  };
  // Both need threads of their own from the start. With the default policy the calls could run one
  // after another in get(), and there would be no race to decide.
  auto one = std::async(std::launch::async, take, "b25l"), other = std::async(std::launch::async, take, "dHdv");
  EXPECT_EQ(one.get() + other.get(), 1);
  // One line is left in both journals together, that of the winner. If the loser kept its line
  // too, a later cleanup would delete the winner's copy.
  EXPECT_EQ(Shell("cat */.cleanup").text, "\t2026-01-05.ann\n") << "what it names is deleted";
}

// Its remains are only deleted with the log-in of then.
TEST_F(RunTest, AfterAChangeOfThePasswordABrokenCopyIsMadeAgain) {
  Shell("mkdir -p own/ann/2026-01-04 tmp; touch own/ann/2026-01-04/F2026-01-04.ann.tgz.part1");
  const axo_xml::XmlString job("<doc><storage user='ann' local_dir='lists'>type=local;path=own</storage></doc>");
  const auto take = [&] {
    backup2::Cleanup journal("lists", "type=local;path=own", "ann", "2026-01-04", false);
    backup2::TakePlace(job.GetNode("/doc/storage"), "2026-01-04", journal);
  };
  // A piece without an .info lies there, and no journal line of this server explains it, so it may
  // belong to a copy that is still being made.
  EXPECT_THROW(take(), std::runtime_error) << "another server is at it";
  // The object is gone at once, but its line stays in the journal, since RemoveItem wasn't called.
  // The token differs from today's in its password alone, and that must be enough to know the
  // remains as this server's own.
  backup2::Cleanup("lists", "type=local;path=own;password=old", "ann", "2026-01-04", false);
  EXPECT_NO_THROW(take());
  // With an .info the copy is finished, and then the old journal line no longer gives a right to
  // its place.
  Shell("touch own/ann/2026-01-04/2026-01-04.ann.info");
  EXPECT_THROW(take(), std::runtime_error) << "another server has made one since";
}

}  // namespace
