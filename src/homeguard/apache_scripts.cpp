// The process that starts and ends PHP as FastCGI for Apache (mod_fcgid).
//
// At each reload Apache ends it, and would wait until it has ended all scripts: no site would answer meanwhile. And
// whom a former process of Apache's still serves, and who needs a script then, would wait for ever. So Apache knows
// only a stand-in, which ends at once. The real one works on for the former processes, and ends with the last of them.
#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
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

/// Of the real one, by the order in which Apache starts them, and 0 elsewhere. And that of the last one, which all see.
int number = 0;
const int* last = &number;

/// Apache removes this file before it ends.
bool DoesApacheEnd() {
  const char* const file = std::getenv("APACHE_PID_FILE");
  return !file || access(file, F_OK);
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

int apr_proc_fork(void* process, void* pool) {
  static const auto start = reinterpret_cast<int (*)(void*, void*)>(dlsym(RTLD_NEXT, "apr_proc_fork"));
  constexpr int in_child = 70001;
  if (!IsApache() || !IsItsOwn(__builtin_return_address(0))) return start(process, pool);
  static void* const shared = mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  static int alone = 0;
  int& count = shared == MAP_FAILED ? alone : *static_cast<int*>(shared);
  ++count;

  sigset_t ends, before;
  sigemptyset(&ends);
  for (const int signal : {SIGHUP, SIGTERM, SIGUSR1, SIGCHLD}) sigaddset(&ends, signal);
  pthread_sigmask(SIG_BLOCK, &ends, &before);  // Apache's own answers to them would keep the stand-in
  const int place = start(process, pool);
  const pid_t real = place == in_child ? fork() : -1;
  if (real > 0) {
    setpgid(0, 0);  // when Apache ends it first tells its whole group, and then waits for the stand-in
    int signal = 0, status = 0;
    do sigwait(&ends, &signal);
    while (signal == SIGCHLD ? !waitpid(real, &status, WNOHANG) : DoesApacheEnd() && !kill(real, SIGTERM));
    _exit(WEXITSTATUS(status));
  }
  if (!real) {
    number = count;
    last = &count;
    LeavePorts();
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return place;
}

/// Once Apache has left it, the real one lives ahead. So it ends at once those scripts that wait for visitors, as it
/// does with all after five minutes. Whoever of its few still needs one gets a new one. Scripts that hang end after an
/// hour: they would add up with each reload, so from the third one on that is three minutes.
int64_t apr_time_now() {
  static const auto now = reinterpret_cast<int64_t (*)()>(dlsym(RTLD_NEXT, "apr_time_now"));
  constexpr int64_t minute = 60'000'000;
  const bool is_ahead = number && IsItsOwn(__builtin_return_address(0));  // and not the log
  return now() + (is_ahead ? std::min(*last - number, 3) * 19 * minute : 0);
}

/// When all scripts of a site are busy, Apache looks for a free one or asks for another only after a second, 64 times
/// at most. Mostly one is free a moment later: so it looks again soon at first, and then ever later.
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
