/*
 * Turns the boxes of a plan's form into rules, and switches the schedules of plans. The form has a
 * box for each module that stands by itself, and one for files where the administrator may take
 * them. A ticked box becomes a rule that is submitted to the function which edits the rules of the
 * plan.
 */
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/results.h>
#include <backup/kit/schedule.h>
#include <cavortobackup/private.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/xmlcache.h>

#include <vector>

namespace cavorto_backup {
namespace {

using backup_pages::logger;
using tvo_api::Session;

class PlanEdit : public backup_pages::PlanEdit {
 protected:
  void getFilters(Session& ses) const override {
    for (const auto& name : Modules()) AddBox(ses, "module_" + name, backup_pages::DatatypeMsg(ses, name), true);
    if (MayTakeFiles(ses)) AddBox(ses, "module_all_files", backup_pages::DatatypeMsg(ses, "files"), false);
  }

  void setFilters(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    for (const auto& name : Modules())
      if (ses.Checked("module_" + name))
        Add(ses, {{"include", "on"}, {"filtertype", "ft_data"}, {"type", name}, {"allnames", "all"}, {"owner", "*"}});
    // Asked again, since a request can name the box though the form didn't offer it.
    if (!MayTakeFiles(ses) || !ses.Checked("module_all_files")) return;
    // The rule for the whole server goes in first, and those that leave paths out follow it.
    AddFiles(ses, "on", "/", "");
    backup_pages::EachUseless(
        ses, [&ses](const std::string& path, const std::string& why) { AddFiles(ses, "off", path, why); });
  }

 private:
  /// Those whose data stands by itself. The rest comes with it.
  static StringVector Modules() {
    StringVector names;
    // If vm has the owner user, and user has none, only user gets a box. Files are left out here
    // because their box has conditions of its own.
    for (const auto& module : backup_pages::GetBackupListXml().GetNodes("/doc/module[not(@owner) and not(@filter)]"))
      if (module.GetProp("name") != "files") names.push_back(module.GetProp("name"));
    return names;
  }

  static bool MayTakeFiles(const Session& ses) {
    return tvo_api::HasFeature("panverabackup") && ses.auth.level() >= axo_access::Super;
  }

  static void AddFiles(const Session& ses, const char* include, const std::string& path, const std::string& comment) {
    Add(ses, {{"include", include},
              {"filtertype", "ft_files"},
              {"system_files", "on"},
              {"filename", path},
              {"comment", comment}});
  }

  static void Add(const Session& ses, StringMap rule) {
    // The map is a copy, so the plan's id can be added to it here for all callers.
    rule["plid"] = ses.Param("planid");
    tvo_api::Submit(ses, "backup.plan.datafilter.edit", rule);
  }
};

/// Switches a plan's schedule on or off.
struct PlanSwitch : tvo_api::GroupAction {
  using Switch = void (*)(const Session& ses, const std::string& plan);
  PlanSwitch(const char* name, Switch change) : GroupAction(name, axo_access::AccessAdmin), change(change) {}
  // Going through Plan, the switch gets the id that the plan itself holds, not the raw one from
  // the request.
  void ProcessOne(Session& ses, const std::string& elid) const override { change(ses, backup_engine::Plan(elid).id()); }
  const Switch change;
};

}  // namespace

void MakePlanPages() {
  new backup_pages::BackupPlanList;
  new PlanEdit;
  new PlanSwitch("backup.plan.enable", backup_pages::ResumeScheduller);
  new PlanSwitch("backup.plan.disable", backup_pages::SuspendScheduller);
}

}  // namespace cavorto_backup
