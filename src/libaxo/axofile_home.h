#pragma once
#include <libaxo/axofile_safe.h>

#include <string>

namespace axo_file::safe {

/// The home of a user, in which root is about to write. The folder around it can be his own as well, and a link stand
/// in its place: whatever isn't his is refused with Fail("notchild").
Folder OpenHome(const std::string& user, const std::string& path);

}  // namespace axo_file::safe
