/*
 * Prepares the backup engine when the panel starts. Start keeps the build, gives the engine a Host
 * through which it reads paths, parameters and texts, then sets defaults, makes the folders and
 * registers archivers and backup types. The defaults come before the folders because one of them
 * is the path of the temporary folder. ConvertRecords is a step of its own, steered by mark files
 * in the settings folder.
 */
#include <backup/engine/backup.h>
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <libaxo/axofile.h>
#include <libaxo/axotask.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

namespace backup_pages {
namespace {

using backup_engine::backup_system::Backup;

// The one copy of the build that can be written. Start fills it, and GetBuild shows it read-only.
Build& TheBuild() {
  return backup_engine::Singleton<Build>::Instance();
}

// For replies that come without their page's texts.
std::string Message(const axo_session::BaseSession& ses, const std::string& name) {
  const auto request = dynamic_cast<const tvo_api::Session*>(&ses);
  // A session that isn't a panel request has no language or action to look texts up by, so the
  // text is empty.
  if (!request) return {};
  const auto texts = tvo_api::GetMessages(request->conn.lang(), request->action.name());
  const auto text = texts.GetNode("/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
  return text ? text.Str() : "";
}

void MakeSettings() {
  axo_cf::SetPathDefault("BackupTmpDir", DefaultTmpDir());
  axo_cf::SetPathDefault("cat", "cat");
  axo_cf::SetPathDefault("gnutar", "tar");
  axo_cf::SetPathDefault("gzip", "gzip");
  axo_cf::AddParam("BackupTimeout", "");
  axo_cf::AddParam("BackupPriority", "10");
}

void MakeFolders() {
  const std::string tmp = backup_engine::GetBackupTmpDir(), settings = backup_engine::settings_directory();
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(tmp, &closed);
  // A folder that can't be claimed is only logged, so the start goes on and the folders below are
  // still made.
  try {
    backup_engine::ClaimTmpDir(tmp);
  } catch (const axo_err::Error& error) {  // each run says so again, where people see it
    AXO_LOG(logger, WARNING, "Backups can't use the folder '%s': %s", tmp.c_str(), error.what());
  }
  // The empty name stands for the settings folder itself. It comes first because the others lie in
  // it.
  for (const char* folder : {"", "backups", "plans", "storages"})
    axo_file::MkDir(axo_file::ConcatPath(settings, folder), &closed);
}

}  // namespace

const Build& GetBuild() {
  return TheBuild();
}

std::string DefaultTmpDir() {
  // For a panel named "demo" this gives "tmp/.demo-backup", a relative path.
  return "tmp/." + tvo_api::GetAxoName() + "-backup";
}

void Start(const Build& build) {
  TheBuild() = build;
  backup_engine::Host host;
  host.name = tvo_api::GetAxoName();
  host.machines = build.machines;
  host.path = axo_cf::GetPath;
  host.param = axo_cf::GetParam;
  host.message = Message;
  backup_engine::SetHost(host);
  MakeSettings();
  MakeFolders();
  backup_engine::RegisterArchivers();
  backup_engine::RegisterBackupTypes();
}

void ConvertRecords() {
  const std::string settings = backup_engine::settings_directory(), cleaned = settings + "/.backups_cleancache";
  // As long as this mark is missing, each call starts the conversion task.
  if (!axo_file::Exists(settings + "/.backups_imported")) {
    axo_task::LongTask(GetBuild().runner, GetBuild().tasks + "convert", "backup.convert")
        .SetParams({"-m", tvo_api::GetAxoName(), "convert"})
        .Start(axo_task::AtCommit | axo_task::Reenter);
  }
  if (axo_file::Exists(cleaned)) return;
  // The mark is written before the work, so the caches are gone through once, even when one of
  // them throws.
  axo_file::Write(cleaned, "");
  for (const Backup& backup : backup_engine::FileBases<Backup>()) Backup(backup).CleanCache();
}

}  // namespace backup_pages
