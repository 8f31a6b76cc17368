#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>

#include <map>

namespace php {
namespace {

axo_log::Module logger("php", "panvera");

// Filled while modules load, and only read afterwards.
using PHPModules = std::map<std::string, std::shared_ptr<PHPModule>>;
PHPModules* php_modules = nullptr;

PHPModules& CheckModules() {
  axo_err::Assert(php_modules, "PHP modules are used before the module php is made: add php to your dependencies");
  return *php_modules;
}

bool HasRights(const std::shared_ptr<tvo_db::User>& user, const char* feature, const char* mode) {
  return tvo_api::HasFeature(feature) && tvo_limit::GetLimit(user, mode) == "on";
}

TVO_MODULE(php, "tvodb panvera webdomain") {
  const auto modules = std::make_shared<PHPModules>();
  php_modules = modules.get();
  tvo_api::_RegisterComponent(modules);
  if (tvo_api::HasFeature("php_fcgi_nginxfpm")) tvo_api::AddFeature("has_any_php_fpm");
}

}  // namespace

void RegisterPHPModule(const std::shared_ptr<PHPModule>& module) {
  auto& modules = CheckModules();
  const std::string key = module->Name();
  AXO_LOG(logger, INFO, "Registering PHP module '%s'", key.c_str());
  if (!modules.emplace(key, module).second) throw axo_err::Exists("phpconfig", key);
}

void GetPHPVersions(StringMap& versions) {
  for (const auto& [key, module] : CheckModules()) versions[key] = module->GetDecoratedVersion();
}

std::string GetVersionRepr(const std::string& version) {
  const auto& modules = CheckModules();
  const auto found = modules.find(version);
  if (found == modules.end()) throw axo_err::Missed("phpmodule", version);
  return found->second->GetDecoratedVersion();
}

std::string GetApacheVersion() {
  const std::string version = tvo_db::GetProp("apache_version");
  return version.empty() ? "native" : version;
}

bool UserHasFpmRights(const std::shared_ptr<tvo_db::User>& user) {
  return HasRights(user, "has_any_php_fpm", "php_mode_fcgi_nginxfpm");
}

bool UserHasLsApiRights(const std::shared_ptr<tvo_db::User>& user) {
  return HasRights(user, "php_lsapi", "php_mode_lsapi");
}

}  // namespace php
