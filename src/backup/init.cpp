/*
 * Starts the backup system within the panel. The first call of Init hands the caller's settings to
 * the one BackupInit, which registers storages, converts older records, drops an unused internal
 * storage and then creates the pages and events. Two of the events guard data of all customers:
 * one checks the caller before backup functions run, the other reports storages led by
 * administrators who have gone or see only a part.
 */
#include <backup/engine/backup.h>
#include <backup/engine/helper.h>
#include <backup/engine/host.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage.h>
#include <backup/init.h>
#include <backup/kit/banner.h>
#include <backup/kit/build.h>
#include <backup/kit/plans.h>
#include <backup/kit/request.h>
#include <backup/kit/storages.h>
#include <backup/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/xmlcache.h>

#include <map>

namespace axo_backup {

using backup_engine::FileBases;
using backup_engine::Singleton;
using backup_engine::Storage;
using backup_engine::Storages;
using backup_engine::backup_system::Backup;
using backup_pages::logger;

namespace {

/// Without a storage there is nothing to search.
void ConvertFormats() {
  Storages storages;
  storages.skip_internal = true;
  // The internal storage doesn't count here. By its own text, the file holds back the import until
  // somebody deletes it.
  if (storages.empty()) {
    axo_file::Write(backup_engine::settings_directory() + "/.backups_imported",
                    "Delete this file, to import all your backups from all available storages at next panel start");
  }
  backup_pages::ConvertRecords();
}

/// Earlier versions kept backups in a storage of their own.
void DeleteInternalStorage() {
  if (!Storage::Exists("0")) return;
  // A single backup in it is enough to keep the storage. The check runs at each start, so the
  // storage goes at the first start after its last backup has left.
  for (const Backup& backup : FileBases<Backup>())
    if (backup.IsInStorage("0")) return;
  Storage("0").Delete();
}

/// Backups hold what all customers have. They aren't for an administrator who is shown only some of them.
struct EventShownAll : tvo_api::GlobalEvent {
  EventShownAll() : GlobalEvent("oldbackups.shown", After, "") {}

  void BeforeAction(tvo_api::Session& ses) const override {
    // Compared with the part of the function's name before the first dot: "backup.list" counts as
    // "backup".
    static const StringSet own{"backup", "backups", "backupdata", "restore"};
    const std::string name = ses.action.name();
    if (own.contains(str::CGetWord(name, '.'))) tvo_api::RequireAllSeen(ses);
  }
};

/// Where an administrator has led a storage to a server of his own, he goes on getting there what all customers have,
/// also when he has gone, or is shown only some of them.
struct EventLeaderGoes : tvo_api::Event {
  explicit EventLeaderGoes(const std::string& func) : Event(func, "oldbackups.leader", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    // By leader, the names of his storages. It is a set, so a storage that two plans use is named
    // once.
    std::map<std::string, StringSet> names;
    for (const auto& plan : FileBases<backup_engine::Plan>())
      for (const Storage& storage : Storages(plan.get("storage")))
        if (const std::string leader = storage.get("led_by");
            !leader.empty() &&
            (leader == ses.Param("elid") || tvo_api::userrights::HasFilters(leader, axo_access::Admin)))
          names[leader].insert(storage.get("name"));
    for (const auto& [leader, storages] : names)
      tvo_api::RegisterProblem("backup_leader", leader, tvo_api::ProblemWarning, 0)
          .add_param("leader", leader)
          .add_param("names", str::Join(storages, ", "))
          .Post();
  }
};

}  // namespace

void Init(const InitInfo& info) {
  static bool done = false;
  // The mark is set before the work starts, so a first call that throws isn't repeated by a later
  // one.
  if (std::exchange(done, true)) return;
  GetBackupInit().Init(info);
}

BackupInit& GetBackupInit() {
  return Singleton<BackupInit>::Instance();
}

void BackupInit::Init(const InitInfo& info) {
  // First, since the steps below read the settings from here, some through MinLevel().
  info_ = info;
  backup_pages::Start({.runner = Runner, .tasks = tvo_api::GetAxoName() + ".", .restore_file = RestoreFile});
  axo_cf::AddParam("BackupBalancer", info_.balancer);
  if (info_.need_type_files) tvo_api::AddFeature("backup_type_files");
  // Before the next two steps, which load storages.
  RegisterStorages();
  ConvertFormats();
  DeleteInternalStorage();
  AllocateActions();
}

void BackupInit::RegisterStorages() const {
  backup_engine::RegisterStorages(info_.local_storage);
  if (!info_.local_storage) RemoveAllLocalStorages();
}

// Looks for the type in the raw text of each storage's file, so no storage has to be loaded. Paths
// are collected first, so that the folder doesn't change while it is read. A failure is only
// logged, and the start goes on.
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
  // The shift binds before the "&", so this tests one bit of the mask. Level 30 gives a mask of
  // bits 30 and 31; the result is true if the lowest level isn't above User.
  const bool for_users = MinLevel() & 1u << axo_access::User;
  MakePlanPages();
  new backup_pages::StorageList(for_users);
  new backup_pages::StorageEditSettings;
  new backup_pages::StorageEditType;
  backup_pages::MakeRunPages();
  backup_pages::MakeListPages(MinLevel());
  backup_pages::MakeDataPages(MinLevel());
  MakeNewPage(MinLevel());
  MakeNodePages();
  new backup_pages::Banner::BannerDismiss;
  new backup_pages::Banner::EventBackupBanners;
  if (info_.need_type_files) MakeFilesPages();
  new EventShownAll;
  // One object for each function, as an event is tied to a single name. After each of these, a
  // leader may be gone or see less.
  for (const char* func :
       {"admin.delete.one", "admin.suspend.one", "userrights.filter", "userrights.group.users.resume.one"})
    new EventLeaderGoes(func);
}

}  // namespace axo_backup
