#pragma once
#include <libaxo/axoxml.h>

#include <string>

namespace backup_engine {

/// The description of an item in a reply of "backup.list"; empty when there is none, or EBackup("no_backup_node") if it
/// must be there.
axo_xml::XmlNode GetNode(const axo_xml::Xml& tree, const std::string& id, bool must);

// For modules outside: nothing in this repository calls these.

bool IsDataInSystem(const axo_xml::Xml& tree, const std::string& id);

}  // namespace backup_engine
