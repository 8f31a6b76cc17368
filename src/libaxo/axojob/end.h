#pragma once
#include <functional>

namespace axo_job {

/// Calls `first` once, before this thread commits another job; never when its jobs are rolled back. What it throws is
/// logged.
void BeforeCommit(std::function<void()> first);

/// Calls `last` once, when this thread's next Commit or Rollback has ended every job, also those that are made from now
/// on. What it throws is logged.
void AfterAllJobs(std::function<void()> last);

}  // namespace axo_job
