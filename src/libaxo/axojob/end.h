#pragma once
#include <functional>

namespace axo_job {

/// Calls `last` once, when this thread's next Commit or Rollback has ended every job, also those that are made from now
/// on. What it throws is logged.
void AfterAllJobs(std::function<void()> last);

}  // namespace axo_job
