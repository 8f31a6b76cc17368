/*
 * Ranks backup rules by how narrowly they name their items, and loads, orders and saves the plans
 * that hold them. Loading a plan sets the defaults, reads the file and then turns the "filters"
 * document into a list sorted by rising priority. Saving to a path goes the other way and builds
 * the document from the list, so a change made to the document alone is lost there. Both steps
 * depend on CountPriority having run on a rule before it is compared or inserted.
 */
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/plan.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>

namespace backup_engine {

namespace {

/// What makes a rule another one, in this order.
const StringList& Parts() {
  static const StringList panel{"include", "type", "owner", "name", "pattern", "filename", "priority", "comment"};
  static const StringList machines{"include", "filtertype", "type",     "owner",    "name",
                                   "pattern", "system",     "filename", "priority", "comment"};
  return GetHost().machines ? machines : panel;
}

// Here a rule that excludes ranks above one that includes as much, and rules for files above all others.
int PriorityForMachines(const Filter& rule) {
  int priority = rule.get("include") == "on" ? 1 : rule.get("include") == "off" ? 2 : 0;
  if (!rule.get("owner").empty() && rule.get("owner") != "*") priority += 5;
  if (rule.get("pattern") == "on") {
    priority += 10;
  } else if (rule.get("name") != "*") {
    priority += 20;
  }
  // An empty filename counts as 1 and a long one as 50 at most, so these rules get 101 to 150, or
  // 201 to 250 with "system" on. The other parts add at most 27, so the groups don't overlap.
  if (rule.get("filtertype") == "ft_files")
    priority += (rule.get("system") == "on" ? 200 : 100) + std::clamp(int(rule.get("filename").size()), 1, 50);
  return rule.get("type") == "hn" ? priority - 10 : priority;
}

}  // namespace

Filter::Filter(const std::string& text) {
  FromString(text);
  CountPriority();
}

// The priority is one of the parts, so two ids can be compared once CountPriority has run on both
// rules.
std::string Filter::id() const {
  std::string all;
  for (const auto& name : Parts()) all += get(name) + ":";
  all.pop_back();
  return str::base64::Encode(all);
}

std::string Filter::Str() const {
  std::string line;
  for (const auto& name : Parts()) {
    str::inpl::Append(line, name + ": '" + get(name) + "'", " ");
  }
  return line;
}

void Filter::CountPriority() const {
  if (GetHost().machines) return set("priority", str::Str(long(PriorityForMachines(*this))));
  // This has to come before the count, since the type "files" is what earns the 200 below.
  if (get("system") == "on" && get("filtertype") == "ft_files") set("type", "files");
  // On the panel an include ranks above an exclude, the reverse of machines. An included rule for
  // files with owner "bob", name "*" and filename "/etc" gets 2 + 5 + 0 + 204 = 211.
  int priority = get("include") == "on" ? 2 : get("include") == "off" ? 1 : 0;
  if (!get("owner").empty() && get("owner") != "*") priority += 5;
  if (get("pattern") == "on") {
    priority += 10;
  } else if (get("name") != "*") {
    priority += 20;
  }
  if (const std::string file = get("filename"); !file.empty()) {
    priority += (get("type") == "files" ? 200 : 100) + int(std::min<std::size_t>(file.size(), 50));
  }
  set("priority", str::Str(long(priority)));
}

bool Filter::IsSame(const Filter& other) const {
  return get("filename") == other.get("filename") && id() == other.id();
}

bool Filter::IsGroup(const Filter& other) const {
  return get("type") == other.get("type") && get("name") == other.get("name") && get("owner") == other.get("owner");
}

// Two patterns that are both absolute or both relative count as above each other, as their texts
// can't tell. Otherwise the text has to be a prefix, which an equal or an empty filename is too.
bool Filter::IsAbove(const Filter& other) const {
  const std::string mine = get("filename"), its = other.get("filename");
  if (helper::contains_glob(mine) && helper::contains_glob(its) && mine.starts_with('/') == its.starts_with('/'))
    return true;
  return its.starts_with(mine);
}

Plan::Plan() : FileBase(SDir()) {
  InitHeaders();
}

Plan::Plan(const std::string& id) : FileBase(SDir()) {
  Construct(id);
}

std::string Plan::SDir() {
  return settings_directory() + "/plans/";
}

// An id with a slash would lead out of the plans' folder.
bool Plan::Exists(const std::string& id) {
  return !id.empty() && id.find('/') == std::string::npos && axo_file::Exists(SDir() + Prefix() + id);
}

void Plan::Construct(const std::string& id) {
  // Needed before FromString, which reads a name as a document when the record has one by that
  // name. Without the empty "filters" the rules would end up as plain text.
  InitHeaders();
  if (!Exists(id)) throw EBackup("no_plan_exist", id);
  FromString(axo_file::Read(directory_ + Prefix() + id));
  read_filters();
}

void Plan::InitHeaders() const {
  for (const char* name :
       {"full_period", "dlimit", "wlimit", "mlimit", "full_weekday", "full_monthday", "max_dir_size", "max_file_size"})
    set(name, "");
  set("rewrite_today", "on");
  set("filters", axo_xml::Xml());
}

void Plan::read_filters() const {
  if (!filters_.empty()) return;
  for (auto node = get_xml("filters").GetRoot().FirstChild(); node; node = node.Next()) {
    if (!node.IsNode()) continue;
    Filter filter;
    filter.FromXml(helper::node2xml(node));
    // Counted anew whatever the file says, and before AddFilter, which sorts by it.
    filter.CountPriority();
    AddFilter(filter);
  }
}

// The old text has one rule per line in base64. Empty lines are skipped because Filter would throw
// on an empty text.
axo_xml::Xml Plan::ToXml(const std::string& name, const std::string& source) const {
  axo_xml::Xml xml;
  if (name != "filters") return xml;
  const auto root = xml.SetRoot("filters");
  for (std::string text = source; !text.empty();) {
    const std::string filter = str::base64::Decode(str::GetWord(text, '\n'));
    if (!filter.empty()) root.AppendChild(Filter(filter).AsXml().GetRoot().Clone());
  }
  return xml;
}

StringList Plan::GetStoragesList() const {
  return str::Split<StringList>(get("storage"), ",");
}

void Plan::AddFilter(const Filter& filter) const {
  const std::string id = filter.id(), type = filter.get("type");
  // These come with the items that hold them, and need no rule beside one that is there.
  const bool inner = !GetHost().machines && (type.starts_with("webdomain.") || type.starts_with("db.user"));
  // For an inner rule the first pass returns, so it gets in just while the list is empty.
  for (const Filter& other : filters_)
    if (inner || other.id() == id) return;
  const long priority = str::Int(filter.get("priority"));
  // The new rule goes before the first with a higher priority, hence behind its equals: in 6, 26,
  // 211 another 26 lands between 26 and 211.
  const auto later = std::find_if(filters_.begin(), filters_.end(), [priority](const Filter& other) {
    return str::Int(other.get("priority")) > priority;
  });
  filters_.insert(later, filter);
}

// Names are compared by reading the saved plans, so one whose file can't be read doesn't count.
// When an existing plan is changed, its own file is left out of the comparison.
void Plan::Save(bool create) const {
  if (create && Exists(id())) throw axo_err::Exists("plan", id());
  for (const Plan& other : FileBases<Plan>())
    if ((create || other.id() != id()) && other.name() == name()) throw axo_err::Exists("plan", name());
  Save(directory_ + Prefix() + id());
}

void Plan::Save(const std::string& path) const {
  axo_xml::Xml xml;
  const auto root = xml.SetRoot("filters");
  for (const Filter& filter : filters_) root.AppendChild(filter.AsXml().GetRoot().Clone());
  set("filters", xml);
  Write(path);
}

void Plan::Delete() const {
  new axo_job::RemoveFile(directory_ + Prefix() + id());
}

}  // namespace backup_engine
