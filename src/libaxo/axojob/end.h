#pragma once
#include <functional>

namespace axo_job {

/// Calls `first` once, before this thread commits another job; never when its jobs are rolled back. What it throws is
/// logged.
void BeforeCommit(std::function<void()> first);

/// Calls `last` once, when this thread's next Commit or Rollback has ended every job, also those that are made from now
/// on. What it throws is logged.
void AfterAllJobs(std::function<void()> last);

/// Calls `step` in the end that has begun, once AfterAllJobs has let go of what others wait for. For what can take
/// minutes, such as deleting a folder. Jobs that it makes are committed, and what it throws is logged.
void AtLeisure(std::function<void()> step);

}  // namespace axo_job
