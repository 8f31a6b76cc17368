/*
 * Opens the folder first and asks the handle, not the path, for the owner, which must be the user.
 */
#include <libaxo/axofile_home.h>
#include <libaxo/axouser.h>

namespace axo_file::safe {

Folder OpenHome(const std::string& user, const std::string& path) {
  const Folder home(path);
  if (home.Info().Owner() != axo_user::Uid(user)) throw Fail("notchild", path);
  return home;
}

}  // namespace axo_file::safe
