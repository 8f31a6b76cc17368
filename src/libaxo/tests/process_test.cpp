/*
 * Runs real child processes and checks what comes back: outputs, exit codes, and the environment,
 * user and descriptors a child starts with. Asking an Execute for Str, Result, In or Out is enough
 * to start it; Run is for cases that need the child at work first. Upper time bounds are wide, as
 * they only have to tell a wait that was cut short from a child sleeping 30 seconds. Many cases
 * end with HasChild, since a child left uncollected would disturb later ones. Environment, signals
 * and descriptors belong to the whole test process, so cases that change them put them back.
 */
#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_state.h>
#include <pty.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <thread>

#include "kit/testkit.h"

using axo_proc::Execute;
using testing::HasSubstr;

namespace {

double Seconds(const std::function<void()>& work) {
  // The steady clock keeps a change of the system time from spoiling the bounds.
  const auto began = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
}

/// Orphans are collected by process 1 when it comes to it: only running ones count.
bool GoneSoon(axo_proc::Pid_t pid) {
  // Asks at most 100 times, with a pause after each positive answer. The last line asks once more,
  // so the result is current.
  for (int tries = 100; tries && axo_proc::Exists(pid); --tries) axo_proc::Sleep(20);
  return !axo_proc::Exists(pid);
}

bool HasChild() {
  // waitpid gives 0 for a running child and a pid for a finished one, which it also collects. Only
  // ECHILD says that there is none.
  return waitpid(-1, nullptr, WNOHANG) >= 0 || errno != ECHILD;
}

// Needs the letter to write appended: with "o" it prints three million of them, far more than a
// pipe holds.
const std::string kMegabytes = "head -c 3000000 /dev/zero | tr '\\0' ";

}  // namespace

TEST(Execute, GivesWhatWasAskedForOfTheOutputs) {
  // Without flags the output is given, as with OutPipe. Two pipes give all of the output and then
  // all errors, while OutAndErr keeps the order of writing.
  const struct {
    int flags;
    std::string text;
  } cases[] = {{0, "out\nend\n"},
               {Execute::OutPipe, "out\nend\n"},
               {Execute::ErrPipe, "err\n"},
               {Execute::OutPipe | Execute::ErrPipe, "out\nend\nerr\n"},
               {Execute::OutAndErr, "out\nerr\nend\n"}};
  for (const auto& c : cases) {
    Execute child("echo out; echo err >&2; echo end; exit 3", c.flags);
    EXPECT_EQ(child.Str(), c.text) << c.flags;
    EXPECT_EQ(child.Result(), 3);
    // Asked again after the end, Str still has the text.
    EXPECT_EQ(child.Str(), c.text);
  }
  // Death by a signal gives -1, a program that cannot be started gives 1.
  EXPECT_EQ(Execute("kill -9 $$", 0).Result(), -1);
  EXPECT_EQ(Execute({"no-such-program"}, 0).Result(), 1);
  EXPECT_FALSE(HasChild());
}

TEST(Execute, AnswersWholeAndInTimeThoughAGrandchildKeepsThePipes) {
  // The sleep in the background inherits both pipes and keeps them open for 30 seconds, so waiting
  // for end of file would take too long. The end of the shell has to decide.
  Execute child("sleep 30 & echo $! >grandchild; " + kMegabytes + "o; " + kMegabytes + "e >&2; exit 4",
                Execute::OutPipe | Execute::ErrPipe);
  child.SetTimeout(2);
  EXPECT_LT(Seconds([&] { EXPECT_EQ(child.Result(), 4); }), 10);
  // Compared inside EXPECT_TRUE, since EXPECT_EQ would print megabytes on failure.
  EXPECT_TRUE(child.Str() == std::string(3000000, 'o') + std::string(3000000, 'e'));
  kill(axo_proc::FromString(testkit::ReadFile("grandchild")), SIGKILL);
  EXPECT_FALSE(HasChild());
}

TEST(Execute, KillsTheWholeFamilyWhenItsTimeIsOver) {
  // The sleep runs in a subshell. If only the outer shell died, the subshell would go on and hold
  // the pipe, so "late" and the exit code must both be missing.
  Execute child("echo begun; (sleep 30; echo late) ; echo $?", Execute::OutPipe);
  child.SetTimeout(1);
  const double took = Seconds([&] { EXPECT_EQ(child.Str(), "begun\n"); });
  EXPECT_GT(took, 1);
  EXPECT_LT(took, 10);
  EXPECT_EQ(child.Result(), -1);
  EXPECT_FALSE(HasChild());
  // A surviving sleep would now be a child of process 1. The brackets keep grep from finding its
  // own command line.
  EXPECT_EQ(Execute("ps -eo ppid,args | grep '^ *1 [s]leep 30$'", 0).Str(), "");
}

