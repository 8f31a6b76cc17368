/*
 * Keeps the list of PHP versions by key and answers questions about them, and stores which version
 * Apache and each user have. The module php creates the list while the panel loads; other modules
 * then add to it with RegisterPHPModule, and so must name php as a dependency. Lookups for one
 * version go through Find, which throws for an unknown key. An empty stored version is read as the
 * native one, except by GetRealUserFPMVersion.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/autotask.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <web/php/log.h>
#include <web/php/php.h>

#include <map>

namespace php {

axo_log::Module logger("php", "panvera");

namespace {

using tvo_api::HasFeature;

// Filled while modules load, and only read afterwards.
using PHPModules = std::map<std::string, std::shared_ptr<PHPModule>>;
// Doesn't own the map: the shared pointer registered as a component does. It is null until the
// module php is made, which is what CheckModules tests.
PHPModules* php_modules = nullptr;

const PHPModule& Find(const std::string& version) {
  CheckModules();
  const auto found = php_modules->find(version);
  if (found == php_modules->end()) throw axo_err::Missed("phpmodule", version);
  return *found->second;
}

// The first has the same name as the field in the user's form; the second is what a switch
// compares with and disables.
constexpr char FpmVersion[] = "limit_php_fpm_version", CurrentFpmVersion[] = "limit_php_fpm_version_current";

std::string OrNative(const std::string& version) {
  return version.empty() ? Native : version;
}

// Just the exact value "on" grants a mode.
bool HasRight(const UserCursor& user, const char* mode) {
  return tvo_limit::GetLimit(user, mode) == "on";
}

TVO_MODULE(php, "tvodb panvera webdomain") {
  // Made even when the server has no PHP, so that asking for the versions then gives an empty list
  // and no error.
  const auto modules = std::make_shared<PHPModules>();
  php_modules = modules.get();
  tvo_api::_RegisterComponent(modules);
  new tvo_api::EventEntry("phpcgi.env.create");
  if (!HasPHP()) return;
  tvo_api::AddFeature("php_load");
  // Runs daily at 4:40.
  tvo_api::task::Schedule(axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/phpcaches.sh"), "40 4 * * *",
                          "Panvera PHP cache cleaning task");
}

}  // namespace

void CheckModules() {
  axo_err::Assert(php_modules, "PHP modules are used before the module php is made: add php to your dependencies");
}

void RegisterPHPModule(const std::shared_ptr<PHPModule>& module) {
  CheckModules();
  const std::string key = module->Name();
  AXO_LOG(logger, INFO, "Registering PHP module '%s'", key.c_str());
  // emplace doesn't overwrite, so at a second registration of a key the first module stays and the
  // error is thrown.
  if (!php_modules->emplace(key, module).second) throw axo_err::Exists("phpconfig", key);
}

StringSet GetPHPVersionKeys() {
  CheckModules();
  StringSet keys;
  for (const auto& [key, module] : *php_modules) keys.insert(key);
  return keys;
}

// Adds to the caller's map without clearing it. For the native version this may run the PHP
// program, and throws when that fails.
void GetPHPVersions(StringMap& versions) {
  CheckModules();
  for (const auto& [key, module] : *php_modules) versions[key] = module->GetDecoratedVersion();
}

std::shared_ptr<PHPConfig> GetRootPHPConfig(const std::string& version) {
  return Find(version).GetRootPHPConfig();
}

std::shared_ptr<PHPConfig> GetUserPHPConfig(const std::string& version, const UserCursor& user) {
  return Find(version).GetUserPHPConfig(user);
}

void GetDutyByVersion(const std::string& version, StringSet& duty) {
  Find(version).GetDuty(duty);
}

std::string GetVersionNumber(const std::string& version) {
  return Find(version).GetVersion();
}

std::string GetVersionRepr(const std::string& version) {
  return Find(version).GetDecoratedVersion();
}

std::string GetApacheVersion() {
  return OrNative(tvo_db::GetProp("apache_version"));
}

void SetApacheVersion(const std::string& version) {
  tvo_db::SetProp("apache_version", version);
}

// May be empty, which lets a caller tell a user without a choice from one who has chosen the
// native version.
std::string GetRealUserFPMVersion(const UserCursor& user) {
  return tvo_db::GetUserProp(user->Id, FpmVersion);
}

std::string GetUserFPMVersion(const UserCursor& user) {
  return OrNative(GetRealUserFPMVersion(user));
}

std::string GetCurrentUserFPMVersion(const UserCursor& user) {
  return OrNative(tvo_db::GetUserProp(user->Id, CurrentFpmVersion));
}

// Both are written together, so after a switch the chosen version and the current one agree.
void SetUserFPMVersion(const UserCursor& user, const std::string& version) {
  for (const char* name : {FpmVersion, CurrentFpmVersion}) tvo_db::SetUserProp(user->Id, name, version);
}

// FastCGI under Apache counts as CGI here, but just while the server has that feature; a right
// left over from earlier doesn't suffice.
bool UserHasCgiRights(const UserCursor& user) {
  return HasRight(user, "php_mode_cgi") || (HasFeature("php_fcgi_apache") && HasRight(user, "php_mode_fcgi_apache"));
}

bool UserHasFpmRights(const UserCursor& user) {
  return HasFeature("has_any_php_fpm") && HasRight(user, "php_mode_fcgi_nginxfpm");
}

bool UserHasLsApiRights(const UserCursor& user) {
  return HasFeature("php_lsapi") && HasRight(user, "php_mode_lsapi");
}

const StringVector& GetPhpLimits() {
  static const StringVector modes = [] {
    // New users get the first that is here. CGI starts PHP anew for each page, which takes WordPress half a second.
    StringVector modes{"php_mode_mod", "php_mode_fcgi_apache", "php_mode_cgi", "php_mode_fcgi_nginxfpm"};
    // Asked at the first call and then kept: a call before that feature is added would leave the
    // mode out for as long as the process runs.
    if (HasFeature("php_lsapi_load")) modes.push_back("php_mode_lsapi");
    return modes;
  }();
  return modes;
}

bool HasPHP() {
  if (!axo_cf::GetPath("php_bin").empty()) return true;
  // No warning: a server may well go without PHP.
  AXO_LOG(logger, INFO, "There is no php_bin path in conf. Do not load PHP");
  return false;
}

bool IsCloudLinux() {
  return axo_env::GetOsType() == axo_env::CloudLinux;
}

}  // namespace php
