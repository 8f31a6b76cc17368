#pragma once
#include <libaxo/axoproc.h>

#include <ctime>

namespace axo_proc {

struct Stat {
  char state = 0;  // as ps shows it: 'Z' has ended and waits to be collected
  Pid_t parent = 0;
  std::time_t started = 0;
};

/// What the system knows of a process; the state is 0 when there is none.
Stat ReadStat(Pid_t pid);

/// Waits until the process of a pidfd has ended, at most that long. Without a pidfd (-1) it only waits.
void WaitForEnd(int pidfd, int milliseconds);

// A process and every one below it. Who left the family, as a daemon does, is spared.

void KillTree(Pid_t top);
/// Asks all of them to end, and kills who still lives after so many seconds (at least 1).
void StopTree(Pid_t top, int timeout);

}  // namespace axo_proc
