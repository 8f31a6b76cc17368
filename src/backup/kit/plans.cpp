/*
 * Lists the backup plans with their schedule and running tasks, and deletes chosen plans together
 * with their backups. Each row joins the stored plan, its cron time and the answer of an internal
 * call to "backup.status". Deleting goes plan by plan through ProcessOne, which hands the backups
 * over to "backups.delete" and removes the plan itself last.
 */
#include <backup/engine/backup.h>
#include <backup/engine/backup_type.h>
#include <backup/kit/build.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/schedule.h>
#include <libaxo/axostr.h>

namespace backup_pages {

using backup_engine::FileBases;
using backup_engine::Plan;
using backup_engine::Singleton;
using backup_engine::backup_system::Backup;
using tvo_api::Session;

// PlanDelete calls access() on the list right in its constructor. That works because the
// ListAction base is complete before the members are built.
BackupPlanList::BackupPlanList() : ListAction("backup.plan", axo_access::AccessAdmin), delete_(this), filter_(this) {}

void BackupPlanList::List(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const bool filtered = Filter::IsSet(ses);
  const auto page = ses.xml.GetNode("/doc/metadata");
  FileBases<Plan> plans;
  plans.skip_internal = true;
  for (const Plan& plan : plans) {
    const std::string cron = DateStr(ses, plan.id()), type = plan.get("backup_type"),
                      active = str::OnOff(IsEnabled(ses, plan.id()));
    // A plan has to match both conditions. "active" is compared as "on" or "off", the same words
    // the filter form offers.
    if (filtered && !(Filter::CheckValue(ses, "type", type) && Filter::CheckValue(ses, "active", active))) continue;
    ses.NewElem();
    ses.AddChildNode("id", plan.id());
    ses.AddChildNode("name", plan.name());
    ses.AddChildNode("type", type);
    if (!cron.empty()) ses.AddChildNode("cron", cron);
    if (GetBuild().machines) ses.AddChildNode("active", active);
    const auto status = tvo_api::InternalCall(ses, "backup.status", StringMap{{"elid", plan.id()}});
    const auto items = status.GetNodes("/doc/item");
    // One plan with a running task is enough for the whole page to refresh itself.
    if (items && page) page.SetProp("autoupdate", "10");
    // Parent() leads from the new status node back to the row, so the tasks become neighbours of
    // the status, not its children.
    const auto row = ses.AddChildNode("status", items ? "running" : "idle").Parent();
    for (const auto& item : items) row.AppendChild(item);
  }
}

void BackupPlanList::Filter::FormTune(Session& ses) const {
  FilterAction::FormTune(ses);
  ses.NewSelect("type");
  ses.AddChildNode("msg", "*");
  for (const auto& type : Singleton<backup_engine::backup_type::Types>::Instance().Names())
    ses.AddChildNode("msg", type);
  ses.NewSelect("active");
  for (const char* choice : {"*", "on", "off"}) ses.AddChildNode("msg", choice);
}

void BackupPlanList::PlanDelete::Get(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s elid = '%s'", "Get", elid.c_str());
  ses.NewNode("clean_storages", "on");
}

void BackupPlanList::PlanDelete::Set(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s elid = '%s'", "Set", elid.c_str());
  for (const auto& id : str::Split<StringList>(elid, ", ")) ProcessOne(ses, id);
}

void BackupPlanList::PlanDelete::ProcessOne(Session& ses, const std::string& id) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const Plan plan(id);
  if (SavesServersOwn(plan)) RequireSuper(ses, "plan", id);
  std::string backups;
  // Builds the row ids that "backups.delete" takes, one for each pair of backup and storage.
  // Backups b1 and b2 with storages s1 and s2 give "b1 s1, b1 s2, b2 s1, b2 s2".
  for (const Backup& backup : FileBases<Backup>()) {
    if (!backup.IsOf(plan.id())) continue;
    for (const auto& storage : plan.GetStoragesList()) str::inpl::Append(backups, backup.Id() + " " + storage, ", ");
  }
  DeleteBackups(ses, backups, ses.Checked("clean_storages"));
  DeleteScheduller(ses, id);
  // Comes last, so that if an earlier step throws, the plan is still listed and can be deleted
  // again.
  plan.Delete();
}

void DeleteBackups(const Session& ses, const std::string& elids, bool clean) {
  tvo_api::Submit(ses, "backups.delete", {{"elid", elids}, {"clean_storages", str::OnOff(clean)}});
}

void DeleteBackup(const Session& ses, const std::string& backup, const std::string& storage, bool clean) {
  DeleteBackups(ses, backup + " " + storage, clean);
}

}  // namespace backup_pages
