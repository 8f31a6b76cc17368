#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>

#include <string>

namespace backup_engine {

/// The folder for all that a backup or restore needs for a while. What lies there can hold passwords: it is closed to
/// others.
std::string GetBackupTmpDir();

/// Takes a folder for that, and makes it if need be. Unless it is the panel's own it has to be empty, or taken already:
/// what lies in it is removed some day. Throws axo_err::Value "backuptmpdir".
void ClaimTmpDir(const std::string& path);
/// Whether the folder was taken so. No other one may be cleaned.
bool IsClaimedTmpDir(const std::string& path);
/// Empties the temporary folder but for the banners, unless somebody uses it, or it was never claimed.
void CleanTmpDir();

/// Says that the temporary folder is in use, as long as the object lives. Many may say so at once; the last one takes
/// the mark away.
class UseBackupTmp {
 public:
  UseBackupTmp();
  ~UseBackupTmp();

 private:
  axo_file::Lock lock_;
};

}  // namespace backup_engine

namespace axo_job {

/// A new empty file in the backups' temporary folder. It goes with a rollback, and stays after a commit.
class BTmp : public SafeJob, public axo_file::Tmp {
 public:
  explicit BTmp(const std::string& name);

 protected:
  void onRollback() override;
};

/// The same for a folder.
class BTmpDir : public SafeJob {
 public:
  explicit BTmpDir(const std::string& name);

  std::string path;

 protected:
  void onRollback() override;
};

}  // namespace axo_job
