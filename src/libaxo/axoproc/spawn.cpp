#include "spawn.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace axo_proc {

namespace {

axo_log::Module logger("proc", "core");

/// What the new process works with. It shares the memory of this one until it becomes the program, and this one stands
/// still for so long: system calls are all that may happen there, and what it writes here can be read afterwards.
struct Plan {
  const Program& program;
  std::vector<char*> argv;
  std::vector<char*> env;
  sigset_t mask;
  const char* failed = nullptr;
  int error = 0;
};

std::vector<char*> Pointers(const std::vector<std::string>& texts) {
  std::vector<char*> result;
  result.reserve(texts.size() + 1);
  for (const std::string& text : texts) result.push_back(const_cast<char*>(text.c_str()));
  result.push_back(nullptr);
  return result;
}

/// The signals of the caller have no handlers in the program, and may come from now on. One that the caller ignores
/// stays ignored, but for SIGPIPE: a program whose reader has gone must notice.
void ReleaseSignals(const Plan& plan) {
  for (int signal = 1; signal < NSIG; ++signal) {
    struct sigaction action;
    if (sigaction(signal, nullptr, &action) || action.sa_handler == SIG_DFL) continue;
    if (action.sa_handler == SIG_IGN && signal != SIGPIPE) continue;
    action.sa_handler = SIG_DFL;
    action.sa_flags = 0;
    sigaction(signal, &action, nullptr);
  }
  sigprocmask(SIG_SETMASK, &plan.mask, nullptr);
}

bool SetStreams(const Program& program) {
  int sources[3];
  for (int i = 0; i < 3; ++i) {
    int from = program.streams[i];
    if (from == Program::DevNull && (from = open("/dev/null", i ? O_WRONLY : O_RDONLY)) < 0) return false;
    // Out of the way of the three that are put in place below.
    sources[i] = from < 0 ? from : fcntl(from, F_DUPFD_CLOEXEC, 3);
    if (program.streams[i] == Program::DevNull && from > 2) close(from);
    if (from >= 0 && sources[i] < 0) return false;
  }
  for (int i = 0; i < 3; ++i) {
    if (sources[i] < 0) {
      close(i);
    } else if (dup2(sources[i], i) < 0) {
      return false;
    }
  }
  return true;
}

void CloseOthers() {
  if (!close_range(3, ~0U, 0)) return;
  for (int fd = getdtablesize(); fd-- > 3;) close(fd);  // an old kernel
}

[[noreturn]] void Become(Plan& plan) {
  const Program& program = plan.program;
  const auto check = [&plan](bool good, const char* step) {
    if (good) return;
    plan.error = errno;
    plan.failed = step;
    _exit(1);
  };
  ReleaseSignals(plan);
  check(SetStreams(program), "set up the standard streams");
  if (!program.keep_descriptors) CloseOthers();
  if (!program.dir.empty()) check(!chdir(program.dir.c_str()), "enter the working directory");
  if (program.stack_limit) {
    const rlimit limit{static_cast<rlim_t>(*program.stack_limit), static_cast<rlim_t>(*program.stack_limit)};
    if (setrlimit(RLIMIT_STACK, &limit)) plan.failed = "set the stack limit";
  }
  execve(program.path.c_str(), plan.argv.data(), plan.env.data());
  check(false, "run the program");
  _exit(1);
}

/// bin/run_as of the installation to which this library belongs, whatever the working directory is.
const std::string RunAs = [] {
  Dl_info library{};
  dladdr(reinterpret_cast<void*>(&FindProgram), &library);
  char* const path = realpath(library.dli_fname, nullptr);
  const std::string folder = path ? std::string(path, strrchr(path, '/')) : "lib";
  free(path);
  return folder + "/../bin/run_as";
}();

/// The same program as that user. What is his he can halt, and this process stands still until the new one has become a
/// program: so it is root's until then.
Program As(const Program::User& user, const Program& program) {
  std::string groups;
  for (const gid_t group : user.groups) groups += (groups.empty() ? "" : ",") + std::to_string(group);
  Program start = program;
  start.path = RunAs;
  start.argv = {RunAs, std::to_string(user.uid), std::to_string(user.gid), groups, program.dir, program.path};
  start.argv.insert(start.argv.end(), program.argv.begin(), program.argv.end());
  start.dir.clear();
  start.user.reset();
  return start;
}

/// Returns in the caller only, after the new process has become the program or failed.
Pid_t Fork(Plan& plan) {
  const Pid_t pid = vfork();
  if (!pid) Become(plan);
  return pid;
}

/// The same for a program that nobody waits for: a process in between starts it and ends, so process 1 takes it over.
Pid_t ForkBetween(const Plan& plan, const posix_spawn_file_actions_t& files, const posix_spawnattr_t& how, int& error) {
  const Pid_t pid = vfork();
  if (pid) return pid;
  setpgid(0, 0);
  Pid_t program = 0;
  error = posix_spawn(&program, plan.program.path.c_str(), &files, &how, plan.argv.data(), plan.env.data());
  _exit(0);
}

/// A handler that ran in the new process would change this one's memory.
class BlockSignals {
 public:
  explicit BlockSignals(sigset_t& before) : before_(before) {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~BlockSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t& before_;
};

}  // namespace

std::string FindProgram(const std::string& name) {
  if (name.find('/') != std::string::npos) return name;
  const char* folders = getenv("PATH");
  if (!folders) folders = "/bin:/usr/bin";
  for (;;) {
    const char* end = strchrnul(folders, ':');
    const std::string candidate = std::string(folders, end) + "/" + name;
    struct stat info;
    if (!stat(candidate.c_str(), &info)) return candidate;
    if (!*end) return name;
    folders = end + 1;
  }
}

Pid_t Spawn(const Program& program) {
  if (program.user) {
    if (program.path.find('/') == std::string::npos)
      AXO_LOG(logger, WARNING, "'%s' did not start: there is no such program", program.path.c_str());
    return Spawn(As(*program.user, program));
  }
  Plan plan{program, Pointers(program.argv), Pointers(program.env), {}};
  Pid_t pid = 0;
  int error = 0;
  {
    const BlockSignals block(plan.mask);
    pid = Fork(plan);
    error = errno;
  }
  if (pid < 0) throw axo_err::System("fork", error);
  if (plan.error) {
    AXO_LOG(logger, WARNING, "'%s' did not start: failed to %s: %s", program.path.c_str(), plan.failed,
            strerror(plan.error));
  } else if (plan.failed) {
    AXO_LOG(logger, WARNING, "Failed to set stack rlimit");
  }
  return pid;
}

std::vector<std::string> OwnEnvironment() {
  std::vector<std::string> entries;
  for (char** entry = environ; *entry; ++entry) entries.emplace_back(*entry);
  return entries;
}

bool SpawnDetached(const Program& program) {
  Plan plan{program, Pointers(program.argv), Pointers(program.env), {}};
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  for (int i = 0; i < 3; ++i) posix_spawn_file_actions_addopen(&files, i, "/dev/null", i ? O_WRONLY : O_RDONLY, 0);
  posix_spawn_file_actions_addclosefrom_np(&files, 3);

  Pid_t pid = 0;
  int error = 0, failed = 0;
  posix_spawnattr_t how;
  posix_spawnattr_init(&how);
  {
    const BlockSignals block(plan.mask);
    sigset_t broken_pipe;
    sigemptyset(&broken_pipe);
    sigaddset(&broken_pipe, SIGPIPE);
    posix_spawnattr_setsigdefault(&how, &broken_pipe);
    posix_spawnattr_setsigmask(&how, &plan.mask);
    posix_spawnattr_setflags(&how, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    pid = ForkBetween(plan, files, how, failed);
    error = errno;
  }
  posix_spawnattr_destroy(&how);
  posix_spawn_file_actions_destroy(&files);
  if (pid < 0) throw axo_err::System("fork", error);
  while (waitpid(pid, nullptr, 0) < 0) {
    if (errno == EINTR) continue;
    AXO_LOG(logger, ERROR, "Waitpid for child process %d filed %d", pid, errno);
    break;
  }
  if (failed) AXO_LOG(logger, WARNING, "'%s' did not start: %s", program.path.c_str(), strerror(failed));
  return !failed;
}

}  // namespace axo_proc
