/*
 * Collects from the running old panel what the import needs, and writes it to the store and the
 * package list. PrepareImport first fills one OldPanel with features, options, paths and
 * functions; the later steps ask it what the old panel offers and then add their part to one store
 * document. Since some steps change the old panel, what they take is saved before the change is
 * made.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>

#include <stdexcept>

#include "oldpanel.h"
#include "packages.h"
#include "phases.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

void ReadFeatures(OldPanel& old) {
  // Only features with an "active" element count; the version stands beside the name.
  for (const auto& name : CallFunc("feature").GetNodes("/doc/elem[active]/name")) {
    const std::string feature = name.Str(), version = name.Parent().Text("version");
    old.features[feature] = version;
    AXO_DEBUG(logger, "panvera4 feature '%s' version '%s' added", feature.c_str(), version.c_str());
  }
  for (const auto& option : CallFunc("optionlist").GetNodes("/doc/elem/*[.='on']")) {
    old.options.insert(option.Name());
    AXO_DEBUG(logger, "panvera4 option '%s' added", option.Name().c_str());
  }
}

void ReadPaths(OldPanel& old) {
  // The first child of an entry is both key and value: its tag is the path's name, its text the
  // path.
  for (const auto& path : CallFunc("pathlist").GetNodes("/doc/elem/*[1]")) {
    old.paths.emplace(path.Name(), path.Str());
    AXO_DEBUG(logger, "panvera4 path '%s'='%s'", path.Name().c_str(), path.Str().c_str());
  }
}

/// Gives the panel a path that the old one had. False when it had none of that name.
bool CopyPath(axo_client::Client& panel, const StringMap& paths, const std::string& name) {
  const auto path = paths.find(name);
  if (path == paths.end()) return false;
  AXO_DEBUG(logger, "set path '%s'='%s'", name.c_str(), path->second.c_str());
  panel.Query("func=pathlist.edit", {{"sok", "ok"}, {"elid", name}, {"value", path->second}});
  return true;
}

void StoreSettings(const axo_xml::Xml& store) {
  for (const char* list : {"paramlist", "pathlist", "optionlist"}) {
    // An entry's generic name and value fields are left out; the setting stands in an element that
    // bears its own name.
    const auto settings = CallFunc(list).GetNodes("/doc/elem/*[name() != 'name' and name() != 'value']");
    if (!settings) continue;
    const auto stored = store.GetRoot().AppendChild("storelist").SetProp("type", list);
    for (const auto& setting : settings) stored.AppendChild("elem").AppendChild(setting.Name(), setting.Str());
  }
}

}  // namespace

void PrepareImport(const StringSet& options) {
  if (axo_file::Exists(DroppedNote))
    throw std::runtime_error(
        "Panvera 4 has no web domains any more. What was collected before is kept in var/panvera4data/: go on with "
        "'prepare' or 'import'");

  OldPanel old;
  ReadFeatures(old);
  // ChoosePackages works from the features, so they must be read before it.
  StringList packages = ChoosePackages(old);
  ReadPaths(old);
  axo_client::Local panel("panvera", "installer");
  if (!CopyPath(panel, old.paths, "DefaultHomeDir")) AXO_LOG(logger, WARNING, "Failed to import path 'DefaultHomeDir'");
  const axo_file::Attrs onlyRoot(0700);
  axo_file::MkDir(StoreDir, &onlyRoot);
  // MkDir applies the mode to a folder it makes; one left by an earlier run gets it here.
  onlyRoot.Set(StoreDir);
  for (const auto& name : CallFunc("eventlist").GetNodes("/doc/elem/name")) old.functions.insert(name.Str());

  ApacheHosts(old, options);

  const axo_xml::Xml store = LoadTaken();
  const OldCalls lifting = UserRights(store);
  if (old.features.contains("fw")) FirewallRules(store);
  // The rights must be on disk before the calls below change them in the old panel. After a break
  // between the two, LoadTaken can still bring back what was there.
  SaveTaken(store);
  for (const auto& [function, params] : lifting) CallFunc(function, params);
  StoreSettings(store);
  PresetsAndUsers(store);
  if (old.Offers("dbconf")) DatabaseServers(store);
  if (old.Offers("db")) Databases(store);
  if (old.Offers("ftp")) FtpUsers(store);
  if (old.Offers("domain")) DnsDomains(store);
  if (old.Offers("domain.slave") && old.Offers("domain.slave.edit")) SlaveNameServers(store);
  if (old.Offers("domain.prop")) DnsSettings(store);
  if (old.Offers("wwwdomain")) Sites(store);
  EmailStore(store, old);
  BrandStore(store);
  AdminStore(store);
  BackupPlans(store);
  SaveStore(store);
  // The old rules go only once the store that holds them has been saved.
  if (old.features.contains("fw")) DeleteFirewallRules();

  // This looks at the options that StoreSettings has put into the store, so it can't come earlier.
  if (!HasStoredOption(store, "MailDir")) packages.push_back("mb2md");
  std::string lines;
  // Each package is put in front of the others: "a", "b" gives "b" on the first line and "a" on
  // the second. So mb2md, when added, leads the list.
  for (const auto& package : packages) lines = package + "\n" + lines;
  axo_file::Replace(PackageList, lines);
}

}  // namespace migrate
