#pragma once
#include <backup/engine/data.h>
#include <backup/engine/storage.h>

#include <string>

/// Backups that this panel didn't make: after a server was lost, its storage is all that knows of them.
namespace backup_engine::backup_import {

/// Registers a full backup whose listings and archives lie in a folder, as far as the caller may see its items, and
/// puts the files on the storage. One that is known already learns that they lie there too. Throws
/// EBackup("only_full_supported"), also when there is nothing for him, and EBackup("same_second") when the panel knows
/// another backup that began then.
void ImportBackup(const std::string& directory, const Storage& storage, const backup_system::Auth& caller);

/// Registers all backups that are announced on the storage by a file PLAN.BACKUP.readme. An item whose listing is gone
/// is left out, and so is a whole backup that began in the same second as another one; the log says so. With
/// `known_too`, backups that are known already learn that this storage has them.
void ImportBackups(const backup_system::Auth& caller, const Storage& storage, bool known_too = false);

}  // namespace backup_engine::backup_import
