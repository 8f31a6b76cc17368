/*
 * Turns the planned passes into rows: one queue, an action for each pass and a last one for the
 * commit. AddNextPass only collects, and Post writes. A job then waits for the caller's commit and
 * starts a thread that sends the queue's id to the panel as a request, so the work begins outside
 * the request that ordered it.
 */
#include <libaxo/axoclient.h>
#include <tvocommonbase/datapass/passer.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/tables.h>
#include <tvocommonbase/safethread.h>

namespace datapass {
namespace {

class QueuePushThread : public axo_thread::SafeThread {
 public:
  explicit QueuePushThread(const std::string& queue) : queue_(queue) {}

 protected:
  void Process() override {
    if (!IsServing()) return;  // the next panel finds the queue
    axo_client::Local panel("panvera", "datapass.queue.push");
    panel.AddParam("elid", queue_);
    panel.Query("func=datapass.queue.push");
  }

 private:
  std::string queue_;
};

}  // namespace
}  // namespace datapass

namespace axo_job {
namespace {

class PushQueueOnCommit : public SafeJob {
 public:
  explicit PushQueueOnCommit(const std::string& queue) : queue_(queue) {}

 protected:
  void onCommit() override { axo_thread::GetAutoThreadList().Start("", datapass::QueuePushThread(queue_)); }

 private:
  std::string queue_;
};

}  // namespace
}  // namespace axo_job

namespace datapass {

void Passer::AddNextPass(const PassDescr& descr) {
  AXO_DEBUG(logger, "Adding '%s' '%s' to datapass (is shown as '%s', maxtrys '%d', descr '%s')", descr.type.c_str(),
            descr.elid.c_str(), descr.repr.c_str(), descr.maxtrys, descr.descr.c_str());
  // Comes before the insertion: a pass on which this throws is not in the list.
  descr.Validate();
  passes_.push_back(descr);
}

void Passer::Post() {
  AXO_DEBUG(logger, "Posting data to datapass system");
  if (passes_.empty()) {
    AXO_DEBUG(logger, "There are no planned actions. Skip queue creation");
    return;
  }
  const auto queue = GetPassCache()->Get<DataPassQueueTable>();
  queue->New();
  queue->OldOwner = old_owner_->Name.AsString();
  queue->NewOwner = new_owner_->Name.AsString();
  queue->Hint = hint_;
  queue->BeginTime = axo_date::DateTime();
  queue->Status = "processing";
  queue->Post();
  // Made after the queue's Post because it needs the row's id. It keeps the id as text and so
  // doesn't depend on the row later.
  new axo_job::PushQueueOnCommit(queue->Id.AsString());

  // A copy, so that passes_ holds objects only and the commit isn't added to it.
  auto passes = passes_;
  // Must stay last: the queue processor takes the last action for the commit.
  passes.push_back({commit_maxtrys_, 0, "commit", "", "", "move_commit"});
  int order = 0;
  const auto action = GetPassCache()->Get<DataPassActionsTable>();
  for (const PassDescr& pass : passes) {
    action->New();
    action->Queue = queue->Id;
    // Counts from 1: two passes get 1 and 2, and their commit 3.
    action->QueueOrder = ++order;
    action->ObjType = pass.type;
    action->ObjElid = pass.elid;
    action->ObjRepr = pass.repr;
    action->Descr = pass.descr;
    action->Status = "pending";
    action->TryMaxcount = pass.maxtrys;
    action->CommitOrder = pass.commit_prio;
    action->Post();
  }
}

}  // namespace datapass
