/*
 * Checks file operations that start from an open folder and must not be led out of it by links,
 * pipes or "..". Each test gets a fresh tree in the working folder: a home with such traps in it
 * and a "secret" folder beside it. Steps go through the open `home`, and their results are looked
 * up by plain paths or a second query. Failures are compared as text, the object word and the
 * value of the Fail that was thrown. Some tests change limits of the whole process and set them
 * back before they check the result.
 */
#include <fcntl.h>
#include <kit/testkit.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axostr.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <functional>
#include <thread>

namespace fs = std::filesystem;
using axo_file::Attrs;
using axo_file::safe::File;
using axo_file::safe::Folder;
using testkit::ReadFile;
using testkit::WorkDir;
using testkit::WriteFile;

namespace {

// The object word and value of the error that a step ends with.
std::string Error(const std::function<void()>& step) {
  // Only Fail is caught, so another kind of exception still fails the test. An empty string means
  // that the step went through.
  try {
    step();
  } catch (const axo_file::Fail& e) {
    return e.object() + " " + e.value();
  }
  return "";
}

StringSet Names(const Folder& folder) {
  StringSet names;
  for (auto dir = folder.GetDir(); dir.Read();) names.insert(dir.name());
  return names;
}

// A home in which a user has laid links to what isn't his.
class SafeFolder : public testing::Test {
 protected:
  SafeFolder() {
    WriteFile("secret/key", "key");
    WriteFile("home/site/page", "page");
    fs::create_directory_symlink("site", "home/inside");
    fs::create_directory_symlink("../secret", "home/outside");
    fs::create_symlink("../secret/key", "home/key");
    mkfifo("home/pipe", 0600);
    home = Folder("home");
  }
  // The next test lays the same links again, which would throw if the old ones were still there.
  ~SafeFolder() override {
    for (const auto& entry : fs::directory_iterator(".")) fs::remove_all(entry);
  }

  Folder home;
};

TEST_F(SafeFolder, LeadsOnlyToWhatLiesBelow) {
  const std::string page = WorkDir() + "/home/site";
  // There are three outcomes: a path that stays within the home gives its real name, a missing one
  // gives an empty folder without an error, and one that leads out fails. "site/.." ends at the
  // home itself and is accepted, while "site/../.." ends one above it and is refused.
  const struct {
    std::string path, error, lies;
  } cases[] = {{"site", "", page},
               {"inside", "", page},
               {"inside/../site", "", page},
               {"site/..", "", WorkDir() + "/home"},
               {page, "", page},
               {"none", "", ""},
               {"none/x", "", ""},
               {"site//x", "", ""},
               {"..", "notchild ..", ""},
               {"site/../..", "notchild site/../..", ""},
               {"outside", "notchild outside", ""},
               {"/", "notchild /", ""},
               {"key", "open key", ""},
               {"site/page/x", "open site/page/x", ""}};
  for (const auto& c : cases) {
    Folder folder;
    EXPECT_EQ(Error([&] { folder = home.GetFolder(c.path); }), c.error) << c.path;
    EXPECT_EQ(folder ? folder.RealName() : "", c.lies) << c.path;
  }
  // A missing file is an empty File and no error, but a link, a pipe or a folder under that name
  // is an error.
  EXPECT_FALSE(home.GetFile("none"));
  for (const char* name : {"key", "pipe", "site", "outside"})
    EXPECT_EQ(Error([&] { home.GetFile(name); }), std::string("open ") + name);
  // Info takes a single name and refuses a path; the free function GetFile accepts a path below
  // the folder.
  EXPECT_EQ(Error([&] { home.Info("site/page"); }), "name site/page");
  EXPECT_EQ(axo_file::safe::GetFile(home, "site/page").Read(), "page");
}

TEST_F(SafeFolder, KnowsWhereItWasMoved) {
  const Folder site = home.GetFolder("site");
  home.Move("site", home, "moved");
  // The folder was opened before the move, so its name has to be found anew from what is open.
  // Once the folder is removed there is no name to give, and the call fails.
  EXPECT_EQ(site.RealName(), WorkDir() + "/home/moved");
  EXPECT_EQ(Folder("/").RealName(), "/");
  home.Remove("moved", true);
  EXPECT_EQ(Error([&] { site.RealName(); }), "real_name ");
}

TEST_F(SafeFolder, WritesFilesAndLinks) {
  const File file = home.MkFile("new", Attrs(0640));
  file.Write("a longer text");
  // The second text is shorter than the first, so a tail left over from the first would show in
  // what Read returns.
  file.Write("text");
  file.Append("!");
  EXPECT_EQ(file.Read(), "text!");
  EXPECT_EQ(ReadFile("home/new"), "text!");
  EXPECT_EQ(Error([&] { home.MkFile("key"); }), "create key");

  // 1L << 40 is a length of 1 TiB. Read has to refuse it with a Fail, as Error lets other
  // exceptions through.
  file.Truncate(1L << 40);  // holes, which cost their owner nothing
  EXPECT_NE(Error([&] { file.Read(); }), "");

  home.MkFolder("a/b/c", Attrs(0710));
  EXPECT_EQ(home.GetFolder("a/b").Info().GetAttrs().mode(), 0710);
  EXPECT_EQ(Error([&] { home.MkFolder("/a"); }), "create /a");
  EXPECT_EQ(Error([&] { home.MkFolder("a/.."); }), "notchild ..");

  // Making the same link twice is accepted, and only another target under that name is an error.
  // The 3000 characters must come back uncut.
  const std::string target(3000, 't');
  home.MkSymLink("long", target);
  home.MkSymLink("long", target);
  EXPECT_EQ(home.ReadLink("long"), target);
  EXPECT_EQ(Error([&] { home.MkSymLink("long", "other"); }), "create long");

  // A second hard link is accepted as well if the name already stands for this very file. "page"
  // is a different file, so there it fails.
  file.MkHardLink(home, "hard");
  file.MkHardLink(home, "hard");
  EXPECT_EQ(Error([&] { file.MkHardLink(home.GetFolder("site"), "page"); }), "create page");
  EXPECT_TRUE(home.Info("hard").IsSame(file.Info()));
  // `file` still stands for the first file, which lives on as "hard", while the name "new" now
  // belongs to another. A link to the wrong one must not stay behind.
  home.Remove("new", false);
  home.MkFile("new");
  EXPECT_EQ(Error([&] { file.MkHardLink(home, "wrong"); }), "badfile wrong");
  EXPECT_TRUE(home.Info("wrong").IsMissed());
}

// A user who gets hold of a link of root's reads by it whatever the web servers may read.
TEST_F(SafeFolder, AUsersLinkIsNeverRootsForAMoment) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root gives files away.";
  constexpr axo_file::UidType user = 65534;
  std::atomic<bool> done = false;
  int roots = 0;
  // Looks for the new link inside the "link." folders that show up in the home for a short time.
  // AT_SYMLINK_NOFOLLOW gives the owner of the link itself. `roots` needs no atomic, because it is
  // read only after the join.
  std::thread watching([&] {
    while (!done)
      for (auto dir = home.GetDir(); dir.Read();) {
        const std::string place = dir.name() + "/his";
        struct stat link;
        for (int look = 0; look < 100 && dir.HasPrefix("link."); ++look)
          if (!fstatat(home.fd(), place.c_str(), &link, AT_SYMLINK_NOFOLLOW) && link.st_uid == 0) ++roots;
      }
  });
  for (int i = 0; i < 500; ++i) {
    home.Remove("his", false);
    home.MkSymLink("his", "site", Attrs(-1, user, user));
  }
  done = true;
  watching.join();
  EXPECT_EQ(roots, 0);
  EXPECT_EQ(home.Info("his").Owner(), user);
}

