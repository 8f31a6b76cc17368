#include "setup.h"

#include <core/feature/catalog/change.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include "run.h"

namespace tvo_features {
namespace {

const std::string ListsFile = "etc/panvera.conf.d/software.conf";

/// Versions of one program share a script: "tvo-php82-fpm" has tvo-php-fpm.sh, unless there is one of its own.
std::string ScriptOf(std::string sysname) {
  const auto path = [&] { return "etc/features/" + sysname + ".sh"; };
  if (!axo_file::Exists(path())) std::erase_if(sysname, [](char letter) { return letter >= '0' && letter <= '9'; });
  return path();
}

std::string Script(const PackageInfo& package, const std::string& command, const StringSet& on,
                   const std::string& input = {}) {
  const std::string script = ScriptOf(package.sysname);
  if (!axo_file::Exists(script)) return {};
  // The lock: the script of a task that was killed may still be running.
  return Run({"flock", "--close", "var/feature.script.lock", "env", "PACKAGES_ON=" + str::Join(on, " "),
              "PACKAGE=" + package.sysname, script, command},
             package.dispname + (command == "off" ? " could not be switched off." : " could not be set up."), input);
}

/// The parameters to which several packages give a word each.
void WriteLists(const Catalog& catalog) {
  StringSet web, filters;  // in the order of the alphabet, Apache is the first web server
  for (const auto& package : catalog.Packages()) {
    if (!axo_file::Exists(SwitchFile(package))) continue;
    if (!package.web.empty()) web.insert(package.web);
    if (!package.mailfilter.empty()) filters.insert(package.mailfilter);
  }
  std::string lines;
  if (!web.empty()) lines += "WebModules " + str::Join(web, " ") + "\n";
  if (!filters.empty()) lines += "MailFilter " + str::Join(filters, " ") + "\n";
  if (lines.empty()) return axo_file::RemoveFile(ListsFile);
  axo_file::Replace(ListsFile, lines);
}

}  // namespace

void SwitchOn(const Catalog& catalog, const PackageInfo& package, const StringSet& on) {
  const std::string settings = Script(package, "on", on);
  axo_file::MkDir(axo_file::SplitPath(ListsFile).first);
  axo_file::Replace(SwitchFile(package), settings);
  WriteLists(catalog);
}

void SwitchOff(const Catalog& catalog, const PackageInfo& package, const StringSet& on) {
  axo_file::RemoveFile(SwitchFile(package));
  WriteLists(catalog);
  Script(package, "off", on);
}

void SetPassword(const PackageInfo& package, const std::string& password) {
  Script(package, "password", Catalog().On(), password + "\n");
}

}  // namespace tvo_features