TEST(Execute, ReadersAndWritersDontWaitLongerThanItsTime) {
  Execute silent("echo begun; sleep 30", Execute::OutPipe), deaf("sleep 30", Execute::InPipe);
  std::string line;
  const double took = Seconds([&] {
    silent.SetTimeout(1);
    while (std::getline(silent.Out(), line)) EXPECT_EQ(line, "begun");
    deaf.SetTimeout(1);
    // A million bytes do not fit into the pipe and sleep reads nothing, so the write blocks until
    // the time limit ends it and the stream fails.
    EXPECT_FALSE(deaf.In() << std::string(1000000, 'x') << std::flush);
  });
  EXPECT_LT(took, 15);
  EXPECT_EQ(silent.Result(), -1);
}

TEST(Execute, AUserWhoHaltsHisProgramHoldsUpNobody) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root becomes somebody else";
  // A stopped process neither exits nor closes its output, and no time limit is set here, so
  // Execute itself has to notice and end it.
  Execute halted("echo begun; kill -STOP $$", Execute::OutPipe);
  halted.SetUser("nobody");
  EXPECT_LT(Seconds([&] { EXPECT_EQ(halted.Str(), "begun\n"); }), 30);
  EXPECT_EQ(halted.Result(), -1);
}

// Root's shell would run what it typed there.
TEST(Execute, AUsersProgramDoesNotReachTheTerminalOfRoot) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root becomes somebody else";
  int terminal = -1;
  // The new process gets a terminal of its own, so the result does not depend on whether the tests
  // were started from one.
  const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
  if (child == 0) {
    const auto reaches = [](const std::string& user) {
      return Execute("exec 2>/dev/null 3<>/dev/tty", 0).SetUser(user).Result() == 0;
    };
    // The first half proves that the probe works: without a change of user the terminal can be
    // opened. _exit keeps this copy of the process from going on with the test program.
    _exit(reaches("") && !reaches("nobody") ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  close(terminal);
}

TEST(Execute, FeedsAFilterWithMoreThanThePipesHold) {
  const std::string text(5000000, 'x');
  Execute filter({"cat"}, Execute::InPipe | Execute::OutPipe);
  // cat answers while it is being fed. Unless its output is taken in meanwhile, both pipes fill up
  // and both sides wait for each other.
  filter.In() << text << std::flush;
  // Without the end of its input cat would not finish, and Str would wait for it.
  filter.CloseIn();
  EXPECT_TRUE(filter.Str() == text);
}

TEST(Execute, EndsAChildThatWritesWithoutEnd) {
  // This output has no end, so Str must limit how much it gathers, then throw and leave no running
  // child behind.
  Execute flood({"cat", "/dev/zero"}, Execute::OutPipe);
  EXPECT_THROW(flood.Str(), axo_err::System);
  EXPECT_FALSE(flood.IsAlive());
}

TEST(Execute, SurvivesAChildThatReadsNothing) {
  Execute deaf({"true"}, Execute::InPipe);
  // The child has to be gone before the write, which then meets a pipe without a reader and raises
  // SIGPIPE. By default that would kill the test itself.
  deaf.Run();
  while (deaf.IsAlive()) axo_proc::Sleep(5);
  EXPECT_FALSE(deaf.In() << "hello" << std::flush);
  EXPECT_EQ(deaf.Result(), 0);

  signal(SIGPIPE, SIG_IGN);  // as a server does; its children must not
  // An ignored signal stays ignored across exec, so the mask is all zeros only if Execute resets
  // it.
  EXPECT_EQ(Execute("grep SigIgn /proc/self/status", 0).Str(), "SigIgn:\t0000000000000000\n");
  signal(SIGPIPE, SIG_DFL);
}

TEST(Execute, SetsUpTheChild) {
  setenv("LD_LIBRARY_PATH", "/mine", 1);
  const std::string show = "echo \"$LD_LIBRARY_PATH,$A,$STACK_RLIMIT\"; ulimit -s; pwd; cat; ls /proc/self/fd | wc -l";
  // The child must not inherit this one: the 4 counted below are its three standard streams and
  // the folder that ls is reading.
  const ResHandle other = open("/dev/null", O_RDONLY);
  // The library path is gone, the second A wins, and STACK_RLIMIT sets the stack limit without
  // showing up as a variable. cat returns at once, so the input must be empty.
  EXPECT_EQ(Execute(show, 0).SetEnv("A", "1").SetEnv("A", "2").SetEnv("STACK_RLIMIT", "-1").SetDir("/usr").Str(),
            ",2,\nunlimited\n/usr\n4\n");
  EXPECT_THAT(Execute("env", Execute::KeepLibraryPath).Str(), HasSubstr("LD_LIBRARY_PATH=/mine\n"));
  // Given as a set, the variables are all that the program sees besides PATH.
  EXPECT_EQ(Execute({"/usr/bin/env"}, 0).SetEnv({{"B", "2"}, {"A", "1"}}).Str(),
            "A=1\nB=2\nPATH=" + axo_env::GetEnv("PATH") + "\n");
  unsetenv("LD_LIBRARY_PATH");

  // id -G lists the supplementary groups, so those of root have to be given up as well.
  EXPECT_EQ(Execute("id -u; id -g; id -G", 0).SetUser("nobody").Str(), "65534\n65534\n65534\n");
  // He reads what it has in its environment, and ours can hold passwords.
  EXPECT_EQ(Execute({"/usr/bin/env"}, 0).SetUser("nobody").SetEnv("A", "1").Str(),
            "A=1\nPATH=" + axo_env::GetEnv("PATH") + "\n");
  EXPECT_EQ(Execute("pwd; cat; ls /proc/self/fd | wc -l", 0).SetUser("nobody").SetDir("/usr").Str(), "/usr\n4\n");
  const axo_file::TmpDir closed("closed");  // to all but root
  // The folder has to be entered with the rights of nobody; with root's it would open. The
  // complaint arrives as error output of the child.
  EXPECT_THAT(Execute({"true"}, Execute::ErrPipe).SetUser("nobody").SetDir(closed.path).Str(), HasSubstr("denied"));
  EXPECT_THROW(Execute("true", 0).SetUser("nobody-at-all").Result(), axo_err::Error);
}

TEST(Execute, RedirectsToTheStandardStreamsThemselves) {
  // The caller's 0 becomes the child's 1 and his 1 the child's 0.
  testkit::WriteFile("in", "text");
  const ResHandle in(dup(0)), out(dup(1));
  // The temporary handle closes its own descriptor after the statement, while the duplicate at 0
  // stays open.
  dup2(ResHandle(open("to", O_WRONLY | O_CREAT, 0600)), 0);
  dup2(ResHandle(open("in", O_RDONLY)), 1);
  int code = -1;
  {
    // These handles close 0 and 1 at the end of the block, so the saved streams can only be put
    // back after it.
    const ResHandle zero(0), one(1);
    // Two plain dup2 calls in a row would overwrite one stream before it was copied.
    code = Execute({"cat"}, 0).RedirectInTo(one).RedirectOutTo(zero).Result();
  }
  dup2(in, 0);
  dup2(out, 1);
  EXPECT_EQ(code, 0);
  EXPECT_EQ(testkit::ReadFile("to"), "text");
  // An empty handle leaves the child without a standard output.
  EXPECT_EQ(Execute("test -e /proc/$$/fd/1 || echo closed >&2", Execute::ErrPipe).RedirectOutTo({}).Str(), "closed\n");
}

TEST(Execute, StopsWithItsThread) {
  axo_proc::Pid_t pid = 0;
  bool aborted = false;
  std::thread waiting([&] {
    axo_thread::InitState("waiting", "test");
    Execute child({"sleep", "30"}, Execute::OutPipe);
    pid = child.Run().Pid();
    try {
      child.Result();
    } catch (const axo_thread::Aborted&) {
      aborted = true;
    }
  });
  while (axo_thread::GetState("waiting").Word() != "waitpid") usleep(1000);
  EXPECT_LT(Seconds([&] {
              // The thread is in waitpid by now, so the abort has to break a wait that has already
              // begun.
              axo_thread::FailIt("waiting");
              waiting.join();
            }),
            10);
  EXPECT_TRUE(aborted);
  EXPECT_FALSE(HasChild());
}

TEST(Execute, IsCutShortByAnExceptionButNotWhileItUndoes) {
  struct Undo {
    // This runs while the exception is under way. Run does not wait, so the destructor of Execute
    // has to let the command finish, or the file would be missing.
    ~Undo() { Execute("sleep 0.2; echo undone >undone", 0).Run(); }
  };
  EXPECT_LT(Seconds([] {
              try {
                Undo undo;
                // Declared after undo and so destroyed first; its sleep is killed instead of
                // waited for.
                Execute child({"sleep", "30"}, 0);
                child.Run();
                throw 1;
              } catch (int) {
              }
            }),
            10);
  EXPECT_EQ(testkit::ReadFile("undone"), "undone\n");
  EXPECT_FALSE(HasChild());
}

TEST(Execute, EscapedTextIsOneWordOfTheShell) {
  // Zero is left out because no argument can hold it.
  std::string all;
  for (int c = 1; c < 256; ++c) all += static_cast<char>(c);
  // "#" and "~" are special only at the start of a word, so each begins a text of its own.
  for (const std::string& text : {all, std::string("#no comment"), std::string("~root"), std::string("a b;c\n\nd")}) {
    EXPECT_EQ(Execute("printf '<%s>' " + axo_proc::Escape(text), 0).Str(), "<" + text + ">");
  }
  EXPECT_EQ(axo_proc::Escape("a b;c"), "a\\ b\\;c");
}

TEST(Process, KnowsWhoLivesAndEndsWhoDoesNotListen) {
  Execute child("trap '' TERM; echo ready; while :; do sleep 0.1; done", Execute::OutPipe);
  std::string line;
  // Once "ready" has come the trap is set; an earlier signal would end the shell at once.
  getline(child.Out(), line);
  EXPECT_TRUE(axo_proc::Exists(child.Pid()));
  // The second argument is the patience in seconds: this child ignores TERM, so it lives for about
  // one second until it is killed.
  const double took = Seconds([&] { axo_proc::Kill(child.Pid(), 1); });
  EXPECT_GT(took, 0.9);
  EXPECT_LT(took, 10);
  EXPECT_TRUE(GoneSoon(child.Pid()));  // not collected yet
  EXPECT_EQ(child.Result(), -1);

  Execute polite({"sleep", "30"}, 0);
  polite.Run();
  std::vector<axo_proc::Pid_t> found;
  EXPECT_TRUE(axo_proc::List("sleep", found, true));
  EXPECT_THAT(found, testing::Contains(polite.Pid()));
  // sleep obeys the first signal, so Kill must return before its 3 seconds are over.
  EXPECT_LT(Seconds([&] { axo_proc::Kill(polite.Pid(), 3); }), 2.9);
  // For kill() 0 and -1 mean groups of processes, so passing them on could report a process that
  // does not exist.
  EXPECT_FALSE(axo_proc::Exists(0));
  EXPECT_FALSE(axo_proc::Exists(-1));
  EXPECT_FALSE(axo_proc::Exists("no such name"));
}

TEST(Process, RunsOnceUnderAName) {
  axo_file::MkDir("var");
  // The second round shows that the name is free again once the first holder is destroyed.
  for (int round = 0; round < 2; ++round) {
    axo_proc::SingleInstance only("tool");
    EXPECT_EQ(testkit::ReadFile("var/tool.pid"), axo_proc::ToString(getpid()));
    EXPECT_THROW(axo_proc::SingleInstance("tool"), axo_err::Exists);
  }
  EXPECT_FALSE(axo_file::Exists("var/tool.pid"));
}

TEST(Process, FindsTheCallersPaths) {
  setenv("ORIGWD", "/srv/x", 1);
  EXPECT_EQ(GetArgPath("a/b"), "/srv/x/a/b");
  EXPECT_EQ(GetArgPath("/a"), "/a");
  unsetenv("ORIGWD");
  // Without ORIGWD a relative path has no base, which is an error; absolute paths do not need it.
  EXPECT_THROW(GetArgPath("a"), axo_err::Error);
}

TEST(ResHandle, ClosesWithItsLastCopy) {
  axo_proc::Pipe pipe;
  ResHandle end = pipe.move_read_side();
  EXPECT_FALSE(pipe.read_side());
  // The bare number lets fcntl ask the system about the descriptor after the handles have let go
  // of it.
  const int fd = end;
  ResHandle copy = end;
  end.Close();
  // Closing one handle leaves the descriptor open for its copy; only the assignment below drops
  // the last one.
  EXPECT_EQ(fcntl(fd, F_GETFD), 0);
  copy = ResHandle::BadHandle;
  EXPECT_EQ(fcntl(fd, F_GETFD), -1);
  EXPECT_EQ(copy, -1);
  // A bad handle can be compared, but it throws when converted, so it cannot slip into a system
  // call as -1.
  EXPECT_THROW(static_cast<int>(copy), std::invalid_argument);
}

TEST(Process, ClosesAllDescriptorsButTheKeptOnes) {
  // Done in a child because CloseFiles would otherwise take away the descriptors of the test
  // program.
  const pid_t child = fork();
  if (!child) {
    // Fills the low numbers without gaps, so that 5, 700 and 1900 are really open before the call.
    for (int i = 0; i < 2000; ++i) dup(0);
    axo_proc::CloseFiles({0, 5, 700});
    // F_GETFD gives 0 for an open duplicate and -1 for a closed number. The kept ones are checked
    // together with closed neighbours such as 699 and 6.
    _exit(fcntl(0, F_GETFD) || fcntl(5, F_GETFD) || fcntl(700, F_GETFD) || fcntl(1, F_GETFD) != -1 ||
          fcntl(6, F_GETFD) != -1 || fcntl(699, F_GETFD) != -1 || fcntl(1900, F_GETFD) != -1);
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}
