#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axotask.h>
#include <libsysimage/api/repo_pages.h>
#include <libsysimage/ostemplates.h>
#include <tvoapi/autotask.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/update.h>

static axo_log::Module logger("quimbar", "core");

namespace action_ostemplates {
namespace {

using ostemplate::Manage;
using ostemplate::OsInfoMap;
using ostemplate::OsMetaInfo;
using ostemplate::OstRepo;
using tvo_api::Session;

constexpr auto Admins = axo_access::AccessAdmin;

std::string TemplateDir() {
  return axo_cf::GetPath("ostemplatedir");
}

std::string DefaultLocation() {
  return axo_cf::GetParam("OsTemplatesURL");
}

Manage Catalogue() {
  return Manage(tvo_api::GetAxoName(), tvo_api::ManagerInfo('v'), TemplateDir(), DefaultLocation());
}

OsInfoMap Templates() {
  OsInfoMap all;
  Catalogue().GetTemplates(all, nullptr);
  return all;
}

// Throws for one that isn't in the catalogue: its id may be a path to anywhere.
OsMetaInfo Find(const std::string& id) {
  const OsInfoMap all = Templates();
  const auto found = all.find(id);
  if (found == all.end()) throw axo_err::Error("elid", id);
  return found->second;
}

bool IsInstalling(const std::string& id) {
  return axo_task::IsRuning("imgdeploy", id, "IMGDEPLOY");
}

// A flag of an installed template is a file in its folder.
void SetFlag(const std::string& id, const char* flag, bool on) {
  const std::string dir = axo_file::ConcatPath(TemplateDir(), id), path = axo_file::ConcatPath(dir, flag);
  if (!axo_file::Exists(dir)) {
    AXO_LOG(logger, ERROR, "os template path '%s' does not exists", dir.c_str());
  } else if (!on) {
    axo_file::RemoveFile(path);
  } else if (!axo_file::Exists(path)) {
    axo_file::Create(path, "");
  }
}

class Quimbar : public tvo_api::StdListAction {
 public:
  Quimbar() : StdListAction("quimbar", Admins) {}

  void List(Session& ses) const override {
    OsInfoMap failed;
    Catalogue().GetInstalledTemplates(failed, true);
    const auto page = ses.xml.GetNode("/doc/metadata");
    bool offered = false;
    for (const auto& [id, info] : Templates()) {
      AXO_DEBUG(logger, "OS: %s", id.c_str());
      if (!info.compatible) continue;
      offered = offered || !info.repo.empty();
      const bool installing = IsInstalling(id);
      if (installing && page) page.SetProp("autoupdate", "10");
      ses.NewElem();
      ses.AddChildNode("id", id);
      ses.AddChildNode("name", info.osname);
      if (const std::string text = info.GetDesc(ses.conn.lang()); !text.empty()) ses.AddChildNode("description", text);
      ses.AddChildNode("repo", info.repo.empty() ? "#local" : info.repo);
      ses.AddChildNode("date", info.utcmtime.empty() ? info.date : info.utcmtime);
      ses.AddChildNode("type", info.type);
      if (!installing) ListState(ses, info, failed.contains(id) ? &failed.at(id) : nullptr);
      ses.AddChildNode("installed", str::OnOff(info.install_result == "ok"));
      ses.AddChildNode("installing", str::OnOff(installing));
      if (!info.version_ok) ses.AddChildNode("need_version", info.version);
      ses.AddChildNode("has_macros", str::OnOff(!installing && info.installed && info.macro));
      ses.AddChildNode("tags", str::Join(info.tags, ","));
    }
    if (!offered) ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='installtemplate']");
  }

  void Get(Session& ses, const std::string& elid) const override {
    const OsMetaInfo info = Find(elid);
    if (info.repo.empty()) {
      ses.xml.RemoveNodes("//field[@name='autoupdate']");
    } else {
      ses.NewNode("autoupdate", str::OnOff(info.autoupdate));
    }
    ses.NewNode("restrict", str::OnOff(info.restrict));
    ses.NewNode("name", info.osname);
  }

