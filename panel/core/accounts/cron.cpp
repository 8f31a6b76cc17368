#include <core/accounts/account.h>
#include <core/accounts/sysuser.h>
#include <libaxo/axoerr.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <scheduler/scheduler.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/autotask/crontab.h>
#include <tvoapi/unfinished.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_scheduler_panvera {
namespace {

using axo_scheduler::Scheduler;
using tvo_api::Session;

axo_log::Module logger("scheduler", "panvera");

using User = std::shared_ptr<tvo_db::User>;

// Only hosting users: the tables of the others are none of the users' pages' business.
User FindUser(const Session& ses) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  const bool found = user->Name.Lookup(ses.Param("elid")) && user->Level == account::User;
  return found ? user : nullptr;
}

/// Shows the command of a job before it is run by hand.
class ActionRun : public tvo_api::FormAction {
 public:
  ActionRun() : FormAction("run", axo_access::AccessUser) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return who.ext("shell") == "on"; }

  void Get(Session& ses, const std::string& elid) const override {
    const int level = ses.auth.level();
    if (level != account::User && level <= account::Admin) throw axo_err::Access("function", "run");
    if (elid.empty()) return;
    const std::string key = str::url::Decode(elid);
    Scheduler jobs(level < account::Admin ? ses.auth.name() : "root");
    if (!jobs.Find(key)) throw axo_err::Missed("elid", key);
    ses.NewNode("command", jobs.GetCommand());
    ses.NewNode("title", "'" + jobs.GetCommand() + "'");
    if (const auto input = ses.xml.GetNode("//input[@name='command']")) input.SetProp("readonly", "yes");
  }
};

// A suspended user's jobs rest, and go with him.

/// His table as it was, should the request fail after all.
class TableUndo : public axo_job::SafeJob {
 public:
  TableUndo(const std::string& name, const std::string& text) : name_(name), text_(text) {}

 private:
  void onRollback() override {
    const auto written = tvo_api::task::WriteCrontab(name_, text_);
    if (!written.status) return;
    account::RetryUndo();
    throw axo_err::Error("scheduler", "write", name_).add_param("output", written.errors);
  }
  const std::string name_, text_;
};

const char WasActive[] = "jobs_stay";

// The whole table: afterwards nobody could tell which of its jobs he had switched off himself.
void NoteJobs(const std::string& name, bool active) {
  const auto table = tvo_api::task::ReadCrontab(name);
  if (table.status || table.text.empty()) return;
  tvo_api::NoteUnfinished(account::JobsNoteKind, name, {{"table", table.text}, {"active", str::OnOff(active)}});
  new TableUndo(name, table.text);
}

void RepairJobs(const std::string& name, StringMap facts) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!user->Name.Lookup(name) || !sys_user::HasAccount(user) || user->Active.AsString() == facts["active"]) return;
  if (const auto written = tvo_api::task::WriteCrontab(name, facts["table"]); written.status)
    throw axo_err::Error("scheduler", "write", name).add_param("output", written.errors);
}

class EventUserSuspend : public tvo_api::Event {
 public:
  EventUserSuspend() : Event("user.suspend.one", "scheduler", After, "") {}
  void BeforeExecute(Session& ses) const override {
    const auto user = FindUser(ses);
    if (!user) throw axo_err::Missed("users", ses.Param("elid"));
    if (!user->Active) {
      AXO_DEBUG(logger, "user already suspended");
      return;
    }
    if (!axo_user::Exists(user->Name)) return;  // somebody has removed his account, and his jobs with it
    NoteJobs(user->Name, false);
    Scheduler(user->Name).DisableAllTasks();
  }
};

class EventUserResume : public tvo_api::Event {
 public:
  EventUserResume() : Event("user.resume.one", "scheduler", After, "") {}
  void BeforeExecute(Session& ses) const override {
    const auto user = FindUser(ses);
    ses.DelParam(WasActive);  // of the user before him in the group
    if (user && user->Active) ses.SetParam(WasActive, "");
  }
  void AfterExecute(Session& ses) const override {
    const auto user = FindUser(ses);
    if (!user || ses.Has(WasActive)) return;  // an active user's jobs are as he wants them
    NoteJobs(user->Name, true);
    Scheduler(user->Name).EnableAllTasks();
  }
};

/// The table goes with the account, after the commit. Until then a user whose table is out of reach can be kept.
class EventUserDelete : public tvo_api::Event {
 public:
  EventUserDelete() : Event("user.delete.one", "scheduler", After, "") {}
  void BeforeExecute(Session& ses) const override {
    if (const auto user = FindUser(ses); user && sys_user::HasAccount(user)) Scheduler(user->Name).First();
  }
};

TVO_MODULE(scheduler, "") {
  new ActionRun;
  new EventUserSuspend;
  new EventUserResume;
  new EventUserDelete;
  tvo_api::OnUnfinished(account::JobsNoteKind, &RepairJobs);
}

}  // namespace
}  // namespace tvopriv_action_scheduler_panvera
