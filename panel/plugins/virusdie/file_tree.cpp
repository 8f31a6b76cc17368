// Samples chosen in a tree of the homes. It is read one folder at a time.
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>
#include <plugins/virusdie/signatures.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>

namespace tvopriv_virusdie {

using axo_file::safe::Folder;
using axo_xml::XmlNode;
using tvo_api::Session;

namespace {

// The last dot decides, so "site.tar.gz" is looked up as ".gz" and gives "p-file-2". A name
// without a dot, or with an ending not in the table, gives "p-file-100". Case counts: ".ZIP" is
// not found.
std::string Icon(const std::string& name) {
  static const StringMap icons = {{".tar", "1"}, {".gz", "2"}, {".zip", "4"}, {".rar", "6"}};
  const auto dot = name.rfind('.');
  const auto icon = dot == std::string::npos ? icons.end() : icons.find(name.substr(dot));
  return "p-file-" + (icon == icons.end() ? "100" : icon->second);
}

const std::string FolderIcon = "p-file-0";

/// Adds a file or folder, or with an empty name the folder itself.
XmlNode AddValue(const XmlNode& list, const Folder& folder, const std::string& name, bool is_directory) {
  const std::string path = axo_file::ConcatPath(folder.RealName(), name);
  const std::string caption = axo_file::SplitPath(path).second;
  const XmlNode node = list.AppendChild("val", Shown(caption));
  // The key is the whole path in hex. It comes back to SetValues() and Set(), which decode it, and
  // it can hold no comma, at which Set() splits its list.
  node.SetProp("key", str::hex::Encode(path));
  node.SetProp("img", is_directory ? FolderIcon : Icon(caption));
  // Only a folder with something in it is marked as collapsed.
  if (is_directory && safe_file::HasEntries(name.empty() ? folder : folder.GetFolder(name)))
    node.SetProp("collapsed", "yes");
  return node;
}

// The home gets a node of its own, with its entries in a list below that. The entries of a deeper
// folder go straight into the given list, because that folder's node is already on the page.
void AddDirToTree(XmlNode list, const UserCursor& owner, const std::string& directory) {
  AXO_DEBUG(logger, "add dir '%s', owner '%s'", directory.c_str(), owner->Name.AsString().c_str());
  const std::string below = owner->GetHomeRelPath(directory);
  // The way down starts at the home's own handle and uses the path relative to it, not the
  // absolute one.
  Folder folder = owner->GetHome();
  if (below.empty())
    list = AddValue(list, folder, "", true).AppendChild("tlist");
  else
    folder = folder.GetFolder(below);
  if (!folder) throw axo_err::Access("path", directory);
  int room = 10'000;  // he can have millions, and each takes a kilobyte or more in the page
  // The room left is tested before the next entry is read, so the loop ends after 10,000 nodes.
  // Entries that are neither folder nor file are skipped without using any of it.
  for (auto dir = folder.GetDir(); room && dir.Read();) {
    const auto info = dir.Info();
    if (!info.IsDir() && !info.IsFile()) continue;
    --room;
    AddValue(list, folder, dir.name(), info.IsDir());
  }
}

/// All users with their homes closed. Who has none can't have samples either.
void AddHomes(const XmlNode& list) {
  const auto row = tvo_db::GetCache()->Query("SELECT name, home FROM users WHERE level=16");
  for (; !row->Eof(); row->Next()) {
    const std::string home = row->AsString(1);
    if (!axo_file::Exists(home)) continue;
    const XmlNode user = list.AppendChild("val", row->AsString(0));
    user.SetProp("img", FolderIcon);
    user.SetProp("collapsed", "yes");
    // Only this inner node has a key, for it stands for a folder. The node above it is just the
    // user's name.
    const XmlNode node = user.AppendChild("tlist").AppendChild("val", axo_file::SplitPath(home).second);
    node.SetProp("key", str::hex::Encode(home));
    node.SetProp("img", FolderIcon);
    node.SetProp("collapsed", "yes");
  }
}

XmlNode NewTree(Session& ses, const std::string& field) {
  const XmlNode list = ses.NewNode("tlist");
  list.SetProp("name", field);
  return list;
}

}  // namespace

// Get() draws the tree's first level, SetValues() answers with the content of one folder, and
// Set() sends the chosen files as samples. The last two get their paths from the request and look
// up the owner by path before they go on.
class Virusdie::VDSignatures::VDSFileTree : public Below<tvo_api::FormAction> {
 public:
  explicit VDSFileTree(const VDSignatures* list) : Below("filetree", axo_access::AccessUser, list) {}

  void Get(Session& ses, const std::string&) const override {
    const XmlNode tree = NewTree(ses, "tree");
    if (ses.auth.level() >= axo_access::Admin) {
      AddHomes(tree);
    } else {
      const UserCursor user = tvo_db::UserByName(ses.auth.name());
      AddDirToTree(tree, user, user->Home);
    }
    ShowTypes(ses);
  }

  void SetValues(Session& ses, const std::string& field, const std::string& key) const override {
    const std::string directory = axo_file::GoodPath(str::hex::Decode(key));
    const UserCursor owner = GetUserByFilePath(ses, directory);
    // A key that names a file, or a folder that has gone since, gets an answer without a list.
    if (!axo_file::Info(directory).IsDir()) return;
    AXO_DEBUG(logger, "name '%s', dir '%s'", field.c_str(), directory.c_str());
    AddDirToTree(NewTree(ses, field), owner, directory);
  }

  void Set(Session& ses, const std::string&) const override {
    for (const auto& key : str::Split<StringVector>(ses.Param("tree"), ",")) {
      const std::string path = str::hex::Decode(key);
      AXO_DEBUG(logger, "file '%s'", path.c_str());
      const UserCursor owner = GetUserByFilePath(ses, path);
      // Only single files can be samples. They go out one by one, so those listed before a folder
      // have been sent when this throws.
      if (axo_file::Info(path).IsDir()) throw axo_err::Error("virusdie_signature", "dir", path);
      SendSignature(owner, path, ses.Param("type"));
    }
  }
};

void MakeFileTree(const Virusdie::VDSignatures* list) {
  new Virusdie::VDSignatures::VDSFileTree(list);
}

}  // namespace tvopriv_virusdie
