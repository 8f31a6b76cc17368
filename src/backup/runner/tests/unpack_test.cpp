/*
 * Runs PutBack without an owner on real trees that the shell builds, then reads back what stands
 * on the disk. The first test is about links in a target's path, the second about links and full
 * folders that the saved tree would replace. Both need root's rights, the first for its chown to
 * daemon.
 */
#include <backup/engine/helper.h>
#include <backup/runner/restore.h>
#include <kit/caught.h>
#include <kit/testkit.h>

#include <filesystem>

using testkit::Shell;

namespace {

// An administrator restores a folder that lies in a customer's home, where links may stand by now.
TEST(PutBack, GoesAmongTheServersFilesThroughNoCustomersLink) {
  const std::string here = testkit::WorkDir();
  Shell(
      "mkdir -p unpacked/x/in system home/in big && echo his >unpacked/x/passwd && echo his >unpacked/x/in/passwd && "
      "echo ours >system/passwd && chown -R daemon unpacked/x home && ln -s ../system home/x && ln -s ../system "
      "home/in/up && chown -h daemon home/x home/in/up && ln -s big disk && ln -s " +
      here + "/disk far");
  // "x" takes PutBack's way for folders, "x/passwd" the one for single files. "/far/new/x" passes
  // two links of root's, far to disk to big, and ends in big/new/x.
  const struct {
    const char *path, *target;
    bool good;
  } cases[] = {{"x", "/home/x", false},         {"x/passwd", "/home/x/passwd", false},
               {"x", "/home/in/up/new", false}, {"x/passwd", "/home/in/up/new/passwd", false},
               {"x", "/far/new/x", true},       {"x/passwd", "/home/in/passwd", true}};
  StringList standing;
  for (const auto& c : cases) {
    // PutBack moves things out of the unpacked tree, so each case needs a fresh copy.
    Shell("rm -rf copy && cp -a unpacked copy");
    const std::string said =
        testkit::Caught([&] { backup_runner::PutBack(here + "/copy", {}, c.path, here + c.target, "", standing); });
    EXPECT_EQ(said == "nothing", c.good) << c.target << ": " << said;
  }
  EXPECT_EQ(Shell("ls system; cat system/passwd big/new/x/in/passwd home/in/passwd; stat -c %U system big/new/x").text,
            "passwd\nours\nhis\nhis\nroot\ndaemon\n");
}

// Between the backup and now, an administrator has moved folders to another disk, or back.
TEST(PutBack, LeavesWhatLiesBehindTheServersLinksAndInItsFolders) {
  const std::string here = testkit::WorkDir();
  Shell(
      "mkdir -p saved/srv/www/html srv/big/ann srv/home/new && echo back >saved/srv/www/html/a && "
      "ln -s /big saved/srv/home && echo his | tee srv/big/ann/b srv/home/new/b && ln -s big srv/www");
  // The first round leaves the saved link "home" where it is, since HoldsAnything stops MoveInto,
  // so the second round meets it again inside "srv" and adds the same path to the shared list.
  StringList standing;
  for (const std::string chosen : {"srv/home", "srv"})
    EXPECT_TRUE(backup_runner::PutBack(here + "/saved", {}, chosen, here + "/" + chosen, "", standing));
  EXPECT_EQ(Shell("cd srv; cat www/ann/b www/html/a home/new/b; readlink www").text, "his\nback\nhis\nbig\n");
  EXPECT_THAT(standing, testing::ElementsAre(here + "/srv/home", here + "/srv/home"));
}

}  // namespace