TEST_F(SafeFolder, RemovesAndChangesOnlyItsOwn) {
  // Without the second argument set, a folder is refused and its content stays.
  EXPECT_EQ(Error([&] { home.Remove("site", false); }), "remove site");
  EXPECT_EQ(Error([&] { home.GetFolder("site").Remove("..", true); }), "remove ..");
  EXPECT_EQ(ReadFile("home/site/page"), "page");
  // The key now has a second name inside the site. A change of mode by that name would reach the
  // file outside, so the recursive Set has to leave it out and still change "page".
  fs::create_hard_link("secret/key", "home/site/hard");
  chmod("secret/key", 0600);
  home.GetFolder("site").Set(Attrs(0755), true);
  EXPECT_EQ(axo_file::Info("secret/key").GetAttrs().mode(), 0600);
  EXPECT_EQ(axo_file::Info("home/site/page").GetAttrs().mode(), 0755);
  EXPECT_NE(Error([&] { home.Set(Attrs(0755), true); }), "");
  Folder(".").Remove("home", true);
  EXPECT_EQ(ReadFile("secret/key"), "key");
}

// A user must not be able to keep his account by nesting folders, nor to use up the descriptors of the whole panel.
TEST_F(SafeFolder, RemovesFoldersDeeperThanDescriptorsLastAndCopiesNone) {
  // Each level adds 25 characters and a slash, so 500 levels make a path of about 13000 bytes,
  // more than the 4096 that Linux takes in one call. The tree can only be walked step by step.
  Folder deep = home.MkFolder("deep");
  for (int level = 0; level < 500; ++level) {
    deep.MkFile("file");
    deep = deep.MkFolder("a folder with a long name");
  }
  EXPECT_THROW(home.Copy("deep", home, "copy"), axo_file::Fail);
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  // With 200 descriptors for 500 levels, a removal that kept one open for each level would run
  // out. Only the soft limit is lowered, so it can be raised again afterwards.
  const rlimit few{200, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  home.Remove("deep", true);
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_TRUE(home.Info("deep").IsMissed());
}

TEST_F(SafeFolder, DropsTemporaryEntriesThatWereNotMoved) {
  const StringSet before = Names(home);
  {
    const File file = home.MkTmpFile("data"), kept = home.MkTmpFile("data");
    const Folder folder = home.MkTmpFolder("dir"), moved = home.MkTmpFolder("dir");
    // The 17 characters are "data." with 5, a middle part of 8 and ".tmp" with 4.
    EXPECT_TRUE(file.name().starts_with("data.") && str::EndsWith(file.name(), ".tmp") && file.name().size() == 17);
    folder.MkFile("inside");
    // A name of 255 characters is the longest that common file systems take, so the given part has
    // to be cut to make room for the additions.
    EXPECT_EQ(home.MkTmpFile(std::string(255, 'n')).name().size(), 255u);
    kept.Write("text");
    // Both ways of moving keep an entry: by the object itself, or by its name through the folder.
    // The two that weren't moved go at the end of the block, the folder with its content.
    kept.Move(home, "data");
    home.Move(axo_file::Name(moved.name()), home, "dir");
  }
  StringSet after = before;
  after.insert({"data", "dir"});
  EXPECT_EQ(Names(home), after);
  EXPECT_EQ(ReadFile("home/data"), "text");
}

TEST_F(SafeFolder, CopiesLinksAsLinks) {
  home.Copy("outside", home, "copy");
  EXPECT_EQ(home.ReadLink("copy"), "../secret");
  WriteFile("home/other/site/page", "old");
  WriteFile("home/other/site/more", "more");
  // An empty target name stands for the source's own, here "site". That folder exists already and
  // is merged: "page" is replaced and "more" stays.
  home.Copy("site", home.GetFolder("other"), "", Attrs(0700));
  EXPECT_EQ(ReadFile("home/other/site/page"), "page");
  EXPECT_EQ(ReadFile("home/other/site/more"), "more");
  EXPECT_EQ(axo_file::Info("home/other/site/page").GetAttrs().mode(), 0700);
  // A pipe is passed over without an error.
  home.Copy("pipe", home, "pipe2");
  EXPECT_TRUE(home.Info("pipe2").IsMissed());
  EXPECT_EQ(Error([&] { home.Copy("site", home.GetFolder("site"), "x"); }), "create x");
  home.CopyIn("secret/key", "");
  EXPECT_EQ(ReadFile("home/key"), "key");
  home.Move("other", home, "site");  // fills it up
  EXPECT_TRUE(home.Info("other").IsMissed());
  EXPECT_EQ(ReadFile("home/site/site/more"), "more");
}

TEST_F(SafeFolder, LeavesNothingOfAFileThatFindsNoRoom) {
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit tight{2, before.rlim_max};
  // "page" has 4 bytes and the limit is 2, so the write fails midway. The signal that comes with
  // it would end the process if it weren't ignored. Limit and handler are put back before the
  // checks.
  const auto told = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &tight);
  const std::string error = Error([&] { home.GetFolder("site").Copy("page", home, "copy"); });
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, told);
  EXPECT_EQ(error, "write copy");
  EXPECT_TRUE(home.Info("copy").IsMissed());
}

