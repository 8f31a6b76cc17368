#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace backup_import {

/// A folder with backups of this panel.
struct PutParams {
  std::string folder;
  std::string password;  // of their archives
  std::string caller;    // whose report tells what was left out
  bool same_users;       // whether who is here is the one of that name in the backups
};

/// Takes these backups over as they are: `infos` are their side files. Returns the names of all files in the folder
/// that belong to them. One that fails, or that the panel has already, or whose name is taken, is reported and left
/// out. Throws "backup2_invalid_password".
StringSet PutBackups(const StringVector& infos, const PutParams& params);

}  // namespace backup_import
