#include "kit/system.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <thread>

namespace {

std::unique_ptr<testkit::System> shared;

// unshare's only child is process 1 of the new system.
int ChildOf(int parent) {
  const std::string id = std::to_string(parent);
  std::ifstream children("/proc/" + id + "/task/" + id + "/children");
  int child = -1;
  children >> child;
  return children ? child : -1;
}

}  // namespace

namespace testkit {

std::string System::Obstacle() {
  static const std::string obstacle = [] {
    if (geteuid() != 0) return std::string("not root");
    const auto tried = Shell("unshare -m -n -p -f -u -i -C --kill-child mount --make-rprivate /");
    return tried.code == 0 ? "" : "name spaces are not allowed here: " + tried.text;
  }();
  return obstacle;
}

System::System() {
  std::string folder = "/tmp/panel-system.XXXXXX";
  if (!mkdtemp(folder.data())) throw std::runtime_error("no temporary folder");
  root_ = folder;
  const std::string script = SourceDir() + "/tests/kit/enter.sh";
  top_ = fork();
  if (top_ == 0) {
    const int null = open("/dev/null", O_RDWR);
    const int log = open((root_ + ".log").c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
    dup2(null, 0);
    dup2(log, 1);
    dup2(log, 2);
    execlp("unshare", "unshare", "-m", "-n", "-p", "-f", "-u", "-i", "-C", "--kill-child", "bash", script.c_str(),
           root_.c_str(), WorkDir().c_str(), nullptr);
    _exit(127);
  }
  for (int i = 0; i < 300; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    if (pid_ <= 0) pid_ = ChildOf(top_);
    if (pid_ <= 0) continue;
    const std::string state =
        Shell("nsenter -t " + std::to_string(pid_) + " -m -p -r systemctl is-system-running").text;
    if (state.starts_with("running") || state.starts_with("degraded")) return;
  }
  const std::string log = ReadFile(root_ + ".log");
  Stop();
  throw std::runtime_error("the test system did not start: " + log);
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
  std::error_code ignored;
  std::filesystem::remove(root_, ignored);
  std::filesystem::remove(root_ + ".log", ignored);
}

Output System::Run(const std::string& line) const {
  return Shell("nsenter -t " + std::to_string(pid_) + " -m -n -p -u -i -C -r -w bash -c " +
               Quote("cd " + Quote(WorkDir()) + " && " + line) + " </dev/null");
}

void SystemTest::SetUpTestSuite() {
  if (System::Obstacle().empty()) shared = std::make_unique<System>();
}

void SystemTest::TearDownTestSuite() {
  shared.reset();
}

void SystemTest::SetUp() {
  if (!shared) GTEST_SKIP() << System::Obstacle();
}

System& SystemTest::system() {
  return *shared;
}

}  // namespace testkit
