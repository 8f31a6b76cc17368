#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace backup2 {

/// Of such names, with blanks between them, those that the user couldn't take himself, for they lie in others' domains.
/// Only an administrator gives them to him, and a restore does so again. Where others could have changed the backup
/// they are to be named: what is sent there is meant for somebody else.
StringSet GivenNames(std::string names, const std::string& user);

}  // namespace backup2
