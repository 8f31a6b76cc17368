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
    return;
  } catch (const axo_err::Error& error) {
    AXO_LOG(tvopriv_helpers::logger, ERROR, "Failed to process SafeThread, we should rollback. Reason: %s",
            error.what());
  } catch (...) {
    AXO_LOG(tvopriv_helpers::logger, ERROR, "Unknown error occured while process SafeThread, we should rollback");
  }
  axo_job::Rollback();
}

}  // namespace axo_thread
