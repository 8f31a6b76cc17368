/*
 * Decides which items of a panel's list a plan saves, and with which paths. Offer gathers the list
 * into items, and Decide applies the plan's rules to each of them and to whatever it lies in.
 * GiveHomes then moves paths in customers' homes from the server's files to the customers, and
 * LeaveOutInner keeps nested folders out of the outer archive. Select runs these passes in this
 * order, since each builds on the marks and path sets that the one before has left in the shared
 * items.
 */
#include <backup/engine/helper.h>
#include <backup/engine/unpacked.h>
#include <backup/runner/selection.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <map>
#include <set>
#include <vector>

namespace backup_runner {

namespace {

namespace helper = backup_engine::helper;
using backup_engine::Filter;
using backup_engine::backup_system::Auth;
using backup_engine::backup_system::Data;

const axo_log::Module logger("backuprun", "core");

// The two sets hold patterns, not plain paths: a real folder goes through Literal before it is put
// in or looked up.
struct Item {
  Data data;
  std::string module;
  bool taken = false;
  StringSet include, exclude;
};

// Parts with the same folder count once, and parts without one add nothing, so the result can be
// empty.
StringSet Folders(const Data& data) {
  StringSet folders;
  for (const Data& part : data.parts())
    if (const std::string path = part.get("basepath"); !path.empty()) folders.insert(helper::NoBackSlashed(path));
  return folders;
}

// Chain returns pointers into the vector of items, so nothing may be added to it after the
// constructor. The index by name holds positions instead, as the vector still grows while that is
// filled.
class Offer {
 public:
  explicit Offer(const axo_xml::Xml& list) {
    std::map<std::string, axo_xml::XmlNode> modules;  // by the types that they declare
    // When two modules declare one type, the first in the list keeps it.
    for (const auto& type : list.GetNodes("/doc/module/type")) modules.try_emplace(type.GetProp("name"), type.Parent());

    std::map<std::string, std::size_t> known;
    for (const auto& elem : list.GetNodes("/doc/elem[backup]")) {
      const std::string type = elem.FindNode("backup").Text("type");
      const auto module = modules.find(type);
      if (module == modules.end()) {
        AXO_LOG(logger, WARNING, "No module has the type '%s': '%s' isn't saved", type.c_str(),
                elem.FindNode("backup").Text("name").c_str());
        continue;
      }
      Data data(elem, module->second, int(items.size()));
      // Elements with one id are parts of one item: the first makes the item, and later ones find
      // its position here and join it.
      const auto [place, is_new] = known.try_emplace(data.Id(), items.size());
      if (!is_new) {
        items[place->second].data.AddPart(data);
        continue;
      }
      // The line break keeps the two halves apart: "ab" with "c" and "a" with "bc" would otherwise
      // give one key.
      by_name_.emplace(data.type() + "\n" + data.name(), items.size());
      items.push_back({data, module->second.GetProp("name"), false, {}, {}});
    }
  }

  /// The items that one lies in, the outermost first, then itself.
  std::vector<const Item*> Chain(const Item& item) const {
    std::vector<const Item*> chain;
    std::set<const Item*> seen;
    Collect(item, chain, seen);
    return chain;
  }

  std::vector<Item> items;

 private:
  void Collect(const Item& item, std::vector<const Item*>& chain, std::set<const Item*>& seen) const {
    // Ends a circle of dependencies, and lists an item once even if several ways lead to it.
    if (!seen.insert(&item).second) return;
    for (const auto& depend : item.data.Dependencies()) {
      if (!depend.IsInside()) continue;
      // Items of different ids can share type and name, so each candidate is still asked whether
      // it really is the parent.
      const auto [begin, end] = by_name_.equal_range(depend.type() + "\n" + depend.name());
      for (auto at = begin; at != end; ++at)
        if (const Item& around = items[at->second]; around.data.IsParentOf(item.data, true))
          Collect(around, chain, seen);
    }
    // Added after everything around it, which puts the outermost first.
    chain.push_back(&item);
  }

