#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvodb/tvodb.h>
#include <web/php/cgi_modules.h>
#include <web/php/fpm.h>
#include <web/php/log.h>
#include <web/php/mode_changer.h>
#include <web/php/reload_queue.h>
#include <web/php/user_env.h>
#include <web/php/version_events.h>
#include <web/web_server.h>

// The module for what all versions with programs of their own share.
namespace tvopriv_php_cgi_based {
namespace {

using axo_file::ConcatPath;
using php::logger;
using tvo_api::Session;

/// After a kill the removal of a pool's file is made final, and PHP-FPM has to hear of it.
const std::string GonePoolNote = "php.pool.gone";

/// What a user has of PHP outside his home.
struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.delete.one", "php.cgi.delete", After, "") {}

  void BeforeExecute(Session& ses) const override {
    const auto user = tvo_db::UserByName(ses.Param("elid"));
    AXO_DEBUG(logger, "Deleting user secure PHP dir");
    for (const auto& [version, module] : *php::cgi_modules) {
      if (php::IsSecureLayout()) new axo_job::RemoveFile(php::GetSecureBinPath(user->Name, version));
      // PHP-FPM would end at its next reload, for a pool whose user is gone.
      const std::string pool = php::GetActiveFPMPath(user->Name, version);
      if (module.fpm_service.empty() || !axo_file::Exists(pool)) continue;
      web::LockConfig();
      tvo_api::NoteUnfinished(GonePoolNote, version);
      new axo_job::RemoveFile(pool);
      php::CheckDeconfigureOrReloadFpmPool(version);
    }
  }
};

/// After a home came back from a backup, which doesn't hold the secure folders.
struct ActionRestoreLinks : tvo_api::Action {
  ActionRestoreLinks() : Action("phpconf.restorelinks", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const auto user = tvo_api::ChosenUser(ses, "username");
    const auto home = user->GetHome();
    for (const auto& [version, module] : *php::cgi_modules)
      if (!home.Info(module.bin_folder).IsMissed()) php::ObtainPhpCGIEnv(user, version, php::recreate_wrapper);
    ses.Ok();
  }
};

/// Red Hat 8 has another name for the file that loads the system's PHP into Apache.
void FixNativeConf() {
  if (!axo_env::IsRedHatFamily(axo_env::GetOsType()) || !axo_env::GetOsVersion().starts_with("8")) return;
  const tvo_api::Fix fix("fix_TVO-1330_php_apache_native_conf", true);
  if (!fix) return;
  axo_cf::SetPath("nativeconf", "15-php");
  if (php::GetApacheVersion() == php::Native) return;
  const std::string available = ConcatPath(axo_cf::GetPath("available_mod_dir"), "15-php.conf");
  const std::string enabled = ConcatPath(axo_cf::GetPath("enabled_mod_dir"), "15-php.conf");
  if (!axo_file::Exists(available) && axo_file::Exists(enabled)) axo_file::Move(enabled, available);
}

TVO_MODULE(php_cgi_based, "php tvodb") {
  axo_cf::SetPathDefault("ApacheVersion", php::Native);
  const auto modules = std::make_shared<php::CGIModules>();
  php::cgi_modules = modules.get();
  tvo_api::_RegisterComponent(modules);

  axo_cf::AddParam("PhpReloadDelay", "2");
  tvo_api::_RegisterComponent(std::make_shared<php::PhpReloadQueue>());
  php::RegisterSettingsRepair();
  tvo_api::OnUnfinished(GonePoolNote, [](const std::string& version, StringMap) {
    if (php::cgi_modules->contains(version)) php::CheckDeconfigureOrReloadFpmPool(version);
  });

  MakeModeActions();
  new tvo_api::AltPhpVersionsEvent;
  new EventUserDelete;
  new ActionRestoreLinks;
  FixNativeConf();
}

}  // namespace
}  // namespace tvopriv_php_cgi_based
