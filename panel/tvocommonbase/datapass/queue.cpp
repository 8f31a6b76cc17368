/*
 * Takes a queue from its first step to its end, one call of Advance at a time. Step reads the rows
 * afresh and chooses: Work prepares the next object or commits, Undo takes work back, Leave clears
 * up behind a commit, and End closes the queue. Steps are sent through Ask, which saves first, so
 * a try that BeginTry has opened is on record before its step runs; a new panel goes by that after
 * a kill. The commit mark outranks cancelling and rollback: once it is set, the queue goes on to
 * Leave.
 */
#include <libaxo/axojob.h>
#include <libaxo/axothread_state.h>
#include <tvoapi/problems.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/queue.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <climits>
#include <ranges>

namespace datapass {
namespace {

using State = PassResultState;

/// The setting with the new names of a queue's certificates, a line for each.
std::string NamesOf(const std::string& queue) {
  return "datapass_names_" + queue;
}

// The databases come first, so that jobs which run at the commit find the rows written.
void Save() {
  const axo_thread::NoFail whole;
  axo_db::CommitDatabases();
  axo_job::Commit();
}

// Post writes the whole row, so BeginTry and EndTry fill in their other fields first and leave the
// writing to this.
template <class Row>
void SetStatus(const Row& row, const std::string& status) {
  row->Status = status;
  row->Post();
}

// A "pending" action is left out, as its step "new" hasn't succeeded yet. "undone" and
// "undo_failed" are left out too, which is how Undo gets past an action it has dealt with.
bool HasWorkToUndo(const ActionPtr& action) {
  return action->Status == "running" || action->Status == "retry" || action->Status == "prepared";
}

/// A step's answer; an error is the answer "fail".
struct Answer {
  // With thrown, Work can tell a check that broke off from one that answered "fail": only the
  // first is followed by a "cancel".
  PassResult result;
  bool thrown = false;
};

/// Ends the thread's transaction first: the step is another thread's request.
Answer Ask(const QueuePtr& queue, const ActionPtr& action, const std::string& step) {
  StringMap params = StepParams(queue, action, step);
  Save();
  PassResult failure(step, State::Fail);
  try {
    return {PassResult(step, params)};
  } catch (const axo_thread::Aborted&) {
    throw;
  } catch (const axo_err::Error& error) {
    StringMap words;
    // The reverse of StepError: the message travels as the error's object, and the parameters as
    // lines in its value.
    if (error.type() == "datapass_spec") {
      failure.SetErrorMsg(error.object());
      str::Split(error.value(), "\n", words);
    } else if (error.type() == "request_failed") {
      // Leave looks for this very word: it then waits and asks again, where another failure would
      // make it give up the old files.
      failure.SetErrorMsg("aborted");
    } else {
      failure.SetErrorMsg("unknown_error");
      words["what"] = error.what();
    }
    for (const auto& [name, value] : words) failure.SetErrorMsgParam(name, value);
  }
  return {failure, true};
}

void BeginTry(const ActionPtr& action) {
  const TryPtr row = LastTry(action);
  // Tries of an action count 1, 2, 3. Work compares the last number with TryMaxcount, so none may
  // be left out or given twice.
  const int number = row->Eof() ? 1 : int(row->TryNum) + 1;
  row->New();
  row->Action = action->Id;
  row->TryNum = number;
  row->BeginTime = axo_date::DateTime();
  SetStatus(row, "running");
}

void EndTry(const ActionPtr& action, const PassResult& result) {
  const TryPtr row = LastTry(action);
  // An action that was never tried has no row to close.
  if (row->Eof()) return;
  row->EndTime = result.GetEndTime();
  row->DescrMsg = result.GetDescr();
  row->DescrMsgParams = str::Join(result.GetDescrParams(), "\n");
  if (result.GetState() == State::Fail) {
    row->ErrorMsg = result.GetError();
    row->ErrorMsgParams = str::Join(result.GetErrorParams(), "\n");
    AXO_LOG(logger, WARNING, "Try %d of '%s' '%s' has failed: %s %s", int(row->TryNum),
            action->ObjType.AsString().c_str(), action->ObjElid.AsString().c_str(), result.GetError().c_str(),
            str::Join(result.GetErrorParams(), ", ").c_str());
  }
  SetStatus(row, result.ToState());
}

bool IsInTry(const ActionPtr& action) {
  const TryPtr row = LastTry(action);
  return !row->Eof() && row->Status == "running";
}

/// Records what "new" or "check" has answered.
Progress Record(const std::string& id, const PassResult& result) {
  // The try stays open and the action "running", so the next round asks "check" instead of
  // starting again.
  if (result.GetState() == State::Running) return Progress::Wait;
  const auto action = GetPassCache()->Get<DataPassActionsTable>(id);  // the step "new" has changed the row
  EndTry(action, result);
  if (result.GetState() == State::Done) {
    SetStatus(action, "prepared");
    return Progress::GoOn;
  }
  // When the very first "new" fails, the action is still "pending" and stays so: a rollback then
  // has nothing to do for it. After a step that had begun, it becomes "retry". Work takes up both
  // again.
  if (HasWorkToUndo(action)) SetStatus(action, "retry");
  return Progress::Wait;
}

Progress Work(const QueuePtr& queue, const ActionPtr& action, bool is_commit) {
  const std::string id = action->Id.AsString();
  if (action->Status == "running") {
    const Answer answer = Ask(queue, action, "check");
    if (answer.thrown) Ask(queue, action, "cancel");  // its work may well go on
    return Record(id, answer.result);
  }
  // The panel ended in this try. It counts, or a step that brings the panel down would do so for ever.
  if (IsInTry(action)) EndTry(action, PassResult("new", State::Fail).SetErrorMsg("aborted"));
  // With a TryMaxcount of 3, tries 1 to 3 are made; the next round finds 3 >= 3 and turns the
  // queue to rollback. The commit's action has its own limit and goes the same way.
  if (const TryPtr last = LastTry(action); !last->Eof() && int(last->TryNum) >= int(action->TryMaxcount)) {
    SetStatus(queue, "rollback");
    return Progress::GoOn;
  }
  // Must come before Ask, which saves the open try and passes its number on to the step.
  BeginTry(action);
  if (!is_commit) return Record(id, Ask(queue, action, "new").result);
  // Much can have changed since, and behind the next step nobody can use the files. What fails now fails there again.
  for (const ActionPtr& prepared : ActionsOf(queue->Id.AsString()))
    if (prepared->Status == "prepared") Ask(queue, prepared, "renew");
  const PassResult result = Ask(queue, action, "commit").result;
  // Not the answer says whether it holds, but the mark.
  if (IsCommitted(queue->Id.AsString())) return Progress::GoOn;
  // The commit's action keeps its status, and the objects stay "prepared", so the next round comes
  // back to the commit, until its tries are used up.
  EndTry(GetPassCache()->Get<DataPassActionsTable>(id), result);
  return Progress::Wait;
}

Progress End(const QueuePtr& queue, const std::string& status) {
  const std::string id = queue->Id.AsString();
  // First: after a kill it is told again, and not forgotten.
  if (status == "failed")
    tvo_api::RegisterProblem(FailedProblem, queue->Hint, tvo_api::ProblemError, 0)
        .add_param("name", queue->Hint)
        .add_param("old_owner", queue->OldOwner)
        .add_param("new_owner", queue->NewOwner)
        .Post();
  // An earlier transfer with the same hint may have failed and left its problem; this success
  // settles it.
  if (status == "done") tvo_api::DeleteProblem(FailedProblem, queue->Hint);
  SetStatus(queue, status);
  // The status must be on record before the mark goes. The other way round, a kill in between
  // would leave a committed queue that looks uncommitted, and it would be worked on again. With
  // "done" saved, IsCommitted holds without the mark.
  Save();
  AXO_LOG(logger, INFO, "Transfer %s has ended: %s", id.c_str(), status.c_str());
  tvo_db::SetProp(CommitMark(id), "");
  tvo_db::SetProp(NamesOf(id), "");
  return Progress::Ended;
}

// Deals with one action in each call, the last one first, and returns GoOn so that Advance saves
// the outcome. Only a call that finds nothing more to undo ends the queue.
Progress Undo(const QueuePtr& queue, const std::vector<ActionPtr>& actions) {
  for (const ActionPtr& action : std::views::reverse(actions)) {
    const std::string id = action->Id.AsString();
    if (IsInTry(action)) {
      // In a try but not "running", the action has no work going on that could be stopped; only
      // its try is closed.
      if (action->Status == "running") Ask(queue, action, "cancel");
      const auto row = GetPassCache()->Get<DataPassActionsTable>(id);
      EndTry(row, PassResult("cancel", State::Fail).SetErrorMsg("cancel"));
      // The try is closed now, so the next round goes past this block and asks for the "rollback"
      // if there is work to undo.
      return Progress::GoOn;
    }
    if (!HasWorkToUndo(action)) continue;
    const PassResult result = Ask(queue, action, "rollback").result;
    const auto row = GetPassCache()->Get<DataPassActionsTable>(id);
    const bool undone = result.GetState() == State::Done;
    // The queue ends all the same: while it is active, two users can't be changed.
    if (!undone) {
      // Adds a failed try that holds the reason. An answer that is neither done nor failed is
      // recorded as a failure without one.
      BeginTry(row);
      EndTry(row, result.GetState() == State::Fail ? result : PassResult("rollback", State::Fail));
    }
    SetStatus(row, undone ? "undone" : "undo_failed");
    return Progress::GoOn;
  }
  return End(queue, queue->IsCancelled ? "cancelled" : "failed");
}

/// Takes leave of the old owner's files, one object after the other.
Progress Leave(const QueuePtr& queue, const std::vector<ActionPtr>& actions) {
  // Work leaves the commit's try open when it finds the mark. Closing it here also covers a kill
  // right behind the commit, and sets the end time that SecondsSinceCommit reads. Later rounds
  // find it closed and keep that time.
  if (IsInTry(actions.back())) EndTry(actions.back(), PassResult("commit", State::Done));
  for (const ActionPtr& action : actions) {
    // Leave starts from the front again after each Wait, so objects already dealt with must be
    // passed over.
    if (action->Status == "done") continue;
    if (action->Id != actions.back()->Id) {
      const PassResult result = Ask(queue, action, "leave").result;
      if (result.GetState() == State::Running || result.GetError() == "aborted") return Progress::Wait;
      if (result.GetState() == State::Fail) {
        AXO_LOG(logger, ERROR, "The old files of '%s' '%s' stay", action->ObjType.AsString().c_str(),
                action->ObjElid.AsString().c_str());
        BeginTry(action);  // the transfer's page tells why
        EndTry(action, result);
      } else {
        Remark(action, result);
      }
    }
    SetStatus(action, "done");
  }
  Save();  // a step that comes again after a kill must find its folder shut
  OpenShutFolders(queue->Id.AsString(), queue->OldOwner);
  return End(queue, "done");
}

Progress Step(const std::string& id) {
  const auto queue = GetPassCache()->Get<DataPassQueueTable>();
  if (!queue->Find(id) || !queue->IsActive()) return Progress::Ended;
  const auto actions = ActionsOf(id);
  if (actions.empty()) return End(queue, "failed");
  // Comes before the look at IsCancelled: a cancellation that arrives after the commit must not
  // undo anything.
  if (IsCommitted(id)) return Leave(queue, actions);
  if (queue->IsCancelled) SetStatus(queue, "rollback");
  if (queue->Status == "rollback") return Undo(queue, actions);
  // The search stops short of the last action, so when all objects are "prepared" it yields the
  // commit. With "prepared", "retry" and the commit, it yields the second. It needs at least one
  // action, which the check for an empty list ensures.
  const auto next = std::find_if(actions.begin(), actions.end() - 1,
                                 [](const ActionPtr& action) { return !(action->Status == "prepared"); });
  return Work(queue, *next, *next == actions.back());
}

}  // namespace

std::vector<ActionPtr> ActionsOf(const std::string& queue) {
  std::vector<ActionPtr> actions;
  for (auto row =
           GetPassCache()->Query("SELECT id FROM datapass_actions WHERE datapass_queue=? ORDER BY queue_order", queue);
       !row->Eof(); row->Next())
    actions.push_back(GetPassCache()->Get<DataPassActionsTable>(row->AsString(0)));
  return actions;
}

TryPtr LastTry(const ActionPtr& action) {
  const auto row = GetPassCache()->Get<DataPassTrysTable>();
  const std::string own = Sql("datapass_actions=?", action->Id);
  // The condition stands inside and outside: the highest number, say 2, also occurs among other
  // actions' tries. Without any try, MAX gives NULL, which equals nothing, and the row stays
  // without a record.
  row->DbFind(own + " AND try_num=(SELECT MAX(try_num) FROM datapass_trys WHERE " + own + ")");
  return row;
}

void Remark(const ActionPtr& action, const PassResult& result) {
  if (result.GetDescrParams().empty()) return;
  const TryPtr row = LastTry(action);
  StringMap params;
  str::Split(row->DescrMsgParams, "\n", params);
  // Adds to a value of the same name instead of replacing it: "a" and then "b" become "a, b". The
  // messages are a set, so one that comes again is kept once.
  for (const auto& [name, value] : result.GetDescrParams()) params[name] = str::Append(params[name], value, ", ");
  StringSet messages = str::Split<StringSet>(row->DescrMsg, " ");
  messages.insert(result.GetDescr());
  row->DescrMsg = str::Join(messages, " ");
  row->DescrMsgParams = str::Join(params, "\n");
  row->Post();
}

StringVector ActiveQueues() {
  StringVector queues;
  for (auto row = GetPassCache()->Query("SELECT id FROM datapass_queue WHERE " + IsActiveSql()); !row->Eof();
       row->Next())
    queues.push_back(row->AsString(0));
  return queues;
}

StringMap StepParams(const QueuePtr& queue, const ActionPtr& action, const std::string& dest) {
  const TryPtr last = LastTry(action);
  return {{"obj_type", action->ObjType},
          {"obj_elid", action->ObjElid},
          {"queue", queue->Id.AsString()},
          {"action", action->Id.AsString()},
          {"old_owner", queue->OldOwner},
          {"new_owner", queue->NewOwner},
          {"trynum", last->Eof() ? "1" : last->TryNum.AsString()},
          {"dest", dest}};
}

Progress Advance(const std::string& queue) {
  try {
    const Progress progress = Step(queue);
    Save();
    return progress;
  } catch (...) {
    // Drops what was written since the last Save. What Ask has saved on the way stays, such as an
    // open try.
    axo_job::Rollback();
    throw;
  }
}

void SetNewName(const std::string& queue, const std::string& name, const std::string& new_name) {
  // An unchanged name needs no line, since NewName returns a name it doesn't find as it is.
  if (name != new_name)
    tvo_db::SetTextProp(NamesOf(queue), tvo_db::GetTextProp(NamesOf(queue)) + name + "\t" + new_name + "\n");
}

std::string NewName(const std::string& queue, const std::string& name) {
  std::string found = name;
  for (std::string lines = tvo_db::GetTextProp(NamesOf(queue)); !lines.empty();) {
    std::string new_name = str::GetWord(lines, '\n');
    // GetWord cuts the old name off, so new_name is left with the new one. The loop doesn't stop
    // at a match: with lines for a to b and then a to c, the answer is c.
    if (str::GetWord(new_name, '\t') == name) found = new_name;
  }
  return found;
}

std::string CommitMark(const std::string& queue) {
  return "datapass_commit_" + queue;
}

// The mark holds the queue's time: the number of a deleted queue can be given again.
bool IsCommitted(const std::string& queue) {
  const auto row = GetPassCache()->Get<DataPassQueueTable>();
  // "done" counts by itself because End clears the mark after saving that status.
  return row->Find(queue) && (row->Status == "done" || row->BeginTime == tvo_db::GetProp(CommitMark(queue)));
}

int SecondsSinceCommit(const std::string& queue) {
  // Needs a queue with actions, as the last one is the commit whose try gives the time.
  const int since = axo_date::DateTime() - LastTry(ActionsOf(queue).back())->EndTime;
  return since < 0 ? INT_MAX : since;  // a clock that was set back is no reason to wait
}

bool HasBegun(const std::string& action) {
  const auto row = GetPassCache()->Get<DataPassActionsTable>();
  return row->Find(action) && !(row->Status == "pending");
}

}  // namespace datapass
