// Choosing the version of PHP for Apache's module, and for a user's pool.
#include <libaxo/axofile.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/fpm.h>
#include <web/php/log.h>
#include <web/php/mode_changer.h>
#include <web/php/reload_queue.h>
#include <web/web_server.h>

namespace tvopriv_php_cgi_based {
namespace {

using php::logger;
using tvo_api::Authen;
using tvo_api::HasFeature;
using tvo_api::Session;

// Each name ties a note left before a change to the repair that MakeModeActions registers for it,
// so both places must use the same constant.
constexpr char ApacheNote[] = "php.apache", PoolNote[] = "php.pool";

// Looks the account up by the "id" that the login carries. Both places that call this have checked
// that the level is User.
php::UserCursor Caller(const Authen& who) {
  return tvo_db::GetCache()->Get<tvo_db::User>(who.ext("id"));
}

void RestartWeb() {
  // A reload is not enough for Apache to let go of one PHP and take another.
  new php::PhpReloadJob(axo_cf::GetPath("apachectl") + " restart");
  // Apache's restart above is a job, while this is a direct call to the panel's own action.
  tvo_api::InternalCall("web.restart");
}

struct SetApacheAction : tvo_api::Action {
  SetApacheAction() : Action("setapache", axo_access::AccessAdmin) {}

  bool CheckAccess(const Authen&) const override { return php::NativePhpEnabled(); }

  // The lock is taken before the current version is read, so the comparison and the switch work on
  // the same state. Asking for the version already in use changes nothing and still answers OK.
  void Execute(Session& ses) const override {
    web::LockConfig();
    const std::string current = php::GetApacheVersion(), wanted = ses.Param("elid");
    if (current != wanted) {
      // Both changers are fetched before the note and the first change, so a lookup that throws
      // leaves nothing half done.
      const auto from = php::GetModeChanger(current), to = php::GetModeChanger(wanted);
      tvo_api::NoteUnfinished(ApacheNote, "module");
      // Disabling has to come first: it checks that its version is the recorded one, and
      // EnableApache overwrites that record. The other way round it would throw "other_version".
      from->DisableApache();
      to->EnableApache();
      RestartWeb();
    }
    ses.Ok();
  }
};

struct SetFPMAction : tvo_api::Action {
  SetFPMAction() : Action("setuserfpm", axo_access::AccessUser) {}

  // A user is judged by his own right to FPM, an administrator by whether some version offers FPM.
  // A level between the two, such as a reseller's, is refused.
  bool CheckAccess(const Authen& who) const override {
    if (who.level() == axo_access::User) return php::UserHasFpmRights(Caller(who));
    return who.level() >= axo_access::Admin && HasFeature("has_any_php_fpm");
  }

  void Execute(Session& ses) const override {
    const bool own = ses.auth.level() == axo_access::User;
    if (!own && ses.auth.level() < axo_access::Admin) throw axo_err::Access("function", name());
    // For a user the account comes from his login, and a "user" parameter in the request is
    // ignored, so he can't switch somebody else's pool.
    const auto user = own ? Caller(ses.auth) : tvo_api::ChosenUser(ses, "user");
    web::LockConfig();
    const std::string current = php::GetCurrentUserFPMVersion(user), wanted = ses.Param("elid");
    if (current != wanted) Switch(user, current, wanted);
    ses.Ok();
  }

  static void Switch(const php::UserCursor& user, const std::string& current, const std::string& wanted) {
    const auto to = php::GetModeChanger(wanted);
    // Somebody may have removed the current one's package by hand, with his pool.
    const bool gone = !php::cgi_modules->contains(current);
    // The pool file in its active place shows that the user is being served by FPM. With the
    // package gone that can't be seen, so he is taken as served and gets an active pool of the new
    // version.
    const bool serves = gone || axo_file::Exists(php::GetActiveFPMPath(user->Name, current));
    if (serves) tvo_api::NoteUnfinished(PoolNote, user->Name);
    // The same order as for Apache: DisableFPM compares with the recorded version, which EnableFPM
    // then replaces. A version that has left cgi_modules is not asked to disable anything.
    if (!gone) php::GetModeChanger(current)->DisableFPM(user);
    to->EnableFPM(user);
    // EnableFPM leaves the new pool parked. A user who was not served before keeps it so, and just
    // his recorded version changes.
    if (serves) php::ActivateFpmPool(user, wanted);
  }
};

struct FpmPoolOnUserEditEvent : tvo_api::Event {
  FpmPoolOnUserEditEvent() : Event("user.edit", "user.edit.fpmpool", After, "") {}

