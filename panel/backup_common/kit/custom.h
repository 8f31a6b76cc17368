#pragma once
#include <libaxo/axoproc.h>

#include <string>

namespace backup2 {

/// A backup that comes from elsewhere, on its way into its user's storage: there it has "custom" for a date. The
/// storage is reached as after BackupSizeControl.
class CustomBackup {
 public:
  /// `folder` is there, and gets what belongs to the backup besides the archive.
  CustomBackup(std::string folder, std::string user, const std::string& date);

  /// What the archive must be called.
  const std::string& name() const { return name_; }
  /// Where the archiver tells what is in it.
  std::string listing() const;
  /// For the archiver: stores each piece, and removes it here. What the user has under that date in the storage's local
  /// folder goes right before the first one, when nothing of the new backup is left to be read.
  std::string hook(const std::string& local_dir) const;

  /// Stores the listing. It ends well when all pieces are stored too.
  axo_proc::Execute StoreListing() const;
  /// Puts what pages and restores look for into the storage's local folder. Now he has the backup.
  void Publish(const std::string& local_dir) const;

 private:
  std::string Put() const;

  const std::string folder_, user_, name_;
  const std::string info_;
};

}  // namespace backup2
