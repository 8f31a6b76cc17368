#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace tvo_api {
class Session;
}

/// What the sources of the module "backup2" share.
namespace backup2 {

// Made by the module's constructor.

/// "backup2.download": the page to which a failed download sends the browser, for the words of its error.
void AddDownload();
/// Clears what backups know of a user who is deleted.
void AddUserDelete();

/// Throws what stopped a download or an import, when the program that makes them tells of it in the request.
void ThrowReported(const tvo_api::Session& ses);

/// Where a user's home has the name that archives give it, if it lies elsewhere under another one.
std::string PlaceBesideHomes(const std::string& user);

// With the request: nothing of it happens when that fails.

/// Puts a backup's side file in place of the old one.
void ChangeInfo(const std::string& path, const StringMap& info);
/// Starts the copy utility on a backup in the panel's storage: "--delete" removes it, "--update" sends its side file.
void StartCopy(const std::string& option, const std::string& info_file);

/// His last backup is made, or he is gone.
void ForgetFailure(const std::string& user);

}  // namespace backup2
