#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace backup_import {

/// A folder with backups of this panel.
struct PutParams {
  std::string folder;
  std::string password;  // of their archives
  std::string caller;    // whose report tells what was left out
};

/// Takes these backups over as they are: `infos` are their side files. Returns the names of all files in the folder
/// that belong to them. One that fails, or that the panel has already, is reported and left out. Throws
/// "backup2_invalid_password".
StringSet PutBackups(const StringVector& infos, const PutParams& params);

}  // namespace backup_import
