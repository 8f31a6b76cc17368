#pragma once
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_safe.h>

#include <functional>
#include <string>

namespace axo_file::safe {

/// Throws unless the name is a single one.
const std::string& CheckName(const std::string& name);

/// Whether a folder lies below another one or is it, wherever links have led.
bool IsBelow(const Folder& base, Folder folder);

/// Opens a regular file of a folder without following or waiting for what a user put in its place. Empty when nothing
/// is there.
ResHandle OpenRegular(const ResHandle& folder, const std::string& name, int access);

/// Finds a free name of the form NAME.XXXXXXXX.tmp: `make` answers -1 with errno EEXIST for one that is taken.
std::string MakeTmp(const std::string& name, const std::function<int(const char*)>& make);

inline int CreationMode(const Attrs& attrs, int standard) {
  return attrs.has_mode() ? attrs.mode() : standard;
}

}  // namespace axo_file::safe
