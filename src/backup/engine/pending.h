#pragma once
#include <backup/engine/storage.h>

#include <string>

/// What storages still have to be told. One that is down now is asked again before the next backup.
namespace backup_engine::pending {

/// Notes that a backup's files have to go from a storage, as a job of the request.
void AddDeletion(const std::string& backup, const std::string& storage);
/// Removes them, with the file that announces the backup, and drops the note. When it throws, that stays.
void Delete(const std::string& backup, const Storage& storage);
/// The same for several storages. What fails is logged and noted.
void Delete(const std::string& backup, const Storages& storages);

/// Puts the file PLAN.BACKUP.readme, by which another server finds the backup, on all storages that have it. Until each
/// has taken it the panel keeps it.
void Announce(const std::string& name, const std::string& text);

/// Tries again all that has failed so far.
void Retry();

}  // namespace backup_engine::pending
