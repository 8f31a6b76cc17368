// The functions in whose requests the executors run.
#include <tvoapi/action.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/queue.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace datapass {
namespace {

using tvo_api::Session;

/// The executors are its hooks, and have answered when it runs.
struct ActionProceed : tvo_api::Action {
  ActionProceed() : Action("datapass.proceed", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    if (ses.IParam("processed") != "on") throw StepError("no_executor", {{"type", ses.Param("obj_type")}});
    if (ses.Param("dest") != "new" || ses.xml.GetNode("/doc/pass_status").Str() == "fail") return;
    // In the step's own transaction: whenever the panel is killed, the row tells whether there is something to undo.
    const auto action = GetPassCache()->Get<DataPassActionsTable>();
    if (!action->Find(ses.Param("action")) || !(action->Status == "pending" || action->Status == "retry")) return;
    action->Status = "running";
    action->Post();
  }
};

struct ActionFinalize : tvo_api::Action {
  ActionFinalize() : Action("datapass.finalize", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    const std::string type = ses.Param("type");
    if (type != "commit" && type != "rollback") throw axo_err::Value("type", type);
    const auto queue = GetPassCache()->Get<DataPassQueueTable>(ses.Param("queue"));
    (type == "commit" ? Commit(ses, queue) : Rollback(ses, queue)).SaveToOutput(ses);
  }

  static PassResult Proceed(Session& ses, const QueuePtr& queue, const ActionPtr& action, const std::string& dest) {
    return PassResult(action->ObjType, PassResultState::Fail)
        .Read(tvo_api::InternalCall(ses, "datapass.proceed", StepParams(queue, action, dest)));
  }

  /// Of all objects, or of none.
  static PassResult Commit(Session& ses, const QueuePtr& queue) {
    const std::string id = queue->Id.AsString();
    if (IsCommitted(id)) return {"commit", PassResultState::Done};
    auto actions = ActionsOf(id);
    if (!actions.empty()) actions.pop_back();
    const auto is_prepared = [](const ActionPtr& action) { return action->Status == "prepared"; };
    if (!(queue->Status == "processing") || !std::ranges::all_of(actions, is_prepared))
      throw axo_err::Conflict("queue", id);

    // The first note: after a kill the files are in place before their objects are put right.
    tvo_api::NoteUnfinished(CommitNote, id);
    // Ascending: a certificate can leave the old owner only after his sites have.
    std::ranges::stable_sort(actions, {}, [](const ActionPtr& action) { return int(action->CommitOrder); });
    std::vector<std::pair<ActionPtr, PassResult>> results;
    // Nothing that takes long comes behind the first row that is written.
    for (const char* step : {"shut", "commit"}) {
      for (const ActionPtr& action : actions) {
        const PassResult result = Proceed(ses, queue, action, step);
        if (result.GetState() != PassResultState::Done) throw StepError(result.GetError(), result.GetErrorParams());
        results.emplace_back(action, result);
      }
    }
    for (const auto& [action, result] : results) Remark(action, result);
    tvo_db::SetProp(CommitMark(id), queue->BeginTime);
    NoteShutFolders(id);
    return {"commit", PassResultState::Done};
  }

  /// Of one object.
  static PassResult Rollback(Session& ses, const QueuePtr& queue) {
    const auto action = GetPassCache()->Get<DataPassActionsTable>(ses.Param("action"));
    if (int(action->Queue) != int(queue->Id) || !(queue->Status == "rollback"))
      throw axo_err::Conflict("queue", queue->Id.AsString());
    return Proceed(ses, queue, action, "rollback");
  }
};

}  // namespace

void MakeSteps() {
  new ActionProceed;
  new ActionFinalize;
  tvo_api::OnUnfinished(CommitNote, RepairFiles);
}

}  // namespace datapass
