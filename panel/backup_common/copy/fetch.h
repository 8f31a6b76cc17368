#pragma once
#include <libaxo/axotypes.h>
#include <storage/storage.h>

#include <string>

namespace backup2_copy {

/// Fetches a file, trying again when the storage refuses one that it has. A transfer that is given up leaves a mark
/// beside the local path.
void Get(backup2::Storage& storage, const std::string& remote, const std::string& local);

/// Fetches a side file and the listing that belongs to it into a local folder; does nothing for other names. A listing
/// that another password has encrypted stays so, and is noted under its name in `encrypted`. False when it failed.
bool DownloadInfoFile(const std::string& folder, backup2::Storage& storage, StringMap& encrypted,
                      const std::string& name);

}  // namespace backup2_copy
