#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>

namespace tvopriv_helpers {

extern axo_log::Module logger;

/// Keeps a locked mutex until the request has ended, one way or the other.
class UnlockOnDone : public axo_job::SafeJob {
 public:
  explicit UnlockOnDone(axo_thread::Mutex& mutex) : mutex_(mutex) {}

 protected:
  void onCommit() override { mutex_.Unlock(); }
  void onRollback() override { mutex_.Unlock(); }

 private:
  axo_thread::Mutex& mutex_;
};

}  // namespace tvopriv_helpers
