#pragma once
#include <string>

/// Backups that should not stay. What can't be deleted is logged, and no error: the next run tries again.
namespace backup2 {

class Settings;

/// Deletes a backup when its user has gone meanwhile, or when another one has got his name. `uid` is the one that he
/// had when the backup began.
void CheckDeletedUser(const std::string& user, const std::string& id, const std::string& uid);

/// Deletes what a failed run has stored.
void DelBackupOnError(const std::string& folder, const std::string& user, const std::string& id);

/// Deletes an imported backup of a user who may not have any.
void DeleteAfterImport(const Settings& settings, const std::string& user, const std::string& id);

}  // namespace backup2
