#pragma once
#include <libaxo/axofile_safe.h>
#include <tvodb/user.h>

#include <memory>
#include <string>
#include <utility>

/// Paths in a user's home, walked name by name. No link is followed, not even one that stays in the home: a name on the
/// way that is anything but a folder throws axo_file::Fail("open"), and ".." throws Fail("notchild").
namespace safe_file {

/// The folder at a path below another one; empty when it is missing.
axo_file::safe::Folder OpenDir(const axo_file::safe::Folder& folder, const std::string& path);

/// The same, with the missing folders made as jobs of the transaction. Only those get the attributes.
axo_file::safe::Folder JobCreateOddDir(const axo_file::safe::Folder& folder, const std::string& path,
                                       const axo_file::Attrs& attrs);

/// Whether it holds folders or files: pages on which one is chosen show nothing else. False for a missing folder.
bool HasEntries(const axo_file::safe::Folder& folder);

// By an absolute path. They throw what User::GetHome and User::GetHomeRelPath throw.

axo_file::safe::Folder JobCreateOddDirAbs(const std::shared_ptr<tvo_db::User>& owner, const std::string& path,
                                          const axo_file::Attrs& attrs);
/// The folder in which the path's last name lies, empty when it is missing, and that name.
std::pair<axo_file::safe::Folder, std::string> SplitAbsPath(const std::shared_ptr<tvo_db::User>& owner,
                                                            const std::string& path);

}  // namespace safe_file
