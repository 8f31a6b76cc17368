#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <tvocommonbase/fileoperations.h>
#include <tvocommonbase/private.h>

namespace safe_file {
namespace {

using axo_file::safe::Folder;
using tvopriv_helpers::logger;

/// The folder of that name, empty when nothing is there.
Folder Enter(const Folder& parent, const std::string& name) {
  const std::string path = axo_file::ConcatPath(parent.name(), name);
  if (name == "..") throw axo_file::Fail("notchild", path);
  // GetFolder alone follows a link that stays below, and takes one that leads nowhere for a free name.
  const auto entry = parent.Info(name);
  if (entry.IsMissed()) return {};
  const auto folder = entry.IsDir() ? parent.GetFolder(name) : Folder();
  if (!folder || !folder.Info().IsSame(entry)) throw axo_file::Fail("open", path);
  return folder;
}

/// Goes down as far as the path exists, and leaves in it what doesn't.
Folder Descend(Folder folder, std::string& path) {
  path = axo_file::GoodPath(path);
  if (path.starts_with('/')) path.erase(0, 1);
  while (!path.empty()) {
    const auto next = Enter(folder, str::CGetWord(path, '/'));
    if (!next) break;
    folder = next;
    str::GetWord(path, '/');
  }
  return folder;
}

}  // namespace

Folder OpenDir(const Folder& folder, const std::string& path) {
  std::string missing = path;
  const auto deepest = Descend(folder, missing);
  return missing.empty() ? deepest : Folder();
}

Folder JobCreateOddDir(const Folder& folder, const std::string& path, const axo_file::Attrs& attrs) {
  AXO_DEBUG(logger, "JobCreateOddDir: to check: '%s'", path.c_str());
  std::string missing = path;
  auto current = Descend(folder, missing);
  if (!missing.empty()) AXO_DEBUG(logger, "JobCreateOddDir: to create: '%s'", missing.c_str());
  while (!missing.empty()) {
    const std::string name = str::GetWord(missing, '/');
    if (!Enter(current, name)) new axo_job::safe::CreateDir(current, name, attrs);
    const auto made = Enter(current, name);
    if (!made) throw axo_file::Fail("open", axo_file::ConcatPath(current.name(), name));
    current = made;
  }
  return current;
}

bool HasEntries(const Folder& folder) {
  if (!folder) return false;
  for (auto dir = folder.GetDir(); dir.Read();)
    if (const auto info = dir.Info(); info.IsDir() || info.IsFile()) return true;
  return false;
}

Folder JobCreateOddDirAbs(const std::shared_ptr<tvo_db::User>& owner, const std::string& path,
                          const axo_file::Attrs& attrs) {
  axo_err::Assert(owner && !owner->Eof(), "Try to JobCreateOddDirAbs on dummy owner");
  const std::string relative = owner->GetHomeRelPath(path);
  return JobCreateOddDir(owner->GetHome(), relative, attrs);
}

std::pair<Folder, std::string> SplitAbsPath(const std::shared_ptr<tvo_db::User>& owner, const std::string& path) {
  const auto [dir, name] = axo_file::SplitPath(owner->GetHomeRelPath(path));
  return {OpenDir(owner->GetHome(), dir), name};
}

}  // namespace safe_file
