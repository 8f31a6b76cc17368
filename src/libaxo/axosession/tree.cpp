#include <libaxo/axofile_safe.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr_codec.h>

#include <set>

namespace axo_session {

namespace {

using axo_file::safe::Folder;

// The last name first. A link to a folder is none.
using Names = std::set<std::string, std::greater<>>;

// A user can have millions of them, and each takes some kilobytes in a page.
constexpr size_t MostFolders = 10'000;

Names Folders(const Folder& folder, size_t most) {
  Names names;
  for (auto dir = folder.GetDir(); names.size() < most && dir.Read();)
    if (dir.Info().IsDir()) names.insert(dir.name());
  return names;
}

/// `room` is for how many more folders than `names` the tree has room.
void Fill(const axo_xml::XmlNode& parent, const Folder& folder, const std::string& path, const Names& names,
          uint64_t depth, size_t& room) {
  for (const auto& name : names) {
    const std::string full = path + "/" + name;
    auto val = parent.AppendChild("val", name);
    // Going from the last name to the first, the place is found at the first look.
    if (auto next = GetSortNode(parent, name)) val = next.AddPrevSibling(val.Unlink());
    val.SetProp("key", str::hex::Encode(full)).SetProp("img", "p-file-0");

    try {
      const auto inside = folder.GetFolder(name);
      if (!inside) continue;
      const bool shown = depth && room;
      const auto below = Folders(inside, shown ? room : 1);
      if (below.empty()) continue;
      val.SetProp("collapsed", "yes");
      if (!shown) continue;
      room -= below.size();
      Fill(val.AppendChild("tlist"), inside, full, below, depth - 1, room);
    } catch (const axo_file::Fail&) {
      // Its owner moved it away meanwhile, or it can't be read: it is listed without what is in it.
    }
  }
}

}  // namespace

axo_xml::XmlNode GetSortNode(const axo_xml::XmlNode& parent, const std::string& text) {
  auto node = parent.FirstChild();
  while (node && node.Str() <= text) node = node.Next();
  return node;
}

void FillTree(const axo_xml::XmlNode& parent, const std::string& path, uint64_t depth) {
  const Folder folder(path);
  const std::string base = path.substr(0, path.find_last_not_of('/') + 1);
  const auto names = Folders(folder, MostFolders);
  size_t room = MostFolders - names.size();
  Fill(parent, folder, base, names, depth, room);
}

void BaseSession::BuildTree(const std::string& name, const std::string& path, uint64_t depth) {
  auto list = NewNode("tlist").SetProp("name", name);
  // Without a slash at its end the path itself can be chosen too.
  if (path.at(path.size() - 1) != '/')
    list = list.AppendChild("val", "/")
               .SetProp("key", str::hex::Encode(path))
               .SetProp("img", "p-file-0")
               .AppendChild("tlist");
  FillTree(list, path, depth);
}

}  // namespace axo_session