  void Set(Session& ses, const std::string& elid) const override {
    const bool has_repo = !Find(elid).repo.empty();
    if (has_repo && ses.Has("autoupdate")) SetFlag(elid, "autoupdate", ses.Checked("autoupdate"));
    if (ses.Has("restrict")) SetFlag(elid, "restrict", ses.Checked("restrict"));
  }

  void Del(Session&, const std::string& elid) const override { Catalogue().Remove(elid); }

 private:
  static void ListState(Session& ses, const OsMetaInfo& info, const OsMetaInfo* failure) {
    if (info.installed) {
      if (info.autoupdate) ses.AddChildNode("autoupdate", "on");
      ses.AddChildNode("restrict", str::OnOff(info.restrict));
    } else if (failure) {
      const std::string& type = failure->install_result_type;
      ses.AddChildNode(type == "extract_failed" ? "install_error_extract"
                       : type == "fetch_failed" ? "install_error_fetch"
                                                : "install_error",
                       "");
    }
    if (info.loaderefi64) ses.AddChildNode("has_efi", "");
    if (info.updateable) ses.AddChildNode("updateable", "");
  }
};

class QuimbarMacros : public tvo_api::StdListAction {
 public:
  explicit QuimbarMacros(const Action* parent) : StdListAction("macros", Admins, parent) {}

  void List(Session& ses) const override {
    const std::string id = ses.Param("elid");
    ses.NewNode("plid", id);
    for (const auto& [name, macro] : Macros(id)) {
      if (macro.oninstall) continue;
      ses.NewElem();
      ses.AddChildNode("name", name);
      ses.AddChildNode("value", macro.value);
      ses.AddChildNode("readonly", str::OnOff(macro.readonly));
      ses.AddChildNode("custom_value", str::OnOff(macro.custom));
    }
  }
  void Get(Session& ses, const std::string& elid) const override {
    ses.NewNode("value", Macros(ses.Param("plid"))[elid].value);
  }
  void Set(Session& ses, const std::string& elid) const override {
    const std::string value = ses.Param("value"), id = ses.Param("plid");
    if (value.find('\n') != std::string::npos) throw axo_err::Value("value", value);
    const auto macros = Macros(id);
    const auto macro = macros.find(elid);
    if (macro == macros.end()) throw axo_err::Value("elid", elid);
    if (macro->second.readonly) throw axo_err::Error("edit", "macro", elid);
    if (ses.Has("value")) Catalogue().SetOsTemplateMacroValue(id, elid, value);
  }
  void Del(Session& ses, const std::string& elid) const override {
    Catalogue().ResetOsTemplateMacroValue(ses.Param("plid"), elid);
  }

 private:
  static ostemplate::TemplateMacroMap Macros(const std::string& id) {
    ostemplate::TemplateMacroMap macros;
    Catalogue().GetOsTemplateMacros(id, macros);
    return macros;
  }
};

// Letters, digits and hyphens, with a letter first. The name becomes that of a folder.
bool IsRepoName(const std::string& name) {
  static const std::string letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  return !name.empty() && letters.find(name[0]) != std::string::npos &&
         name.find_first_not_of(letters + "0123456789-") == std::string::npos;
}

class CheckRepoName : public tvo_api::CheckValue {
 public:
  CheckRepoName() : CheckValue("reponame", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override {
    str::inpl::Trim(value);
    return value.empty() || IsRepoName(value);
  }
};

class Repo : public RepoPages {
 public:
  using RepoPages::RepoPages;

