#pragma once
#include <libaxo/axofile.h>

#include <string>

namespace migrate {

/// Copies a file so that a copy of that name is always a whole one, also after a kill.
inline void CopyWhole(const std::string& source, const std::string& target) {
  axo_file::CopyFile(source, target + ".new");
  axo_file::Move(target + ".new", target);
}

}  // namespace migrate
