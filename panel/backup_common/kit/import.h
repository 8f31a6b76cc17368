#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// Backups from other panels.
namespace backup2 {

/// Logs in on another panel of this kind as its administrator, and from there as a user. Returns his session; an empty
/// one when the panel doesn't give it. Errors that it answers are thrown.
std::string Authorize(const std::string& url, const std::string& admin, std::string password, const std::string& user);

/// Fetches a user's backup from another panel. False when the log-in fails; a failed download throws
/// "backup2_admin_load" and leaves no file.
bool FetchRemoteManager(const std::string& url, const std::string& admin, const std::string& password,
                        const std::string& user, const std::string& file);

/// The programs that read backups of other makers, by the panel's name.
StringMap GetExternalConvertors();

}  // namespace backup2
