/*
 * Checks that file jobs either take full effect at a commit or leave no trace at a rollback. A job
 * is made with a bare `new` and belongs to its thread from then on; axo_job::Commit or Rollback
 * ends all of them. One table of changes is run under several conditions: undisturbed, short of
 * inodes, on a full disk, stopped at each step, and on an overlay. A text snapshot of both disks
 * is compared before and after. The tests at the end use jobs that only take notes, to pin down
 * the order of calls.
 */
#include <dlfcn.h>
#include <fcntl.h>
#include <kit/testkit.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axojob/end.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axothread_state.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <thread>

namespace fs = std::filesystem;
namespace safe = axo_job::safe;
using axo_file::safe::Folder;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {
// When it comes to 0 the thread is asked to stop.
thread_local int stepsToStop = 0;
}  // namespace

// Stands before the library's own and sees every step that a thread can be stopped at.
void axo_thread::SetStateC(const char* word) {
  // A count of 3 passes two calls and asks for the stop at the third. The request is made before
  // the real function runs, so that one already finds it. At 0 the counting is off, so the stop is
  // asked for once.
  if (stepsToStop && --stepsToStop == 0) axo_thread::FailIt("request");
  // RTLD_NEXT finds the definition that comes after this one, and the string is the mangled name
  // of this very function. Another signature would need another string here.
  static const auto real = reinterpret_cast<void (*)(const char*)>(dlsym(RTLD_NEXT, "_ZN10axo_thread9SetStateCEPKc"));
  real(word);
}

