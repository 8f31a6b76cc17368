#include <libaxo/db/cache.h>
#include <tvoapi/action.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/safethread.h>

void axo_job::CallOnCommit::onCommit() {
  tvo_api::InternalCall(func_, params_);
}

namespace axo_thread {

void SafeThread::operator()() {
  try {
    Process();
    axo_db::CommitDatabases();
    axo_job::Commit();
  } catch (const axo_err::Error& error) {
    axo_job::Rollback();  // before the log, where a thread that was asked to stop stops once more
    AXO_LOG(tvopriv_helpers::logger, ERROR, "SafeThread failed, and was rolled back: %s", error.what());
  } catch (...) {
    axo_job::Rollback();
    AXO_LOG(tvopriv_helpers::logger, ERROR, "SafeThread failed for an unknown reason, and was rolled back");
  }
}

}  // namespace axo_thread
