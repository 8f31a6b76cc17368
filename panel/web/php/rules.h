#pragma once
#include <libaxo/axoxml.h>
#include <web/php/config.h>

#include <map>
#include <string>
#include <vector>

/// How the extensions of a version go together, as etc/templates/panvera_php_values.xml says. A version's rules are
/// read once; without the file, or with a broken one, there are none.
namespace php {

/// The elements `path` that a section of that file has for a version, read anew.
std::vector<axo_xml::XmlNode> ReadRules(const std::string& section, const std::string& version,
                                        const std::string& path);

/// The order of loading: the lighter ones come first.
struct ExtPrios {
  int default_priority = 100;
  std::map<std::string, int> priorities;
};
const ExtPrios& GetPrios(const std::string& version);

/// Orders extensions with their weights.
struct WeightAsc {
  using Entry = std::pair<std::string, int>;
  bool operator()(const Entry& a, const Entry& b) const { return a.second < b.second; }
};

/// Pairs of an extension and one that it needs.
using Dependencies = std::vector<std::pair<std::string, std::string>>;
void GetDepenedcies(const std::string& version, Dependencies& dependencies);
/// Add what an extension needs, and what needs it; directly or through others.
void GetDependsOn(const std::string& version, const std::string& extension, StringSet& result);
void GetDepenent(const std::string& version, const std::string& extension, StringSet& result);

/// Named groups of extensions of which only one can be loaded.
using Conflicts = std::map<std::string, StringSet>;
void GetConflicts(const std::string& version, Conflicts& conflicts);
/// Throws the error "php", "enable_ext_conflict" when one of `others` is in a group with it.
void CheckConflicts(const std::string& extension, const Extensions& others, const Conflicts& conflicts,
                    bool only_enabled);

/// Throws the error "ext_resume", "user_dep" when one of `related` is known.
void ThrowOnDeps(const std::string& extension, const Extensions& known, const StringSet& related);

/// Sets the entry of a module's name, as PHP prints it but in lower case, to that of its extension. An administrator
/// can add more in var/.phpextnamesubst, which the first call makes.
void GetPHPExtensionsSubst(StringMap& subst);

}  // namespace php
