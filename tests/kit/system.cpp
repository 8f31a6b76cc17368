#include "kit/system.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <thread>

#include "kit/sweeper.h"

namespace {

std::unique_ptr<testkit::System> shared;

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
  const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(2);
  while (std::chrono::steady_clock::now() < limit && waitpid(top_, nullptr, WNOHANG) == 0) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    if (pid_ <= 0) pid_ = ChildOf(top_);
    // Each question costs a tenth of the start itself, so the one that waits for its end is the only one.
    if (pid_ <= 0 || !HasBus(pid_)) continue;
    const std::string state =
        Shell("nsenter -t " + std::to_string(pid_) + " -m -p -r timeout 60 systemctl is-system-running --wait").text;
    if (state.starts_with("running") || state.starts_with("degraded")) return;
  }
  Stop();
  throw std::runtime_error("the test system did not start: " + ReadFile(log));
}

System::~System() {
  Stop();
}

void System::Stop() {
  if (pid_ > 0) kill(pid_, SIGKILL);
  if (top_ > 0) {
    if (pid_ <= 0) kill(top_, SIGKILL);
    waitpid(top_, nullptr, 0);
  }
  Shell("find " + Quote(group_) + " -depth -type d -exec rmdir {} +");
}

Output System::Run(const std::string& line) const {
  return Shell("nsenter -t " + std::to_string(pid_) + " -m -n -p -u -i -C -r -w bash -c " +
               Quote("cd " + Quote(WorkDir()) + " && " + line) + " </dev/null");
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
