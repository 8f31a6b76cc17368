/*
 * Puts trees of files into a form document and fills them one folder at a time. Build gives a tree
 * its field and a collapsed root; BuildLocal, or ReBuild where errors may not get out, lists one
 * folder through Fill. A row's key is its full path in hex, while the methods take paths in plain
 * text. Add keeps the names of the trees, from which BuildHides makes its rules, so that one comes
 * last. The caller's level decides whether paths start at the root of the server or in his home.
 */
#include "path_tree.h"

#include <libaxo/axofile.h>
#include <libaxo/axostr_codec.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>
#include <exception>
#include <vector>

namespace backup2 {
namespace {

using axo_file::safe::Folder;
using axo_xml::EscapePropValue;
using axo_xml::XmlNode;

// The name in the form's description. The first Add replaces it, and from then on the field is
// found by the name of its tree.
const std::string Template = "local_tree";
constexpr char FolderIcon[] = "p-file-0";
constexpr char SortKey[] = "type";  // of a row, until all are in their order

std::string FieldPath(const std::string& name) {
  return "/doc/metadata/form//field[@name=" + EscapePropValue(name) + "]";
}

// Passes over text and other nodes between the elements; the result is empty if there is no
// element.
XmlNode FirstElement(const XmlNode& parent) {
  auto child = parent.FirstChild();
  while (child && !child.IsNode()) child = child.Next();
  return child;
}

/// Names tell secrets too: that of an open terminal has the session of whoever stands behind its user.
bool SeesServer(const tvo_api::Session& ses) {
  return ses.auth.level() >= axo_access::Super;
}

std::shared_ptr<tvo_db::User> Caller(const tvo_api::Session& ses) {
  return tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id"));
}

}  // namespace

PathTree::PathTree(tvo_api::Session& ses, const std::string& selector) : ses_(ses), selector_(selector) {}

// A name given twice adds nothing. Each copy goes right behind the field added last, so the fields
// stand in the order of the calls.
void PathTree::Add(const std::string& name) {
  if (!names_.insert(name).second) return;
  XmlNode field = ses_.xml.GetNode(FieldPath(last_.empty() ? Template : last_));
  if (!field) return;
  // From here on `field` is the copy; the one it was made from keeps its name.
  if (!last_.empty()) field = field.AddNextSibling(field.Clone());
  field.SetProp("name", name);
  // The control within has the name as well, and in a copy it would still be that of the tree
  // before.
  if (const auto control = FirstElement(field)) control.SetProp("name", name);
  last_ = name;
}

// Returns a copy of this object. Names added to the copy later are unknown here, so BuildHides
// belongs on the object that has them all.
PathTree PathTree::Build(const std::string& name) {
  try {
    Add(name);
    const auto list = ses_.NewNode("tlist").SetProp("name", name);
    const bool server = SeesServer(ses_);
    const std::string path = server ? "/" : Caller(ses_)->Home.AsString();
    const auto root = list.AppendChild("val", server ? "/" : "~/");
    root.SetProp("key", str::hex::Encode(path)).SetProp("img", FolderIcon).SetProp("collapsed", "yes");
    root.AppendChild("tlist");
  } catch (const std::exception&) {  // it is in the log
    ses_.xml.RemoveNodes(FieldPath(Template));
    ses_.NewNode("show_node_error", "yes");
  }
  return *this;
}

void PathTree::BuildHides() {
  for (const auto& rule : ses_.xml.GetNodes("/doc/metadata/form//field/select[@name='type']/if[@hide='local_tree']")) {
    // One rule for the described field becomes one for each tree: with trees "a" and "b", a rule
    // hiding "local_tree" turns into two with the same condition, hiding "a" and "b". The original
    // goes only after it has been cloned.
    for (const auto& name : names_) rule.AddNextSibling(rule.Clone()).SetProp("hide", name);
    rule.Unlink();
  }
  const auto selector = ses_.xml.GetNode("/doc/metadata/form//field/select[@name=" + EscapePropValue(selector_) + "]");
  if (!selector) return;
  // Each tree's name is a value of the selector and hides all the others: three trees make six
  // rules. A single tree makes none.
  for (const auto& shown : names_)
    for (const auto& other : names_)
      if (other != shown) selector.AppendChild("if").SetProp("value", shown).SetProp("hide", other);
}

void PathTree::BuildLocal(const std::string& name, const std::string& path) {
  Add(name);
  std::string place = path;
  Folder folder;
  if (SeesServer(ses_)) {
    if (place.empty()) place = "/";
    // The field is there by now, but a file gets no list.
    if (axo_file::Info(place, axo_file::IgnoreMissed).IsFile()) return;
    folder = Folder(place);
  } else {
    const auto user = Caller(ses_);
    if (!user->HomeExists()) return;
    if (place.empty()) place = user->Home.AsString();
    // Nothing outside of the home is looked at: the answer would tell what is there.
    const std::string inside = user->GetHomeRelPath(place);
    // What lies below is opened from the home's folder by its relative path, while `place` stays
    // the full one, because Fill makes the keys from it.
    folder = user->GetHome();
    if (!inside.empty()) {
      if (axo_file::safe::Info(folder, inside).IsFile()) return;
      folder = folder.GetFolder(inside);
    }
  }
  if (!folder) throw axo_err::Access("path", place);
  Fill(ses_.NewNode("tlist").SetProp("name", name), folder, place);
}

// The field is added before anything is opened, so it stays in the form even when the listing
// fails.
void PathTree::ReBuild(const std::string& name, const std::string& path) {
  try {
    BuildLocal(name, path);
  } catch (const std::exception&) {  // it is in the log
  }
}

void PathTree::Fill(const XmlNode& list, const Folder& folder, const std::string& path) const {
  constexpr size_t most = 10'000;  // a user can have millions, and each takes a kilobyte or more in the page
  std::vector<XmlNode> rows;
  // The limit is checked before the next entry is read. Which entries a larger folder shows
  // depends on the order in which the system returns them, as sorting comes later.
  for (auto dir = folder.GetDir(); rows.size() < most && dir.Read();) {
    const auto info = dir.Info();
    // Sockets, pipes and devices are left out and don't count towards the limit.
    if (!info.IsDir() && !info.IsFile()) continue;
    const std::string full = axo_file::ConcatPath(path, dir.name());
    // Made in the list to belong to its document, then taken out until the order is known.
    const auto row = list.AppendChild("val", dir.name()).Unlink();
    row.SetProp("key", str::hex::Encode(full)).SetProp("img", info.IsDir() ? FolderIcon : GetFileIcon(full));
    row.SetProp(SortKey, info.IsDir() ? "dir" : "file");
    if (info.IsDir()) {
      // Only a folder with something in it is marked as one to open.
      if (!IsEmptyDir(folder.GetFolder(dir.name()))) row.SetProp("collapsed", "yes");
      row.AppendChild("tlist");
    }
    rows.push_back(row);
  }
  std::sort(rows.begin(), rows.end(), CmpType);
  for (const auto& row : rows) {
    // The key served the sorting alone and must not reach the page; dropped any earlier, it would
    // leave CmpType nothing but names.
    row.DropProp(SortKey);
    list.AppendChild(row);
  }
}

// Only the last extension counts, and its case does: "a.tar" gets the icon of an archive,
// "a.tar.gz" and "a.TAR" the general one.
std::string PathTree::GetFileIcon(const std::string& path) const {
  const auto dot = path.rfind('.');
  const std::string extension = dot == std::string::npos ? "" : path.substr(dot);
  for (const auto& [known, icon] : {std::pair{".tar", "p-file-1"}, {".zip", "p-file-4"}, {".rar", "p-file-6"}})
    if (extension == known) return icon;
  return "p-file-100";
}

bool PathTree::IsEmptyDir(const Folder& folder) const {
  return !safe_file::HasEntries(folder);
}

// Compares bytes, so "B" comes before "a".
bool CmpValue(const std::string& a, const std::string& b) {
  return a < b;
}

// Folders come first only because "dir" sorts before "file"; other words in Fill would change the
// order.
bool CmpType(const XmlNode& a, const XmlNode& b) {
  const std::string first = a.GetProp(SortKey), second = b.GetProp(SortKey);
  return first == second ? CmpValue(a.Str(), b.Str()) : CmpValue(first, second);
}

}  // namespace backup2
