#include "boxfolder.h"

#include <libaxo/axouser.h>

namespace migrate {
namespace {

using axo_file::safe::Folder;

/// What belongs to somebody else stays his, under whatever name the user has linked it. Of root's own files only those
/// with a single name can't be such.
void Give(const Folder& folder, const axo_file::UidType from, const axo_file::Attrs& to) {
  for (auto dir = folder.GetDir(); dir.Read();) {
    const auto entry = dir.Info();
    if (entry.IsMissed()) continue;
    if (entry.IsDir()) {
      if (const Folder below = folder.GetFolder(dir.name())) Give(below, from, to);
    } else if (entry.IsFile() && entry.Owner() == from) {
      const auto file = folder.GetFile(dir.name());
      if (!file || file.Info().Owner() != from) continue;
      if (from != 0 || file.Info().HardLinkCount() < 2) file.Set(to);
    }
  }
  if (folder.Info().Owner() == from) folder.Set(to, false);  // last: after a kill it still tells from whom
}

}  // namespace

Folder BoxFolder(const std::string& user, const std::string& path) {
  const std::string home = axo_user::GetHome(user);
  if (!axo_file::Exists(home)) return {};
  const Folder folder(home);
  // The user may own the folder in which his home lies, and have put a link there.
  if (folder.Info().Owner() != axo_user::Uid(user) && folder.RealName() != axo_file::GoodPath(home))
    throw axo_file::Fail("notchild", home);
  return path.starts_with('/') && !axo_file::Exists(path) ? Folder() : folder.GetFolder(path);
}

void GiveBox(const std::string& user, const std::string& path) {
  Folder folder = BoxFolder(user, path);
  if (!folder) return;
  const axo_file::Attrs own(-1, axo_user::Uid(user), axo_user::Gid(user));
  const std::string home = BoxFolder(user, ".").RealName();
  if (folder.Info().Owner() != own.owner()) Give(folder, folder.Info().Owner(), own);
  for (folder = folder.GetParent(); folder.RealName().starts_with(home + "/"); folder = folder.GetParent())
    if (folder.Info().Owner() != own.owner()) folder.Set(own, false);
}

}  // namespace migrate
