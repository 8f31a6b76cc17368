/*
 * Decides which items a plan saves, and which of their paths. Select goes through the elements of
 * the list, asks IsSaved about each, lets AddPaths set the paths and joins rows that have the same
 * Id. IsSaved gets from DataTree the way from the outermost owner down to the item and tries the
 * rules at each step, so that a rule for a user reaches his machines too. DataTree is built once
 * from the list, before any item is looked at.
 */
#include <backup/engine/error.h>
#include <backup/engine/file_filter.h>
#include <backup/engine/helper.h>
#include <cavortobackup/runner/selection.h>
#include <libaxo/axolog.h>

#include <algorithm>

namespace cavorto_backup {

namespace {

using backup_engine::EBackup;
using backup_engine::Filter;
using backup_engine::backup_system::Data;
namespace filter = backup_engine::filter;
namespace helper = backup_engine::helper;

const axo_log::Module logger("cavortobackuprun", "core");

// The line break keeps the two words apart. Without it, type a with name bc and type ab with name
// c would share a key.
std::string Key(const std::string& type, const std::string& name) {
  return type + "\n" + name;
}

bool FitsName(const Filter& rule, const std::string& name) {
  if (rule.get("pattern") == "on") return filter::match(name, rule.get("name"));
  return rule.get("name") == name || rule.get("name") == "*";
}

// Whether the rules, of which the last that fits decides, save an item.
bool IsSaved(const Data& item, const DataTree& tree, const std::list<Filter>& rules) {
  // An item that no rule fits isn't saved.
  bool saved = false;
  if (item.typeonly() == "hn") {
    AXO_LOG(logger, NOTE, "HostNode type skipped");
    return false;
  }
  if (item.typeonly() == "files") {
    // One rule for the server's own files is enough here, whether it includes or excludes.
    // AddPaths sorts out the paths.
    for (const Filter& rule : rules) saved |= rule.get("filtertype") == "ft_files" && rule.get("system") == "on";
    return saved;
  }
  std::vector<Node> path;
  tree.BuildPath(tree.MainName(item), path);
  const auto backup = item.Xml().GetRoot().FindNode("backup");
  const std::string depend = backup.Text("depend_name"), depend_type = backup.Text("depend_type");
  // The steps go before the order of the rules. For machine m1 of user ann the path is ann, then
  // m1. A rule that leaves out m1 wins over one that saves all users, wherever it stands in the
  // list, because m1 is the last step.
  for (const Node& node : path) {
    for (const Filter& rule : rules) {
      if (rule.get("filtertype") != "ft_data") continue;
      // IsDataDepend doesn't look at the node, so a rule that names what the item depends on fits
      // at each step.
      if (!IsDataDepend(rule, depend, depend_type) && !IsDataFit(rule, node.type, node.name, node.owner)) continue;
      if (rule.get("include") == "on") saved = true;
      if (rule.get("include") == "off") saved = false;
    }
  }
  return saved;
}

// Which of its files.
void AddPaths(Data& item, const DataTree& tree, const std::list<Filter>& rules, const axo_xml::Xml& list) {
  const std::string folder = helper::NoBackSlashed(item.parts().front().get("basepath"));
  if (folder.empty()) return;
  const bool is_files = item.typeonly() == "files", filtered = item.get("filter_files") != "off";
  // Other items start with their whole folder, and rules then change that. The server's own files
  // start with nothing, unless filtering is off.
  if (!is_files || !filtered) item.IncludePath(filter::Literal(folder));
  if (!filtered) return;
  // Rules for the server's own files have an empty type and name, and these fit a blank node.
  const Node main = is_files ? Node() : tree.MainName(item);
  for (const Filter& rule : rules) {
    std::string path = rule.get("filename");
    // Rules without a filename are about whole items and have been applied in IsSaved.
    if (path.empty() || !IsDataFit(rule, main.type, main.name, item.owner())) continue;
    if (is_files && rule.get("system") != "on") continue;
    // A path in a rule begins at the folder of the item: /logs with the folder /home/ann becomes
    // /home/ann/logs. One without a slash at its start is passed on as it is.
    if (path.starts_with('/') && folder != "/") path = helper::NoBackSlashed(filter::Literal(folder) + path);
    if (rule.get("include") == "on") {
      item.IncludePath(path);
    } else {
      item.ExcludePath(path);
    }
  }
  if (item.typeonly() != "user") return;
  // His machines have items of their own.
  for (const auto& backup : list.GetNodes("/doc/elem/backup[path!='']"))
    if (backup.Text("owner") == item.name())
      item.ExcludePath(filter::Literal(helper::NoBackSlashed(backup.Text("path"))));
}

}  // namespace

DataTree::DataTree(const axo_xml::Xml& list) : list_(list) {
  for (const auto& module : list_.GetNodes("/doc/module")) {
    // If a name comes twice, the first one stays.
    above_.try_emplace(module.GetProp("name"), module.GetProp("owner"));
    for (auto type = module.FirstChild(); type; type = type.Next())
      if (type.Name() == "type") modules_.try_emplace(type.GetProp("name"), module.GetProp("name"));
  }
  // Several rows may have the same type and name, such as the parts of one machine or equal names
  // under two owners, so a key can hold more than one.
  for (const auto& backup : list_.GetNodes("/doc/elem/backup"))
    elems_.emplace(Key(backup.Text("type"), backup.Text("name")), backup);
}

Node DataTree::MainName(const Data& item) const {
  const std::string type = item.typeonly();
  Node main{type, item.get("subtype"), item.name(), item.owner()};
  const auto module = modules_.find(type);
  if (module == modules_.end()) {
    AXO_LOG(logger, WARNING, "No type with name %s", type.c_str());
    return main;
  }
  // The module's main type is the object itself. Other types are pieces, whose object has to be
  // found among the dependencies.
  if (module->second == type) return main;
  main.type = module->second;
  main.name.clear();
  bool exact = false;
  // A dependency of exactly the module's type wins. Until one comes, the first whose type merely
  // begins with that name is kept. For the module vm, the dependencies "vm.disk a" and "vm b"
  // first give a, then b, and later ones are ignored.
  for (const auto& depend : item.Dependencies()) {
    const bool same = depend.type() == main.type;
    if (exact || (!same && (!main.name.empty() || !depend.type().starts_with(main.type)))) continue;
    main.name = depend.name();
    exact = same;
  }
  return main;
}

void DataTree::BuildPath(const Node& node, std::vector<Node>& path) const {
  const auto module = above_.find(node.type);
  const std::string above = module == above_.end() ? "" : module->second;
  if (above.empty()) {
    // The outermost object is added without an owner, so IsDataFit doesn't compare owners for it.
    path.push_back({node.type, node.subtype, node.name, ""});
    return;
  }
  const auto [begin, end] = elems_.equal_range(Key(node.type, node.name));
  for (auto elem = begin; elem != end; ++elem) {
    const axo_xml::XmlNode& backup = elem->second;
    // An empty subtype or owner in the node fits any row.
    if (!node.subtype.empty() && backup.Text("subtype") != node.subtype) continue;
    if (!node.owner.empty() && backup.Text("owner") != node.owner) continue;
    // The name stays empty if the row has no dependency of the type above. The owner is handed on
    // so that the next step up can use it to choose among rows.
    Node owner{above, "", "", node.owner};
    for (auto depend = backup.FirstChild(); depend; depend = depend.Next()) {
      if (depend.Name() != "depend" || depend.GetProp("type") != above) continue;
      owner.name = depend.GetProp("name");
      owner.subtype = depend.GetProp("subtype");
      break;
    }
    // The call comes before the push, which puts the outermost object first. Returning after one
    // row keeps a machine of several parts from being added more than once.
    BuildPath(owner, path);
    path.push_back(node);
    return;
  }
  throw EBackup("no_such_node", node.type + " " + node.subtype + " " + node.name + " " + node.owner);
}

bool IsDataFit(const Filter& rule, const std::string& type, const std::string& name, const std::string& owner) {
  if (rule.get("type") != type && rule.get("type") != "alltypes") return false;
  // An object without an owner fits whatever owner the rule names.
  if (!owner.empty() && rule.get("owner") != owner && rule.get("owner") != "*") return false;
  return FitsName(rule, name);
}

// Unlike IsDataFit, this doesn't accept "alltypes" and doesn't look at owners. An empty name means
// that the item depends on nothing, and a star must not fit that.
bool IsDataDepend(const Filter& rule, const std::string& name, const std::string& type) {
  return !name.empty() && rule.get("type") == type && FitsName(rule, name);
}

std::list<Data> Select(const axo_xml::Xml& list, const backup_engine::Plan& plan) {
  const DataTree tree(list);
  std::map<std::string, axo_xml::XmlNode> modules;
  for (const auto& type : list.GetNodes("/doc/module/type")) modules.try_emplace(type.GetProp("name"), type.Parent());
  std::list<Data> chosen;
  int index = 0;
  for (const auto& elem : list.GetNodes("/doc/elem[backup]")) {
    const std::string type = elem.FindNode("backup").Text("type");
    const auto module = modules.find(type);
    // The index grows for items that aren't saved too, so it doesn't change with the rules of the
    // plan.
    Data item(elem, module == modules.end() ? axo_xml::XmlNode() : module->second, index++);
    if (!IsSaved(item, tree, plan.filters())) continue;
    // A type without a module is an error only once the rules want to save such an item.
    if (module == modules.end()) throw EBackup("module_has_no_type", type);
    AddPaths(item, tree, plan.filters(), list);
    // Rows that differ in their part alone are one thing, which is saved and restored as a whole.
    const auto known = std::find_if(chosen.begin(), chosen.end(), [&item](const Data& other) {
      return other.typeonly() != "files" && other.Id() == item.Id();
    });
    if (known == chosen.end()) {
      chosen.push_back(item);
      continue;
    }
    // A machine whose disks stand in two rows becomes one item with two parts, and the paths of
    // both rows are joined.
    known->AddPart(item);
    for (const auto& path : item.GetIncludePathList()) known->IncludePath(path);
    for (const auto& path : item.GetExcludePathList()) known->ExcludePath(path);
  }
  return chosen;
}

}  // namespace cavorto_backup
