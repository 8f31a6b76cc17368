// A package's files on their way into a site.
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <web/aps/package.h>

namespace aps_common {
namespace {

using axo_file::Attrs;
using axo_file::safe::Folder;
using axo_xml::XmlNode;

const std::string Rules = ".htaccess";
constexpr int64_t MaxSettings = 1 << 20;

StringSet Names(const Folder& folder) {
  StringSet names;
  for (auto dir = folder.GetDir(); dir.Read();) names.insert(dir.name());
  return names;
}

StringVector Components(const std::string& path) {
  StringVector names;
  for (std::string rest = path; !rest.empty();)
    if (const std::string name = str::GetWord(rest, '/'); !name.empty() && name != ".") names.push_back(name);
  return names;
}

/// The script gets a copy of settings that are there, and a failure brings back the file itself.
void KeepSettings(const Folder& folder, const std::string& name) {
  const auto file = folder.GetFile(name);
  // Copies of a large file under many names would fill the disk.
  if (file.Info().Size() > MaxSettings || file.Info().HardLinkCount() > 1) return;
  new axo_job::safe::RemoveFile(folder, name);
  file.Copy(folder, name);
}

/// Folders that both have are filled up; anything else of the same name is replaced.
void LayOver(const Folder& from, const Folder& to, const Attrs& attrs) {
  // A failing script's new files stay, for they could be the owner's, but not its rules for the web server.
  if (to.Info(Rules).IsMissed()) new axo_job::safe::RemoveFile(to, Rules);
  for (const auto& name : Names(to))
    if ((name.ends_with(".php") || name == Rules) && from.Info(name).IsMissed() && to.Info(name).IsFile())
      KeepSettings(to, name);
  for (const auto& name : Names(from)) {
    if (from.Info(name).IsDir() && to.Info(name).IsDir()) {
      LayOver(from.GetFolder(name), to.GetFolder(name), attrs);
    } else {
      new axo_job::safe::CopyFile(from, name, to, name, attrs);
    }
  }
}

Folder ObtainFolder(const Folder& parent, const std::string& name, const Attrs& owner) {
  if (parent.Info(name).IsMissed())
    new axo_job::safe::CreateDir(parent, name, Attrs(0755, owner.owner(), owner.group()));
  const auto folder = parent.GetFolder(name);
  if (!folder) throw axo_file::Fail("open", axo_file::ConcatPath(parent.name(), name));
  return folder;
}

// By value: each service's path begins at the top of the package.
void Map(AppStd1::FromToDesc desc, const XmlNode& mapping, const Attrs& attrs, StringMap& environment) {
  if (!mapping) return;
  desc.SetFromDir(axo_file::ConcatPath(mapping.GetProp("path"), mapping.GetProp("url")));
  const auto source = desc.from.GetFolder(desc.from_name);
  if (!source) throw axo_err::Missed("from_path", axo_file::ConcatPath(desc.from.name(), desc.from_name));
  LayOver(source, ObtainFolder(desc.to, desc.to_name, attrs), attrs);
  AppStd1::Mapping(mapping, mapping.GetProp("url"), desc.to_path, environment);
}

}  // namespace

AppStd1::FromToDesc::FromToDesc(const UserCursor& user, const std::string& source, const std::string& target)
    : from(source), to_path(axo_file::GoodPath(target)) {
  axo_err::Assert(!user->Eof(), "Try to construct FromToDesc on dummy user cursor");
  to = user->GetHome();
  const std::string inside = user->GetHomeRelPath(to_path);
  StringVector names = Components(inside);
  if (names.empty()) throw axo_err::Error("outside_user_home", "to_safe", inside);
  to_name = names.back();
  names.pop_back();
  AXO_DEBUG(logger, "pth.first '%s' pth.second '%s'", str::Join(names, "/").c_str(), to_name.c_str());
  for (const auto& name : names) to = ObtainFolder(to, name, Attrs(-1, user->Uid, user->Gid));
}

void AppStd1::FromToDesc::SetFromDir(const std::string& directory) {
  StringVector names = Components(directory);
  if (names.empty()) throw axo_err::Missed("inside_from", "");
  from_name = names.back();
  names.pop_back();
  for (const auto& name : names) {
    const auto next = from.GetFolder(name);
    if (!next) throw axo_err::Missed("from_path", from.name());
    from = next;
  }
}

void AppStd1::Mapping(const XmlNode& mapping, const std::string& url, const std::string& path, StringMap& environment) {
  using axo_file::ConcatPath;
  if (mapping.GetProp("virtual") != "virtual")
    environment["WEB_" + str::Replace(url, "/", "_") + "_DIR"] = ConcatPath(path, url);
  for (const auto& child : Children(mapping, "mapping"))
    Mapping(child, ConcatPath(url, child.GetProp("url")), ConcatPath(path, child.GetProp("path")), environment);
}

void AppStd1::Mapping(const FromToDesc& desc, const Attrs& attrs, StringMap& environment) const {
  Map(desc, GetRoot().FindNode("mapping"), attrs, environment);
}

void AppStd1_1::Mapping(const FromToDesc& desc, const Attrs& attrs, StringMap& environment) const {
  for (const auto& [path, service] : ServicesBelow(GetRoot()))
    Map(desc, Descend(service, {"provision", "url-mapping", "mapping"}), attrs, environment);
}

}  // namespace aps_common
