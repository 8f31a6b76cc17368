#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axothread_list.h>

#include <string>

namespace axo_job {

/// Calls a panel function as the panel itself once the thread's current work has succeeded. A failure of the call is
/// only logged.
class CallOnCommit : public SafeJob {
 public:
  CallOnCommit(const std::string& func, const std::string& params) : func_(func), params_(params) {}

 protected:
  void onCommit() override;

 private:
  std::string func_;
  std::string params_;
};

}  // namespace axo_job

namespace axo_thread {

/// Work for a thread of its own, as one transaction: what it changed is kept when Process returns, and taken back when
/// it throws. The reason is logged.
class SafeThread {
 public:
  virtual ~SafeThread() = default;
  void operator()();

 protected:
  virtual void Process() = 0;
};

/// Threads that nobody waits for, until the panel ends. To be used by modules that depend on "periodic".
List& GetAutoThreadList();

}  // namespace axo_thread
