// The list of a version's extensions.
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/action_phpconf.h>
#include <web/php/fpm.h>
#include <web/php/interface.h>
#include <web/php/php.h>

namespace tvopriv_action_php {
namespace {

using php::ExtensionDesc;
using php::PHPConfig;

// AddRow writes a node for each pair, and just the one whose state the extension has is "on". A
// state without a pair here would leave them all "off".
const std::pair<const char*, ExtensionDesc::State> StateFields[] = {
    {"compiled", ExtensionDesc::Compiled},
    {"php_distr", ExtensionDesc::Shipped},
    {"package_installed", ExtensionDesc::Installed},
    {"package_installing", ExtensionDesc::Installing},
    {"package_uninstalled", ExtensionDesc::Uninstalled}};

/// Where the caller can turn its switch: "on", "off" or "none".
std::string Button(const ExtensionDesc& extension, bool user) {
  // What is compiled in can't be turned off, and a package that is absent or still on its way has
  // nothing to load.
  if (extension.state != ExtensionDesc::Shipped && extension.state != ExtensionDesc::Installed) return "none";
  // A user can turn off just what carries user_included, not what is on without it. Zend
  // extensions are closed to him both ways.
  if (user && (extension.zend || (extension.enabled && !extension.user_included))) return "none";
  return extension.enabled ? "off" : "on";
}

void AddRow(Session& ses, const std::string& name, const ExtensionDesc& extension, bool user) {
  const std::string button = Button(extension, user);
  // Button gives a user "off" only if user_included is set, so this marks an extension that he has
  // turned on himself.
  const bool own = user && button == "off";
  ses.NewElem();
  ses.AddChildNode("name", name);
  ses.AddChildNode("enabled", extension.state == ExtensionDesc::Installing ? "unknown" : str::OnOff(extension.enabled));
  ses.AddChildNode("button_enabled", button);
  if (own) ses.AddChildNode("user_included", "on");
  for (const auto& [field, state] : StateFields) ses.AddChildNode(field, str::OnOff(extension.state == state));
  ses.AddChildNode("state", own ? "enable" : "default");  // what a backup of the user keeps
  if (extension.failed && !user) ses.AddChildNode("failed", "on");
}

// List shows the rows and leaves the version in "plid"; the four operations on a row read it from
// there, since "elid" names the extension then.
class ActionPHPExtensions : public tvo_api::ExtListAction {
 public:
  ActionPHPExtensions() : ExtListAction("phpextensions", axo_access::AccessUser) {
    set_one_per_proc(tvo_api::GroupModeOnePerProc);
  }

  // PHP-FPM is not enough: a pool has no extensions of its own.
  bool CheckAccess(const Authen& who) const override {
    // Levels other than user pass from administrator up; GetConfig would throw for the rest.
    if (who.level() != axo_access::User) return who.level() >= axo_access::Admin;
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>(who.ext("id"));
    return php::UserHasCgiRights(user) || php::UserHasLsApiRights(user);
  }

  void List(Session& ses) const override {
    const bool user = ses.auth.level() == axo_access::User;
    const auto title = ses.xml.GetNode("/doc/messages/msg[@name='title']");
    const auto users_title = ses.xml.GetNode("/doc/messages/msg[@name='title_user']");
    if (user && title && users_title) title.SetContent(users_title.Str());

    const std::string version = NormalizeVersionId(ses.Param("elid"));
    ses.NewNode("plid", version);
    ses.NewNode("plname", php::GetVersionRepr(version));
    const auto config = GetConfig(ses, version);
    if (config->IsProxied(ses)) return;
    php::Extensions extensions;
    config->ListExtensions(extensions);

    const auto page = ses.xml.GetNode("/doc/metadata[@name='phpextensions']");
    bool failed = false;
    for (const auto& [name, extension] : extensions) {
      AddRow(ses, name, extension, user);
      // One package that is being installed is enough to have the page renew itself; without any
      // the property isn't set here.
      if (page && extension.state == ExtensionDesc::Installing) page.SetProp("autoupdate", "60");
      // Collected over all rows, so that several failures give one banner.
      failed |= extension.failed;
    }
    if (failed && !user)
      ses.NewBanner("php_package_failed", Session::Banner::Error).SetLink("longtask", Session::Banner::Func);
  }

  void Resume(Session& ses, const std::string& name) const override { Do(ses, &PHPConfig::EnableExtension, name); }
  void Suspend(Session& ses, const std::string& name) const override { Do(ses, &PHPConfig::DisableExtension, name); }
  virtual void Install(Session& ses, const std::string& name) const { Do(ses, &PHPConfig::InstallExtension, name); }
  virtual void Uninstall(Session& ses, const std::string& name) const { Do(ses, &PHPConfig::UninstallExtension, name); }

 private:
  using InstallAction = RowAction<ActionPHPExtensions>;
  using UnInstallAction = RowAction<ActionPHPExtensions>;

  /// For the task that has installed a package: a PHP that runs doesn't see a new library.
  struct ReloadAction : tvo_api::Action {
    explicit ReloadAction(const Action* list) : Action("reload", axo_access::AccessAdmin, list) {}

    void Execute(Session& ses) const override {
      // This step is for an FPM service that exists and is in use; the restart of the web server
      // follows in either case.
      if (!php::GetCgiMainValues(php::Native).fpm_service.empty() && tvo_api::HasFeature("php_fcgi_nginxfpm"))
        php::FpmReloadCheck(php::Native);
      tvo_api::InternalCall("web.restart");
      ses.Ok();
    }
  };

  // The way of all four operations: `change` is the one member function in which they differ.
  // Post() has to come last, as it has PHP test what was written.
  static void Do(Session& ses, void (PHPConfig::*change)(const std::string&), const std::string& name) {
    const auto config = GetConfig(ses, ses.Param("plid"));
    if (config->IsProxied(ses)) return;
    ((*config).*change)(name);
    config->Post();
  }

  // The mask has to keep users out here: RowAction::CheckAccess asks the list, and that lets them
  // in.
  InstallAction install_{"install", axo_access::AccessAdmin, this, &ActionPHPExtensions::Install};
  UnInstallAction uninstall_{"uninstall", axo_access::AccessAdmin, this, &ActionPHPExtensions::Uninstall};
  ReloadAction reload_{this};
};

}  // namespace

void MakeExtensionsPage() {
  new ActionPHPExtensions;
}

}  // namespace tvopriv_action_php
