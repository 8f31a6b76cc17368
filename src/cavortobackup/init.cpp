/*
 * Sets up the backup functions of this build once in a process. Init starts the shared part with
 * the name of the runner and the function that restores single files, registers the storages, and
 * then creates the pages and actions one group after another. On the way it makes sure that a
 * local storage with the id 0 has a record.
 */
#include <backup/engine/host.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/init.h>
#include <backup/kit/banner.h>
#include <backup/kit/storages.h>
#include <cavortobackup/private.h>
#include <libaxo/axofile.h>
#include <tvoapi/xmlcache.h>

#include <utility>

namespace axo_backup {

namespace {

/// Forms don't offer it; old backups may lie there.
void MakeInternalStorage() {
  // A record that is there already stays as it is, with whatever was changed in it.
  if (backup_engine::Storage::Exists("0")) return;
  axo_xml::Xml xml;
  const auto root = xml.SetRoot("doc");
  for (const auto& [name, value] : {std::pair("id", "0"), std::pair("name", "internal"), std::pair("type", "local")})
    root.AppendChild(name, value);
  root.AppendChild("settings")
      .AppendChild("path", axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), "internal_storage"));
  axo_file::Replace(backup_engine::Storage::SDir() + backup_engine::Storage::Prefix() + "0", xml.Str(true));
}

}  // namespace

// The product is always set up in the same way, whatever the record says.
void Init(const InitInfo&) {
  static bool done = false;
  // The exchange returns the old value and sets the flag in one step: the first call gets false
  // and goes on, a later one gets true and leaves. Otherwise the pages would be created again.
  if (std::exchange(done, true)) return;
  backup_pages::Start(
      {.runner = "sbin/cavortobackuprun", .machines = true, .restore_file = cavorto_backup::RestoreFile});
  tvo_api::AddFeature("backup_machines");
  backup_engine::RegisterStorages(true, false);
  MakeInternalStorage();
  backup_pages::ConvertRecords();

  backup_pages::MakeSettingPages();
  cavorto_backup::MakePlanPages();
  cavorto_backup::MakeRulePages();
  new backup_pages::StorageList(false);
  new backup_pages::StorageEditSettings;
  new backup_pages::StorageEditType;
  backup_pages::MakeRunPages();
  cavorto_backup::MakeReports();
  backup_pages::MakeListPages(axo_access::AccessAdmin);
  backup_pages::MakeDataPages(axo_access::AccessAdmin);
  cavorto_backup::MakeExtraction();
  new backup_pages::Banner::BannerDismiss;
  new backup_pages::Banner::EventBackupBanners;
}

}  // namespace axo_backup
