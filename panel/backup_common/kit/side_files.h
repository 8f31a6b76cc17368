#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axotypes.h>

#include <string>

/// What lies beside a backup's archives and in its local folder: the side file ".info" that describes it, its listing,
/// and small markers.
namespace backup2 {

class BackupToken;

/// In the panel's local folder: users who were deleted, each with the time. A rescan takes their older backups from the
/// next ones with their names.
constexpr char DeletedNote[] = ".deleted";

// Side files.

/// Where the side file, or the listing, of a user's backup lies below a local folder; where it would lie when it isn't
/// there. A link in its place is an assertion.
std::string GetServiceFile(const std::string& folder, const std::string& user, const std::string& id,
                           const std::string& suffix);
std::string GetInfoFile(const std::string& folder, const std::string& user, const std::string& id);
std::string GetIndexFile(const std::string& folder, const std::string& user, const std::string& id);

/// What a side file says; empty when there is none. Paths in it that lead out of a storage are left out.
StringMap GetInfo(const std::string& path);
/// The same for who writes it back: one that is there but can't be read is an error, and not empty.
StringMap GetInfoToChange(const std::string& path);
/// Puts a side file in place of the old one, for root only. A kill leaves the old one or the new one.
void SetInfo(const std::string& path, const StringMap& info);

/// In the side file of a backup without seals that only the panel's storage has told of, when it is encrypted, or when
/// others could have added it to an encrypted storage.
constexpr char Unproven[] = "unproven";
/// Whether a customer has a backup that bears his name. A deleted user leaves his to administrators, not to the next
/// one of that name. So does who can write in the storage, and calls another's backup his own there.
bool IsHis(const StringMap& info);

/// The side files below a local folder, in place of what the list holds. An empty user or date stands for all. The flag
/// changes nothing.
void GetInfoFiles(StringVector& list, const std::string& folder, bool all, const std::string& user,
                  const std::string& date);
bool IsInfoFile(const axo_file::Dir& entry);
bool CheckCondition(const axo_file::Dir& entry, const std::string& user, const std::string& date, bool all);

/// The last piece of the backup, by its path in the storage.
std::string GetLastSliceLocalPath(const std::string& info_file);

/// Throws an error of type "backup2_invalid_password" when the backup was made with another archive password than the
/// token's. `own` stands for a backup in the user's own storage.
void CheckPassword(const BackupToken& token, const std::string& user, const std::string& id, bool own);

// Folders.

/// Whether it is the panel's own folder of backups, where each user has a folder.
bool IsAdminData(const std::string& path);
/// Whether a storage is a folder of this server in which root alone can write (storage/doubt.h).
bool IsForRootAlone(const BackupToken& storage);
/// The folder of a path when side files lie there that root alone can have written, else the path.
std::string GetLocalBackupPath(const std::string& path);
/// Makes the local folder of a backup and returns its path.
std::string MkLocalDir(const std::string& folder, const std::string& user, const std::string& name);

/// Keeps others from a backup's folder for as long as it lives. A missing folder needs no lock.
class Lock {
 public:
  enum Way {
    Alone,     // waits for everybody else
    Shared,    // for those who read the backup: waits only for one who wants it alone
    TryAlone,  // for those who delete it: never waits
  };

  explicit Lock(const std::string& folder, Way way = Alone);
  ~Lock();
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

  /// Whether somebody else uses the folder, so that nothing is held.
  bool IsBusy() const { return busy_; }

 private:
  std::string path_;  // of the lock file, if it goes with this object
  axo_file::Lock lock_;
  bool busy_ = false;
};

// Files.

/// A link in the place of a file of ours is an assertion.
void CheckLinkPath(const std::string& path);
/// Marks a file whose transfer was given up.
void CreateAttemptsFile(const std::string& path);

// For modules outside: nothing in this repository calls these.

/// Writes a file that looks an hour old.
void WriteSystemFile(const std::string& path, const std::string& content);
/// Does nothing: full backups need nothing copied.
void CopyFullIndexes(const std::string& a, const std::string& b, const std::string& c);

}  // namespace backup2
