#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/plan.h>
#include <backup/engine/tmpdir.h>
#include <libaxo/axolog.h>

namespace backup_engine {

namespace {

const axo_log::Module logger("backup", "backup");

// What a cluster's master has sent for a restore. The page removes it when the master has fetched the result.
const std::string NodeRestore = "restorenode_";
const std::string Mark = ".backuptmpdir", InUse = ".backuptmpdir_in_use";

// A restore that ends takes its folder away, and so does a backup, whose folder is called like its plan.
const std::string Restore = "restore_";

// Nobody else tells that a backup or a restore was killed.
void TellKilled(const std::string& name) {
  const std::string folder = axo_file::ConcatPath(GetBackupTmpDir(), "banners");
  const std::string banner = axo_file::ConcatPath(folder, name);
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(folder, &closed);
  if (!axo_file::Exists(banner)) axo_file::Write(banner, "");
}

std::string DefaultTmpDir() {
  return "tmp/." + axoname() + "-backup";
}

std::string Marker() {
  return GetHost().machines ? InUse : axo_file::ConcatPath(GetBackupTmpDir(), InUse);
}

}  // namespace

std::string GetBackupTmpDir() {
  const std::string folder = GetConfigureOption("BackupTmpDir");
  return folder.empty() ? DefaultTmpDir() : folder;
}

void ClaimTmpDir(const std::string& path) {
  if (!path.starts_with('/') && path != GetBackupTmpDir()) throw axo_err::Value("backuptmpdir", path);
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(path, &closed);
  if (IsClaimedTmpDir(path)) return;
  // The panel's own was in use before it got a mark.
  const bool is_own = Settings::GetAbsolutePath(path) == Settings::GetAbsolutePath(DefaultTmpDir());
  if (!is_own && axo_file::Dir(path).Read()) throw axo_err::Value("backuptmpdir", path, "not_empty", "");
  axo_file::Create(axo_file::ConcatPath(path, Mark), "The panel removes what lies in this folder.\n");
}

bool IsClaimedTmpDir(const std::string& path) {
  return axo_file::Exists(axo_file::ConcatPath(path, Mark));
}

void CleanTmpDir() {
  static const StringSet kept{Mark, InUse, "banners", "internal_storage"};
  axo_file::Lock lock;
  if (!IsClaimedTmpDir(GetBackupTmpDir()) || !lock.TryLock(Marker(), true)) return;
  StringVector paths;
  for (axo_file::Dir dir(GetBackupTmpDir()); dir.Read();) {
    if (dir.HasPrefix(Restore)) TellKilled("restore_error_" + dir.name().substr(Restore.size()));
    if (Plan::Exists(dir.name())) TellKilled("backup_error_" + dir.name());
    if (!kept.contains(dir.name()) && !dir.HasPrefix(NodeRestore)) paths.push_back(dir.FullName());
  }
  for (const auto& path : paths) axo_file::Remove(path);
  axo_file::Remove(Marker());
}

UseBackupTmp::UseBackupTmp() {
  lock_.DoLock(Marker(), false);
}

UseBackupTmp::~UseBackupTmp() {
  try {
    if (lock_.TryLock(Marker(), true)) axo_file::Remove(Marker());
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "The mark of the temporary folder stays: %s", e.what());
  }
}

}  // namespace backup_engine

namespace axo_job {

BTmp::BTmp(const std::string& name) : Tmp(axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), name)) {
  keep = true;
}

void BTmp::onRollback() {
  axo_file::RemoveFile(path);
}

BTmpDir::BTmpDir(const std::string& name) {
  axo_file::TmpDir fresh(axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), name));
  path = fresh.path;
  fresh.keep = true;
}

void BTmpDir::onRollback() {
  axo_file::Remove(path);
}

}  // namespace axo_job
