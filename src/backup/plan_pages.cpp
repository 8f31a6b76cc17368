#include <backup/engine/backup.h>
#include <backup/engine/error.h>
#include <backup/engine/fsinfo.h>
#include <backup/engine/relative_date.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/init.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/results.h>
#include <backup/kit/schedule.h>
#include <backup/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>

namespace axo_backup {
namespace {

using backup_engine::FileBases;
using backup_engine::GetMsg;
using backup_engine::Plan;
using backup_engine::Storage;
using backup_engine::Storages;
using backup_engine::backup_system::Backup;
using backup_pages::logger;
using tvo_api::Session;

constexpr auto Admins = axo_access::AccessAdmin;

/// The modules hang their answers on it.
struct BackupList : tvo_api::ConstAction {
  BackupList() : ConstAction("backup.list", Admins) {}
  void Execute(Session&) const override { AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__); }
};

class PlanEdit : public backup_pages::PlanEdit {
 protected:
  void getFilters(Session& ses) const override {
    const auto page = ses.xml.GetNode("/doc/metadata/form/page[@name='page_filters']");
    const auto messages = ses.xml.GetNode("/doc/messages");
    for (const auto& module : Modules(ses)) {
      const std::string name = module.GetProp("name"), field = "module_" + name;
      if (page) {
        page.AppendChild("field")
            .SetProp("name", field)
            .AppendChild("input")
            .SetProp("name", field)
            .SetProp("type", "checkbox");
      }
      if (messages) messages.AppendChild("msg", backup_pages::DatatypeMsg(ses, name)).SetProp("name", field);
      ses.NewNode(field, module.GetProp("auto_filter_default") == "off" ? "off" : "on");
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
    const auto leave_out = [&ses](const std::string& path, const char* reason) {
      Add(ses, {{"include", "off"}, {"type", "files"}, {"filename", path}, {"comment", GetMsg(ses, reason)}});
    };
    std::vector<backup_engine::fs::FS> mounted;
    std::vector<std::string> bad;
    backup_engine::fs::FsInfo(mounted);
    backup_engine::fs::FillBadFs(bad);
    for (const auto& fs : mounted) {
      if (std::find(bad.begin(), bad.end(), fs.type) == bad.end()) continue;
      AXO_DEBUG(logger, "type '%s' point '%s'", fs.type.c_str(), fs.point.c_str());
      leave_out(fs.point, "bad_fs_comment");
    }
    for (const Storage& storage : Storages())
      if (storage.get("type") == "local") leave_out(storage.settings()["path"], "ignore_local");
    const std::string own = axo_file::ConcatPath(axo_file::GetCurrentDir(), "tmp");
    leave_out("/tmp", "ignore_tmpdir");
    leave_out(own, "ignore_tmpdir");
    if (const std::string tmp = axo_cf::GetPath("BackupTmpDir"); !axo_file::IsChild(own, tmp))
      leave_out(axo_file::RealPath(tmp), "ignore_tmpdir");
  }
};

struct BackupSettings : tvo_api::FormAction {
  BackupSettings() : FormAction("backup.settings", Admins) {}

  void Get(Session& ses, const std::string&) const override {
    ses.xml.RemoveNodes("/doc/metadata/form/field[@name='backuptimeout']");
    if (ses.auth.level() < axo_access::Super) backup_pages::LockField(ses, "backuptmpdir");
    for (const std::string path : {"BackupTmpDir", "cat", "gnutar", "gzip"})
      ses.NewNode(str::Lower(path), axo_cf::GetPath(path));
    for (const std::string param : {"BackupTimeout", "BackupPriority", "BackupBalancer"})
      ses.NewNode(str::Lower(param), axo_cf::GetParam(param));
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string folder = ses.Param("backuptmpdir"), timeout = ses.Param("backuptimeout");
    if (folder != axo_cf::GetPath("BackupTmpDir")) {
      backup_pages::RequireSuper(ses, "path", "BackupTmpDir");
      // The one that it had at first lies in the installation.
      if (folder != DefaultTmpDir()) {
        CheckFolder(folder);
        backup_engine::ClaimTmpDir(folder);
      }
      axo_cf::SetPath("BackupTmpDir", folder);
    }
    if (!ses.Has("backuptimeout") || timeout == axo_cf::GetParam("BackupTimeout")) return;
    if (!backup_pages::CronStr::is_number(timeout)) throw axo_err::Value("backuptimeout", timeout);
    axo_cf::SetParam("BackupTimeout", timeout);
  }

 private:
  /// What lies there is removed some day.
  static void CheckFolder(const std::string& folder) {
    backup_pages::CheckFolder("backuptmpdir", folder);
    for (const Storage& storage : Storages())
      if (const std::string path = storage.settings()["path"];
          storage.get("type") == "local" && (path == folder || axo_file::IsChild(folder, path)))
        throw axo_err::Value("backuptmpdir", folder);
  }
};

struct BackupDropSettings : tvo_api::Action {
  BackupDropSettings() : Action("backup.dropsettings", Admins) {}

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
  new BackupList;
  new backup_pages::BackupPlanList;
  new BackupDropSettings;
  new PlanEdit;
  new BackupSettings;
  MakeFilterPages();
}

}  // namespace axo_backup
