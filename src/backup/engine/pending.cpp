#include <backup/engine/backup.h>
#include <backup/engine/helper.h>
#include <backup/engine/pending.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <functional>

namespace backup_engine::pending {

namespace {

using backup_system::Backup;

const axo_log::Module logger("backup", "backup");
const axo_file::Attrs Closed(0700);
const std::string NoteEnd = ".readme";

std::string Folder(const char* what) {
  return axo_file::ConcatPath(settings_directory(), what);
}

std::string DeletionOf(const std::string& backup, const std::string& storage) {
  const std::string folder = Folder("deletions");
  axo_file::MkDir(folder, &Closed);
  return axo_file::ConcatPath(folder, backup + "." + storage);
}

bool Try(const std::string& what, const std::function<void()>& step) {
  try {
    step();
    return true;
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, WARNING, "%s has to wait: %s", what.c_str(), e.what());
    return false;
  }
}

// Its name ends with the backup's id.
void SendNote(const std::string& path) {
  const std::string name = axo_file::Name(path);
  const std::string backup = name.substr(0, name.size() - NoteEnd.size());
  const std::string id = backup.substr(backup.size() - std::min<std::size_t>(backup.size(), 19));
  bool done = true;
  for (const Storage& storage : Storages())
    if (Backup::Exists(id) && Backup(id, false).IsInStorage(storage.id()))
      done &= Try("The note '" + name + "' for storage " + storage.id(), [&] { storage.Upload(path, "/"); });
  if (done) axo_file::Remove(path);
}

// Whether a storage has none of the backups that are known to lie there: its disk isn't mounted.
bool HasLostAll(const Storage& storage, const StringSet& names) {
  bool any = false;
  for (const Backup& backup : FileBases<Backup>()) {
    if (!backup.IsInStorage(storage.id())) continue;
    if (backup.IsAmong(names)) return false;
    any = true;
  }
  return any;
}

StringVector Names(const std::string& folder) {
  StringVector names;
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();) names.push_back(dir.name());
  return names;
}

}  // namespace

void AddDeletion(const std::string& backup, const std::string& storage) {
  new axo_job::CreateFile(DeletionOf(backup, storage), "");
}

void Delete(const std::string& backup, const Storage& storage) {
  StringList names;
  storage.Listing("/", names);
  const std::string folder = Backup::Prefix() + backup;
  const StringSet there(names.begin(), names.end());
  // Nothing is found in a folder that isn't there, and that would pass for done. A full storage takes no file either.
  if (!there.contains(folder) && (!storage.IsAvailable() || HasLostAll(storage, there)))
    throw EBackup("no_storage_available");
  storage.Remove(folder);
  for (const auto& name : names)
    if (name.ends_with("." + backup + NoteEnd)) storage.Remove(name);
  axo_file::Remove(DeletionOf(backup, storage.id()));
  // The page has set the record aside when no storage was left.
  if (Backup::Exists(backup)) return;
  try {
    axo_file::Remove(Backup(backup, true).ToDeletePath());
  } catch (const ENoBackupInfoFile&) {  // another storage's deletion was the first
  }
}

void Delete(const std::string& backup, const Storages& storages) {
  for (const Storage& storage : storages) {
    axo_file::Write(DeletionOf(backup, storage.id()), "");
    Try("The deletion of '" + backup + "' from storage " + storage.id(), [&] { Delete(backup, storage); });
  }
}

void Announce(const std::string& name, const std::string& text) {
  const std::string folder = Folder("notes"), path = axo_file::ConcatPath(folder, name + NoteEnd);
  axo_file::MkDir(folder, &Closed);
  axo_file::Write(path, text);
  SendNote(path);
}

void Retry() {
  StringSet down;  // asked once: one that never answers takes minutes each time, and the backups of all plans wait
  for (const auto& name : Names(Folder("deletions"))) {
    std::string storage = name;
    const std::string backup = str::GetWord(storage, '.');
    if (!Storage::Exists(storage)) {
      axo_file::Remove(DeletionOf(backup, storage));
      continue;
    }
    if (down.contains(storage)) continue;
    const auto step = [&] { Delete(backup, Storage(storage)); };
    if (!Try("The deletion of '" + backup + "' from storage " + storage, step) && !Storage(storage).IsAvailable())
      down.insert(storage);
  }
  for (const auto& name : Names(Folder("notes"))) SendNote(axo_file::ConcatPath(Folder("notes"), name));
}

}  // namespace backup_engine::pending
