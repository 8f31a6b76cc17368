#include <backup/engine/backup.h>
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/init.h>
#include <backup/kit/banner.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/storages.h>
#include <backup/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>

namespace axo_backup {

using backup_engine::FileBases;
using backup_engine::Singleton;
using backup_engine::Storage;
using backup_engine::Storages;
using backup_engine::backup_system::Backup;
using backup_pages::logger;

namespace {

std::string InSettings(const std::string& name) {
  return axo_file::ConcatPath(backup_engine::settings_directory(), name);
}

// For replies that come without their page's texts.
std::string Message(const axo_session::BaseSession& ses, const std::string& name) {
  const auto request = dynamic_cast<const tvo_api::Session*>(&ses);
  if (!request) return {};
  const auto texts = tvo_api::GetMessages(request->conn.lang(), request->action.name());
  const auto text = texts.GetNode("/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
  return text ? text.Str() : "";
}

/// Has all storages searched for backups once, and the short forms of the known ones made anew.
void ConvertFormats() {
  const std::string imported = InSettings(".backups_imported"), cleaned = InSettings(".backups_cleancache");
  Storages storages;
  storages.skip_internal = true;
  if (storages.empty()) {
    axo_file::Write(imported,
                    "Delete this file, to import all your backups from all available storages at next panel start");
  }
  if (!axo_file::Exists(imported)) {
    axo_task::LongTask(Runner, tvo_api::GetAxoName() + ".convert", "backup.convert")
        .SetParams({"-m", tvo_api::GetAxoName(), "convert"})
        .Start(axo_task::AtCommit | axo_task::Reenter);
  }
  if (axo_file::Exists(cleaned)) return;
  axo_file::Write(cleaned, "");
  for (const Backup& backup : FileBases<Backup>()) Backup(backup).CleanCache();
}

/// Earlier versions kept backups in a storage of their own.
void DeleteInternalStorage() {
  if (!Storage::Exists("0")) return;
  for (const Backup& backup : FileBases<Backup>())
    if (backup.IsInStorage("0")) return;
  Storage("0").Delete();
}

}  // namespace

std::string DefaultTmpDir() {
  return "tmp/." + tvo_api::GetAxoName() + "-backup";
}

void Init(const InitInfo& info) {
  static bool done = false;
  if (std::exchange(done, true)) return;
  GetBackupInit().Init(info);
}

BackupInit& GetBackupInit() {
  return Singleton<BackupInit>::Instance();
}

void BackupInit::Init(const InitInfo& info) {
  info_ = info;
  backup_engine::Host host;
  host.name = tvo_api::GetAxoName();
  host.path = axo_cf::GetPath;
  host.param = axo_cf::GetParam;
  host.message = Message;
  backup_engine::SetHost(host);

  if (info_.need_type_files) tvo_api::AddFeature("backup_type_files");
  InitParams();
  CreateDirectories();
  RegisterStorages();
  backup_engine::RegisterArchivers();
  backup_engine::RegisterBackupTypes();
  ConvertFormats();
  DeleteInternalStorage();
  AllocateActions();
}

void BackupInit::InitParams() const {
  axo_cf::SetPathDefault("BackupTmpDir", DefaultTmpDir());
  axo_cf::SetPathDefault("cat", "cat");
  axo_cf::SetPathDefault("gnutar", "tar");
  axo_cf::SetPathDefault("gzip", "gzip");
  axo_cf::AddParam("BackupTimeout", "");
  axo_cf::AddParam("BackupPriority", "10");
  axo_cf::AddParam("BackupBalancer", info_.balancer);
}

void BackupInit::CreateDirectories() const {
  const std::string tmp = backup_engine::GetBackupTmpDir();
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(tmp, &closed);
  if (!axo_file::Dir(tmp).Read()) backup_engine::ClaimTmpDir(tmp);
  for (const char* folder : {"", "backups", "plans", "storages"}) axo_file::MkDir(InSettings(folder), &closed);
}

void BackupInit::RegisterStorages() const {
  backup_engine::RegisterStorages(info_.local_storage);
  if (!info_.local_storage) RemoveAllLocalStorages();
}

void BackupInit::RemoveAllLocalStorages() const {
  try {
    StringList local;
    for (axo_file::Dir dir(Storage::SDir()); dir.Read();)
      if (axo_file::ReadE(dir.FullName()).find("<type>local</type>") != std::string::npos)
        local.push_back(dir.FullName());
    for (const auto& path : local) axo_file::Remove(path);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Local storages are left: %s", error.what());
  }
}

void BackupInit::AllocateActions() const {
  const bool for_users = MinLevel() & 1u << axo_access::User;
  MakePlanPages();
  new backup_pages::StorageList(for_users);
  new backup_pages::StorageEditSettings;
  new backup_pages::StorageEditType;
  MakeRunPages(MinLevel());
  MakeListPages(MinLevel());
  MakeDataPages(MinLevel());
  MakeNodePages();
  new backup_pages::Banner::BannerDismiss;
  new backup_pages::Banner::EventBackupBanners;
  if (info_.need_type_files) MakeFilesPages();
}

}  // namespace axo_backup
