#pragma once
#include <string>

namespace tvo_api {
class Authen;
}

/// The daily backups, as far as lists and forms of other modules show them.
namespace backup2 {

/// Whether the administrator has said where backups go.
bool HasBackup();

/// Whether somebody is at work who will tell how backups end. One that was killed can't.
bool IsNight();

/// How a user's backup stands, by the columns of his row in the table "backup_queue": "pre" while it waits, "run",
/// "err", the time at which it was finished, or nothing.
std::string Status(const std::string& name, const std::string& in_queue, const std::string& ended, int status);

/// The local folder of the backups that this caller may see; empty when he has none. Throws axo_err::Missed for a
/// customer without a record.
std::string GetLocalDir(const tvo_api::Authen& caller);

/// Whether backups may begin at that second of a day. `window` is "22:00-05:00" and may pass midnight; empty is always.
bool IsOpen(std::string window, long second);

}  // namespace backup2