TEST_F(SafeFolder, MovesAFileThatWasJustWrittenToAnotherDisk) {
  if (axo_file::Info("/dev/shm", axo_file::IgnoreMissed).IsMissed()) GTEST_SKIP() << "no other disk";
  const Folder other = Folder("/dev/shm").MkTmpFolder("panel-safe-test");
  const File file = home.MkFile("new");
  file.Write("text");
  // A rename can't cross file systems, so the content has to be copied. The File that is returned
  // stands for the new place.
  EXPECT_EQ(file.Move(other, "moved").Read(), "text");
  EXPECT_TRUE(home.Info("new").IsMissed());
  // Unlike Copy, Move takes a pipe along.
  home.Move("pipe", other, "");
  EXPECT_TRUE(fs::is_fifo(other.RealName() + "/pipe"));
}

TEST_F(SafeFolder, LocksTheFileThatStandsThereNow) {
  using namespace axo_file::safe;
  const File lock = home.GetFileLocked("lock", Exclusive);
  // The lock counts against a second opening even in the same process. With NoWait the result is
  // an empty File, not an error.
  EXPECT_FALSE(home.GetFileLocked("lock", Exclusive | NoWait));
  File next;
  std::thread waiting([&] { next = home.GetFileLocked("lock", Exclusive); });
  // Gives the thread time to wait at the old file. When the lock comes free that file has lost its
  // name, so the thread must notice this and lock the one that "lock" leads to now.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  home.Remove("lock", false);
  lock.Unlock();
  waiting.join();
  EXPECT_TRUE(next.Info().IsSame(home.Info("lock")));
  EXPECT_EQ(Error([&] { home.GetFileLocked("key", Exclusive); }), "open key");
}

}  // namespace
