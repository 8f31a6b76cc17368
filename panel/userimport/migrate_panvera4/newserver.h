#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

namespace migrate {

/// What the old panel's objects find on the new server: other names, other ways to run PHP.
class NewServer {
 public:
  NewServer(const axo_xml::Xml& store, axo_client::Client& panel);

  /// Makes a row for that function or table fit, and what it needs on the server. False when the panel has it already.
  bool Fit(const std::string& name, StringMap& params);
  /// Does what has to follow once the panel has made such a row.
  void Made(const std::string& name, const StringMap& params);
  /// What refers to such a row has to do without it.
  void Refused(const std::string& name, const StringMap& params);

 private:
  const StringMap& DatabaseServers();
  void FitSite(StringMap& site);
  StringSet OfferedPhp(const std::string& owner);
  std::string PhpMode(const std::string& owner, const std::string& wanted);
  void OpenHomes();

  const axo_xml::Xml& store_;
  axo_client::Client& panel_;
  std::optional<StringMap> databaseServers_;   // old ones that the panel has, and their names there
  std::map<std::string, StringSet> phpModes_;  // of each owner
  StringMap phpOwners_;                        // how a site of each runs PHP
  StringSet replacedModes_;
  bool zonesMoved_ = false;
  std::set<std::pair<std::string, std::string>> lostCertificates_;  // owner and name
};

}  // namespace migrate
