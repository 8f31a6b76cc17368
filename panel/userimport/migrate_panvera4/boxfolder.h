#pragma once
#include <libaxo/axofile_safe.h>

#include <string>

namespace migrate {

/// A mail folder in a user's home, by its path there or an absolute one. Links are followed only within the home. Empty
/// when the folder is missing; throws when there is no such user, or it leads out of the home.
axo_file::safe::Folder BoxFolder(const std::string& user, const std::string& path);

/// Makes a box's folder the user's own, with all in it that belongs to the one who had it before: the old panel gave
/// each box a system user. So too the folders on the way there.
void GiveBox(const std::string& user, const std::string& path);

}  // namespace migrate
