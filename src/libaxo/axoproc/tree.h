#pragma once
#include <libaxo/axoproc.h>

namespace axo_proc {

struct Stat {
  char state = 0;  // as ps shows it: 'Z' has ended and waits to be collected
  Pid_t parent = 0;
};

/// What the system knows of a process; the state is 0 when there is none.
Stat ReadStat(Pid_t pid);

/// The process and every one below it, all halted on the way, so that none starts another unseen. Who left the family,
/// as a daemon does, is not among them.
std::vector<Pid_t> HaltTree(Pid_t top);

/// Waits until the process of a pidfd has ended, at most that long. Without a pidfd (-1) it only waits.
void WaitForEnd(int pidfd, int milliseconds);

}  // namespace axo_proc