  void AfterExecute(Session& ses) const override {
    const std::string box = "limit_php_mode_fcgi_nginxfpm", version = ses.Param("limit_php_fpm_version");
    if (!HasFeature("has_any_php_fpm") || !ses.IsSubmitted() || version.empty()) return;
    // A form for a new user has an empty "elid", so the name is taken from "name"; when an
    // existing one is edited, "elid" is the name.
    const auto user = tvo_db::UserByName(ses.Param(ses.Param("elid").empty() ? "name" : "elid"));
    // The box in the form decides when it was sent; without it, the right that the user already
    // has.
    if (!(ses.Has(box) ? ses.Checked(box) : php::UserHasFpmRights(user))) return;
    // As the panel: a reseller may have sent the form, and can't call this himself.
    tvo_api::Submit("setuserfpm", {{"user", user->Name}, {"elid", version}});
  }
};

/// For the task that has upgraded the package "elid", whose scripts may have taken its service out of the system's
/// start.
struct FpmAutostartFix : tvo_api::Action {
  FpmAutostartFix() : Action("fpm.autostart.fix", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const std::string package = ses.Param("elid");
    // "php82-fpm" gives "php82". A name without "-fpm" gives an empty version, which then goes
    // through the same check as any other.
    const size_t end = package.rfind("-fpm");
    const std::string version = end == std::string::npos ? "" : package.substr(0, end);
    // This test must stand before GetDutyByVersion, which throws for a version that isn't
    // registered.
    if (!php::GetPHPVersionKeys().contains(version)) {
      AXO_DEBUG(logger, "Version '%s' not found. Skip", version.c_str());
      return;
    }
    // The native service is named by the path setting "fpm-service", whereas the job below is
    // given the version's key.
    if (version == php::Native) return;
    StringSet duty;
    php::GetDutyByVersion(version, duty);
    if (!duty.contains("fpm")) {
      AXO_DEBUG(logger, "Version '%s' does not have PHP-FPM duty. Skip", version.c_str());
    } else if (!php::IsPoolConfigured(version)) {
      AXO_DEBUG(logger, "PHP-FPM pool for version '%s' is not configured. Skip", version.c_str());
    } else {
      new axo_job::AddToAutorun(version);
    }
  }
};

// The recorded version decides which one stays. The others are unloaded first and the chosen one
// is loaded last, because its enabling ends with a test of Apache's configuration.
void RepairApache(const std::string&, const StringMap&) {
  if (!php::NativePhpEnabled()) return;
  const std::string chosen = php::GetApacheVersion();
  for (const auto& version : php::GetPHPVersionKeys())
    if (version != chosen) php::GetModeChanger(version)->RepairApache();
  php::GetModeChanger(chosen)->RepairApache();
  RestartWeb();
}

void RepairPool(const std::string& name, const StringMap&) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // The user may have been deleted since the note was made; then there is nothing to repair.
  if (!user->Name.Lookup(name)) return;
  const std::string chosen = php::GetCurrentUserFPMVersion(user);
  for (const auto& [version, module] : *php::cgi_modules) {
    if (version == chosen || module.fpm_service.empty()) continue;
    php::ParkFpmPool(user, version);
    php::CheckDeconfigureOrReloadFpmPool(version);
  }
  // The note is made just for users who were being served, so activating the pool here doesn't
  // start one for a user who had it parked.
  php::ActivateFpmPool(user, chosen);
  php::ReloadPhp(chosen);
}

}  // namespace

void MakeModeActions() {
  tvo_api::OnUnfinished(ApacheNote, RepairApache);
  tvo_api::OnUnfinished(PoolNote, RepairPool);
  new SetApacheAction;
  new SetFPMAction;
  new FpmAutostartFix;
  new FpmPoolOnUserEditEvent;
}

}  // namespace tvopriv_php_cgi_based
