// The pages of transfers.
#include <tvoapi/action_kinds.h>
#include <tvoapi/problems.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/queue.h>

namespace datapass {
namespace {

using tvo_api::Session;

/// Why a try has failed.
std::string Reason(const tvo_api::Messages& messages, const std::string& name, const std::string& params) {
  // A message of its own for this name comes first, and the general one stands in when there is
  // none.
  std::string text = messages.Msg("msg_error_datapass_spec_" + name);
  if (text.empty()) text = messages.Msg("msg_error_datapass_spec");
  StringMap values, places = {{"__object__", name}};
  str::Split(params, "\n", values);
  // A parameter "domain" with the value example.com fills each "__domain__" in the text. One
  // called "object" would replace the name set above.
  for (const auto& [param, value] : values) places["__" + param + "__"] = value;
  return str::Replace(text, places);
}

/// Adds to the row what the steps that meet the condition have to tell: why the last try has failed that did, and what
/// stayed behind.
void AddRemarks(Session& ses, const std::string& condition, bool with_failure) {
  // Both queries below share this tail. The condition becomes part of the query's text, so callers
  // build it with Sql, which puts in the values.
  const std::string steps =
      " FROM datapass_trys t INNER JOIN datapass_actions a ON a.id=t.datapass_actions WHERE " + condition;
  const tvo_api::Messages messages(ses.conn.lang(), "axoerror_datapass_spec", true);
  std::string text;
  // The highest id is the latest try, so earlier failures of the same steps are not told.
  const auto failed = GetPassCache()->Query("SELECT t.error_msg, t.error_msg_params" + steps +
                                            " AND t.status='fail' ORDER BY t.id DESC LIMIT 1");
  if (with_failure && !failed->Eof()) text = Reason(messages, failed->AsString(0), failed->AsString(1));
  // One try can leave several remarks, as names with spaces between them. A name without a message
  // of its own is skipped here, because Reason would give it the general text of a failure.
  for (auto row = GetPassCache()->Query("SELECT t.descr_msg, t.descr_msg_params" + steps +
                                        " AND t.status='done' ORDER BY a.queue_order, t.id");
       !row->Eof(); row->Next())
    for (const std::string& name : str::Split<StringVector>(row->AsString(0), " "))
      if (!messages.Msg("msg_error_datapass_spec_" + name).empty())
        str::inpl::Append(text, Reason(messages, name, row->AsString(1)), " ");
  if (!text.empty()) ses.AddChildNode("error", text);
}

/// Refuses a transfer if one of its users is hidden from the caller.
void RequireSeen(const Session& ses, const DataPassQueueTable& queue) {
  // One hidden owner is enough. The error says that the transfer is missing, not that it is
  // forbidden.
  tvo_api::HiddenUsers hidden(ses);
  if (hidden.Has(queue.OldOwner) || hidden.Has(queue.NewOwner)) throw axo_err::Missed("datapass_queue", queue.Id);
}

// Lists the transfers, highest id first, and holds the actions that work on one of them. Each of
// those loads the transfer by its id and calls RequireSeen before it shows or changes anything.
class ActionDatapass : public tvo_api::ListAction {
 public:
  ActionDatapass() : ListAction("datapass", axo_access::AccessAdmin) {}

  void BuildMetadata(Session& ses) const override {
    // Only while a transfer is active does the page need to renew itself.
    if (const auto page = ses.xml.GetNode("/doc/metadata"); page && !ActiveQueues().empty())
      page.SetProp("autoupdate", "10");
  }

  void List(Session& ses) const override {
    for (auto row = GetPassCache()->Query("SELECT * FROM datapass_queue ORDER BY id DESC"); !row->Eof(); row->Next()) {
      ses.NewElem();
      for (const char* column : {"id", "hint", "old_owner", "new_owner", "begin_time", "status"})
        ses.AddChildNode(column, row->AsString(column));
      const std::string status = row->AsString("status");
      // A transfer that is done may have had failed tries on the way. They were overcome, so only
      // what stayed behind is told. One that still runs gets no remarks.
      if (status == "failed" || status == "done")
        AddRemarks(ses, Sql("a.datapass_queue=?", row->AsString("id")), status == "failed");
    }
  }

 private:
  struct Actions : ListAction {
    using ListAction::ListAction;
    void List(Session& ses) const override {
      const auto queue = GetPassCache()->Get<DataPassQueueTable>(ses.Param("elid"));
      RequireSeen(ses, *queue);
      ses.NewNode("plname", queue->Hint);
      for (const ActionPtr& action : ActionsOf(queue->Id.AsString())) {
        const TryPtr last = LastTry(action);
        // Who is still pending at the end was either the cause of it, or never had its turn.
        const bool left = action->Status == "pending" && !queue->IsActive();
        ses.NewElem();
        ses.AddChildNode("id", action->Id.AsString());
        ses.AddChildNode("descr", action->Descr);
        ses.AddChildNode("name", action->ObjRepr);
        // Say a transfer has ended with two steps pending: the one tried twice is shown as
        // "failed" with 2 tries, the one never tried as "skipped" with 0. Other steps show their
        // stored status.
        ses.AddChildNode("status", !left ? action->Status.AsString() : last->Eof() ? "skipped" : "failed");
        ses.AddChildNode("trys", last->Eof() ? "0" : last->TryNum.AsString());
        AddRemarks(ses, Sql("a.id=?", action->Id), true);
      }
    }
  };

  /// The worker sees it before its next step. A commit that has begun is finished.
  struct Cancel : tvo_api::GroupAction {
    using GroupAction::GroupAction;
    void ProcessOne(Session& ses, const std::string& elid) const override {
      const auto queue = GetPassCache()->Get<DataPassQueueTable>();
      // The row is taken for update before its status is read, so that the worker cannot end the
      // transfer between the check and Post.
      queue->AssertForUpdate(elid);
      RequireSeen(ses, *queue);
      if (!queue->IsActive()) throw axo_err::Error("datapass", "queue_ended", queue->Hint);
      if (queue->Status == "processing") queue->IsCancelled = true;
      queue->Post();
    }
  };

  struct Delete : tvo_api::GroupAction {
    using GroupAction::GroupAction;
    void ProcessOne(Session& ses, const std::string& elid) const override {
      const auto queue = GetPassCache()->Get<DataPassQueueTable>(elid);
      RequireSeen(ses, *queue);
      // An active transfer has to end or be cancelled first, as the worker still needs its row.
      if (queue->IsActive()) throw axo_err::Error("datapass", "queue_active", queue->Hint);
      // The problem is found by the transfer's hint, so it goes together with the row. Otherwise
      // the notice would outlast the transfer it is about.
      if (queue->Status == "failed") tvo_api::DeleteProblem(FailedProblem, queue->Hint);
      queue->Delete();
    }
  };

  Actions actions_{"actions", axo_access::AccessAdmin, this};
  Cancel cancel_{"cancel", axo_access::AccessAdmin, this};
  Delete delete_{"delete", axo_access::AccessAdmin, this};
};

}  // namespace

void MakePages() {
  // Nothing here keeps the pointer or deletes the object, so the page and the actions inside it
  // last as long as the process.
  new ActionDatapass;
}

}  // namespace datapass
