#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axoproc/tree.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <random>

#include "kit/testkit.h"

using axo_task::GetInfo;
using axo_task::IsRuning;
using axo_task::LongTask;
using testing::HasSubstr;
using testing::Not;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

constexpr int kNow = axo_task::Now | axo_task::Reenter;
constexpr int kRestart = axo_task::Now | axo_task::Restart;
constexpr int kAtCommit = axo_task::AtCommit | axo_task::Reenter;

/// A task's program; it may write to out/.
std::string Program(const std::string& name, const std::string& script) {
  WriteFile("sbin/" + name, "#!/bin/sh\n" + script + "\n");
  chmod(("sbin/" + name).c_str(), 0755);
  return "sbin/" + name;
}

bool Soon(const std::function<bool()>& condition, int seconds = 20) {
  for (int tries = seconds * 50; tries; --tries) {
    if (condition()) return true;
    axo_proc::Sleep(20);
  }
  return condition();
}

/// The runners of this test's installation. A runner's child has its name too until it becomes the task's program; it
/// is left out, because a signal meant for it could reach the program.
std::vector<axo_proc::Pid_t> Runners() {
  std::vector<axo_proc::Pid_t> runners;
  axo_proc::List("jobrunner", runners, true);
  std::erase_if(runners, [](axo_proc::Pid_t pid) {
    const std::string parent = axo_proc::ToString(axo_proc::ReadStat(pid).parent);
    std::error_code gone;
    return axo_file::ReadE("/proc/" + parent + "/comm") == "jobrunner\n" ||
           std::filesystem::read_symlink("/proc/" + axo_proc::ToString(pid) + "/cwd", gone) != testkit::WorkDir();
  });
  return runners;
}

/// An installation of its own, with the real runner.
class LongTaskTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    for (const char* folder : {"bin", "sbin", "tmp", "etc"}) axo_file::MkDir(folder);
    axo_file::CopyFile(testkit::PanelDir() + "/bin/launcher", "bin/launcher");
    axo_file::MkLink(testkit::PanelDir() + "/lib", "lib");
    axo_file::MkLink("../bin/launcher", "sbin/jobrunner");
  }
  void TearDown() override {
    EXPECT_TRUE(Soon([] { return Runners().empty(); }));
  }
  void SetUp() override {
    for (const char* folder : {"var", "out"}) {
      axo_file::Remove(folder);
      axo_file::MkDir(folder);
    }
  }
};

int Runner(const std::string& arguments) {
  return testkit::Shell("sbin/jobrunner " + arguments).code;
}

int Mode(const std::string& path) {
  struct stat info;
  return stat(path.c_str(), &info) ? -1 : static_cast<int>(info.st_mode & 07777);
}

}  // namespace

TEST_F(LongTaskTest, RunsItsProgramAndTellsHowItEnded) {
  WriteFile("etc/debug.conf", "*.* 9\n");
  const std::string show = Program("show.sh", R"(
    for a; do echo "<$a>"; done >out/args; echo "$SECRET,$AXO_LT_PID,$PWD" >out/env
    stat -L -c %F /dev/stdin >>out/env; (ls /proc/$$/fd >out/fds); wc -l <out/fds >>out/env
    echo trouble; echo more >&2; exit $1)");
  for (const std::string code : {"0", "3"}) {
    LongTask(show, code, "q").SetParams({code, "", "a b", "--option"}).SetEnv("SECRET", "tell-nobody").Start(kNow);
    EXPECT_TRUE(IsRuning(show, code, "q"));
    EXPECT_EQ(Mode("var/run/q/show." + code), 0600);
    ASSERT_TRUE(Soon([&] { return !IsRuning(show, code, "q"); }));
    EXPECT_EQ(ReadFile("out/args"), "<" + code + ">\n<a b>\n<--option>\n");
    EXPECT_EQ(ReadFile("out/env"), "tell-nobody,dummy," + testkit::WorkDir() + "\ncharacter special file\n4\n");
  }
  EXPECT_THAT(GetInfo(show, "0", "q"), testing::ElementsAre(testing::Pair("status", "OK")));
  EXPECT_THAT(ReadFile("var/longtask.success"), testing::MatchesRegex("....-..-.. ..:..:..\\.... q/show.0\n"));
  auto failed = GetInfo(show, "3", "q");
  EXPECT_EQ(failed["status"], "ERR");
  EXPECT_EQ(failed["result"], "trouble\nmore");
  EXPECT_FALSE(failed["enddate"].empty());
  EXPECT_FALSE(failed.contains("pid"));
  EXPECT_EQ(Mode("var/run/q/show.3"), 0600);
  EXPECT_THAT(ReadFile("var/longtask.log"), testing::AllOf(HasSubstr("show.3"), Not(HasSubstr("tell-nobody"))));
  EXPECT_EQ(Runner(""), 0);
  EXPECT_EQ(testkit::Shell("ls -A var/run/q").text, "show.3\n");
  axo_file::RemoveFile("etc/debug.conf");
}

