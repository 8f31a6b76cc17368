#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <web/php/log.h>
#include <web/php/rules.h>

#include <mutex>

namespace php {
namespace {

constexpr char RulesFile[] = "etc/templates/panvera_php_values.xml";
constexpr char SubstFile[] = "var/.phpextnamesubst";

struct Rules {
  ExtPrios prios;
  Dependencies dependencies;
  Conflicts conflicts;
};

Rules Load(const std::string& version) {
  Rules rules;
  for (const auto& node : ReadRules("priorities", version, "priority")) {
    rules.prios.priorities[node.GetProp("name")] = static_cast<int>(str::Int(node.Str()));
    const long usual = str::Int(node.Parent().GetProp("default_priority"));
    if (usual > 0) rules.prios.default_priority = static_cast<int>(usual);
  }
  for (const auto& node : ReadRules("dependencies", version, "depends"))
    rules.dependencies.emplace_back(node.Str(), node.GetProp("on"));
  for (const auto& node : ReadRules("conflicts", version, "conflictgroup/conflict"))
    rules.conflicts[node.Parent().GetProp("name")].insert(node.GetProp("name"));
  return rules;
}

const Rules& RulesOf(const std::string& version) {
  static std::mutex mutex;
  static std::map<std::string, Rules> known;
  if (const std::lock_guard lock(mutex); known.contains(version)) return known.at(version);
  Rules rules = Load(version);
  const std::lock_guard lock(mutex);
  return known.try_emplace(version, std::move(rules)).first->second;
}

using Side = std::string Dependencies::value_type::*;

void Follow(const Dependencies& all, Side from, Side to, const std::string& extension, StringSet& result) {
  for (const auto& pair : all)
    if (pair.*from == extension && result.insert(pair.*to).second) Follow(all, from, to, pair.*to, result);
}

constexpr Side Needing = &Dependencies::value_type::first, Needed = &Dependencies::value_type::second;

}  // namespace

std::vector<axo_xml::XmlNode> ReadRules(const std::string& section, const std::string& version,
                                        const std::string& path) {
  if (!axo_file::Exists(RulesFile)) return {};
  AXO_DEBUG(logger, "Loading php %s for '%s' from %s", section.c_str(), version.c_str(), RulesFile);
  try {
    const auto nodes = axo_xml::XmlFile(RulesFile).GetNodes(
        "/php_values/" + section + "/php_version[@name=" + axo_xml::EscapePropValue(version) + "]/" + path);
    return {nodes.begin(), nodes.end()};
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to read existing '%s' file: %s", RulesFile, error.what());
    return {};
  }
}

const ExtPrios& GetPrios(const std::string& version) {
  return RulesOf(version).prios;
}

void GetDepenedcies(const std::string& version, Dependencies& dependencies) {
  dependencies = RulesOf(version).dependencies;
}

void GetDependsOn(const std::string& version, const std::string& extension, StringSet& result) {
  Follow(RulesOf(version).dependencies, Needing, Needed, extension, result);
}

void GetDepenent(const std::string& version, const std::string& extension, StringSet& result) {
  Follow(RulesOf(version).dependencies, Needed, Needing, extension, result);
}

void GetConflicts(const std::string& version, Conflicts& conflicts) {
  conflicts = RulesOf(version).conflicts;
}

void CheckConflicts(const std::string& extension, const Extensions& others, const Conflicts& conflicts,
                    bool only_enabled) {
  for (const auto& [group, members] : conflicts) {
    if (!members.contains(extension)) continue;
    for (const auto& rival : members)
      if (rival != extension && others.contains(rival) && (!only_enabled || others.at(rival).enabled))
        throw axo_err::Error("php", "enable_ext_conflict", extension).add_param("with", rival);
  }
}

void ThrowOnDeps(const std::string& extension, const Extensions& known, const StringSet& related) {
  for (const auto& name : related)
    if (known.contains(name)) throw axo_err::Error("ext_resume", "user_dep", extension);
}

void GetPHPExtensionsSubst(StringMap& subst) {
  static const StringMap built_in = {{"ioncube loader", "ioncube"},      {"the ioncube php loader", "ioncube"},
                                     {"zend opcache", "opcache"},        {"zendopcache", "opcache"},
                                     {"zenddopcache", "opcache"},        {"zend guard loader", "zendguardloader"},
                                     {"zend optimizer", "zendoptimizer"}};
  for (const auto& [module, name] : built_in) subst[module] = name;
  if (!axo_file::Exists(SubstFile)) return axo_file::Write(SubstFile, str::Join(subst, "\n") + "\n");
  str::Split(axo_file::Read(SubstFile), "\n", subst);
}

}  // namespace php
