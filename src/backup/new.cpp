/*
 * Makes a single backup at once from a form. Get offers the storages; New writes a hidden plan
 * with the fitting rules, saves it and starts it as a task. The plan's id is derived from the
 * caller alone, so a second run is refused before anything is written: it would change the plan
 * that the first one works by.
 */
#include <backup/engine/plan.h>
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <backup/private.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/tvoapi.h>

namespace axo_backup {
namespace {

using backup_engine::Plan;
using backup_engine::backup_system::Auth;
using tvo_api::Session;

/// Saves what is the caller's own, or everything for administrators, by a plan that exists for this run alone.
struct BackupNew : tvo_api::FormAction {
  explicit BackupNew(axo_access::AccessMask level) : FormAction("backups.new", level) {}

  void Get(Session& ses, const std::string&) const override { backup_pages::OfferStorages(ses); }

  void New(Session& ses) const override {
    const Auth who = backup_pages::MakeAuth(ses.auth);
    const std::string id = backup_pages::PlanIdFromAuth(who);
    backup_pages::UsableStorage(ses, ses.Param("storage"));
    backup_pages::RefuseSecond(Runner, tvo_api::GetAxoName() + "." + id, "backup.run");

    const bool all = who.level >= axo_access::Admin;
    const Plan plan;
    // These are the fixed terms of such a run: a full backup as "tgz", with the three limits at 0.
    // Only the name and the storage vary.
    for (const auto& [name, value] : StringMap{{"name", id},
                                               {"backup_type", "full"},
                                               {"archiver", "tgz"},
                                               {"storage", ses.Param("storage")},
                                               {"hidden", "on"},
                                               {"mlimit", "0"},
                                               {"wlimit", "0"},
                                               {"dlimit", "0"},
                                               {"rewrite_today", "on"}})
      plan.set(name, value);
    plan.set_id(id);
    // An administrator gets the rule "*" for both type and name. A user "demo" gets the name of
    // the own level as type and "demo" as name.
    AddRule(plan, "on", all ? "*" : Auth::NameFromLevel(who.level), all ? "*" : who.name);
    // Administrators below Super take everything but the types "files" and "admin", which these
    // two rules switch off again.
    if (all && who.level < axo_access::Super)
      for (const char* type : {"files", "admin"}) AddRule(plan, "off", type, "*");
    if (who.level >= axo_access::Super) backup_pages::CheckStorages(plan);
    // The plan has to be saved before the start, as StartBackup is given only its id.
    plan.Save(false);

    StringVector initiator;
    backup_pages::AddInitiator(ses, initiator);
    backup_pages::StartBackup(ses, id, initiator);
    backup_pages::TaskBanner(ses, "runbackup_new");
  }

 private:
  // Adds one rule to the plan, for any owner. The include is "on" to take what matches and "off"
  // to leave it out.
  static void AddRule(const Plan& plan, const char* include, const std::string& type, const std::string& name) {
    backup_engine::Filter rule;
    for (const auto& [key, value] : StringMap{{"include", include}, {"owner", "*"}, {"type", type}, {"name", name}})
      rule.set(key, value);
    if (rule.get("include") == "off") rule.set("pattern", "on");  // a pattern counts more than all names
    plan.AddFilter(rule);
  }
};

}  // namespace

void MakeNewPage(axo_access::AccessMask level) {
  new BackupNew(level);
}

}  // namespace axo_backup