TEST_F(LongTaskTest, RunsOneAtATimeInANamedQueueThoughRunnersDie) {
  // Each program notes that it began, and whether another one was at it.
  const std::string work = Program("work.sh", R"(
    mkdir out/busy || echo "$1" >>out/overlap
    echo "$1" >>out/began; sleep 0.0$(($1 % 5)); rmdir out/busy)");
  constexpr int kTasks = 100, kStarters = 5;
  for (int starter = 0; starter < kStarters; ++starter) {
    if (fork()) continue;
    for (int i = starter; i < kTasks; i += kStarters) {
      LongTask(work, str::Str(i), "q").SetParam(str::Str(i)).Start(kNow);
    }
    _exit(0);
  }

  std::mt19937 random(4711);
  int killed = 0;
  const auto done = [&] {
    const auto runners = Runners();
    if (!runners.empty() && killed < 40 && !kill(runners[random() % runners.size()], SIGKILL)) ++killed;
    Runner("");  // the regular look after all queues
    return waitpid(-1, nullptr, WNOHANG) < 0 && testkit::Shell("grep -rlE '^status=(PRE|RUN)' var/run/q").text.empty();
  };
  EXPECT_TRUE(Soon(done, 120));
  EXPECT_GT(killed, 10);

  EXPECT_FALSE(axo_file::Exists("out/overlap"));
  EXPECT_EQ(testkit::Shell("sort out/began | uniq -d").text, "");
  const std::string began = "\n" + ReadFile("out/began");
  int died = 0;
  for (int i = 0; i < kTasks; ++i) {
    if (GetInfo(work, str::Str(i), "q")["status"] == "ERR") {
      ++died;
    } else {
      EXPECT_THAT(began, HasSubstr("\n" + str::Str(i) + "\n"));
    }
  }
  EXPECT_LE(died, killed);
}

TEST_F(LongTaskTest, IsKnownAsSoonAsItIsStarted) {
  const std::string nap = Program("nap.sh", "sleep 1");
  for (int i = 0; i < 50; ++i) {
    LongTask(nap, str::Str(i), "").Start(kNow);
    ASSERT_TRUE(IsRuning(nap, str::Str(i), "")) << i;
  }
  EXPECT_TRUE(Soon([&] { return testkit::Shell("ls var/run").text.empty(); }));
  EXPECT_EQ(testkit::Shell("wc -l <var/longtask.success").text, "50\n");
}

TEST_F(LongTaskTest, StartsWithTheTransactionOrNotAtAll) {
  const std::string note = Program("note.sh", "echo \"$1\" >>out/note");
  LongTask(note, "1", "").SetParam("undone").Start(kAtCommit);
  axo_job::Rollback();
  LongTask task(note, "2", "");
  task.SetParam("done").Start(kAtCommit);
  task.SetParam("too late");
  EXPECT_FALSE(IsRuning(note, "2", ""));
  axo_job::Commit();
  EXPECT_TRUE(IsRuning(note, "2", ""));
  EXPECT_TRUE(Soon([&] { return !IsRuning(note, "2", ""); }));
  EXPECT_EQ(ReadFile("out/note"), "done\n");
}

TEST_F(LongTaskTest, IsNotLostWhenNoRunnerCanStart) {
  const std::string note = Program("note.sh", "echo \"$1\" >>out/note");
  axo_file::Move("sbin/jobrunner", "sbin/away");
  EXPECT_THROW(LongTask(note, "now", "").Start(kNow), axo_err::Error);
  EXPECT_FALSE(IsRuning(note, "now", ""));
  LongTask(note, "committed", "").SetParam("done").Start(kAtCommit);
  axo_job::Commit();
  axo_file::Move("sbin/away", "sbin/jobrunner");
  EXPECT_TRUE(IsRuning(note, "committed", ""));
  EXPECT_EQ(Runner(""), 0);
  EXPECT_TRUE(Soon([&] { return !IsRuning(note, "committed", ""); }));
  EXPECT_EQ(ReadFile("out/note"), "done\n");
}

