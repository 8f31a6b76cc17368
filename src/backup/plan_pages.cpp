#include <backup/engine/backup.h>
#include <backup/engine/storage.h>
#include <backup/kit/build.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/results.h>
#include <backup/kit/schedule.h>
#include <backup/private.h>

namespace axo_backup {
namespace {

using backup_engine::FileBases;
using backup_engine::Plan;
using backup_engine::Storage;
using backup_engine::Storages;
using backup_engine::backup_system::Backup;
using backup_pages::logger;
using tvo_api::Session;

class PlanEdit : public backup_pages::PlanEdit {
 protected:
  void getFilters(Session& ses) const override {
    for (const auto& module : Modules(ses)) {
      const std::string name = module.GetProp("name");
      AddBox(ses, "module_" + name, backup_pages::DatatypeMsg(ses, name),
             module.GetProp("auto_filter_default") != "off");
    }
  }

  void setFilters(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    for (const auto& module : Modules(ses)) {
      const std::string name = module.GetProp("name");
      if (name != "files" && ses.Checked("module_" + name))
        Add(ses, {{"include", "on"}, {"type", name}, {"allnames", "all"}});
    }
    if (ses.Checked("module_files")) AddFiles(ses);
  }

 private:
  static std::vector<axo_xml::XmlNode> Modules(const Session& ses) {
    std::vector<axo_xml::XmlNode> modules;
    for (const auto& module : backup_pages::GetBackupListXml().GetNodes("/doc/module[@auto_filter_default]"))
      if (ses.auth.level() >= axo_access::Super || !backup_pages::IsServersOwn(module.GetProp("name")))
        modules.push_back(module);
    return modules;
  }

  static void Add(const Session& ses, StringMap filter) {
    filter["plid"] = ses.Param("planid");
    tvo_api::Submit(ses, "backup.plan.datafilter.edit", filter);
  }

  /// All files but those that no restore could use.
  static void AddFiles(Session& ses) {
    Add(ses, {{"include", "on"}, {"type", "files"}, {"filename", "/"}});
    backup_pages::EachUseless(ses, [&ses](const std::string& path, const std::string& reason) {
      Add(ses, {{"include", "off"}, {"type", "files"}, {"filename", path}, {"comment", reason}});
    });
  }
};

struct BackupDropSettings : tvo_api::Action {
  BackupDropSettings() : Action("backup.dropsettings", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    for (const Backup& backup : FileBases<Backup>()) Backup(backup).Delete();
    for (const Plan& plan : FileBases<Plan>()) {
      backup_pages::DeleteScheduller(ses, plan.id());
      plan.Delete();
    }
    for (const Storage& storage : Storages()) storage.Delete();
  }
};

}  // namespace

void MakePlanPages() {
  backup_pages::MakeSettingPages();
  new backup_pages::BackupPlanList;
  new BackupDropSettings;
  new PlanEdit;
  MakeFilterPages();
}

}  // namespace axo_backup
