#pragma once
#include <backup/engine/data.h>
#include <backup/engine/plan.h>
#include <libaxo/axoxml.h>

#include <list>
#include <map>
#include <string>
#include <vector>

/// What plans save in the build for virtual machines. A rule names the type of an object, and modules say which type
/// stands above theirs: a machine below its user, for example.
namespace cavorto_backup {

/// One step from an object up to what it belongs to.
struct Node {
  std::string type, subtype, name, owner;
};

/// A reply of "backup.list", as the objects stand one below another.
class DataTree {
 public:
  explicit DataTree(const axo_xml::Xml& list);

  /// The object that an item is a piece of. Its name is empty when the item doesn't tell.
  Node MainName(const backup_engine::backup_system::Data& item) const;
  /// Adds the objects around one, the outermost first, then itself. Throws EBackup("no_such_node").
  void BuildPath(const Node& node, std::vector<Node>& path) const;

 private:
  axo_xml::Xml list_;
  std::map<std::string, std::string> above_;    // the module of a module's owners
  std::map<std::string, std::string> modules_;  // by the types that they declare
  std::multimap<std::string, axo_xml::XmlNode> elems_;
};

/// Whether a rule speaks of such an object, or of the one that an item depends on.
bool IsDataFit(const backup_engine::Filter& rule, const std::string& type, const std::string& name,
               const std::string& owner);
bool IsDataDepend(const backup_engine::Filter& rule, const std::string& name, const std::string& type);

/// The items that the plan saves, with the paths that are saved or left out. Throws
/// EBackup("module_has_no_type").
std::list<backup_engine::backup_system::Data> Select(const axo_xml::Xml& list, const backup_engine::Plan& plan);

}  // namespace cavorto_backup
