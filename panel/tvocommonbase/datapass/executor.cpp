/*
 * Carries out the steps of an object's transfer and guards the object meanwhile. A
 * "datapass.proceed" request enters at BeforeExecute, which ignores other types; RunStep picks the
 * method by "dest", and its PassResult goes to the session's output or its failure leaves as a
 * StepError. The steps renew, shut and leave pass through RunFileStep, since they concern only
 * objects with files. Two helper events work beside this: one refuses edits and deletions, the
 * other marks rows of the list. Both read the queue tables and turn request values into keys with
 * the executor's FromSesToObjElid.
 */
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <tvoapi/error.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/tables.h>

namespace datapass {
namespace {

using tvo_api::Session;

// Ends inside the WHERE clause: callers put their columns in front and add further conditions with
// " AND ".
std::string ActiveActions() {
  return " FROM datapass_queue q INNER JOIN datapass_actions a ON q.id=a.datapass_queue WHERE " + IsActiveSql("q.");
}

std::string InWords(const Session& ses, const axo_err::Error& error) {
  const std::string text = tvo_api::GetErrorMessage(ses.auth.level(), error, ses.conn.lang());
  return text.empty() ? error.what() : text;
}

}  // namespace

void RefuseInPass(const std::string& type, const std::string& key) {
  const auto hints = Hints(Sql("SELECT DISTINCT q.hint AS hint" + ActiveActions() + " AND a.obj_elid=?", key));
  if (hints) throw axo_err::Error("datapass", "object_in_pass", *hints).add_message("objtype", "objtype_" + type);
}

class EventProcessDatapass::EventPassTypeAction : public tvo_api::Event {
 public:
  EventPassTypeAction(const EventProcessDatapass* executor, const std::string& func, SesCheckFlag flag)
      : Event(func, func + ".datapass", After, ""), executor_(executor), flag_(flag) {}

  void BeforeExecute(Session& ses) const override {
    // The steps call the type's own functions, and without this exit the transfer would be stopped
    // by its own guard.
    if (ses.auth.ip() == EngineAddress || tvo_api::IsRepairing()) {
      AXO_DEBUG(logger, "Skip checking 'in datapass' state because of it is called from datapass itself");
      return;
    }
    // An edit that isn't submitted goes through; delete.one is made with Always, so it is checked
    // even then.
    if (flag_ == SesCheckFlag::Submitted && !ses.IsSubmitted()) return;
    const std::string key = executor_->FromSesToObjElid(ses, ses.Param("elid"));
    if (!key.empty()) RefuseInPass(executor_->type_, key);
  }

 private:
  const EventProcessDatapass* executor_;
  SesCheckFlag flag_;
};

class EventProcessDatapass::EventPassTypeList : public tvo_api::Event {
 public:
  explicit EventPassTypeList(const EventProcessDatapass* executor)
      : Event(executor->type_, executor->type_ + ".datapass", After, ""), executor_(executor) {}

  void AfterExecute(Session& ses) const override {
    StringMap receivers;
    // One query serves the whole list, instead of one for each row.
    for (auto row = GetPassCache()->Query(
             "SELECT a.obj_elid AS elid, q.new_owner AS owner" + ActiveActions() + " AND a.obj_type=?",
             executor_->type_);
         !row->Eof(); row->Next())
      receivers[row->AsString("elid")] = row->AsString("owner");
    if (receivers.empty()) return;

    for (const auto& node : ses.xml.GetNodes("/doc/elem/" + executor_->GetListKey(ses))) {
      const std::string orig = node.GetProp("orig");
      // The node's text counts only when it has no "orig".
      const auto receiver = receivers.find(executor_->FromSesToObjElid(ses, orig.empty() ? node.Str() : orig));
      if (receiver == receivers.end()) continue;
      node.Parent().AppendChild("datapass_to", receiver->second);
      node.Parent().AppendChild("datapass", "on");
    }
  }

