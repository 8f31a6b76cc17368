#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>
#include <utility>
#include <vector>

namespace migrate {

/// What later stages ask of the sites that were collected.
struct FoundSites {
  std::vector<std::pair<std::string, std::string>> docRoots;  // of each name, in the store's order
  StringSet owners;
};

/// Folders that their owners have protected with passwords, and who may enter them.
void ProtectedFolders(const axo_xml::Xml& store, const FoundSites& sites);

}  // namespace migrate
