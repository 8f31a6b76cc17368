#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

namespace userimport_bin {

/// The options of this server's panel that are on.
class AxoOptionSet {
 public:
  explicit AxoOptionSet(axo_client::Client& panel);
  bool Has(const std::string& name) const { return names_.contains(name); }

 private:
  StringSet names_;
};

// For modules outside: nothing in this repository calls these.

/// A database server of that type in the panel's list, rather one on this machine. Empty when there is none.
std::string GetServerNameByType(const axo_xml::Xml& servers, const std::string& type);

}  // namespace userimport_bin
