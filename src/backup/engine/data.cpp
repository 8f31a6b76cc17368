/*
 * Turns XML into items and items back into XML. Values sit in a map by name, and a class has to
 * register its names with AddKeys before it reads a node, because reading and writing go by these
 * names. As a base constructor can't know the names of a derived class, the derived one reads the
 * same node again. An item comes either from a module's description, which is split into the item
 * and its first part, or from a saved listing. RestoreData keeps its own list of parts beside that
 * of Data, and finds related items through the dependencies in the description.
 */
#include <backup/engine/backup.h>
#include <backup/engine/data.h>
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/listing.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>

namespace backup_engine::backup_system {

namespace {

const axo_log::Module logger("backup", "backup");

// Both lookups go through this table and want an exact match. A number between two entries, such
// as 20, has no name, so NameFromLevel throws for it.
const struct {
  const char* name;
  int level;
} Levels[] = {{"nobody", 0},    {"public", 1}, {"registered", 2}, {"user", 16},
              {"reseller", 24}, {"admin", 29}, {"super", 30},     {"internal", 31}};

// How earlier listings call some of the values.
const StringMap OldNames{{"typeonly", "type"},     {"subtypeonly", "subtype"}, {"dataname", "name"},
                         {"hidedatatype", "hide"}, {"path", "basepath"},       {"archivesize", "size"}};

// Passes an empty node back, so that loops over the children of a missing element run zero times.
axo_xml::XmlNode First(const axo_xml::XmlNode& node) {
  return node ? node.FirstChild() : node;
}

axo_xml::Xml Document(const axo_xml::XmlNode& root) {
  return root ? helper::node2xml(root) : axo_xml::Xml();
}

}  // namespace

int Auth::LevelFromName(const std::string& name) {
  for (const auto& level : Levels)
    if (name == level.name) return level.level;
  throw EBackup("no_such_level", name);
}

std::string Auth::NameFromLevel(int number) {
  for (const auto& level : Levels)
    if (number == level.level) return level.name;
  throw EBackup("no_such_level", str::Str(long(number)));
}

// The level is that of "super" in the table above. Admits compares levels for equality, so a
// change there has to be made here too.
Auth SuperAuth() {
  return {"", 30};
}

bool IsServersOwn(const std::string& type) {
  return type == "files" || type == "admin" || type == "*" || type == "alltypes";
}

// Registers no keys: an object made this way answers get(), but AsXml writes none of its values
// and FromXmlNode takes none in.
BackupNode::BackupNode(const std::string& type, const std::string& subtype, const std::string& name,
                       const std::string& partname, const std::string& owner)
    : values_{{"type", type}, {"subtype", subtype}, {"name", name}, {"partname", partname}, {"owner", owner}} {}

BackupNode::BackupNode(const axo_xml::XmlNode& node) {
  AddKeys({"type", "subtype", "name", "partname", "owner"});
  FromXmlNode(node);
}

// A missing value and an empty one look the same here; has() tells them apart.
std::string BackupNode::get(const std::string& name) const {
  const auto value = values_.find(name);
  return value == values_.end() ? "" : value->second;
}

std::string BackupNode::type() const {
  return str::Append(get("type"), get("subtype"), ".");
}

// Without a part the id still ends with a hyphen, except on a host of virtual machines:
// "db.mysql-shop-ann-" against "db.mysql-shop-ann". Ids are compared as text, so that hyphen
// counts.
std::string BackupNode::Id() const {
  const std::string id = type() + "-" + name() + "-" + owner(), part = partname();
  return part.empty() && GetHost().machines ? id : id + "-" + part;
}

axo_xml::Xml BackupNode::AsXml() const {
  axo_xml::Xml xml;
  const auto root = xml.SetRoot("doc");
  // Empty values are left out, so after writing and reading has() is false for them.
  for (const char* key : keys_)
    if (const std::string value = get(key); !value.empty()) root.AppendChild(key, value);
  return xml;
}

void BackupNode::FromXmlNode(const axo_xml::XmlNode& node) {
  for (auto child = First(node); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    std::string name = child.Name();
    // The old name has to be replaced before the check below, which knows the present names alone:
    // "typeonly" is stored as "type". When two elements end up with the same name, the later one
    // wins.
    if (const auto now = OldNames.find(name); now != OldNames.end()) name = now->second;
    if (std::find(keys_.begin(), keys_.end(), name) != keys_.end()) set(name, child.Str());
  }
}

// BackupNode's constructor has read its own five values by now. The second reading takes in the
// names added here, and the "available" and custom entries for the first time.
CachedData::CachedData(const axo_xml::XmlNode& node) : BackupNode(node) {
  AddKeys(
      {"size", "storages", "archive", "archiver", "destination", "display_name", "hide", "view_files", "builds_on"});
  FromXmlNode(node);
  // Earlier versions didn't say how both are called on the storage.
  const std::string archive = get("archive"), ending = "." + get("archiver");
  // With the archive "b7/db/shop.tgz" and the archiver "tgz", the destination becomes
  // "b7/db/shop". An archive without a slash or with another ending leaves it empty.
  if (get("destination").empty() && archive.ends_with(ending) && archive.find('/') != std::string::npos)
    set("destination", archive.substr(0, archive.size() - ending.size()));
}

void CachedData::FromXmlNode(const axo_xml::XmlNode& node) {
  BackupNode::FromXmlNode(node);
  ReadParts(node);
}

void CachedData::ReadParts(const axo_xml::XmlNode& node) {
  for (auto child = First(node); child; child = child.Next())
    if (child.IsNode()) ReadPart(child);
}

// The result tells the constructor of Data which elements are dealt with; it stores the others as
// plain values.
bool CachedData::ReadPart(const axo_xml::XmlNode& node) {
  static const std::string custom = "custom_";
  const std::string name = node.Name();
  if (name == "custom") {
    AddCustom(node.GetProp("name"), node.GetProp("value"));
  } else if (name == "available") {
    // Appends without looking for duplicates, so reading the same node twice through here would
    // double the entries. A level name that isn't in the table throws and ends the reading.
    available_.push_back({node.GetProp("name"), Auth::LevelFromName(node.GetProp("level"))});
  } else if (name.starts_with(custom) && name != "custom_params") {
    // "custom_color" becomes the custom field "color". "custom_params" is left out above because
    // it is a registered value of its own. AddPartsToNode writes such fields back as "custom"
    // elements with a name and a value.
    AddCustom(name.substr(custom.size()), node.Str());
  } else {
    return false;
  }
  return true;
}

void CachedData::AddPartsToNode(const axo_xml::XmlNode& node) const {
  for (const auto& [name, value] : custom_) node.AppendChild("custom").SetProp("name", name).SetProp("value", value);
  for (const Auth& auth : available_) {
    const std::string level = Auth::NameFromLevel(auth.level);
    node.AppendChild("available").SetProp("name", auth.name).SetProp("level", level);
  }
}

axo_xml::Xml CachedData::AsXml() const {
  const axo_xml::Xml xml = BackupNode::AsXml();
  AddPartsToNode(xml.GetRoot());
  return xml;
}

axo_xml::XmlNode CachedData::AsXmlNode() const {
  axo_xml::Xml xml;
  const auto root = xml.SetRoot("data");
  // Type and subtype go into one element, "db.mysql". Read back, that is all in "type" and the
  // subtype is empty.
  root.AppendChild("type", type());
  for (const char* name : {"name", "owner", "partname"}) root.AppendChild(name, get(name));
  // These two are written just when they have been set, while the values in the next loop are
  // written even if empty.
  for (const char* name : {"display_name", "builds_on"})
    if (has(name)) root.AppendChild(name, get(name));
  for (const char* name : {"destination", "size", "storages", "archive", "archiver", "hide", "view_files"})
    root.AppendChild(name, get(name));
  AddPartsToNode(root);
  return root;
}

bool CachedData::IsAvailable(const Auth& auth) const {
  // Of virtual machines, administrators see all, and nobody else sees any.
  if (GetHost().machines) return auth.level >= Auth::LevelFromName("admin");
  // Levels have to be equal, not just high enough: an entry of level 16 without a name admits all
  // users, one with the name "ann" admits her alone, and neither admits a reseller.
  return SuperAuth().Admits(auth) ||
         std::any_of(available_.begin(), available_.end(), [&auth](const Auth& entry) { return entry.Admits(auth); });
}

void CachedData::AddAvailableTo(const Auth& auth) {
  // Order matters: after an entry for all of level 16, one for "ann" at 16 adds nothing. The other
  // way round both stay.
  for (const Auth& entry : available_)
    if (entry.Admits(auth)) return;
  available_.push_back(auth);
}

std::string CachedData::display_name() const {
  for (const char* key : {"display_name", "name"})
    if (const std::string text = get(key); !text.empty()) return text;
  return type();
}

StringList CachedData::GetStoragesList() const {
  return str::Split<StringList>(get("storages"), ",");
}

// Takes the text up to the next separator as an id, then tries longer pieces and keeps the longest
// known one. With "cron-a, b-joe-" known, the list "cron-a, b-joe-, db-x-joe-" first gives a
// length of 6, then 14, and the next id starts at 16. An unknown id with a comma in it is cut
// there.
StringList SplitIds(const std::string& list, const StringSet& known) {
  static const std::string separator = ", ";
  std::size_t longest = 0;
  for (const auto& id : known) longest = std::max(longest, id.size());
  StringList ids;
  for (std::size_t at = 0; at < list.size();) {
    std::size_t length = std::min(list.find(separator, at), list.size()) - at;
    // No known id is longer than `longest`, so looking further can't find one. This keeps long
    // lists from being searched to their end for every id.
    for (std::size_t end = at + length; end < list.size() && end - at < longest;) {
      end = std::min(list.find(separator, end + separator.size()), list.size());
      if (known.contains(list.substr(at, end - at))) length = end - at;
    }
    ids.push_back(list.substr(at, length));
    at += length + separator.size();
  }
  return ids;
}

std::string ItemsFile(const std::string& backup) {
  return settings_directory() + "/restore_" + backup;
}

// Copies the tree and not just the handle. Otherwise removing "/elem/data" from an item would take
// it from the part that was copied from it as well.
Data::OwnXml::OwnXml(const OwnXml& other) : xml(Document(other.xml.GetRoot())) {}

Data::OwnXml& Data::OwnXml::operator=(const OwnXml& other) {
  if (this != &other) xml = Document(other.xml.GetRoot());
  return *this;
}

Data::Data(const axo_xml::XmlNode& node) : CachedData(node) {
  AddDataKeys();
  FromXmlNode(node);
}

void Data::AddDataKeys() {
  AddKeys({"basepath",     "custom_params", "prepfunc",     "index",   "display_name", "force",
           "rootarchiver", "need_delete",   "filter_files", "node",    "error",        "backuptype",
           "backupdate",   "plantype",      "state",        "after",   "parent",       "plan",
           "server",       "before",        "walked",       "uploaded"});
}

// The base gets an empty node, so it registers its keys and reads nothing. Values are then set in
// the order of their weight: those common to the type, those of this item, and at last the ones
// that follow from others or are fixed.
Data::Data(const axo_xml::XmlNode& elem, const axo_xml::XmlNode& types, int index) : CachedData(axo_xml::XmlNode()) {
  AddDataKeys();
  elem_.xml = Document(elem);
  const auto backup = elem.FindNode("backup");

  const std::string type = backup.Text("type");
  for (auto node = First(types); node; node = node.Next()) {
    if (!node.IsNode() || node.GetProp("name") != type) continue;
    StringList names;
    node.AllProps(names);
    for (const auto& name : names) {
      const std::string value = node.GetProp(name);
      // An attribute without a value is a switch: force="" is stored as "on". The attribute "name"
      // is the type's own and must not become the name of the item.
      if (name != "name") set(name, value.empty() ? "on" : value);
    }
    break;
  }

  for (auto node = First(backup); node; node = node.Next()) {
    if (!node.IsNode()) continue;
    if (node.Name() == "available") {
      // Done here and not by ReadPart, which would append an entry even if an earlier one covers
      // it.
      CachedData::AddAvailableTo({node.GetProp("name"), Auth::LevelFromName(node.GetProp("level"))});
    } else if (node.Name() == "path") {
      const std::string path = node.Str();
      set("basepath", path.empty() ? path : Settings::GetAbsolutePath(path));
    } else if (!ReadPart(node)) {
      set(node.Name(), node.Str());
    }
  }
  // An item with a "prepfunc" gets these three values whatever the type or the description said,
  // so this has to come after both loops.
  if (!get("prepfunc").empty()) {
    set("need_delete", "on");
    set("force", "on");
    set("view_files", "off");
  }
  if (get("basepath").empty()) set("view_files", "off");
  // This name isn't a registered key, so AsXml doesn't write it, and an item read from a listing
  // has the flag off.
  use_in_destination_ = get("use_in_destination") == "on";
  set("hide", "off");
  set("index", str::Str(long(index)));

  // The copy has to be made before anything is removed: the part keeps the data rows, the path and
  // the other values that the item loses below. It has no parts itself, as the list is still
  // empty.
  parts_.push_back(Data(*this));
  elem_.xml.RemoveNodes("/elem/data");
  // What stands in the way of a part is the part's own. Above all the path: an item with one is unpacked below it.
  for (const char* name : {"partname", "basepath", "prepfunc", "force", "rootarchiver", "need_delete", "filter_files"})
    drop(name);
}

void Data::FromXmlNode(const axo_xml::XmlNode& node) {
  static const std::string warning = "warning_";  // of earlier versions
  // Skips CachedData's reading on purpose of order: its constructor has already taken in the
  // "available" entries of this node, and a second pass would add them again.
  BackupNode::FromXmlNode(node);
  // RestoreData has the same node read twice, so parts of the first pass must go. Filters and
  // warnings needn't be cleared for that, since equal ones fall together.
  parts_.clear();
  for (auto child = First(node); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const std::string name = child.Name();
    if (name == "xml") {
      elem_.xml = Document(child.FindNode("elem"));
    } else if (name == "filter") {
      (child.GetProp("include") == "on" ? include_ : exclude_).insert(child.Str());
    } else if (name == "warning") {
      AddWarning(child.GetProp("name"), child.Str());
    } else if (name == "part") {
      // BePartOf comes after the part has read its own values, so the item's type, name and owner
      // replace them; "partname" stays the part's.
      if (const auto part = child.FindNode("doc")) parts_.emplace_back(part).BePartOf(*this);
    } else if (name.starts_with(warning)) {
      AddWarning(name.substr(warning.size()), child.Str());
    }
  }
  // The element "typeonly" marks the earlier form. The split waits for the end of the loop,
  // because the part is a copy of the item and needs its description, filters and warnings.
  if (node && node.FindNode("typeonly")) SplitOld();
}

void Data::BePartOf(const Data& item) {
  for (const char* key : {"type", "subtype", "name", "owner"}) set(key, item.get(key));
}

void Data::SplitOld() {
  parts_.push_back(Data(*this));
  elem_.xml.RemoveNodes("/elem/data");
  for (const char* name : {"prepfunc", "force", "rootarchiver", "need_delete", "filter_files"}) drop(name);
}

axo_xml::Xml Data::AsXml() const {
  const axo_xml::Xml xml = CachedData::AsXml();
  const auto root = xml.GetRoot();
  for (const auto& [name, text] : warnings_) root.AppendChild("warning", text).SetProp("name", name);
  for (const auto& path : include_) root.AppendChild("filter", path).SetProp("include", "on");
  for (const auto& path : exclude_) root.AppendChild("filter", path).SetProp("include", "off");
  // A description without children is left out. The clone leaves the item's own document
  // untouched.
  if (const auto elem = elem_.xml.GetRoot(); elem.FirstChild()) root.AppendChild("xml").AppendChild(elem.Clone());
  for (const Data& part : parts_) root.AppendChild("part").AppendChild(part.AsXml().GetRoot().Clone());
  return xml;
}

// A missing element means yes; just the exact text "on" says no.
bool Data::ShouldExtract() const {
  const auto separate = elem_.xml.GetNode("/elem/backup/separate");
  return !separate || separate.Str() != "on";
}

void Data::AddPart(const Data& other) {
  // Goes through a copy, because `other` may be this very item, and a loop over a list that grows
  // with each step would not end.
  for (const Data& part : std::list<Data>(other.parts_)) {
    // A part that says nothing about "view_files" counts as viewable; "off" alone doesn't.
    if (part.get("view_files") != "off") set("view_files", "on");
    parts_.push_back(part);
  }
}

void Data::AddWarning(const std::string& name, const std::string& text) {
  warnings_[name] = helper::Message(text);
}

// Reaches the parts that are there at the time of the call. One that AddPart brings in later keeps
// its own filters, so parts have to be joined first.
void Data::IncludePath(const std::string& path) {
  AXO_LOG(logger, INFO, "%s Include %s", Id().c_str(), path.c_str());
  include_.insert(path);
  for (Data& part : parts_) part.IncludePath(path);
}

void Data::ExcludePath(const std::string& path) {
  AXO_LOG(logger, INFO, "%s Exclude %s", Id().c_str(), path.c_str());
  exclude_.insert(path);
  for (Data& part : parts_) part.ExcludePath(path);
}

void Data::SetDestinationPath(const std::string& path) {
  set("destination", path);
  for (Data& part : parts_) part.SetDestinationPath(path);
}

void Data::AddAvailableTo(const Auth& auth) {
  CachedData::AddAvailableTo(auth);
  for (Data& part : parts_) part.AddAvailableTo(auth);
}

// Going through a set drops duplicates: "2,5" with "5" added still names two storages. Parts
// aren't touched, here or in RemoveStorage.
void Data::AddStorage(const std::string& ids) {
  set("storages", str::Join(str::Split<StringSet>(get("storages") + "," + ids, ","), ","));
}

bool Data::RemoveStorage(const std::string& id) {
  StringList storages = GetStoragesList();
  if (!storages.remove(id)) return false;
  set("storages", str::Join(storages, ","));
  return true;
}

// The destination has two forms. If it begins with the backup's folder, it is the archive's whole
// path without the ending, and its last piece is cut off. Otherwise it is a folder below the
// backup's: with the folder "P7", "db" gives "P7/db/".
std::string Data::ConstructDestinationDir() const {
  const std::string folder = Backup::Prefix() + get("backupdate"), destination = get("destination");
  return destination.starts_with(folder) ? axo_file::SplitPath(destination).first
                                         : helper::BackSlashed(folder + "/" + destination);
}

std::string Data::ConstructDestinationName() const {
  std::string name = get("display_name");
  // Falls back in two steps: a display name that the test refuses gives way to the name, and if
  // that is refused too, type, owner and index remain. Type "db.mysql", name "shop", owner "ann"
  // and index 3 give "db.mysql-shop-ann-3".
  if (name.empty() || !test::ListingName(name)) name = get("name");
  if (!test::ListingName(name)) name.clear();
  std::string all = type();
  for (const auto& part : {name, get("owner"), get("index")}) str::inpl::Append(all, part, "-");
  // Listings from a storage may say anything, and this becomes the name of a file here.
  return str::Replace(all, "/", "_");
}

std::string Data::Str() const {
  std::string ids;
  for (const Data& part : parts_) str::inpl::Append(ids, part.Id(), ", ");
  return Id() + ": " + ids;
}

void Data::InitDependencies() const {
  // Copies of an item made from now on share this list, so what AppendDependencies adds to one
  // shows in the others. Calling this again gives the item a new list without the additions.
  depends_ = std::make_shared<std::list<Depend>>();
  for (const auto& node : elem_.xml.GetNodes("/elem/backup/depend")) {
    const std::string inside = node.GetProp("inside");
    // A dependency counts as inside unless the attribute has a value other than "on".
    depends_->emplace_back(node.GetProp("type"), node.GetProp("name"), node.GetProp("owner"),
                           inside.empty() || inside == "on");
  }
}

const std::list<Depend>& Data::Dependencies() const {
  if (!depends_) InitDependencies();
  return *depends_;
}

bool Data::AppendDependencies(const std::list<Depend>& others) {
  // Called for its effect: it makes sure that the list exists before its size is taken.
  Dependencies();
  const std::size_t before = depends_->size();
  for (const Depend& other : std::list<Depend>(others))
    if (std::find(depends_->begin(), depends_->end(), other) == depends_->end()) depends_->push_back(other);
  return depends_->size() > before;
}

bool Data::IsParentOf(const Data& other, bool inside_only) const {
  for (const Depend& depend : other.Dependencies()) {
    if (inside_only && !depend.IsInside()) continue;
    // A dependency has no subtype of its own, so its type has to be written in full, as
    // "db.mysql", to match. One without an owner matches the item whoever owns it.
    if (type() == depend.type() && name() == depend.name() && (depend.owner().empty() || owner() == depend.owner()))
      return true;
  }
  return false;
}

std::string OwnerOf(const Data& item) {
  // An item of type "user" is the account itself: for the user "ann" below the owner "bob" this
  // gives "ann".
  return item.type() == "user" ? item.name() : item.owner();
}

RestoreData::RestoreData(const Data& data) : Data(data) {
  AddRestoreKeys();
  // Data's own list of parts stays filled as well, but parts() of this class hides it and AsXml
  // writes these instead.
  for (const Data& part : data.parts()) restore_parts_.emplace_back(part);
}

RestoreData::RestoreData(const axo_xml::XmlNode& node) : Data(node) {
  AddRestoreKeys();
  FromXmlNode(node);
}

void RestoreData::AddRestoreKeys() {
  AddKeys({"restore_path", "relpath", "behavior", "custom_params", "version", "restorefilesmode"});
}

void RestoreData::FromXmlNode(const axo_xml::XmlNode& node) {
  Data::FromXmlNode(node);
  // Data has read the parts too, but without the values of a restore, which it doesn't register.
  // They are read once more here as RestoreData.
  restore_parts_.clear();
  for (auto child = First(node); child; child = child.Next())
    if (child.IsNode() && child.Name() == "part")
      if (const auto part = child.FindNode("doc")) restore_parts_.emplace_back(part).BePartOf(*this);
}

axo_xml::Xml RestoreData::AsXml() const {
  const axo_xml::Xml xml = Data::AsXml();
  // Data has written its own parts, without what the restore adds, so they are replaced by those
  // of this class. The filters go out for good.
  xml.RemoveNodes("/doc/part | /doc/filter");
  for (const RestoreData& part : restore_parts_)
    xml.GetRoot().AppendChild("part").AppendChild(part.AsXml().GetRoot().Clone());
  return xml;
}

// Looks among all items of the backup, whoever asks, and counts needed items whether or not this
// one lies inside them. It adds to `out` without clearing it.
void RestoreData::GetParents(std::list<Data>& out) const {
  for (const Data& other : Backup(BackupId(), false).GetAlldata(SuperAuth()))
    if (other.IsParentOf(*this, false)) out.push_back(other);
}

// The opposite direction, and narrower: an item that needs this one but says it isn't inside it is
// left out.
void RestoreData::GetChildren(std::list<Data>& out) const {
  for (const Data& other : Backup(BackupId(), false).GetAlldata(SuperAuth()))
    if (IsParentOf(other, true)) out.push_back(other);
}

}  // namespace backup_engine::backup_system
