#include <libaxo/axofile_safe.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr_codec.h>

#include <set>

namespace axo_session {

namespace {

using axo_file::safe::Folder;

// The last name first. A link to a folder is none.
using Names = std::set<std::string, std::greater<>>;

Names Folders(const Folder& folder, bool one = false) {
  Names names;
  for (auto dir = folder.GetDir(); dir.Read() && !(one && !names.empty());)
    if (dir.Info().IsDir()) names.insert(dir.name());
  return names;
}

void Fill(const axo_xml::XmlNode& parent, const Folder& folder, const std::string& path, const Names& names,
          uint64_t depth) {
  for (const auto& name : names) {
    const std::string full = path + "/" + name;
    auto val = parent.AppendChild("val", name);
    // Going from the last name to the first, the place is found at the first look.
    if (auto next = GetSortNode(parent, name)) val = next.AddPrevSibling(val.Unlink());
    val.SetProp("key", str::hex::Encode(full)).SetProp("img", "p-file-0");

    try {
      const auto inside = folder.GetFolder(name);
      if (!inside) continue;
      const auto below = Folders(inside, depth == 0);
      if (below.empty()) continue;
      val.SetProp("collapsed", "yes");
      if (depth) Fill(val.AppendChild("tlist"), inside, full, below, depth - 1);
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
  Fill(parent, folder, base, Folders(folder), depth);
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
