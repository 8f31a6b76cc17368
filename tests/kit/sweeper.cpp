#include "kit/sweeper.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>

namespace fs = std::filesystem;

namespace testkit {
namespace {

std::string control_group;

// Below the one in which the test was started.
std::string MakeGroup(const std::string& name) {
  for (const std::string root : {"/sys/fs/cgroup/unified", "/sys/fs/cgroup"}) {
    if (!fs::exists(root + "/cgroup.procs")) continue;
    std::string line;
    for (std::ifstream groups("/proc/self/cgroup"); std::getline(groups, line);) {
      std::error_code failed;
      const std::string group = root + line.substr(line.rfind(':') + 1) + "/" + name;
      if (line.starts_with("0::") && fs::create_directory(group, failed)) return group;
    }
  }
  return "";
}

void Write(const std::string& path, const std::string& text) {
  std::ofstream(path) << text;
}

// The groups below go first. One is busy until the last process in it has gone.
bool RemoveGroup(const fs::path& group) {
  std::error_code failed;
  for (const auto& entry : fs::directory_iterator(group, failed))
    if (entry.is_directory(failed)) RemoveGroup(entry.path());
  return rmdir(group.c_str()) == 0 || errno == ENOENT;
}

[[noreturn]] void Sweep(int program, const std::string& folder) {
  // Nobody who reads the program's output waits for us.
  const int null = open("/dev/null", O_RDWR);
  for (const int stream : {0, 1, 2}) dup2(null, stream);
  dup2(program, 3);
  close_range(4, ~0u, 0);
  pollfd end{3, POLLIN, 0};
  while (poll(&end, 1, -1) != 1) {
  }
  if (!control_group.empty()) {
    Write(control_group + "/cgroup.kill", "1");
    for (int tries = 0; tries < 3000 && !RemoveGroup(control_group); ++tries) usleep(20'000);
  }
  std::error_code ignored;
  fs::current_path("/", ignored);
  fs::remove_all(folder, ignored);
  _exit(0);
}

}  // namespace

const std::string& ControlGroup() {
  return control_group;
}

void SweepAtEnd(const std::string& folder) {
  const int program = static_cast<int>(syscall(SYS_pidfd_open, getpid(), 0));
  if (program < 0) throw std::runtime_error("no descriptor of this process");
  control_group = MakeGroup(fs::path(folder).filename());
  // No child of the program, for tests wait for theirs, and out of reach of a signal to its process group.
  const pid_t between = fork();
  if (between == 0) {
    setsid();
    if (fork() == 0) Sweep(program, folder);
    _exit(0);
  }
  waitpid(between, nullptr, 0);
  close(program);
  if (!control_group.empty()) Write(control_group + "/cgroup.procs", "0");
}

}  // namespace testkit
