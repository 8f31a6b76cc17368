#include <core/feature/catalog/catalog.h>
#include <libaxo/axoerr.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <web/php/cgi_modules.h>

namespace php {
namespace {

const CgiModuleDesc& Find(const std::string& version) {
  CheckModule();
  const auto found = cgi_modules->find(version);
  if (found == cgi_modules->end()) throw axo_err::Missed("cgi_module", version);
  return found->second;
}

}  // namespace

CGIModules* cgi_modules = nullptr;

void CheckModule() {
  axo_err::Assert(cgi_modules,
                  "Try to use CgiModules interface before it was created. Add 'php_cgi_based' module to dependencies");
}

void RegisterCgiModule(const std::string& version, const CgiMainValues& values,
                       const std::shared_ptr<ExtensionReader>& ext_reader,
                       const std::shared_ptr<ModeChanger>& mode_changer) {
  CheckModule();
  if (!cgi_modules->emplace(version, CgiModuleDesc{values, ext_reader, mode_changer}).second)
    throw axo_err::Exists("cgi_module", version);
}

CgiMainValues GetCgiMainValues(const std::string& version) {
  return Find(version);
}

std::shared_ptr<ExtensionReader> GetExtensionReader(const std::string& version) {
  const auto& reader = Find(version).ext_reader;
  if (!reader) throw axo_err::Missed("cgi_ext_reader", version);
  return reader;
}

std::shared_ptr<ModeChanger> GetModeChanger(const std::string& version) {
  return Find(version).mode_changer;
}

bool NativePhpEnabled() {
  return tvo_api::HasFeature("php_mod") && !axo_cf::GetPath("available_mod_dir").empty() &&
         !axo_cf::GetPath("enabled_mod_dir").empty();
}

bool PkgInfo(const std::string& operation, const std::string& argument, std::string& output) {
  return tvo_features::PkgInfo(operation + " " + argument, output);
}

}  // namespace php