namespace {

// A unit of work as a request runs it.
bool Succeeds(const std::function<void()>& work) {
  // Other exceptions pass through, so a job that throws something else isn't taken for an ordinary
  // failure.
  try {
    work();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

// Everything about a tree that a rollback has to bring back, one line for each entry.
std::string Snapshot(const fs::path& root) {
  // Folders are listed in no fixed order, so the lines are sorted to make two snapshots
  // comparable.
  std::set<std::string> lines;
  for (const auto& entry : fs::recursive_directory_iterator(root)) {
    struct stat status;
    // lstat and the iterator don't follow links, so a link counts by its own mode, owner and
    // target. Times and groups aren't compared, nor is the root folder itself.
    lstat(entry.path().c_str(), &status);
    std::string line = entry.path().lexically_relative(root).string() + " " + std::to_string(status.st_mode) + " " +
                       std::to_string(status.st_uid);
    if (entry.is_symlink())
      line += " " + fs::read_symlink(entry.path()).string();
    else if (entry.is_regular_file())
      line += " " + ReadFile(entry.path());
    lines.insert(line);
  }
  std::string all;
  for (const auto& line : lines) all += line + "\n";
  return all;
}

struct Change {
  const char* name;
  // Makes one or more jobs and neither commits nor rolls back; that is left to the test. Both
  // paths are without a slash at the end.
  std::function<void(const std::string& root, const std::string& other)> make;
  const char* there;    // what stands below the root after a commit
  // "-" stands for no such entry, as no change makes a file of that name.
  const char* missing;  // and what doesn't
};

const axo_file::Attrs closed(0700);

const Change changes[] = {
    {"a new file", [](auto& r, auto&) { new axo_job::CreateFile(r + "/site/new.txt", "new"); }, "site/new.txt", "-"},
    {"a file for a file", [](auto& r, auto&) { new axo_job::CreateFile(r + "/site/index.html", "new"); },
     "site/index.html", "-"},
    {"a file for a folder", [](auto& r, auto&) { new axo_job::CreateFile(r + "/site/conf", "new"); }, "site/conf",
     "site/conf/a.conf"},
    {"a file for a link", [](auto& r, auto&) { new axo_job::CreateFile(r + "/site/home", "new"); }, "site/home", "-"},
    {"a folder for a folder", [](auto& r, auto&) { new axo_job::CreateDir(r + "/site/conf", &closed); }, "site/conf",
     "site/conf/a.conf"},
    {"a folder with its parents", [](auto& r, auto&) { new axo_job::CreateDir(r + "/x/y/z"); }, "x/y/z", "-"},
    {"a link for a folder", [](auto& r, auto&) { new axo_job::SymLink("../home", r + "/site/conf"); }, "site/conf/user",
     "site/conf/a.conf"},
    {"no folder", [](auto& r, auto&) { new axo_job::RemoveFile(r + "/site"); }, "home", "site"},
    {"a copy for a link to a folder", [](auto& r, auto&) { new axo_job::CopyFile(r + "/update", r + "/site/home"); },
     "site/home/conf/c.conf", "site/home/user"},
    {"a copy of nothing", [](auto& r, auto&) { new axo_job::CopyFile(r + "/none", r + "/site/index.html"); }, "site",
     "site/index.html"},
    {"a moved file", [](auto& r, auto&) { new axo_job::MoveFile(r + "/update/new.html", r + "/site/index.html"); },
     "site/index.html", "update/new.html"},
    {"a merged folder", [](auto& r, auto&) { new axo_job::MoveFile(r + "/update", r + "/site"); }, "site/conf/c.conf",
     "update"},
    {"a folder merged into its parent", [](auto& r, auto&) { new axo_job::MoveFile(r + "/site/conf", r + "/site"); },
     "site/a.conf", "site/conf/a.conf"},
    {"a folder moved onto a file", [](auto& r, auto&) { new axo_job::MoveFile(r + "/update", r + "/site/index.html"); },
     "site/index.html/conf/b.conf", "update"},
    {"a folder merged from another disk", [](auto& r, auto& o) { new axo_job::MoveFile(o + "/update", r + "/site"); },
     "site/conf/c.conf", "update/x"},
    {"a folder moved from another disk", [](auto& r, auto& o) { new axo_job::MoveFile(o + "/update", r + "/a/b"); },
     "a/b/pipe", "-"},
    {"a file moved from another disk",
     [](auto& r, auto& o) { new axo_job::MoveFile(o + "/update/new.html", r + "/site/index.html"); }, "site/index.html",
     "-"},
    {"a folder moved to another disk", [](auto& r, auto& o) { new axo_job::MoveFile(r + "/site", o + "/update/conf"); },
     "home", "site"},
    {"nothing moved", [](auto& r, auto&) { new axo_job::MoveFile(r + "/none", r + "/site/index.html"); },
     "site/index.html", "none"},
    {"a new folder with files in it",
     [](auto& r, auto&) {
       // Several jobs follow each other on the same paths, so a rollback must undo them from the
       // last to the first. The note is written past the jobs and has to vanish with the new
       // folder.
       new axo_job::CreateDir(r + "/site/conf");
       new axo_job::CreateFile(r + "/site/conf/a.conf", "new");
       axo_file::Write(r + "/site/conf/note", "not a job's");
       new axo_job::RemoveFile(r + "/site/conf/a.conf");
       new axo_job::MoveFile(r + "/update", r + "/site");
     },
     "site/conf/note", "site/conf/a.conf"},

    {"names as long as the system takes them",
     [](auto& r, auto&) {
       const Folder site(r + "/site");
       // 255 characters is the limit for one name, so what is set aside can't get a name made by
       // adding to this one. Each of the jobs below meets the entry that the one before left
       // there.
       const std::string name(255, 'n');
       new axo_job::CreateFile(r + "/site/" + name, "one");
       new axo_job::MoveFile(r + "/update/new.html", r + "/site/" + name);
       new safe::CreateFile(site, name, "two");
       new safe::MoveFile(site, "index.html", site, name);
     },
     "site/conf", "site/index.html"},

    {"safe: a file for a folder", [](auto& r, auto&) { new safe::CreateFile(Folder(r + "/site"), "conf", "new"); },
     "site/conf", "site/conf/a.conf"},
    {"safe: a folder for a link", [](auto& r, auto&) { new safe::CreateDir(Folder(r + "/site"), "home", closed); },
     "site/home", "site/home/user"},
    {"safe: links for files",
     [](auto& r, auto&) {
       // The folder is a local that is gone before the jobs end, so they can't rely on a reference
       // to it.
       const Folder site(r + "/site");
       new safe::SymLink(site, "index.html", "conf/a.conf");
       new safe::HardLink(Folder(r + "/update").GetFile("new.html"), site, "");
     },
     "site/new.html", "-"},
    {"safe: no folder", [](auto& r, auto&) { new safe::RemoveFile(Folder(r), "site"); }, "home", "site"},
    {"safe: a copy for a folder",
     [](auto& r, auto& o) { new safe::CopyFile(Folder(o), "update", Folder(r + "/site"), "conf"); },
     "site/conf/new.html", "site/conf/a.conf"},
    {"safe: a moved file",
     [](auto& r, auto&) { new safe::MoveFile(Folder(r + "/update"), "new.html", Folder(r + "/site"), "index.html"); },
     "site/index.html", "update/new.html"},
    {"safe: a merged folder", [](auto& r, auto&) { new safe::MoveFile(Folder(r), "update", Folder(r), "site"); },
     "site/conf/c.conf", "update"},
    {"safe: a folder merged from another disk",
     [](auto& r, auto& o) { new safe::MoveFile(Folder(o), "update", Folder(r), "site"); }, "site/pipe", "-"},
    {"safe: a folder from another disk for a file",
     [](auto& r, auto& o) { new safe::MoveFile(Folder(o), "update", Folder(r + "/site"), "index.html"); },
     "site/index.html/new.html", "-"},
    {"safe: a file moved from another disk",
     [](auto& r, auto& o) { new safe::MoveFile(Folder(o + "/update"), "new.html", Folder(r + "/site"), ""); },
     "site/new.html", "-"},
};

// Two small disks of its own, so that they can be full.
class FileJob : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // In a mount namespace of its own, and with mounts made private, the disks don't show up in
    // the rest of the system and vanish with the process.
    if (unshare(CLONE_NEWNS) == 0) mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
  }

  void SetUp() override {
    for (const auto& disk : {root, other}) {
      fs::create_directories(disk);
      // Each disk has 2 MB and 200 inodes, few enough for the tests below to use up. Without the
      // right to mount, the test is skipped.
      if (mount("tmpfs", disk.c_str(), "tmpfs", 0, "size=2m,nr_inodes=200") != 0) GTEST_SKIP() << "needs root";
    }
    // Both disks get the same "update" tree, so a change can take it from either one. The owner,
    // the modes and the pipe are there because a move across disks has to carry them over by
    // itself.
    for (const auto& disk : {root, other}) {
      WriteFile(disk + "/update/conf/b.conf", "new b");
      WriteFile(disk + "/update/conf/c.conf", "new c");
      WriteFile(disk + "/update/new.html", std::string(20000, 'n'));
      chmod((disk + "/update").c_str(), 0700);
      chown((disk + "/update/new.html").c_str(), 33, 33);
      mkfifo((disk + "/update/pipe").c_str(), 0640);
    }
    WriteFile(root + "/site/index.html", std::string(30000, 'i'));
    WriteFile(root + "/site/conf/a.conf", "a");
    WriteFile(root + "/site/conf/b.conf", "b");
    WriteFile(root + "/home/user/mail", "mail");
    fs::create_directory_symlink("../home", root + "/site/home");
    fs::create_symlink("nowhere", root + "/site/dangling");
    chmod((root + "/site/conf").c_str(), 0750);
    // Taken last, when the trees are complete; a rollback is measured against it.
    before = Snapshot(root) + Snapshot(other);
  }

  void TearDown() override {
    // MNT_DETACH takes the disk away even if something on it is still open, so the next SetUp can
    // mount at the same place.
    umount2(root.c_str(), MNT_DETACH);
    umount2(other.c_str(), MNT_DETACH);
  }

  struct statvfs Status() const {
    struct statvfs status;
    statvfs(root.c_str(), &status);
    return status;
  }

  void Remount(const std::string& options) const {
    ASSERT_EQ(mount("tmpfs", root.c_str(), "tmpfs", MS_REMOUNT, options.c_str()), 0) << options;
  }

  const std::string root = testkit::WorkDir() + "/root";
  const std::string other = testkit::WorkDir() + "/other";
  std::string before;
};

TEST_F(FileJob, ComesAndGoesWithItsRequest) {
  // A rollback has to restore the disks, so all changes run on the same ones, and a trace left by
  // one would show at once.
  for (const auto& change : changes) {
    SCOPED_TRACE(change.name);
    change.make(root, other);
    axo_job::Rollback();
    ASSERT_EQ(Snapshot(root) + Snapshot(other), before);
  }
  for (const auto& change : changes) {
    SCOPED_TRACE(change.name);
    change.make(root, other);
    axo_job::Commit();
    const std::string after = Snapshot(root) + Snapshot(other);
    // Entries that were set aside carry "todelete" in their names, and after the commit none may
    // be left.
    EXPECT_EQ(after.find("todelete"), std::string::npos) << after;
    EXPECT_TRUE(axo_file::Exists(root + "/" + change.there));
    EXPECT_FALSE(axo_file::Exists(root + "/" + change.missing));
    // A commit can't be undone, so the next change gets new disks.
    TearDown();
    SetUp();
  }
}

// It can hold millions of files, and others wait for the locks of the request that deletes it.
TEST_F(FileJob, EmptiesAFolderWhenTheLocksAreGone) {
  new axo_job::RemoveFile(root + "/site");
  new safe::RemoveFile(Folder(root), "update");
  std::string meanwhile;
  // The callback runs inside Commit. There the removed files still exist under other names, and by
  // the time Commit returns they are gone.
  axo_job::AfterAllJobs([&] { meanwhile = Snapshot(root); });
  axo_job::Commit();
  EXPECT_NE(meanwhile.find("a.conf"), std::string::npos) << meanwhile;
  EXPECT_NE(meanwhile.find("new.html"), std::string::npos) << meanwhile;
  EXPECT_EQ(Snapshot(root).find("todelete"), std::string::npos) << Snapshot(root);

  // One that was made in vain can have been filled by its owner meanwhile.
  new safe::CreateDir(Folder(root), "vain", axo_file::Attrs(0755));
  WriteFile(root + "/vain/his.txt", "");
  // A rollback keeps the same order: the new folder, with the file that was put into it, is still
  // whole in the callback and gone afterwards.
  axo_job::AfterAllJobs([&] { meanwhile = Snapshot(root); });
  axo_job::Rollback();
  EXPECT_NE(meanwhile.find("his.txt"), std::string::npos) << meanwhile;
  EXPECT_EQ(Snapshot(root).find("vain"), std::string::npos) << Snapshot(root);
}

// With each further file that the disk takes, another step is the one that fails.
TEST_F(FileJob, LeavesNothingBehindWhateverStepFails) {
  int failed = 0;
  for (const auto& change : changes) {
    for (int room = 0; room < 12; ++room) {
      // The limit becomes the inodes in use plus `room`. With 30 in use and room for 2 it is 32,
      // so the third new entry fails.
      Remount("nr_inodes=" + std::to_string(Status().f_files - Status().f_ffree + room));
      failed += !Succeeds([&] { change.make(root, other); });
      // Runs while the disk is still tight, so undoing must get by without room for new entries.
      // It also runs when the change went through.
      axo_job::Rollback();
      Remount("nr_inodes=200");
      ASSERT_EQ(Snapshot(root) + Snapshot(other), before) << change.name << " with room for " << room;
    }
  }
  // Makes sure that the limits were really met; if no change failed, the comparisons above would
  // prove little.
  EXPECT_GT(failed, 20);
}

TEST_F(FileJob, LeavesNothingBehindOnAFullDisk) {
  int failed = 0;
  for (const auto& change : changes) {
    for (size_t pages = 0; pages < 10; ++pages) {
      const int fill = open((root + "/fill").c_str(), O_CREAT | O_WRONLY, 0600);
      // Takes up all free blocks except `pages`, so a change can write that many before the disk
      // is full.
      ASSERT_EQ(posix_fallocate(fill, 0, (Status().f_bfree - pages) * Status().f_bsize), 0);
      close(fill);
      failed += !Succeeds([&] { change.make(root, other); });
      axo_job::Rollback();
      // The filler goes after the rollback, which therefore has to work on the full disk, and
      // before the snapshot, in which it would show.
      fs::remove(root + "/fill");
      ASSERT_EQ(Snapshot(root) + Snapshot(other), before) << change.name << " with room for " << pages;
    }
  }
  EXPECT_GT(failed, 20);
}

// Runs the change in a thread that is asked to stop at that step; false when it did.
bool FinishesBefore(int step, const Change& change, const std::string& root, const std::string& other) {
  bool finished = false;
  // Jobs, state and the step counter belong to a thread, so each try gets a new one. It is joined
  // at once, which keeps the captured references valid.
  std::thread([&] {
    axo_thread::InitState("request", "start");
    stepsToStop = step;
    finished = Succeeds([&] { change.make(root, other); });
    // Set to 0 so that a count that wasn't used up can't stop the rollback.
    stepsToStop = 0;
    axo_job::Rollback();
  }).join();
  return finished;
}

TEST_F(FileJob, LeavesNothingBehindInAThreadThatIsStopped) {
  int stopped = 0;
  for (const auto& change : changes) {
    // The step grows until the change ends before it is reached. A change that passes 5 steps is
    // stopped 5 times and finishes at step 6.
    for (int step = 1; !FinishesBefore(step, change, root, other); ++step, ++stopped)
      ASSERT_EQ(Snapshot(root) + Snapshot(other), before) << change.name << " stopped at step " << step;
  }
  EXPECT_GT(stopped, 200);
}

// As on the layered disks of containers.
TEST_F(FileJob, LeavesNothingBehindWhereFoldersCannotBeRenamed) {
  const std::string layered = testkit::WorkDir() + "/layered";
  fs::create_directories(layered);
  for (const auto& change : changes) {
    int step = 0;
    do {
      // The upper layer takes up the changes and has to be on the same disk as the work folder.
      // Both are made anew for each step, so no step sees what another one left.
      fs::create_directories(other + "/layer/upper");
      fs::create_directories(other + "/layer/work");
      const std::string layers =
          "lowerdir=" + root + ",upperdir=" + other + "/layer/upper,workdir=" + other + "/layer/work";
      if (mount("overlay", layered.c_str(), "overlay", 0, layers.c_str()) != 0) GTEST_SKIP() << "no overlay";
      const std::string whole = Snapshot(layered);
      // The lower layer serves as the other disk here. Folders that come from it are what an
      // overlay may refuse to rename.
      const bool finished = FinishesBefore(++step, change, layered, root);
      // EXPECT lets the loop go on to the unmount and the cleaning; HasFailure then ends it.
      EXPECT_EQ(Snapshot(layered), whole) << change.name << " stopped at step " << step;
      umount2(layered.c_str(), MNT_DETACH);
      fs::remove_all(other + "/layer");
      if (finished) break;
    } while (!HasFailure());
  }
}

// Set aside with its target, the source would be gone with the commit.
TEST_F(FileJob, CopiesNothingOntoItself) {
  // The same place is reached by a doubled slash, through a link, by an empty name that stands for
  // the source's own, and by a target folder that holds the source.
  const std::function<void()> copies[] = {
      [&] { new axo_job::CopyFile(root + "/site/index.html", root + "/site//index.html"); },
      [&] { new axo_job::CopyFile(root + "/site/home/user", root + "/home"); },
      [&] { new safe::CopyFile(Folder(root), "site", Folder(root), ""); },
      [&] { new safe::CopyFile(Folder(root + "/site/conf"), "a.conf", Folder(root), "site"); }};
  for (const auto& copy : copies) {
    EXPECT_FALSE(Succeeds(copy));
    // The refused copy must not have left a job behind that acts at the commit.
    axo_job::Commit();
    ASSERT_EQ(Snapshot(root) + Snapshot(other), before);
  }
}

// Notes what happens to it; `body` is the rest of its constructor.
struct Noted : axo_job::Job {
  explicit Noted(const std::string& name, const std::function<void()>& body = {}) : name(name) {
    // The base is constructed first, so jobs made in the body come after this one. If the body
    // throws, C++ runs only the destructors of the base and the members, and "~" is never noted
    // for this object.
    if (body) body();
  }
  ~Noted() override { notes += "~" + name + " "; }
  void Commit() noexcept override { notes += "commit" + name + " "; }
  void Rollback() noexcept override { notes += "rollback" + name + " "; }

