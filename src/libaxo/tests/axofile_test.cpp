/*
 * Checks the functions that work on plain paths: cutting and resolving paths, reading and writing
 * whole files, listing, copying, moving and removing trees, temporary entries, locks and rights.
 * The tests share one working folder, so most use names of their own. Results are read back
 * through testkit or std::filesystem where possible, so that the library isn't only compared with
 * itself. Failures are told apart by the object word of the Fail. Some expectations depend on
 * whether the tests run as root, and those for a second disk are skipped without /dev/shm.
 */
#include <kit/testkit.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

namespace fs = std::filesystem;
using testkit::ReadFile;
using testkit::WorkDir;
using testkit::WriteFile;

namespace {

// The object word of the error that a step ends with.
std::string Error(const std::function<void()>& step) {
  // An empty string means that no Fail was thrown; other exceptions pass through to the test.
  try {
    step();
  } catch (const axo_file::Fail& e) {
    return e.object();
  }
  return "";
}

// With `true` the entry itself is looked at, so for a link this isn't the mode of its target.
int Mode(const std::string& path) {
  return axo_file::Info(path, true).GetAttrs().mode();
}

TEST(Path, IsJoinedAndCut) {
  // Repeated slashes shrink to one and the last one goes, but "." and ".." stay: if x were a link,
  // "x/.." would not be the folder that x stands in.
  for (const auto& [path, good] : std::map<std::string, std::string>{
           {"", ""}, {"/", "/"}, {"//", "/"}, {"a//b///c/", "a/b/c"}, {"./x/../y", "./x/../y"}, {"a//", "a"}})
    EXPECT_EQ(axo_file::GoodPath(path), good);
  EXPECT_EQ(axo_file::ConcatPath("/var/", "/www/"), "/var/www");
  EXPECT_EQ(axo_file::ConcatPath("", "x"), "x");
  EXPECT_EQ(axo_file::ConcatPath("/", ""), "/");
  // The first argument is the number of parts. An empty part adds no slash.
  EXPECT_EQ(axo_file::ConcatNPath(4, "a", "", "b/", "c"), "a/b/c");
  // The cut is at the last slash, so a path that ends in one has an empty name, and an entry of
  // the root has an empty folder.
  EXPECT_EQ(axo_file::SplitPath("/etc"), std::make_pair(std::string(), std::string("etc")));
  EXPECT_EQ(axo_file::SplitPath("a/b/"), std::make_pair(std::string("a/b"), std::string()));
}

TEST(Path, IsResolvedAsFarAsItExists) {
  fs::create_directories("home/u/real");
  fs::create_directories("home/user2");
  fs::create_directory_symlink("home", "link");
  fs::create_symlink(WorkDir() + "/outside", "home/u/dangling");
  fs::create_directory_symlink(WorkDir() + "/home/user2", "home/u/other");
  // "link" and "u" exist and are resolved; "none/x" doesn't and is added as it stands.
  EXPECT_EQ(axo_file::RealPath("link/u/none/x"), WorkDir() + "/home/u/none/x");
  // Nothing of this path exists, so even its ".." is left alone.
  EXPECT_EQ(axo_file::RealPath("/none/../x"), "/none/../x");
  EXPECT_EQ(axo_file::RealPath(""), WorkDir());

  // A child has to lie strictly below, so the folder itself doesn't count, nor does "home/user2",
  // which merely begins with the same letters. A ".." after a missing part is refused even where
  // it would stay inside, while "..." and "a..b" are ordinary names. Links count by where they
  // lead, dangling ones too.
  const std::map<std::string, bool> below = {
      {"home/u", false},         {"home/user2", false},      {"home/u/real", true},
      {"link/u/new", true},      {"home/u/new/../x", false}, {"home/u/new/..", false},
      {"home/u/.../a..b", true}, {"home/u/dangling", false}, {"home/u/dangling/x", false},
      {"home/u/other/x", false}};
  for (const auto& [path, child] : below) EXPECT_EQ(axo_file::IsChild("home/u", path), child) << path;
  EXPECT_TRUE(axo_file::IsChild("/", "home"));
}

TEST(Path, OfAProgramIsFoundInTheOrderOfFolders) {
  const std::string path = axo_env::GetEnv("PATH");
  WriteFile("bin/house-program", "");
  WriteFile("also/house-program", "");
  // Both folders hold the program, and the one named last is expected. The blanks around that
  // entry must not end up in the result. The old value is put back below, since the environment
  // belongs to the whole process.
  axo_env::SetEnv("PATH", WorkDir() + "/bin:: " + WorkDir() + "/also ");
  EXPECT_EQ(axo_file::GetFullPath("house-program"), WorkDir() + "/also/house-program");
  EXPECT_EQ(axo_file::GetFullPath("house-nothing"), "");
  axo_env::SetEnv("PATH", path);
}

TEST(WholeFile, IsReadAndWritten) {
  axo_file::Write("text", "one");
  fs::create_symlink("text", "text.link");
  // Write follows the link: the text lands in "text" and the link stays a link.
  axo_file::Write("text.link", "two");
  axo_file::Append("text", "three");
  EXPECT_EQ(axo_file::Read("text"), "twothree");
  EXPECT_TRUE(fs::is_symlink("text.link"));
  axo_file::Truncate("text", 3);
  EXPECT_EQ(axo_file::Read("text"), "two");
  // Reading a folder gives nothing and is no error, whereas a missing file is one for Read and not
  // for ReadE.
  EXPECT_EQ(axo_file::Read("."), "");
  EXPECT_GT(axo_file::Read("/proc/self/maps").size(), 4096u);  // its size is 0
  EXPECT_EQ(axo_file::ReadE("none"), "");

  const axo_file::Attrs attrs(0644);
  axo_file::Create("new", "text", &attrs);
  EXPECT_EQ(Mode("new"), 0644);
  fs::create_symlink("nowhere", "dangling");
  // Create refuses a name that is taken, even by a dangling link. /dev/full takes an open but no
  // data, and /proc/self/mem opens but can't be read at its start, so these two reach the errors
  // after the open.
  const std::vector<std::pair<std::string, std::function<void()>>> failures = {
      {"open_w", [] { axo_file::Create("new", "other"); }},    {"open_w", [] { axo_file::Create("dangling", ""); }},
      {"open_w", [] { axo_file::Write("none/text", ""); }},    {"open_r", [] { axo_file::Read("none"); }},
      {"write", [] { axo_file::Write("/dev/full", "text"); }}, {"read", [] { axo_file::Read("/proc/self/mem"); }},
      {"truncate", [] { axo_file::Truncate("none", 0); }}};
  for (const auto& [word, step] : failures) EXPECT_EQ(Error(step), word);
  EXPECT_EQ(ReadFile("new"), "text");
}

TEST(WholeFile, IsReplacedByANewOne) {
  const axo_file::Attrs readable(0644);
  // One path has a folder in it and the other has none, so both ways of finding the place for the
  // new file are taken.
  for (const std::string path : {"alone", "folder/file"}) {
    WriteFile(path, "old");
    // The second name keeps hold of the old file. That it still reads "old" shows that the path
    // got a new file and the old one wasn't written over.
    fs::create_hard_link(path, "before");
    axo_file::Replace(path, "new", &readable);
    EXPECT_EQ(ReadFile(path) + ", " + ReadFile("before"), "new, old");
    EXPECT_EQ(Mode(path), 0644);
    // Without attributes the new file is open to its owner alone; the 0644 of its predecessor
    // isn't taken over.
    axo_file::Replace(path, "secret");
    EXPECT_EQ(Mode(path), 0600);
    fs::remove("before");
  }
  EXPECT_EQ(std::distance(fs::directory_iterator("folder"), {}), 1);  // nothing else stays
}

TEST(Info, TellsWhatStandsThere) {
  WriteFile("program", "1234");
  fs::create_symlink("nowhere", "astray");
  chmod("program", 04755);
  const axo_file::Info info("program");
  EXPECT_TRUE(info.IsFile() && info.IsExecutable() && !info.IsMissed());
  EXPECT_EQ(info.Size(), 4);
  EXPECT_EQ(info.GetAttrs().mode(), 04755);
  EXPECT_TRUE(axo_file::Info("astray", true).IsLink());
  // With `false` the link is followed, and its missing target is an error.
  EXPECT_EQ(Error([] { axo_file::Info("astray", false); }), "stat");
  // A path that goes through a file counts as missing too, not just one whose last name isn't
  // there.
  EXPECT_TRUE(axo_file::Info("program/x", axo_file::IgnoreMissed).IsMissed());
  EXPECT_TRUE(axo_file::Info(-1).IsMissed());
  EXPECT_THROW(axo_file::Info().Size(), axo_err::AssertError);
  // Every disk numbers its files anew: these are 1 or 2 on most.
  EXPECT_FALSE(axo_file::Info("/proc").IsSame(axo_file::Info("/sys")));
}

TEST(Dir, ListsNames) {
  for (const char* name : {"list/a.conf", "list/aconf", "list/b.conf"}) WriteFile(name, "");
  StringSet names;
  // The doubled slash is cut, so the full names come out as "list/a.conf". "aconf" lacks the dot
  // and is left out.
  for (axo_file::Dir dir("list//"); dir.Read();)
    if (dir.HasExt(".conf")) names.insert(dir.FullName());
  EXPECT_EQ(names, (StringSet{"list/a.conf", "list/b.conf"}));
  EXPECT_FALSE(axo_file::Dir("none", axo_file::IgnoreMissed).Read());
  EXPECT_EQ(Error([] { axo_file::Dir("none"); }), "open_folder");
}

TEST(Copy, TakesTreesWithLinksAndRights) {
  WriteFile("tree/sub/file", "text");
  WriteFile("tree/empty", "");
  WriteFile("victim", "safe");
  fs::create_symlink("../victim", "tree/link");
  chmod("tree/sub", 0710);
  chmod("tree/sub/file", 04640);
  mkfifo("tree/pipe", 0600);
  fs::create_directories("copy/sub");
  // The target holds a link where the source has a file. Writing through it would empty "victim".
  fs::create_symlink("../victim", "copy/empty");
  chmod("copy", 0701);
  // -1 and NoId leave mode and owner as they are, so only the group is set.
  const axo_file::Attrs group(-1, axo_file::Attrs::NoId, 12);
  axo_file::Copy("tree", "copy", &group);
  EXPECT_EQ(ReadFile("copy/sub/file"), "text");
  EXPECT_EQ(Mode("copy/sub/file"), 04640);
  EXPECT_EQ(Mode("copy"), 0701);  // it was there before
  EXPECT_EQ(fs::read_symlink("copy/link"), "../victim");
  EXPECT_TRUE(axo_file::Info("copy/empty", true).IsFile());  // replaced, not written through
  EXPECT_EQ(ReadFile("victim"), "safe");
  EXPECT_FALSE(axo_file::Exists("copy/pipe"));
  // Without root the group can't be given away; the copy still succeeds and the entries keep the
  // group of the process.
  for (const char* name : {"copy/sub/file", "copy/link"})
    EXPECT_EQ(axo_file::Info(name, true).Group(), geteuid() == 0 ? 12 : getegid()) << name;

  // Files are replaced by a second copy, but a link that is already there is an error.
  EXPECT_EQ(Error([] { axo_file::Copy("tree", "copy"); }), "symlink_exists");
  // A tree copied into itself would keep meeting its own copy, so this is refused before anything
  // is done. The same goes for Move.
  EXPECT_EQ(Error([] { axo_file::Copy("tree", "tree/sub/tree"); }), "copy");
  EXPECT_EQ(Error([] { axo_file::Move("tree", "tree/sub/tree"); }), "copy");
  EXPECT_EQ(Error([] { axo_file::Copy("victim", "victim"); }), "open_w");
  EXPECT_EQ(Error([] { axo_file::Copy("none", "copy"); }), "stat");
  EXPECT_EQ(ReadFile("victim"), "safe");
}

// A machine's disk is mostly air.
TEST(Copy, LeavesHolesOut) {
  // With an empty tail the file ends in a hole, so the copy must get its full length without a
  // last write.
  for (const std::string tail : {"", "end"}) {
    WriteFile("disk", "begin");
    axo_file::Truncate("disk", 5000000);
    axo_file::Append("disk", "middle");
    axo_file::Truncate("disk", 9000000);
    axo_file::Append("disk", tail);
    fs::remove("copy of disk");
    axo_file::CopyFile("disk", "copy of disk");
    EXPECT_EQ(ReadFile("copy of disk"), ReadFile("disk"));
    struct stat copy;
    EXPECT_EQ(stat("copy of disk", &copy), 0);
    // st_blocks counts units of 512 bytes, so 2000 of them are about 1 MB, while the file is 9 MB
    // long with a few bytes of text in it.
    EXPECT_LT(copy.st_blocks, 2000);
  }
}

TEST(Move, LosesNothingOnTheWayToAnotherDisk) {
  const std::string other = "/dev/shm/panel-move-test";
  if (axo_file::Info("/dev/shm", axo_file::IgnoreMissed).IsMissed()) GTEST_SKIP() << "no other disk";
  // Clears what an earlier run may have left, as this folder lies outside the working folder.
  axo_file::Remove(other);
  WriteFile("moving/file", "text");
  mkfifo("moving/pipe", 0640);
  const int server = socket(AF_UNIX, SOCK_STREAM, 0);
  // bind() makes the entry, and it stays when the socket is closed.
  sockaddr_un address{AF_UNIX, "moving/socket"};
  EXPECT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  close(server);
  // A time far in the past shows whether the copy on the other disk keeps it or gets the present
  // one.
  fs::last_write_time("moving/file", fs::file_time_type::clock::now() - std::chrono::hours(100));
  const auto time = axo_file::Info("moving/file").Time();
  axo_file::Move("moving", other);
  EXPECT_FALSE(axo_file::Exists("moving"));
  EXPECT_EQ(ReadFile(other + "/file"), "text");
  EXPECT_EQ(axo_file::Info(other + "/file").Time(), time);
  EXPECT_TRUE(fs::is_fifo(other + "/pipe"));
  EXPECT_TRUE(fs::is_socket(other + "/socket"));
  EXPECT_EQ(Mode(other + "/pipe"), 0640);
  axo_file::Remove(other);
}

TEST(Remove, OutlastsWhoStillWritesThere) {
  for (int turn = 0; turn < 5; ++turn) {
    axo_file::MkDir("busy/sessions");
    // The 1000 old files keep the removal busy while the writer adds new ones, so the folder can
    // be filled again after it was emptied and before it is deleted. Remove has to go over it
    // again.
    for (int file = 0; file < 1000; ++file) axo_file::Write("busy/sessions/old" + str::Str(file), "");
    // The writer ends as soon as a file can't be opened, which is when the folder is gone. The
    // jthread is joined at the end of each turn, before the next one makes the folder again.
    const std::jthread writer([] {
      for (int file = 0; file < 5000 && std::ofstream("busy/sessions/" + str::Str(file)); ++file)
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    });
    EXPECT_EQ(Error([] { axo_file::Remove("busy"); }), "");
  }
}

TEST(Remove, LeavesWhatLinksLeadTo) {
  WriteFile("kept/file", "");
  WriteFile("gone/deep/er/file", "");
  fs::create_directory_symlink("../kept", "gone/link");
  fs::create_directory_symlink("kept", "keptlink");
  axo_file::Remove("gone");
  // With the slash at its end the path would lead through the link into "kept"; only the link may
  // go.
  axo_file::Remove("keptlink/");
  axo_file::Remove("none");
  EXPECT_FALSE(axo_file::Exists("gone") || axo_file::Exists("keptlink"));
  EXPECT_TRUE(axo_file::Exists("kept/file"));
  EXPECT_EQ(Error([] { axo_file::RemoveFile("kept"); }), "remove");
  fs::create_directory("kept/below");
  // The path means "kept" itself, and the call is refused with nothing deleted.
  EXPECT_EQ(Error([] { axo_file::Remove("kept/below/.."); }), "delete");
  EXPECT_TRUE(axo_file::Exists("kept/file"));
}

TEST(MkDir, MakesTheParentsToo) {
  const axo_file::Attrs attrs(0710);
  // Every folder that is made on the way gets the attributes, not just the last.
  axo_file::MkDir("m/n/o", &attrs);
  EXPECT_EQ(Mode("m"), 0710);
  EXPECT_EQ(Mode("m/n/o"), 0710);
  axo_file::MkDir("m/n");
  WriteFile("m/file", "");
  EXPECT_EQ(Error([] { axo_file::MkDir("m/file"); }), "mkdir_not_folder_exists");
  EXPECT_EQ(Error([] { axo_file::MkDir("m/x/.."); }), "mkdir");
}

TEST(Tmp, GoesUnlessItIsKept) {
  std::string file, folder, kept;
  {
    const axo_file::Tmp tmp("tmp");
    const axo_file::TmpDir dir("tmp");
    axo_file::Tmp stays("tmp");
    stays.keep = true;
    file = tmp.path;
    folder = dir.path;
    kept = stays.path;
    // The folder goes together with what was put into it.
    WriteFile(folder + "/file", "");
    EXPECT_EQ(Mode(file), 0600);
  }
  EXPECT_FALSE(axo_file::Exists(file) || axo_file::Exists(folder));
  EXPECT_TRUE(axo_file::Exists(kept));
  EXPECT_EQ(Error([] { axo_file::Tmp("none/tmp"); }), "tmp_file");
}

TEST(Lock, KeepsOthersOut) {
  WriteFile("lock", "before");
  axo_file::Lock ours, theirs;
  ours.DoLock("lock", false);
  EXPECT_EQ(ours.Read(), "before");
  // `false` asks for a shared lock, which both can hold. The exclusive one below fails because of
  // ours, and the failed try also leaves `theirs` without the lock it had.
  EXPECT_TRUE(theirs.TryLock("lock", false));
  EXPECT_FALSE(theirs.TryLock("lock", true));
  EXPECT_FALSE(theirs);
  ours.Write("123").Append("4");
  EXPECT_EQ(ReadFile("lock"), "1234");
  EXPECT_EQ(Error([&] { theirs.DoLockWithTimeout("lock", true, 0, 1); }), "lock");
  // The handle keeps the opened file alive, and the lock with it, after `ours` has let go. `ours`
  // itself can't write any more.
  const ResHandle held = ours.GetResHandle();
  ours.Release();
  EXPECT_FALSE(theirs.TryLock("lock", true));
  EXPECT_THROW(ours.Write(""), axo_err::AssertError);
}

TEST(Lock, BelongsToTheFileThatStandsThereNow) {
  axo_file::Lock old, next;
  old.DoLock("moved.lock", true);
  std::thread waiting([&] { next.DoLock("moved.lock", true); });
  // Lets the thread start waiting on the first file. It is woken with a lock on a file that no
  // longer has the name, so it must open the path again; reading "new" proves that it did.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  axo_file::Remove("moved.lock");
  WriteFile("moved.lock", "new");
  old.Release();
  waiting.join();
  EXPECT_EQ(next.Read(), "new");
  EXPECT_FALSE(old.TryLock("moved.lock", true));
}

TEST(Attrs, SafeSetTouchesOnlyTheTree) {
  WriteFile("users/site/page", "");
  WriteFile("passwd", "");
  chmod("passwd", 0600);
  // A second name for a file from outside the tree: its mode would change with that of "hard", so
  // SafeSet passes over it.
  fs::create_hard_link("passwd", "users/hard");
  fs::create_symlink("../passwd", "users/soft");
  mkfifo("users/pipe", 0600);
  axo_file::Attrs(0750, 33).SafeSet("users", true);
  EXPECT_EQ(Mode("passwd"), 0600);
  EXPECT_EQ(Mode("users/pipe"), 0750);
  EXPECT_EQ(Mode("users/site/page"), 0750);
  // Only root can give files away; otherwise the owner stays and the call still succeeds.
  EXPECT_EQ(axo_file::Info("users/site/page").Owner(), geteuid() == 0 ? 33 : geteuid());
  axo_file::Attrs(0640).SafeSet("users/pipe");  // doesn't wait for a writer
  // A link given as the path itself is refused, not followed.
  EXPECT_EQ(Error([] { axo_file::Attrs(0777).SafeSet("users/soft"); }), "open_r");
  axo_file::Attrs(0700).Set("users/site", true);
  EXPECT_EQ(Mode("users/site/page"), 0700);
}

}  // namespace