TEST_F(LongTaskTest, IsReplacedByARestartAndKeptByAReentry) {
  const std::string slow = Program("slow.sh", R"(
    echo "$1" >>out/began; sleep "$2" & echo $! >out/pid.new; mv out/pid.new out/pid; wait; echo "$1" >>out/ended)");
  LongTask(slow, "1", "q").SetParams({"first", "60"}).Start(kNow);
  ASSERT_TRUE(Soon([] { return axo_file::Exists("out/pid"); }));
  const auto first = axo_proc::FromString(ReadFile("out/pid"));
  LongTask(slow, "1", "q").SetParams({"ignored", "0"}).Start(kNow);
  LongTask(slow, "2", "q").SetParams({"next", "0"}).Start(kNow);
  EXPECT_EQ(GetInfo(slow, "1", "q")["status"], "RUN");
  EXPECT_EQ(GetInfo(slow, "2", "q")["status"], "PRE");

  LongTask(slow, "1", "q").SetParams({"second", "0"}).Start(kRestart);
  EXPECT_FALSE(axo_proc::Exists(first));  // what the program had started is gone too
  EXPECT_TRUE(Soon([&] { return !IsRuning(slow, "1", "q") && !IsRuning(slow, "2", "q"); }));
  EXPECT_EQ(testkit::Shell("sort out/began").text, "first\nnext\nsecond\n");
  EXPECT_EQ(testkit::Shell("sort out/ended").text, "next\nsecond\n");
  EXPECT_TRUE(Soon([] { return testkit::Shell("ls -A tmp var/run/q").text == "tmp:\n\nvar/run/q:\n"; }));
}

TEST_F(LongTaskTest, IsStoppedByKill) {
  const std::string slow = Program("slow.sh", "echo >out/began; sleep 60");
  LongTask(slow, "1", "q").Start(kNow);
  ASSERT_TRUE(Soon([] { return axo_file::Exists("out/began"); }));
  LongTask(slow, "2", "q").SetParam("p").Start(kNow);
  axo_task::Kill(slow, "2", "q", 1);
  axo_task::Kill(slow, "1", "q", 1);
  EXPECT_TRUE(Soon([&] { return !IsRuning(slow, "1", "q"); }));
  EXPECT_EQ(GetInfo(slow, "1", "q")["status"], "ERR");
  EXPECT_EQ(GetInfo(slow, "2", "q")["status"], "ERR");
  EXPECT_THAT(ReadFile("var/run/q/slow.2"), testing::EndsWith("\n[params]\np"));
}

TEST_F(LongTaskTest, WaitsForWhatItDependsOn) {
  const std::string note = Program("note.sh", "sleep 0.3; echo \"$1\" >>out/note; exit $2");
  const std::string after = Program("after.sh", "echo after >>out/note");
  for (const std::string code : {"0", "1"}) {
    LongTask(note, code, "").SetParams({code, code}).Start(kNow);
    LongTask(after, code, "").SetDepend("note." + code).SetDepend("gone").Start(kNow);
  }
  EXPECT_TRUE(Soon([&] { return !IsRuning(after, "0", "") && !IsRuning(after, "1", ""); }));
  EXPECT_EQ(testkit::Shell("sort out/note").text, "0\n1\nafter\n");
  EXPECT_EQ(GetInfo(after, "1", "")["status"], "SKIP");
  EXPECT_EQ(GetInfo(after, "1", "")["result"], "Was skipped because of note.1");
}

TEST_F(LongTaskTest, MayBeAProgramCalledByHand) {
  const std::string nap = Program("nap.sh", "sleep 0.3; echo nap >>out/order");
  LongTask(nap, "1", "q").Start(kNow);
  ASSERT_TRUE(Soon([&] { return GetInfo(nap, "1", "q")["status"] == "RUN"; }));
  const pid_t pid = fork();
  if (!pid) {
    char program[] = "sbin/tool", argument[] = "x";
    char* argv[] = {program, argument, nullptr};
    axo_task::Emulate(2, argv, "7", "q", "panel");
    // This is the child; its parent has become the runner.
    testkit::Shell("echo work >>out/order; sleep 0.5; cp var/run/q/tool.7 out/state; cp var/run/q/.state out/queue");
    printf("said by hand\n");
    fflush(stdout);
    _exit(5);
  }
  ASSERT_TRUE(Soon([] { return GetInfo("sbin/tool", "7", "q")["status"] == "RUN"; }));
  LongTask(nap, "2", "q").Start(kNow);
  int status = 0;
  waitpid(pid, &status, 0);
  EXPECT_EQ(WEXITSTATUS(status), 5);
  EXPECT_THAT(ReadFile("out/state"), testing::MatchesRegex("status=RUN\ncreated=.*\nrealname=sbin/tool\nstartdate=.*\n"
                                                           "pid=[0-9]+\nmanager=panel\n\\[params\\]\nx"));
  EXPECT_EQ(ReadFile("out/queue"), "tool.7");
  EXPECT_EQ(GetInfo("sbin/tool", "7", "q")["status"], "ERR");
  EXPECT_EQ(GetInfo("sbin/tool", "7", "q")["result"], "said by hand");
  EXPECT_TRUE(Soon([&] { return !IsRuning(nap, "2", "q"); }));
  EXPECT_EQ(ReadFile("out/order"), "nap\nwork\nnap\n");
}

