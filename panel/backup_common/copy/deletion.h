#pragma once
#include <libaxo/axotypes.h>
#include <storage/storage.h>

#include <string>

/// Deletes backups, each in both places: the storage, and the local folder with its side file and listing.
namespace backup2_copy {

/// Deletes the backup of that side file. A full one that others build on is refused, or goes with them. Throws
/// std::runtime_error also when somebody reads one of them.
void DeleteWithDepends(backup2::Storage& storage, const std::string& info_file, bool force);

/// Deletes one backup, whatever builds on it. False when somebody reads it: it stays then.
bool Delete(backup2::Storage& storage, const std::string& info_file, bool skip_full);

/// Deletes what a local folder's journal of copies still names. Unless nobody copies any more, the names stay: a copy
/// whose server was killed may go on. So does what can't be reached now.
void CleanUp(const std::string& folder, bool nobody_copies);

/// Takes a path, and all below it, off the list of encrypted listings that lies in a folder above. False when nothing
/// was on it.
bool ForgetEncryptedIndexes(const std::string& path);

/// Removes what isn't among the names, except for names of the panel's own.
void RemoveMissedDirs(const StringList& names, const std::string& folder);
/// Whether a name in a folder of backups is no user's: "undo", what begins with a dot, and what servers call theirs.
bool IsOwn(const std::string& name);

/// What all files of one backup have in common: "2026-01-04.ann" or "custom.ann". Empty for other files.
std::string GetPrefix(const std::string& name);

}  // namespace backup2_copy
