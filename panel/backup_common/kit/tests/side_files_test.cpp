/*
 * Checks how the files beside backups are found, read, written, locked and linked, using real
 * files in the working folder. Trees are built under var, which the teardown removes after each
 * test. One of the two shared folder names has a level for the user below it, the other already
 * ends with the user, and the expected paths differ by that level. The lock test forks, for it is
 * about processes keeping each other out.
 */
#include <backup_common/kit/side_files.h>
#include <kit/caught.h>
#include <kit/testkit.h>
#include <storage/beside.h>
#include <storage/token.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

using namespace backup2;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
namespace fs = std::filesystem;

namespace {

const std::string panel = "var/backup/panvera", own = "var/backup/panvera.private/u1";

class SideFiles : public testing::Test {
 protected:
  void TearDown() override { fs::remove_all("var"); }
};

// The list starts with a stale entry, which would show up in the result if the call only appended.
// Sorting makes the result independent of the order in which folders are read.
std::string Found(const std::string& folder, const std::string& user, const std::string& date) {
  StringVector list{"old"};
  GetInfoFiles(list, folder, true, user, date);
  std::sort(list.begin(), list.end());
  std::string names;
  for (const auto& path : list) names += fs::relative(path, folder).string() + " ";
  return names;
}

TEST_F(SideFiles, AreFoundByUserAndDate) {
  // Four of these nine count: those whose folder repeats the date in the file's name, and the one
  // directly in the top folder. The .tgz, the file directly in u1, the hidden folders and
  // "undone", whose name differs from the file's date, must stay out.
  for (const std::string name :
       {"u1/2020-05-01/2020-05-01.u1.info", "u1/2020-05-01/2020-05-01.u1.tgz", "u1/custom/custom.u1.info",
        "u2/2020-05-01/2020-05-01.u2.info", "u1/2020-05-03.u1.info", "u1/.x/2020-05-01.u1.info",
        "u1/undone/2020-05-01.u1.info", ".run/u1/2020-05-01.u1.info", "2020-05-02.u1.info"})
    WriteFile(panel + "/" + name, "");
  WriteFile(own + "/2020-05-01/2020-05-01.u1.info", "");
  EXPECT_EQ(Found(panel, "", ""),
            "2020-05-02.u1.info u1/2020-05-01/2020-05-01.u1.info u1/custom/custom.u1.info "
            "u2/2020-05-01/2020-05-01.u2.info ");
  EXPECT_EQ(Found(panel, "u1", ""), "2020-05-02.u1.info u1/2020-05-01/2020-05-01.u1.info u1/custom/custom.u1.info ");
  EXPECT_EQ(Found(panel, "u1", "custom"), "u1/custom/custom.u1.info ");
  EXPECT_EQ(Found(own, "u1", "2020-05-01"), "2020-05-01/2020-05-01.u1.info ");
  EXPECT_EQ(Found("missing", "", ""), "");

  EXPECT_EQ(GetInfoFile(panel, "u1", "2020-05-02"), panel + "//2020-05-02.u1.info");
  // For the user "u1#" the folder is u1, while the file's name keeps the '#'.
  EXPECT_EQ(GetIndexFile(panel, "u1#", "2020-05-01"), panel + "//u1/2020-05-01/2020-05-01.u1#.tgz");
  EXPECT_EQ(GetInfoFile(own, "u1", "2020-05-01"), own + "//2020-05-01/2020-05-01.u1.info");
  EXPECT_EQ(GetIndexFile("", "u1", "custom"), "custom.u1.tgz");
}

// What they say decides what root deletes and restores, and they come back from storages.
TEST_F(SideFiles, SayNothingThatLeadsOut) {
  // Dropped are the line without a key, the absolute path and the values with ".." in them. The
  // second size wins over the first, and x is split at its first '=' only, so the rest keeps its
  // own.
  WriteFile("x.info",
            "=no\nbase=/etc/passwd\nlast-slice=u1/../../etc/x\nrole-web=a/.. 12\nrole-db=u1/d/f "
            "12\nsize=1\nsize=2\nx=a=b\r\n");
  const StringMap good{{"role-db", "u1/d/f 12"}, {"size", "2"}, {"x", "a=b\r"}};
  EXPECT_EQ(GetInfo("x.info"), good);
  SetInfo("x.info", good);
  EXPECT_EQ(ReadFile("x.info"), "role-db=u1/d/f 12\nsize=2\nx=a=b\r");
  EXPECT_EQ(fs::status("x.info").permissions(), fs::perms(0600));
  EXPECT_EQ(GetInfo("none.info"), StringMap());
  fs::create_symlink("x.info", "link.info");
  EXPECT_EQ(Caught([] { GetInfo("link.info"); }), "Path is symlink_link");
}

TEST_F(SideFiles, TellAWrongArchivePassword) {
  const BackupToken token("arch_password=YWJj");
  WriteFile(panel + "/u1/custom/custom.u1.info", "key_hash=" + token.Hash());
  WriteFile(own + "/custom/custom.u1.info", "key_hash=other");
  CheckPassword(token, "u1", "custom", false);
  // There is no info file for this date, so there is no hash to compare with and the password
  // passes.
  CheckPassword(token, "u1", "2020-05-01", true);
  EXPECT_EQ(Caught([&] { CheckPassword(token, "u1", "custom", true); }), "backup2_invalid_password ");
  EXPECT_EQ(Caught([&] { CheckPassword(BackupToken(""), "u1", "custom", false); }), "backup2_invalid_password ");
}

TEST_F(SideFiles, LieWhereOnlyRootGets) {
  EXPECT_EQ(MkLocalDir(panel, "daemon", "custom"), panel + "/daemon/custom");
  EXPECT_EQ(MkLocalDir(own, "daemon", "custom"), own + "/custom");
  for (const auto& folder : {panel, panel + "/daemon/custom", own + "/custom"}) {
    const axo_file::Info info(folder);
    EXPECT_EQ(info.GetAttrs().mode(), 0700) << folder;
    EXPECT_EQ(info.Owner(), geteuid()) << folder;
  }
}

// Runs in a process of its own; true when it ended well.
template <class Step>
bool Elsewhere(Step step) {
  const pid_t child = fork();
  if (child == 0) _exit(step() ? 0 : 1);
  int status = 1;
  waitpid(child, &status, 0);
  return status == 0;
}

TEST_F(SideFiles, AReadBackupIsNotDeleted) {
  const std::string folder = panel + "/u1/custom";
  // The lock is a temporary that ends with the expression, so asking leaves nothing held.
  const auto busy = [&] { return Lock(folder, Lock::TryAlone).IsBusy(); };
  EXPECT_FALSE(busy());  // no folder
  fs::create_directories(folder);
  {
    const Lock reader(folder, Lock::Shared);
    EXPECT_TRUE(Elsewhere([&] { return !Lock(folder, Lock::Shared).IsBusy() && busy(); }));
  }
  EXPECT_TRUE(Elsewhere([&] { return !busy(); }));
  EXPECT_FALSE(fs::exists(folder + "/.backup.inuse"));

  // Who waits for one who deletes the folder goes on without a lock.
  const pid_t deleter = fork();
  if (deleter == 0) {
    // The marker is written once the lock is held, so the parent can't come first. The pause gives
    // it time to start waiting before the folder goes.
    const Lock alone(folder);
    WriteFile("var/locked", "");
    usleep(100000);
    fs::remove_all(folder);
    _exit(0);
  }
  while (!fs::exists("var/locked")) usleep(1000);
  EXPECT_FALSE(Lock(folder, Lock::Shared).IsBusy());
  EXPECT_FALSE(fs::exists(folder));
  waitpid(deleter, nullptr, 0);
}

TEST_F(SideFiles, ASecondNameNeverCostsTheFile) {
  WriteFile("var/a", "new");
  WriteFile("var/b", "old");
  Link("var/a", "var/b");
  EXPECT_EQ(ReadFile("var/b"), "new");
  Link("var/a", "var/c");
  Link("var/a", "var/c");
  // Both paths mean the same file. Removing the target first and linking then would lose its
  // content.
  Link("var/a", "var/../var/a");
  EXPECT_EQ(ReadFile("var/a") + ReadFile("var/c"), "newnew");
  EXPECT_EQ(Caught([] { Link("var/none", "var/b"); }), "file stat");
  EXPECT_EQ(ReadFile("var/b"), "new");
}

}  // namespace