TEST_F(LongTaskTest, IsWaitedFor) {
  const std::string end = Program("end.sh", "sleep 0.3; printf 'status=OK\\n'; exit $1");
  EXPECT_EQ(Runner("--wait --timeout 1 q/never"), 1);
  EXPECT_FALSE(axo_file::Exists("var/run/q/never"));
  for (const int code : {0, 1}) {
    axo_proc::Execute waiting("sbin/jobrunner --wait --timeout 20 q/end." + str::Str(code), 0);
    waiting.Run();
    ASSERT_TRUE(Soon([&] { return axo_file::Exists("var/run/q/end." + str::Str(code)); }));
    LongTask(end, str::Str(code), "q").SetParam(str::Str(code)).Start(kNow);
    EXPECT_EQ(waiting.Result(), code);
  }
}

TEST_F(LongTaskTest, LearnsHowItEndedThoughItsCallerIgnoresChildren) {
  const std::string fail = Program("fail.sh", "exit 3");
  axo_file::MkDir("var/run");
  WriteFile("var/run/fail", "status=PRE\nrealname=" + fail);
  EXPECT_EQ(testkit::Shell("trap '' CHLD; exec sbin/jobrunner var/run/fail").code, 0);
  EXPECT_EQ(GetInfo(fail, "", "")["status"], "ERR");
}

TEST_F(LongTaskTest, RefusesWhatWouldRunAsSomethingElse) {
  const struct {
    const char* what;
    std::function<void()> start;
  } cases[] = {
      {"a section for a parameter", [] { LongTask("p", "", "").SetParams({"[environment]", "A=b"}).Start(kNow); }},
      {"a second parameter", [] { LongTask("p", "", "").SetParam("a\n--option").Start(kNow); }},
      {"a second variable", [] { LongTask("p", "", "").SetEnv("A", "b\nLD_PRELOAD=x").Start(kNow); }},
      {"a way out by the id", [] { LongTask("p", "/../../../etc/x", "").Start(kNow); }},
      {"two names in the queue's list", [] { LongTask("p", "a\nb", "q").Start(kNow); }},
      {"a way out by the queue", [] { IsRuning("p", "", "../../etc"); }}};
  for (const auto& c : cases) EXPECT_THROW(c.start(), axo_err::Value) << c.what;

  Program("mine.sh", "echo >out/ran");
  for (const std::string name : {"open", "strange"}) WriteFile("var/run/" + name, "status=PRE\nrealname=sbin/mine.sh");
  chmod("var/run/open", 0666);
  ASSERT_EQ(chown("var/run/strange", 65534, 65534), 0);
  EXPECT_EQ(Runner(""), 0);
  EXPECT_EQ(Runner("var/run/open"), 1);
  EXPECT_EQ(Runner("var/run/strange"), 1);
  EXPECT_EQ(Runner("/etc/passwd"), 1);
  EXPECT_FALSE(axo_file::Exists("out/ran"));
}

TEST_F(LongTaskTest, SweepRecordsTheDeadAndClearsTheOld) {
  const std::string dead = "status=ERR\n[result]\nLongtask process was killed or died";
  const struct {
    std::string name, text, age;
    std::string after;
  } cases[] = {{"died", "status=RUN\npid=999999", "1 day ago", dead},
               {"old", "status=ERR", "31 days ago", ""},
               {".new.x", "status=PRE", "31 days ago", ""},
               {"rebooted", "status=RUN\npid=1", "2020-01-01", dead},
               {"recent", "status=ERR", "29 days ago", "status=ERR"}};
  for (const auto& c : cases) {
    WriteFile("var/run/q/" + c.name, c.text);
    testkit::Shell("touch -d '" + c.age + "' var/run/q/" + c.name);
  }
  WriteFile("var/run/q/.state", "died\nsucceeded");
  testkit::Shell("mkdir var/run/left var/run/fresh; touch -d '31 days ago' var/run/left");
  ASSERT_EQ(mkfifo("var/run/q/pipe", 0600), 0);  // nobody writes to it, so nobody may wait for it
  EXPECT_EQ(Runner(""), 0);
  for (const auto& c : cases) {
    EXPECT_EQ(axo_file::ReadE("var/run/q/" + c.name), c.after) << c.name;
  }
  EXPECT_EQ(testkit::Shell("ls -A var/run/q").text, "died\npipe\nrebooted\nrecent\n");
  EXPECT_TRUE(axo_file::Exists("var/run/fresh") && !axo_file::Exists("var/run/left"));
}