 private:
  const EventProcessDatapass* executor_;
};

// Reports the first empty one in this order: with both new_owner and trynum empty, the error names
// new_owner.
void EventProcessDatapass::DatapassParams::Validate() const {
  for (const auto& [name, value] : {std::pair{"obj_elid", &obj_elid},
                                    {"new_owner", &new_owner},
                                    {"old_owner", &old_owner},
                                    {"queue", &queue},
                                    {"obj_type", &obj_type},
                                    {"trynum", &trynum}})
    if (value->empty()) throw axo_err::Error("pass_value", name, "");
}

EventProcessDatapass::EventProcessDatapass(const std::string& type)
    : Event("datapass.proceed", "datapass.proceed.executor." + type, After, ""), type_(type) {
  // The helpers keep a bare pointer to this executor, so it must live as long as they do.
  new EventPassTypeAction(this, type + ".edit", SesCheckFlag::Submitted);
  new EventPassTypeAction(this, type + ".delete.one", SesCheckFlag::Always);
  new EventPassTypeList(this);
}

/// The steps around the commit.
PassResult EventProcessDatapass::RunFileStep(Session& ses, const DatapassParams& params,
                                             const std::string& step) const {
  const std::string path = GetRelPath(ses, params);
  // An object without files is through at once, and its OnLeave isn't called either.
  if (path.empty()) return {type_, PassResultState::Done};
  // The owner can still write here. ShutOld runs the same copier step again once he is kept out.
  if (step == "renew") return RunCopier(params, path, {step});
  if (step == "shut") return ShutOld(params, path);
  if (step == "leave") {
    // This step ends with deleting the old files, which before the commit are still the ones in
    // use.
    if (!IsCommitted(params.queue)) throw axo_err::Conflict("queue", params.queue);
    constexpr int seconds = 3;  // Dovecot looks for changes of its boxes once a second
    // Two seconds after the commit the answer is Running, and from three on the step proceeds.
    if (SecondsSinceCommit(params.queue) < seconds) return {type_, PassResultState::Running};
    const PassResult left = OnLeave(ses, params);
    // After Running or Fail the old files stay, so that the step can be repeated.
    if (left.GetState() == PassResultState::Done) DefaultLongtaskCommitRemoveOld(params, path);
    return left;
  }
  return {type_, PassResultState::Done};
}

PassResult EventProcessDatapass::RunStep(Session& ses) const {
  // Filled by position: the order must be that of the fields, and as all are strings, a swap would
  // still compile.
  const DatapassParams params{type_,
                              ses.Param("obj_elid"),
                              ses.Param("queue"),
                              ses.Param("action"),
                              ses.Param("new_owner"),
                              ses.Param("old_owner"),
                              ses.Param("trynum")};
  params.Validate();
  const std::string dest = ses.Param("dest");
  if (dest == "new") return Process(ses, params);
  if (dest == "check") return CheckProcessing(ses, params);
  if (dest == "commit") return OnCommit(ses, params);
  if (dest == "rollback") return OnRollback(ses, params);
  if (dest == "renew" || dest == "shut" || dest == "leave") return RunFileStep(ses, params, dest);
  if (dest != "cancel") throw axo_err::Error("pass_value", "dest", dest);
  CancelProcessing(ses, params);
  // A cancelled object counts as failed, so that it can't be taken for a prepared one.
  return PassResult(type_, PassResultState::Fail).SetErrorMsg("cancel");
}

void EventProcessDatapass::BeforeExecute(Session& ses) const {
  if (ses.Param("obj_type") != type_) return;
  // Says that an executor has taken the request, not that the step succeeded.
  ses.SetIParam("processed", "on");
  try {
    RunStep(ses).SaveToOutput(ses);
  } catch (const axo_thread::Aborted&) {
    throw;  // the panel ends: the step hasn't failed
  } catch (const PassError& error) {
    throw StepError(error.object(), error.GetErrorParams());
  } catch (const axo_err::Error& error) {
    // An unknown "dest" such as "move" becomes bad_param with the name "dest" and the value
    // "move".
    if (error.type() == "pass_value")
      throw StepError("bad_param", {{"name", error.object()}, {"value", error.value()}});
    throw StepError("unknown_error", {{"what", str::Replace(InWords(ses, error), "\n", " ")}});
  }
}

// An override has to give the key as obj_elid holds it, or neither the guard nor the list finds
// the object.
std::string EventProcessDatapass::FromSesToObjElid(Session&, const std::string& value) const {
  return value;
}

std::string EventProcessDatapass::GetListKey(Session&) const {
  return "name";
}

PassResult EventProcessDatapass::Process(Session&, const DatapassParams&) const {
  return {type_, PassResultState::Done};
}

PassResult EventProcessDatapass::OnCommit(Session&, const DatapassParams&) const {
  return {type_, PassResultState::Done};
}

PassResult EventProcessDatapass::OnRollback(Session&, const DatapassParams&) const {
  return {type_, PassResultState::Done};
}

PassResult EventProcessDatapass::CheckProcessing(Session&, const DatapassParams&) const {
  return {type_, PassResultState::Done};
}

// Enough while Process leaves nothing running; one that starts a task needs an override that stops
// it.
void EventProcessDatapass::CancelProcessing(Session&, const DatapassParams&) const {}

std::string EventProcessDatapass::GetRelPath(Session&, const DatapassParams&) const {
  return {};
}

// With this answer the old files go as soon as the wait is over.
PassResult EventProcessDatapass::OnLeave(Session&, const DatapassParams&) const {
  return {type_, PassResultState::Done};
}

}  // namespace datapass
