#pragma once
#include <string>

namespace backup2 {

/// The state of a user's backup while it runs, and after it has failed. Its lock is held as long as the backup runs.
std::string StateFile(const std::string& user);

/// Makes one user's backup of that day, if it isn't there yet. Throws when it could not be made; nothing of it counts
/// as a backup then.
void BackupOne(const std::string& user, const std::string& date);

}  // namespace backup2
