/*
 * Runs storages on disks that are too small or not mounted, to see that an upload fails cleanly
 * and spares what was there. Open sets up a storage and has it checked, and the tests then fill or
 * unmount the disk below it. The disks are tmpfs mounts, so SetUp first secludes the process and
 * skips the test where that is impossible.
 */
#include "engine.h"

#include <backup/engine/storage.h>
#include <kit/ftpd.h>

using namespace backup_engine;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

const testkit::Needs packages("vsftpd");

// Places that run full.
class Places : public Engine {
 protected:
  void SetUp() override {
    if (const std::string obstacle = testkit::Seclude(); !obstacle.empty()) GTEST_SKIP() << obstacle;
  }
  // This also runs after a skipped test, and a test mounts one of the two at most, so umount may
  // well find nothing.
  void TearDown() override { testkit::Shell("umount small ftp/small"); }

  static Storage Open(const std::string& type, const StringMap& settings) {
    Storage storage;
    storage.set("type", type);
    storage.set_settings(settings);
    storage.IsGood("0");
    return storage;
  }
};

TEST_F(Places, AnArchiveIsReplacedByAWholeOneAlone) {
  testkit::PrepareFtpd();
  const auto server = testkit::StartFtpd();
  testkit::Must("mkdir ftp/small && mount -t tmpfs -o size=2m,mode=777 none ftp/small");
  const Storage storage = Open("ftp", {{"url", "ftp://localhost/small"}, {"username", "bob"}, {"password", "se;cret"}});
  WriteFile("a.tgz", "whole");
  EXPECT_EQ(storage.Upload("a.tgz", "backup_1/"), "backup_1/a.tgz");
  // Three million bytes don't fit on a disk of 2 MiB, so the transfer breaks off halfway.
  WriteFile("a.tgz", std::string(3'000'000, 'x'));
  EXPECT_NE(Caught([&] { storage.Upload("a.tgz", "backup_1/"); }), "nothing");
  EXPECT_EQ(storage.Fetch("backup_1/a.tgz", "tmp/"), "tmp/a.tgz");
  EXPECT_EQ(ReadFile("tmp/a.tgz"), "whole");
  StringList names;
  storage.Listing("backup_1/", names);
  // No piece of the broken upload may stay beside the old archive.
  EXPECT_THAT(names, testing::ElementsAre("a.tgz"));
  // The second time there is nothing to remove, which is no error.
  for (int time = 0; time < 2; ++time) storage.Remove("backup_1");
  EXPECT_EQ(testkit::Shell("ls ftp/small").text, "");
}

TEST_F(Places, AFolderOfTheServersOwnDiskLeavesRoomForTheRest) {
  testkit::Must("mkdir small && mount -t tmpfs -o size=100m none small");
  const Storage storage = Open("local", {{"path", "small/kept"}});
  WriteFile("a.tgz", std::string(50'000'000, 'x'));
  EXPECT_EQ(storage.Upload("a.tgz", "1/"), "1/a.tgz");
  // Of 104,857,600 bytes the archive took 50,000,000 and this takes 4,194,304. The 50,663,296 left
  // would hold a second archive, but too little would remain beside it.
  testkit::Must("head -c 4m /dev/zero >small/mail");
  EXPECT_EQ(Caught([&] { storage.Upload("a.tgz", "2/"); }), "backup no_enough_space");
  // Now about 1.3 MB are free. Ten thousand bytes would fit and are refused, while the five bytes
  // below are taken.
  testkit::Must("head -c 47m /dev/zero >>small/mail");
  WriteFile("a.tgz", std::string(10'000, 'x'));
  EXPECT_EQ(Caught([&] { storage.Upload("a.tgz", "2/"); }), "backup no_enough_space") << "there are thousands";
  WriteFile("a.tgz", "small");
  EXPECT_EQ(storage.Upload("a.tgz", "2/"), "2/a.tgz");
  EXPECT_TRUE(storage.IsAvailable()) << "or nothing could be deleted";
}

// Its folder is there all the same, on the server's own disk.
TEST_F(Places, ADiskThatIsNotMountedTakesNothing) {
  testkit::Must("mkdir disk && mount -t tmpfs none disk");
  // This table names the folder as the place of a disk, which tells a missing disk from a plain
  // folder.
  WriteFile("fstab", "/dev/sdb1 " + testkit::WorkDir() + "/disk ext4 nofail 0 2\n/dev/sda2 none swap sw 0 0\n");
  testkit::Cover("/etc/fstab", "fstab");
  const Storage storage = Open("local", {{"path", "disk/kept"}});
  EXPECT_TRUE(storage.IsAvailable());
  // The path exists again, now on the disk below, so its existence proves nothing.
  testkit::Must("umount disk && mkdir disk/kept");
  EXPECT_FALSE(storage.IsAvailable());
  WriteFile("a.tgz", "x");
  EXPECT_EQ(Caught([&] { storage.Upload("a.tgz", "1/"); }), "backup disk_missing");
  EXPECT_EQ(testkit::Shell("ls disk/kept").text, "");
}

}  // namespace
