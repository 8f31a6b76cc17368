#pragma once
#include <string>

/// The daily backups, as far as lists and forms of other modules show them.
namespace backup2 {

/// Whether the administrator has said where backups go.
bool HasBackup();

/// How a user's backup stands, by the columns of his row in the table "backup_queue": "pre" while it waits, "run",
/// "err", the time at which it was finished, or nothing.
std::string Status(const std::string& name, const std::string& in_queue, const std::string& ended, int status);

}  // namespace backup2
