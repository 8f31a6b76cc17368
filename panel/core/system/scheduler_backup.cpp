// Users' scheduled jobs in backups.
#include <core/backup/old_part.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <utility>

namespace tvopriv_scheduler_backup {
namespace {

axo_log::Module logger("scheduler", "panvera");

using tvo_api::Session;

/// What holds for all of a user's jobs, as each of them is saved with it, and the fields of its form.
constexpr std::pair<const char*, const char*> Common[] = {
    {"all_mailto", "mailto"}, {"all_path", "path"}, {"all_variables", "variables"}};

/// The owner of jobs. They run whether or not he may see their page, so that right doesn't count here.
tvo_api::Authen Owner(const Session& ses, const std::string& name) {
  tvo_api::Authen owner = tvo_api::AuthenByName(ses.conn, name);
  if (owner.level() > ses.auth.level()) throw axo_err::Access("level", "");
  const bool has_table = tvo_api::GetAction("scheduler").access() >> owner.level() & 1;
  if (has_table) owner.set_ext("ext_internal", "on");
  return owner;
}

/// Adds the jobs to the list of what can be saved.
class EventSchedulerBackup : public tvo_api::Event {
 public:
  EventSchedulerBackup() : Event("backup.list", "scheduler", After, "") {}

  void AfterExecute(Session& ses) const override {
    ses.NewNode("module")
        .SetProp("name", "scheduler")
        .SetProp("showowner", "on")
        .AppendChild("type")
        .SetProp("name", "scheduler");
    if (ses.Checked("filter") && ses.Has("username")) {
      const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
      const bool above = user->Name.Lookup(ses.Param("username")) && user->Level > ses.auth.level();
      if (!above) ProcessUser(ses, ses.Param("username"));
      return;
    }
    for (auto users = tvo_db::GetCache()->Query("SELECT name FROM users WHERE level=16"); !users->Eof();
         users->Next()) {
      try {
        ProcessUser(ses, users->AsString("name"));
      } catch (
          const axo_err::Error& error) {  // his account may have been deleted by hand; the others need theirs saved
        AXO_LOG(logger, ERROR, "Jobs are left out of the backup: %s", error.what());
      }
    }
  }

 private:
  static void ProcessUser(Session& ses, const std::string& user) {
    const tvo_api::Authen owner = Owner(ses, user);
    const auto common = tvo_api::InternalCall(ses.conn, owner, "scheduler.prop", "");
    for (const auto& key : tvo_api::InternalCall(ses.conn, owner, "scheduler", "").GetNodes("/doc/elem/key")) {
      const auto elem = ses.NewElem();
      const auto backup = elem.AppendChild("backup");
      backup.AppendChild("type", "scheduler");
      backup.AppendChild("name", str::url::Decode(key.Str()));
      backup.AppendChild("owner", user);
      backup.AppendChild("depend").SetProp("type", "user").SetProp("name", user).SetProp("inside", "on");
      if (!ses.Checked("alldata")) continue;
      const auto data = elem.AppendChild("data");
      const auto form = tvo_api::InternalCall(ses.conn, owner, "scheduler.edit", "elid=" + key.Str());
      for (const auto& field : form.GetNodes("/doc/*[count(*) = 0 and name() != 'elid']")) data.AppendChild(field);
      // With a suspended owner all are off, and wake with him but for those that he had switched off himself.
      if (!tvo_db::UserByName(user)->Active && data.Text("stays_off") != "on") data.FindNode("active").SetContent("on");
      for (const auto& [name, field] : Common) data.AppendChild(name, common.GetRoot().Text(field));
    }
  }
};

class ActionRestore : public tvo_api::Action {
 public:
  ActionRestore() : Action("restore.scheduler", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    backup2::OldPart job(ses);
    const std::string key = str::url::Encode(ses.Param("elid"));
    // One that was deleted since comes back as a new one.
    if (job.Has("scheduler", key)) {
      job.fields["elid"] = key;
      job.fields.erase("active");  // it stays on or off
    } else if (!tvo_db::UserByName(backup2::OldPart::Owner(ses))->Active) {
      job.fields["active"] = "off";  // it wakes with him
    }
    StringMap common{{"sok", "ok"}};
    const auto now = job.Send("scheduler.prop", {});
    // What he has set since stays.
    for (const auto& [name, field] : Common) {
      if (!job.fields[name].empty() && now.GetRoot().Text(field).empty()) common[field] = job.fields[name];
      job.fields.erase(name);
    }
    job.Send("scheduler.edit");
    if (common.size() > 1) job.Send("scheduler.prop", common);
  }
};

TVO_MODULE(scheduler_backup, "scheduler") {
  new EventSchedulerBackup;
  new ActionRestore;
}

}  // namespace
}  // namespace tvopriv_scheduler_backup
