#include "kit/system.h"

#include <fcntl.h>
#include <sched.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <thread>
#include <vector>

#include "kit/sweeper.h"

namespace {

std::unique_ptr<testkit::System> shared;

// No shell reads anything else in them than themselves.
constexpr char PlainLetters[] = " %+,-./0123456789:=@ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";

// What a line of shell answers, without the line end.
std::string Line(const std::string& line) {
  const auto done = testkit::Shell(line);
  if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
  return done.text.substr(0, done.text.find('\n'));
}

// unshare's only child is process 1 of the new system.
int ChildOf(int parent) {
  const std::string id = std::to_string(parent);
  std::ifstream children("/proc/" + id + "/task/" + id + "/children");
  int child = -1;
  children >> child;
  return children ? child : -1;
}

// Whether systemd takes questions in there. Before it, the script that becomes it still sees this machine's files.
bool HasBus(int pid) {
  const std::string process = "/proc/" + std::to_string(pid);
  std::string name;
  return std::ifstream(process + "/comm") >> name && name == "systemd" &&
         access((process + "/root/run/dbus/system_bus_socket").c_str(), F_OK) == 0;
}

}  // namespace

namespace testkit {

std::string System::Obstacle() {
  static const std::string obstacle = [] {
    if (geteuid() != 0) return std::string("not root");
    if (ControlGroup().empty()) return std::string("control groups can't be made here");
    const auto tried = Shell("unshare -m -n -p -f -u -i -C --kill-child mount --make-rprivate /");
    return tried.code == 0 ? "" : "name spaces are not allowed here: " + tried.text;
  }();
  return obstacle;
}

System::System(const Packages& packages) {
  const std::string script = SourceDir() + "/tests/kit/system.sh";
  std::string layer;
  if (!packages.installed.empty() || !packages.offered.empty())
    // ./run gives each server nftables. This machine may never have seen it.
    layer = Line(Quote(script) + " layer " + Quote(packages.installed + " nftables") + " " + Quote(packages.offered));
  // Systems that share a control group see each other's processes in a unit of the same name.
  group_ = Line("mktemp -d " + ControlGroup() + "/system.XXXXXX");
  const std::string members = group_ + "/cgroup.procs", log = WorkDir() + "/system.log";
  top_ = fork();
  if (top_ == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (write(open(members.c_str(), O_WRONLY | O_CLOEXEC), "0", 1) != 1) _exit(126);
    dup2(open("/dev/null", O_RDWR | O_CLOEXEC), 0);
    dup2(open(log.c_str(), O_CREAT | O_WRONLY | O_TRUNC | O_CLOEXEC, 0600), 1);
    dup2(1, 2);
    execlp("unshare", "unshare", "-m", "-n", "-p", "-f", "-u", "-i", "-C", "--kill-child", script.c_str(), "boot",
           layer.c_str(), WorkDir().c_str(), nullptr);
    _exit(127);
  }
  const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(5);
  while (std::chrono::steady_clock::now() < limit && waitpid(top_, nullptr, WNOHANG) == 0) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    if (pid_ <= 0) pid_ = ChildOf(top_);
    // Each question costs a tenth of the start itself, so the one that waits for its end is the only one.
    if (pid_ <= 0 || !HasBus(pid_)) continue;
    const std::string state =
        Shell("nsenter -t " + std::to_string(pid_) + " -m -p -r timeout 60 systemctl is-system-running --wait").text;
    if (!state.starts_with("running") && !state.starts_with("degraded")) continue;
    spaces_ = static_cast<int>(syscall(SYS_pidfd_open, pid_, 0));
    return;
  }
  Stop();
  throw std::runtime_error("the test system did not start: " + ReadFile(log));
}

System::~System() {
  Stop();
}

void System::Stop() {
  if (spaces_ >= 0) close(spaces_);
  if (pid_ > 0) kill(pid_, SIGKILL);
  if (top_ > 0) {
    if (pid_ <= 0) kill(top_, SIGKILL);
    waitpid(top_, nullptr, 0);
  }
  Shell("find " + Quote(group_) + " -depth -type d -exec rmdir {} +");
}

// Tests run many thousand lines in here, and what starts a program costs more than most of these do. So the name spaces
// are entered without one, and no shell starts for a program's name and plain words.
Output System::Run(const std::string& line, const std::string& folder, unsigned seconds) const {
  std::vector<std::string> words = {"/bin/bash", "-c", line};
  if (line.find_first_not_of(PlainLetters) == line.npos && line.find('/') < line.find_first_of(" =")) {
    std::istringstream in(line);
    words.assign(std::istream_iterator<std::string>(in), {});
  }
  std::vector<char*> args;
  for (std::string& word : words) args.push_back(word.data());
  args.push_back(nullptr);

  int pipe[2] = {-1, -1};
  const int own = open("/proc/self/ns/pid", O_RDONLY | O_CLOEXEC);
  // Into its name space of processes one is born. The child enters the others by itself.
  if (own < 0 || pipe2(pipe, O_CLOEXEC) != 0 || setns(spaces_, CLONE_NEWPID) != 0)
    throw std::runtime_error("the test system can't be entered");
  const pid_t child = vfork();
  if (child < 0) throw std::runtime_error("no process for the test system");
  if (child == 0) {
    alarm(seconds);
    // A test may have closed its input, and its number is one of ours then. So that comes last.
    if (setns(spaces_, CLONE_NEWNS | CLONE_NEWNET | CLONE_NEWUTS | CLONE_NEWIPC | CLONE_NEWCGROUP) == 0 &&
        dup2(pipe[1], 1) == 1 && dup2(pipe[1], 2) == 2 && (close(0), open("/dev/null", O_RDONLY)) == 0 &&
        chdir(folder.c_str()) == 0)
      execv(args[0], args.data());
    perror(args[0]);
    _exit(127);
  }
  setns(own, CLONE_NEWPID);
  close(own);
  close(pipe[1]);
  Output out;
  char piece[4096];
  for (ssize_t n; (n = TEMP_FAILURE_RETRY(read(pipe[0], piece, sizeof piece))) > 0;)
    out.text.append(piece, static_cast<size_t>(n));
  close(pipe[0]);
  int status = 0;
  TEMP_FAILURE_RETRY(waitpid(child, &status, 0));
  out.code = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return out;
}

void System::Reboot() const {
  const auto done =
      Run("systemctl list-units -t service --plain --no-legend | cut -d' ' -f1 | grep -vE '^(systemd-|dbus)' |"
          "xargs systemctl stop; systemctl reset-failed; systemctl restart multi-user.target");
  if (done.code != 0) throw std::runtime_error("the test system did not start again: " + done.text);
}

bool SystemTest::Boot(const Packages& packages) {
  if (System::Obstacle().empty()) shared = std::make_unique<System>(packages);
  return shared != nullptr;
}

void SystemTest::TearDownTestSuite() {
  shared.reset();
}

void SystemTest::SetUp() {
  if (!System::Obstacle().empty()) GTEST_SKIP() << System::Obstacle();
  ASSERT_TRUE(shared) << "the system of these tests did not start";
}

System& SystemTest::system() {
  return *shared;
}

}  // namespace testkit
