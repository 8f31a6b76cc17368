#include "tree.h"

#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc/pidfd.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>

namespace axo_proc {

namespace {

/// A process that can't be mistaken for a later one with its number.
struct Member {
  explicit Member(Pid_t number) : pid(number), pidfd(pidfd_open(number, 0)) {}
  void Send(int signal) const { pidfd ? pidfd_send_signal(pidfd, signal, nullptr, 0) : kill(pid, signal); }

  Pid_t pid;
  ResHandle pidfd;
};

/// All of them halted, so that none starts another one unseen.
std::vector<Member> HaltTree(Pid_t top) {
  std::vector<Member> tree{Member(top)};
  tree[0].Send(SIGSTOP);
  for (size_t before = 0; before != tree.size();) {
    before = tree.size();
    for (axo_file::Dir dir("/proc"); dir.Read();) {
      const Pid_t pid = FromString(dir.name());
      const auto has = [&tree](Pid_t one) {
        return std::any_of(tree.begin(), tree.end(), [one](const Member& member) { return member.pid == one; });
      };
      if (pid <= 0 || has(pid) || !has(ReadStat(pid).parent)) continue;
      tree.emplace_back(pid);
      tree.back().Send(SIGSTOP);
    }
  }
  return tree;
}

}  // namespace

Stat ReadStat(Pid_t pid) {
  const std::string text = axo_file::ReadE("/proc/" + ToString(pid) + "/stat");
  // "12 (name) S 1 ...": the name may hold blanks and brackets of its own.
  const size_t end = text.rfind(") ");
  if (end == std::string::npos) return {};
  std::istringstream fields(text.substr(end + 2));
  Stat stat;
  fields >> stat.state >> stat.parent;
  long long ticks = 0;
  for (int field = 5; field <= 22; ++field) fields >> ticks;
  timespec up{};
  clock_gettime(CLOCK_BOOTTIME, &up);
  stat.started = time(nullptr) - up.tv_sec + ticks / sysconf(_SC_CLK_TCK);
  return stat;
}

void WaitForEnd(int pidfd, int milliseconds) {
  pollfd ended{pidfd, POLLIN, 0};
  poll(&ended, 1, milliseconds);
}

void KillTree(Pid_t top) {
  for (const Member& one : HaltTree(top)) one.Send(SIGKILL);
}

void StopTree(Pid_t top, int timeout) {
  axo_err::Assert(timeout >= 1, "Invalid kill timeout");
  const std::vector<Member> tree = HaltTree(top);
  for (const Member& one : tree) {
    one.Send(SIGTERM);
    one.Send(SIGCONT);
  }
  int tries = timeout * 10;
  try {
    for (const Member& one : tree) {
      for (; tries && Exists(one.pid); --tries) WaitForEnd(one.pidfd.fd(), 100);
    }
  } catch (const axo_thread::Aborted&) {
    for (const Member& one : tree) one.Send(SIGKILL);
    throw;
  }
  for (const Member& one : tree) {
    if (!tries) one.Send(SIGKILL);
  }
}

}  // namespace axo_proc
