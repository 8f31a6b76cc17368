#include <backup/engine/backup.h>
#include <backup/engine/backup_import.h>
#include <backup/engine/helper.h>
#include <backup/engine/pending.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage.h>
#include <backup/runner/runner.h>
#include <libaxo/axolog.h>

namespace backup_runner {

namespace {

using namespace backup_engine;

const axo_log::Module logger("backuprun", "core");

template <class T, class Save>
void Renew(const Save& save) {
  for (const T& record : FileBases<T>())
    if (record.is_old_form()) save(record);
}

}  // namespace

void Delete(const Run& run) {
  const std::string id = run["backup"];
  if (!backup_system::IsBackupId(id)) throw EBackup("bad_id", id);
  pending::Delete(id, Storage(run["storage"]));
}

void Convert(const Run& run) {
  Renew<Storage>([](const Storage& storage) { storage.Save(); });
  Renew<Plan>([](const Plan& plan) { plan.Save(Plan::SDir() + Plan::Prefix() + plan.id()); });
  // A storage that fails is searched again at the panel's next start, and it alone: whose storage was set up since then
  // isn't to become root's source unasked.
  const std::string left = axo_file::ConcatPath(settings_directory(), ".storages_to_import");
  std::string failed;
  for (const Storage& storage : axo_file::Exists(left) ? Storages(axo_file::Read(left)) : Storages()) {
    try {
      backup_import::ImportBackups(backup_system::SuperAuth(), storage, true);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Backups on storage %s stay unknown: %s", storage.id().c_str(), e.what());
      str::inpl::Append(failed, storage.id(), ",");
    }
  }
  if (!failed.empty() && !run.build.machines) return axo_file::Write(left, failed);
  axo_file::Remove(left);
  axo_file::Write(axo_file::ConcatPath(settings_directory(), ".backups_imported"),
                  "Delete this file, to import all your backups from all available storages at next panel start");
}

}  // namespace backup_runner
