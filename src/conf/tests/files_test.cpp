/*
 * Tests what becomes of whole files under many writers, rollbacks, crashes, edits from outside,
 * links and a full disk. Set makes one change and leaves it pending, so that a test can choose
 * between Commit and Rollback. The hook of Pairs notes its calls in hooks, which the fixture
 * empties before a test; after it, a commit ends what is still pending. Several tests change
 * owners or mount, and need the rights for that.
 */
#include <conf/config.h>
#include <fcntl.h>
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

using testkit::Caught;
using testkit::ReadFile;
using testkit::Shell;
using testkit::WriteFile;

namespace {

// Set gives both values the same text, so a reader who finds them different has met a record that
// is half old and half new.
struct Pair : LineDataSet {
  Pair() : LineDataSet("pair") {}
  dd::Field name{this, "name"}, first{this, "first"}, second{this, "second"};
};

std::string hooks;  // what was told to the class

struct Pairs : AxoCachedConfig<Pairs> {
  Pairs() : AxoCachedConfig({.new_file = axo_file::Attrs(0640)}) { Add<Pair>(); }
  // The note is made before the throw, so "bad" shows up in hooks as well.
  void AfterSave(const ConfRef& file, SaveReason reason) override {
    hooks += file.FileName() + (reason == SaveReason::Asked ? " asked;" : ";");
    if (file.FileName() == "bad") throw axo_err::Error("hook");
  }
};

void Set(const std::string& path, const std::string& name, const std::string& value) {
  // With true a file that doesn't exist yet is no error; with false Config throws "file open_r".
  const auto pairs = Pairs::Get<Pair>(path, true);
  pairs->Create(name);
  pairs->first.Set(value);
  pairs->second.Set(value);
  pairs->Post();
}

struct Files : testing::Test {
  void SetUp() override { hooks.clear(); }
  void TearDown() override { axo_job::Commit(); }
};

// 3 programs with 3 threads of 15 rounds add 135 names. Rounds whose number divides by 3 are taken
// back, 5 of each 15, so 90 names must stay and 45 must be gone.
TEST_F(Files, KeepAllChangesOfManyWriters) {
  constexpr int Programs = 3, Threads = 3, Changes = 15;
  WriteFile("many", "# all\npair shared 0 0\n");
  std::vector<pid_t> children;
  for (int program = 0; program < Programs; ++program) {
    children.push_back(fork());
    if (children.back() != 0) continue;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < Threads; ++thread) {
      threads.emplace_back([=] {
        for (int i = 0; i < Changes; ++i) {
          Set("many", str::Format("%d.%d.%d", program, thread, i), "1");
          // This record is changed by all threads, while the name above belongs to one round
          // alone.
          Set("many", "shared", str::Str(i + 1));
          // A third of the requests fails.
          i % 3 ? axo_job::Commit() : axo_job::Rollback();
        }
      });
    }
    for (auto& thread : threads) thread.join();
    // Leaves at once, so that the child neither goes on with the test nor runs the exit handlers
    // it has from its parent.
    _exit(0);
  }
  // Who reads meanwhile finds whole records.
  int status, left = Programs;
  while (left) {
    const auto pairs = Pairs::Get<Pair>("many", false);
    for (pairs->First(); !pairs->Eof(); pairs->Next()) ASSERT_EQ(pairs->first.Str(), pairs->second.Str());
    // WNOHANG lets the reading go on for as long as some child still writes.
    while (left && waitpid(-1, &status, WNOHANG) > 0) {
      --left;
      EXPECT_EQ(status, 0);
    }
  }
  const auto pairs = Pairs::Get<Pair>("many", false);
  for (int program = 0; program < Programs; ++program) {
    for (int thread = 0; thread < Threads; ++thread) {
      for (int i = 0; i < Changes; ++i) {
        EXPECT_EQ(pairs->Find(str::Format("%d.%d.%d", program, thread, i)), i % 3 != 0) << program << thread << i;
      }
    }
  }
  EXPECT_TRUE(pairs->Find("shared"));
  // The hidden files of Place::Replace would be called ".many." and something more; none may be
  // left.
  EXPECT_THAT(Shell("ls -A").text, testing::Not(testing::HasSubstr(".many")));
}