  std::multimap<std::string, std::size_t> by_name_;
};

bool Fits(const Filter& rule, const Item& item) {
  const std::string type = rule.get("type"), owner = rule.get("owner"), name = rule.get("name");
  // A rule that names the type "files" outright still fits.
  const bool is_any = (type == "*" || type == "alltypes") && item.module != "files";  // or it would be the whole disk
  if (type != item.module && type != item.data.typeonly() && !is_any) return false;
  const std::string its = item.data.owner();
  // Owners are compared only when both sides have one: an item without an owner fits a rule for
  // any owner.
  if (!its.empty() && !owner.empty() && owner != "*" && owner != its) return false;
  if (rule.get("pattern") == "on") return backup_engine::filter::match(item.data.name(), name);
  return name.empty() || name == "*" || name == item.data.name();
}

// A path of a rule lies below the item's folders; a name stands for all files that are called so.
void AddPaths(const Filter& rule, const Item& of, Item& to) {
  const std::string path = rule.get("filename");
  StringSet& paths = rule.get("include") == "on" ? to.include : to.exclude;
  if (!path.starts_with('/')) {
    paths.insert(path);
    return;
  }
  // With the folder "/h/ann" the path "/tmp" becomes "/h/ann/tmp". The root is left out, or the
  // result would start with two slashes.
  for (const auto& folder : Folders(of.data))
    paths.insert(folder == "/" ? path : helper::NoBackSlashed(backup_engine::filter::Literal(folder) + path));
}

// The last fitting rule wins. As the chain ends with the item itself, a rule for the item
// overrules one for what lies around it, wherever the two stand in the plan.
void Decide(const Offer& offer, const std::list<Filter>& rules, Item& item) {
  for (const Item* around : offer.Chain(item)) {
    for (const Filter& rule : rules) {
      if (!Fits(rule, *around)) continue;
      if (!rule.get("filename").empty()) {
        // What is wanted of something inside is said by a rule for that.
        if (around == &item || rule.get("include") == "off") AddPaths(rule, *around, item);
      } else if (rule.get("include") == "on" || rule.get("include") == "off") {
        item.taken = rule.get("include") == "on";
      }
    }
  }
  // A taken item is saved with its whole folders. One that isn't taken, but has "/docs" included,
  // is saved after all, with that path alone.
  if (item.taken) {
    for (const auto& folder : Folders(item.data)) item.include.insert(backup_engine::filter::Literal(folder));
  } else {
    item.taken = !item.include.empty();
  }
}

// A rule with a leading slash is held against the whole path, another one against the last name:
// "docs" covers "/h/ann/docs".
bool Covers(const StringSet& rules, const std::string& path) {
  return std::ranges::any_of(rules, [&path](const std::string& rule) {
    return backup_engine::filter::match(rule.starts_with('/') ? path : axo_file::Name(path), rule);
  });
}

// Whether the server's files take in a folder: the rule nearest above it decides.
bool TakesIn(const Item& files, std::string path) {
  for (;; path = axo_file::SplitPath(path).first) {
    if (path.empty()) path = "/";
    if (Covers(files.exclude, path)) return false;
    if (Covers(files.include, path)) return true;
    if (path == "/") return false;
  }
}

// What a rule for the server's files says of a home: "/h/*/docs" is "/h/ann/docs" in hers. Empty when that is nothing.
std::string InHome(const std::string& rule, const std::string& home) {
  std::size_t end = 0;
  for (auto left = std::ranges::count(home, '/'); left > 0 && end != rule.npos; --left) end = rule.find('/', end + 1);
  if (end == rule.npos || !backup_engine::filter::match(home, rule.substr(0, end))) return {};
  return backup_engine::filter::Literal(home) + rule.substr(end);
}

// An administrator has moved homes to another disk. Customers' own links count for nothing.
std::string PlaceOf(const std::string& home) {
  try {
    if (const auto folder = backup_engine::OpenAnywhere(home)) return folder.RealName();
  } catch (const axo_err::Access&) {
  }
  return home;
}

// What the server's files take in of customers' homes goes with the customers, and comes back as theirs.
void GiveHomes(std::vector<Item>& items) {
  for (Item& files : items) {
    if (!files.taken || files.data.typeonly() != "files") continue;
    StringSet theirs;
    for (Item& item : items) {
      if (item.data.typeonly() != "user") continue;
      for (const auto& folder : Folders(item.data)) {
        const std::string home = backup_engine::filter::Literal(folder);
        StringSet given;
        for (const auto& rule : files.include)
          if (const std::string his = InHome(rule, folder); !his.empty()) given.insert(his);
        // Noted before the home itself joins, so that only paths below homes are taken from the
        // server's files here.
        theirs.insert(given.begin(), given.end());
        if (TakesIn(files, folder) || TakesIn(files, PlaceOf(folder))) given.insert(home);
        // A customer whose home is saved whole already needs nothing more.
        if (given.empty() || item.include.contains(home)) continue;
        // A customer whom the plan's rules have not chosen is saved too, but only with these
        // paths.
        item.taken = true;
        item.include.merge(given);
        for (const auto& rule : files.exclude)
          if (const std::string his = rule.starts_with('/') ? InHome(rule, folder) : rule; !his.empty())
            item.exclude.insert(his);
      }
    }
    std::erase_if(files.include, [&theirs](const std::string& rule) { return theirs.contains(rule); });
    files.exclude.merge(theirs);
    // What has given everything away would only make an empty archive.
    files.taken = !files.include.empty();
  }
}

// Expects the folder as Literal gives it, since that is how a whole folder is written in the
// included paths.
bool IsWhole(const std::set<const Item*>& items, const std::string& folder) {
  return std::any_of(items.begin(), items.end(),
                     [&folder](const Item* item) { return item->include.contains(folder); });
}

// Everything has its place in one archive only. The server's own files go around what others save whole.
void LeaveOutInner(std::vector<Item>& items) {
  std::map<std::string, std::set<const Item*>> owners;
  for (const Item& item : items)
    for (const auto& folder : item.taken ? Folders(item.data) : StringSet()) owners[folder].insert(&item);
  for (Item& item : items) {
    if (!item.taken) continue;
    for (const auto& folder : Folders(item.data)) {
      // Paths with one beginning stand side by side in the sorted map, so the scan can stop at the
      // first that differs. The slash at the end keeps "/h/anna" out of "/h/ann".
      const std::string inside = helper::BackSlashed(folder);
      for (auto at = owners.lower_bound(inside); at != owners.end() && at->first.starts_with(inside); ++at)
        if (const std::string inner = backup_engine::filter::Literal(at->first);
            at->first != folder && !at->second.contains(&item) &&
            (item.data.typeonly() != "files" || IsWhole(at->second, inner)))
          item.exclude.insert(inner);
    }
  }
}

}  // namespace

std::list<Data> Select(const axo_xml::Xml& list, const backup_engine::Plan& plan) {
  Offer offer(list);
  for (const Filter& rule : plan.filters()) AXO_DEBUG(logger, "Filter: %s", rule.Str().c_str());
  for (Item& item : offer.items) Decide(offer, plan.filters(), item);
  GiveHomes(offer.items);
  LeaveOutInner(offer.items);

  std::list<Data> chosen;
  for (Item& item : offer.items) {
    AXO_DEBUG(logger, "'%s' is %s", item.data.Str().c_str(), item.taken ? "saved" : "left out");
    if (!item.taken) continue;
    Data& data = item.data;
    for (const auto& path : item.include) data.IncludePath(path);
    for (const auto& path : item.exclude) data.ExcludePath(path);
    // Whatever a module has shut to customers stays so.
    const bool is_open = data.GetAvailableTo().empty();
    // The list was looked at before this line, which fills it; afterwards it could no longer tell
    // whether the module had set limits.
    data.AddAvailableTo({"", Auth::LevelFromName("admin")});
    if (const std::string owner = OwnerOf(data); is_open && !owner.empty())
      data.AddAvailableTo({owner, Auth::LevelFromName("user")});
    // Archives of one customer lie in one folder.
    std::string folder;
    // The innermost one wins, as the chain starts outside and each match replaces the one before.
    for (const Item* around : offer.Chain(item))
      if (around->data.IsPartOfDestination()) folder = around->data.name();
    // A name such as "a/b" has to stay one folder, so it becomes "a_b".
    data.SetDestinationPath(str::Replace(folder, "/", "_"));
    chosen.push_back(data);
  }
  return chosen;
}

}  // namespace backup_runner
