// Ends what a customer has halted: a server that runs the scripts or FTP sessions of all loads this library first
// (LD_PRELOAD). They share memory and files, such as the store of PHP's extension APCu or ProFTPD's list of sessions,
// and who is halted while he writes there would keep its lock from the others for ever.
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <initializer_list>

namespace {

struct Process {
  explicit Process(pid_t number) : id(number) {
    char text[64];
    std::snprintf(text, sizeof text, "/proc/%d/status", id);
    FILE* const status = std::fopen(text, "re");
    while (status && std::fgets(text, sizeof text, status)) {
      std::sscanf(text, "Uid: %u", &owner);
      std::sscanf(text, "TracerPid: %d", &tracer);
    }
    if (status) std::fclose(status);
  }

  /// One of Apache's processes with ITK, or Pure-FTPd, may end nobody else's, but become anybody: so it does that as
  /// the customer. Only its effective account is his meanwhile, by which he can't halt this one too. And ProFTPD has to
  /// be root for it.
  void End() const {
    const uid_t own = geteuid();
    for (const uid_t as : {own, owner, uid_t{0}})
      if (syscall(SYS_setresuid, -1, as, -1) == 0 && syscall(SYS_kill, id, SIGKILL) == 0) break;
    syscall(SYS_setresuid, -1, own, -1);
  }

  pid_t id;
  uid_t owner = geteuid();
  pid_t tracer = 0;
};

}  // namespace

extern "C" pid_t waitpid(pid_t pid, int* status, int options) {
  // And not a customer's script, which may halt what it has started. Debian gives the web server a number below 100.
  const bool is_server = getuid() < 100;
  if (is_server) options |= WUNTRACED;
  for (;;) {
    int state = 0;
    const auto child = static_cast<pid_t>(syscall(SYS_wait4, pid, &state, options, nullptr));
    if (is_server && child > 0 && WIFSTOPPED(state)) {
      const Process halted(child);
      // PHP-FPM itself halts one for a moment, to log where a slow request stands.
      if (halted.tracer != getpid()) {
        halted.End();
        continue;
      }
    }
    if (status) *status = state;
    return child;
  }
}
