/*
 * Finds an item by comparing its id with that of each backup node in turn; the first match counts,
 * and IsDataInSystem reads an empty node as false.
 */
#include <backup/engine/backup_list.h>
#include <backup/engine/data.h>
#include <backup/engine/error.h>

namespace backup_engine {

axo_xml::XmlNode GetNode(const axo_xml::Xml& tree, const std::string& id, bool must) {
  for (const auto& node : tree.GetNodes("/doc/elem/backup"))
    if (backup_system::BackupNode(node).Id() == id) return node;
  if (must) throw EBackup("no_backup_node", id);
  return {};
}

bool IsDataInSystem(const axo_xml::Xml& tree, const std::string& id) {
  return bool(GetNode(tree, id, false));
}

}  // namespace backup_engine