 protected:
  std::unique_ptr<ostemplate::Repo> Load() const override { return std::make_unique<OstRepo>(DefaultLocation()); }
  std::string Folder() const override { return TemplateDir(); }
  std::string DefaultMark(const std::string& name, bool) const override {
    return name == ostemplate::BuiltinRepo ? "yes" : "no";
  }
  bool IsGoodName(const std::string& name) const override { return IsRepoName(name); }
  std::string WantedFile(const std::string&) const override { return "metadata.xml"; }
};

class QuimbarFetch : public tvo_api::Action {
 public:
  explicit QuimbarFetch(const Action* parent) : Action("fetch", Admins, parent) {}
  void Execute(Session& ses) const override {
    OstRepo repos(DefaultLocation());
    for (const auto& name : Refresh(ses, repos, TemplateDir(), !ses.Checked("deferred"), "ostemplate_fetch_failed"))
      ses.NewNode("failed", name);
    ses.Ok();
  }
};

class QuimbarUpdate : public tvo_api::Action {
 public:
  explicit QuimbarUpdate(const Action* parent) : Action("updateall", Admins, parent) {}
  void Execute(Session&) const override {
    const Manage catalogue = Catalogue();
    for (const auto& [id, info] : Templates()) {
      if (!info.compatible) continue;
      const bool installing = IsInstalling(id);
      AXO_DEBUG(logger,
                "ostemplate: %s. Installed: %d, install task running: %d, template can be updated: %d, autoupdate "
                "enabed: %d",
                id.c_str(), info.installed, installing, info.updateable, info.autoupdate);
      if (info.installed && !installing && info.updateable && info.autoupdate) catalogue.Install(info);
    }
  }
};

class QuimbarInstall : public tvo_api::GroupAction {
 public:
  explicit QuimbarInstall(const Action* parent) : GroupAction("install", Admins, parent) {}
  void ProcessOne(Session&, const std::string& elid) const override {
    OstRepo(DefaultLocation()).UpdateCache(TemplateDir(), false, nullptr);
    const Manage catalogue = Catalogue();
    const OsMetaInfo info = catalogue.GetOsInfoFromCache(elid);
    if (!info.version_ok) throw axo_err::Error("quimbar_need_version", "axo", info.version);
    catalogue.Install(info);
  }
};

class QuimbarInstallForm : public tvo_api::FormAction {
 public:
  explicit QuimbarInstallForm(const Action* parent) : FormAction("installtemplate", Admins, parent) {}
  void Get(Session& ses, const std::string&) const override {
    const auto repos = ses.NewSelect("repo");
    for (const auto& [name, repo] : OstRepo(DefaultLocation()).repos)
      if (!repo.location.empty()) repos.AppendChild("val", name);
    const auto templates = ses.NewSelect("template");
    for (const auto& [id, info] : Templates())
      if (info.compatible && !info.repo.empty())
        templates.AppendChild("val", info.osname).SetProp("key", id).SetProp("depend", info.repo);
  }
  void New(Session& ses) const override {
    const std::string id = ses.Param("template");
    const OsInfoMap all = Templates();
    const auto found = all.find(id);
    if (found == all.end()) throw axo_err::Value("template", id);
    Catalogue().Install(found->second);
  }
  void Set(Session&, const std::string&) const override {}
};

// Other programs call these after their part of the work; nothing is left to do here.
class QuimbarNotice : public tvo_api::Action {
 public:
  QuimbarNotice(const char* name, const Action* parent) : Action(name, Admins, parent) {}
  void Execute(Session&) const override {}
};

std::string Command(const char* function) {
  return axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/axoctl -m " + tvo_api::GetAxoName() + " ") + function;
}

}  // namespace

TVO_MODULE(ostemplates, "") {
  if (TemplateDir().empty()) return;  // this server has none
  axo_cf::AddParam("OsTemplatesURL", "");
  new CheckRepoName;
  const auto list = new Quimbar;
  new Repo(list);
  new QuimbarFetch(list);
  new QuimbarUpdate(list);
  new QuimbarInstall(list);
  new QuimbarInstallForm(list);
  new QuimbarNotice("afterinstall", list);
  new QuimbarMacros(list);
  new QuimbarNotice("syncstatus", list);
  new QuimbarNotice("afterdistribute", list);

  const std::string update = Command("quimbar.updateall");
  if (const tvo_api::Fix fix("fix_33149_quimbar_task", true); fix) tvo_api::task::Remove(update);
  tvo_api::task::Schedule(Command("quimbar.fetch"), tvo_api::task::Daily(), "Veltrano OS templates cache update task");
  tvo_api::task::Schedule(update, tvo_api::task::DailyAdvanced(), "Veltrano OS templates update task");
}

}  // namespace action_ostemplates
