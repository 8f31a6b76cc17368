#pragma once
#include <libaxo/axoargs.h>
#include <libaxo/reshandle.h>
#include <storage/storage.h>

#include <functional>
#include <string>

/// What several commands share.
namespace backup2_copy {

/// "var/backup2_copy.pid" or ".lock"; a user's own storage has its own.
std::string ServerFile(const std::string& ending, const std::string& storage);

/// Waits for the lock on the file that stands at the path. It lasts as long as the handle.
ResHandle Backup2Lock(const std::string& path, bool exclusive);

/// The settings of a server. Two calls with the same text can share one.
std::string ControlParams(const axo_args::Result& args);

/// The storage that BACKUP_TOKEN names.
backup2::StoragePtr GetStorageByEnv();

/// The names in a folder.
StringList ListFolder(backup2::Storage& storage, const std::string& folder);
/// Whether the storage has that file or folder, by what it lists from the top on. Throws when there is nothing at all:
/// a server that has lost its disk doesn't know what is on it.
bool IsListed(backup2::Storage& storage, const std::string& path);

/// The words of the exception that is being handled.
std::string Reason();

/// Does what a storage can refuse for a moment: up to three times, a minute apart. A wrong password is not tried again,
/// nor what the server has refused, nor what `hopeless` says.
void Retry(
    const std::string& what, const std::string& name, const std::function<void()>& action,
    const std::function<bool()>& hopeless = [] { return false; });

}  // namespace backup2_copy
