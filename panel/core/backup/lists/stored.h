#pragma once
#include <libaxo/axotypes.h>
#include <storage/token.h>
#include <tvoapi/session.h>
#include <tvoapi/userrights.h>

#include <string>

/// Backups in their storages, as pages find, test and delete them.
namespace tvopriv_action_backup2 {

/// The folder of the panel's own storage, where each user has one.
extern const std::string AdminData;

/// Whose backups are the caller's own. The server's belong to everybody who acts as root.
std::string GetOwner(const tvo_api::Authen& caller);

/// The storage in which they lie.
backup2::BackupToken GetStorageToken(const tvo_api::Authen& caller);

/// Whether that user's backup is closed to the caller: the server's own holds the passwords of all accounts.
bool IsForSuper(const tvo_api::Session& ses, const std::string& user);

/// Whether the backup is that of a user whom the caller doesn't see. What a deleted user has left doesn't belong to
/// whoever has his name now: else the caller would give that name to a user of his own, and get it.
bool IsHidden(tvo_api::HiddenUsers& hidden, const std::string& user, const std::string& info_file);

/// A row of an administrator's list of users: its key is a user, or an earlier date, "/" and the user.
struct Chosen {
  /// Refuses what names no backup, one of a user whom the caller doesn't see, and one that is for super administrators.
  Chosen(const tvo_api::Session& ses, const std::string& elid);

  std::string InfoFile() const;

  std::string user, date;
};

/// Whether a side file is there to be shown. Parts of a backup that another node made have a name with "#".
bool IsShown(const std::string& info_file);
/// Whether it is an archive that only older versions could read.
bool IsDar(const StringMap& info);
/// Whether the backup was made with another archive password than that with this hash.
bool NeedsPassword(const StringMap& info, const std::string& hash);

/// Throws unless the caller may use his backup of that date. Administrators always may.
void CheckUserAccess(const tvo_api::Session& ses, const std::string& backup);

/// Delete backups from their storage, by their side files. What can't be deleted is logged, and makes the answer false.
bool DeleteUserBackup(const backup2::BackupToken& token, const std::string& info_file);
bool DeleteUserBackups(const backup2::BackupToken& token, const StringVector& info_files);
/// Deletes a download that was kept.
void DeleteCache(const std::string& date, const std::string& user);

/// A deleted user is back: gives him the backups that he had until `deleted`. A failed request takes that back.
void DeletedToCreatedInfo(const std::string& user, const std::string& deleted);

}  // namespace tvopriv_action_backup2