  std::string name;
  static inline std::string notes;
};

struct Later : axo_job::SafeJob {
  // Makes another job while the jobs are being ended, then throws. The 1 isn't a std::exception,
  // so SafeJob has to stop any kind from getting out.
  void onCommit() override {
    new Noted("L");
    throw 1;
  }
  void onRollback() override {
    new Noted("L");
    throw std::runtime_error("late");
  }
};

TEST(Job, EndsInOrder) {
  const struct {
    void (*end)();
    const char* notes;
  } cases[] = {{axo_job::Commit, "commitA ~A commitB ~B commitL ~L "},
               {axo_job::Rollback, "rollbackB ~B rollbackL ~L rollbackA ~A "}};
  for (const auto& c : cases) {
    Noted::notes.clear();
    new Noted("A");
    new Later;
    new Noted("B");
    c.end();
    // The second call finds no jobs left and adds no notes.
    c.end();
    EXPECT_EQ(Noted::notes, c.notes);
  }
}

TEST(Job, ThatFailsTakesItsOwnJobsAlong) {
  Noted::notes.clear();
  new Noted("A");
  EXPECT_FALSE(Succeeds([] {
    new Noted("B", [] {
      new Noted("C");
      throw std::runtime_error("no");
    });
  }));
  // C is rolled back at once, because the job that made it failed. A was there before and stays
  // until the commit. B never came to be, so it leaves no note.
  EXPECT_EQ(Noted::notes, "rollbackC ~C ");
  axo_job::Commit();
  EXPECT_EQ(Noted::notes, "rollbackC ~C commitA ~A ");
}

TEST(Job, IsDroppedWithItsThread) {
  Noted::notes.clear();
  std::thread([] {
    new Noted("A");
    new Noted("B");
  }).join();
  // A thread that ends without a commit or rollback only destroys its jobs, in the order in which
  // they were made.
  EXPECT_EQ(Noted::notes, "~A ~B ");
}

}  // namespace
