// PHP as FastCGI: of Apache's processes one, the manager, starts and ends the scripts, and the others ask it for them
// (mod_fcgid).
//
// At each reload Apache ends the manager, and would wait until that has ended all scripts: no site would answer
// meanwhile. And a former process that still serves a visitor, and needs a script, would wait for ever. So Apache
// knows only a stand-in, which ends at once. The manager works on for the former processes, and ends with the last one.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "apache.h"
#include "shared.h"

namespace homeguard {
namespace {

/// Whether that place in the code is mod_fcgid's.
bool IsItsOwn(const void* place) {
  Dl_info found{};
  return dladdr(place, &found) && std::string_view(found.dli_fname).ends_with("/mod_fcgid.so");
}

/// How many managers Apache has started, one for each reload. All its processes see that.
int& Managers() {
  static void* const shared = mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  static int own = 0;
  return shared == MAP_FAILED ? own : *static_cast<int*>(shared);
}

/// Which of them this process is, from 1; 0 for all others.
int number = 0;

/// Apache removes this file before it ends.
bool DoesApacheEnd() {
  const char* const file = std::getenv("APACHE_PID_FILE");
  return !file || access(file, F_OK);
}

/// At a reload it ends at once, and when Apache ends, with the manager.
[[noreturn]] void StandInFor(pid_t manager, const sigset_t& signals) {
  setpgid(0, 0);  // when Apache ends it first tells its whole group, and then waits for the stand-in
  int signal = 0, status = 0;
  while (!sigwait(&signals, &signal)) {
    if (signal == SIGCHLD ? waitpid(manager, &status, WNOHANG) : !DoesApacheEnd() || kill(manager, SIGTERM)) break;
  }
  _exit(WEXITSTATUS(status));
}

/// Apache's ports are no longer its own once it has given them up, as for another web server.
void LeavePorts() {
  constexpr int longest_gap = 64;
  const int nowhere = Open("/dev/null", O_RDWR | O_CLOEXEC);
  for (int fd = STDERR_FILENO + 1, gap = 0; nowhere >= 0 && gap < longest_gap; ++fd) {
    int is_port = 0;
    socklen_t size = sizeof is_port;
    gap = fcntl(fd, F_GETFD) < 0 ? gap + 1 : 0;
    if (!getsockopt(fd, SOL_SOCKET, SO_ACCEPTCONN, &is_port, &size) && is_port) dup3(nowhere, fd, O_CLOEXEC);
  }
  if (nowhere >= 0) close(nowhere);
}

}  // namespace

int LookUp(int ready, const pollfd* question) {
  if (number && ready > 0 && question->revents == POLLHUP) std::raise(SIGTERM);
  return number && ready < 0 ? 0 : ready;
}

}  // namespace homeguard

using namespace homeguard;

extern "C" {

/// The table of the scripts lies in /dev/shm, which a customer's program can fill: Apache would end at its next reload.
/// Its processes inherit the table, so it needs no name.
int shm_open(const char* name, int flags, mode_t mode) {
  static const auto share = reinterpret_cast<int (*)(const char*, int, mode_t)>(dlsym(RTLD_NEXT, "shm_open"));
  const int fd = IsApache() && geteuid() == 0 && flags & O_CREAT ? memfd_create(name, MFD_CLOEXEC) : -1;
  return fd < 0 ? share(name, flags, mode) : fd;  // the kernels of some containers have no such memory
}

/// Here mod_fcgid starts the manager.
int apr_proc_fork(void* process, void* pool) {
  static const auto start = reinterpret_cast<int (*)(void*, void*)>(dlsym(RTLD_NEXT, "apr_proc_fork"));
  constexpr int in_child = 70001;
  if (!IsApache() || !IsItsOwn(__builtin_return_address(0))) return start(process, pool);
  const int next = ++Managers();

  sigset_t signals, before;
  sigemptyset(&signals);
  for (const int signal : {SIGHUP, SIGTERM, SIGUSR1, SIGCHLD}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, &before);  // Apache's own answers to them would keep the stand-in
  const int place = start(process, pool);
  const pid_t manager = place == in_child ? fork() : -1;
  if (manager > 0) StandInFor(manager, signals);
  if (!manager) {
    number = next;
    LeavePorts();
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return place;
}

/// By this clock the manager ends scripts: those that have waited for visitors for a minute, and those that have
/// worked for an hour. After a reload its own goes ahead. So those that wait end at once: whoever of its few visitors
/// needs one gets a new one. And those that hang, which would add up with each reload, end from the third one on, once
/// they have worked for three minutes.
int64_t apr_time_now() {
  static const auto now = reinterpret_cast<int64_t (*)()>(dlsym(RTLD_NEXT, "apr_time_now"));
  constexpr int64_t minute = 60'000'000, ahead = 19 * minute;
  if (!number || !IsItsOwn(__builtin_return_address(0))) return now();  // also for the log
  return now() + std::min(Managers() - number, 3) * ahead;
}

/// When all scripts of a site are busy, a visitor's process looks for a free one or asks for another only after a
/// second, 64 times at most. Mostly one is free a moment later: so it looks again soon at first, and then ever later.
void apr_sleep(int64_t time) {
  static const auto wait = reinterpret_cast<void (*)(int64_t)>(dlsym(RTLD_NEXT, "apr_sleep"));
  constexpr int64_t shortest = 30'000, second = 1'000'000;
  if (!takes_visitors || time != second || !IsItsOwn(__builtin_return_address(0))) return wait(time);
  using Clock = std::chrono::steady_clock;
  static int64_t pause = 0;
  static Clock::time_point end;
  pause = Clock::now() - end > std::chrono::milliseconds(500) ? shortest : std::min(2 * pause, second);
  wait(pause);
  end = Clock::now();
}

}  // extern "C"