TEST_F(Files, TakeBackOnlyTheFailedRequestsChanges) {
  const std::string before = "pair a 1 1\npair b 1 1\npair c 1 1\n";
  WriteFile("f", before);
  Set("f", "b", "2");
  Set("f", "new", "2");
  const auto pairs = Pairs::Get<Pair>("f", false);
  pairs->Find("c");
  pairs->Delete();
  EXPECT_EQ(ReadFile("f"), "pair a 1 1\npair b 2 2\npair new 2 2\n");
  // Another thread has a job of its own. Its Commit must not settle the changes that this thread
  // has pending.
  std::thread([] {
    Set("f", "a", "3");
    Set("f", "other", "3");
    axo_job::Commit();
  }).join();
  // Takes back "b", "new" and the deletion of "c", but must keep "a" and "other", which were
  // written later and are committed.
  axo_job::Rollback();
  EXPECT_EQ(ReadFile("f"), "pair a 3 3\npair b 1 1\npair c 1 1\npair other 3 3\n");

  Set("made", "a", "1");
  // The file didn't exist before this request, so taking the change back means removing it.
  axo_job::Rollback();
  EXPECT_FALSE(std::filesystem::exists("made"));
}

TEST_F(Files, AreWholeAfterACrash) {
  const std::string rest = "# " + std::string(200'000, 'x') + "\n";
  WriteFile("f", "pair a 0 0\n" + rest);
  for (int i = 0; i < 20; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      for (int value = 0;; ++value) Set("f", "a", str::Str(value));
    }
    // The wait grows from 5,000 to 5,000 + 19 * 700 = 18,300 microseconds, so that the kills fall
    // on different moments of the endless writing.
    usleep(5'000 + i * 700);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    const std::string text = ReadFile("f");
    // Any value will do, as nobody knows how far the child came. Only the start and the complete
    // long rest are certain.
    ASSERT_TRUE(str::StartsWith(text, "pair a ") && str::EndsWith(text, "\n" + rest)) << i;
  }
  Set("f", "a", "1");  // nobody holds a lock
}

TEST_F(Files, GoOnFromWhatOthersHaveWritten) {
  WriteFile("f", "pair a 1 1\npair b 1 1\n");
  const auto pairs = Pairs::Get<Pair>("f", false);
  pairs->Find("b");
  for (int i = 2; i < 50; ++i) {
    // In place, of the same size, and within one tick of the file system's clock.
    WriteFile("f", "pair x 9 9\npair b " + std::to_string(i % 10) + " 1\n");
    ASSERT_EQ(Pairs::Get<Pair>("f", false)->first.Locate(std::to_string(i % 10)), true) << i;
  }
  // pairs has stood on "b" since before the loop. Post must change the second value alone and keep
  // the first as others wrote it last, which is 49 % 10 = 9.
  pairs->second.Set("5");
  pairs->Post();
  EXPECT_EQ(ReadFile("f"), "pair x 9 9\npair b 9 5\n");
  WriteFile("f", "pair a 1 1\n");
  pairs->second.Set("6");
  // "b" is gone from the file by now, and Post must say so and not bring it back.
  EXPECT_EQ(Caught([&] { pairs->Post(); }), "missed unknown");
  EXPECT_EQ(Caught([] { Pairs::Config("nowhere", false); }), "file open_r");
}

TEST_F(Files, TellTheirClassOnce) {
  for (const char* name : {"x", "y", "bad"}) WriteFile(name, "pair a 1 1\n");
  Set("x", "a", "2");
  Set("y", "a", "2");
  Set("x", "b", "2");
  Set("x", "b", "2");
  Set("bad", "a", "2");
  EXPECT_EQ(hooks, "");
  axo_job::Commit();
  // "x" was changed before and after "y", yet it is told once, at its first place. Commit itself
  // doesn't throw what the hook of "bad" has thrown.
  EXPECT_EQ(hooks, "x;y;bad;") << "an error there is no reason to keep the others from it";

  hooks.clear();
  const ConfRef file = Pairs::Config("x", false);
  Set("x", "a", "3");
  file.Save();
  Set("x", "a", "4");
  file.Save();
  // Goes back to the save before the last one: 4 was saved too, but 3 is what stands afterwards.
  file.Rollback();
  EXPECT_EQ(ReadFile("x"), "pair a 3 3\npair b 2 2\n");
  axo_job::Commit();
  // Save tells the class at once, and the Commit after it has nothing to add.
  EXPECT_EQ(hooks, "x asked;x asked;");
  Set("x", "a", "5");
  axo_job::Rollback();
  EXPECT_EQ(hooks, "x asked;x asked;");
  // Whoever asks for the save gets the hook's error, unlike with Commit.
  EXPECT_EQ(Caught([] { Pairs::Config("bad", false).Save(); }), "hook ");
}

TEST_F(Files, KeepWhatTheyAre) {
  std::filesystem::create_directories("real");
  WriteFile("real/f", "pair a 1 1\n");
  ASSERT_EQ(Shell("chown 1234:5678 real/f && chmod 2604 real/f").code, 0);
  ASSERT_EQ(setxattr("real/f", "user.note", "mine", 4, 0), 0);
  std::filesystem::create_symlink("real/f", "link");
  // The change goes through the link, so its target must get the new text and the link must stay
  // one.
  Set("link", "a", "2");
  EXPECT_EQ(ReadFile("real/f"), "pair a 2 2\n");
  EXPECT_EQ(Shell("stat -c '%u %g %a' real/f; readlink link").text, "1234 5678 2604\nreal/f\n");
  char note[10];
  EXPECT_EQ(getxattr("real/f", "user.note", note, sizeof note), 4);
  Set("new", "a", "1");
  EXPECT_EQ(Shell("stat -c %a new").text, "640\n");
}

TEST_F(Files, OfUsersAreReachedThroughNoLink) {
  std::filesystem::create_directories("home/conf");
  Shell("chown -R 1234:5678 home");
  WriteFile("secret", "pair a 1 1\n");
  std::filesystem::create_symlink("../secret", "home/link");
  const axo_file::safe::Folder home("home");
  // The link leads out of the folder. For a plain path it would be followed, as in the test above.
  EXPECT_THAT(Caught([&] { Pairs::Config(home, "link", true).Get<Pair>()->First(); }), testing::StartsWith("file"));
  const auto pairs = Pairs::Config(home, "conf/new", true).Get<Pair>();
  pairs->Create("a");
  pairs->Post();
  // The new file takes its owner and group from "home/conf" and not from the process that made it.
  EXPECT_EQ(Shell("stat -c '%u %g' home/conf/new").text, "1234 5678\n");
  EXPECT_TRUE(Pairs::Config(home, "conf/new", false).Get<Pair>()->Find("a"));
}

TEST_F(Files, AreFoundInAFolderThatWasDeletedAndMadeAgain) {
  // The second round has a new folder under the old name. What is cached from the first, with the
  // value "1", must not be taken for its text.
  for (const std::string value : {"1", "2"}) {
    WriteFile("again/f", "pair a " + value + " 1\n");
    const auto pairs = Pairs::Config(axo_file::safe::Folder("again"), "f", false).Get<Pair>();
    ASSERT_TRUE(pairs->Find("a"));
    pairs->Create("b");
    pairs->Post();
    EXPECT_THAT(ReadFile("again/f"), testing::StartsWith("pair a " + value));
    std::filesystem::remove_all("again");
  }
}

TEST_F(Files, StandAsTheyWereWhenTheDiskIsFull) {
  // Mounts in a namespace of its own, made private, don't show in the rest of the system. Without
  // the right to do so the test is skipped.
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) GTEST_SKIP();
  std::filesystem::create_directories("disk");
  ASSERT_EQ(mount("tmpfs", "disk", "tmpfs", 0, "size=64k"), 0);
  const std::string before = "pair a 1 1\n# " + std::string(20'000, 'x') + "\n";
  WriteFile("disk/f", before);
  const std::string long_pair = "pair a 1 1\npair b 1 " + std::string(9'000, '1') + "\n";
  WriteFile("disk/g", long_pair);
  const auto pairs = Pairs::Get<Pair>("disk/g", false);
  pairs->Find("b");
  pairs->Delete();
  Shell("dd if=/dev/zero of=disk/fill bs=4k");
  // "g" needs its 9,021 bytes back, and the full disk has no room for a second copy. The short
  // text that replaced it has kept the old room, and PutBack writes there.
  axo_job::Rollback();
  EXPECT_EQ(ReadFile("disk/g"), long_pair);

  EXPECT_EQ(Caught([] { Set("disk/f", "a", "2"); }), "file write");
  EXPECT_EQ(ReadFile("disk/f"), before);
  // The copy that didn't fit must be gone as well.
  EXPECT_EQ(Shell("ls -A disk").text, "f\nfill\ng\n");

  // A file that is mounted by itself is written in place.
  WriteFile("mounted", "");
  ASSERT_EQ(mount("disk/f", "mounted", nullptr, MS_BIND, nullptr), 0);
  // The hidden copy lies outside the full disk and succeeds, but it can't be renamed onto a mount.
  // Written in place, two values of 9,000 bytes outgrow the file's room, so the old text must be
  // put back.
  EXPECT_EQ(Caught([] { Set("mounted", "a", std::string(9'000, '2')); }), "file write");
  EXPECT_EQ(ReadFile("mounted"), before);
  std::filesystem::remove("disk/fill");
  Set("mounted", "a", "2");
  // Read by its other name, to show that the mounted file itself was written and not replaced.
  EXPECT_EQ(ReadFile("disk/f"), str::Replace(before, "1 1", "2 2"));
  umount2("mounted", MNT_DETACH);
  umount2("disk", MNT_DETACH);
}

}  // namespace
