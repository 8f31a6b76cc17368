#include "deletion.h"

#include <backup_common/kit/journal.h>
#include <backup_common/kit/side_files.h>
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/names.h>
#include <storage/storage_mark.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <stdexcept>

#include "commands.h"
#include "frame.h"
#include "protocol.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

/// For how long we try to clean up in storages that don't answer: each failed backup has left a note, and tonight's
/// wait.
constexpr std::chrono::minutes MostWaste{1};

/// Side files can come from a customer's own server: no number there may keep us busy for ever.
constexpr long MostSlices = 100'000;

void DeleteLocalFiles(const std::string& folder, const std::string& prefix) {
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();) {
    if (GetPrefix(dir.name()) != prefix) continue;
    AXO_LOG(logger, EXT, "Delete local file %s (slice name from prefix)", dir.FullName().c_str());
    axo_file::RemoveFile(dir.FullName());
  }
}

/// For a backup whose side file doesn't tell the names of its archives.
void DeleteByPrefix(backup2::Storage& storage, const std::string& info_file) {
  AXO_LOG(logger, TRACE, "%s info file = %s", __func__, info_file.c_str());
  const std::string prefix = GetPrefix(axo_file::Name(info_file));
  if (prefix.empty()) return;
  try {
    StringList names;
    storage.List(names, "");
    for (const auto& name : names) {
      if (GetPrefix(name) != prefix) continue;
      AXO_LOG(logger, EXT, "Delete file %s (slice name from prefix)", name.c_str());
      storage.Delete(name);
    }
    DeleteLocalFiles(axo_file::SplitPath(info_file).first, prefix);
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "%s", error.what());
  }
}

/// A storage's old layout has all files in its top folder. `name` is the last piece of an archive there.
void DeleteFlat(backup2::Storage& storage, const std::string& folder, std::string name, const std::string& ending) {
  AXO_LOG(logger, EXTINFO, "Delete '%s'", name.c_str());
  if (str::EndsWith(name, ending)) {
    storage.Delete(name);
  } else {
    const bool dar = str::EndsWith(name, ".dar");
    const std::string before = dar ? "." : ".part", behind = dar ? ".dar" : "";
    name.resize(name.size() - behind.size());
    const size_t at = name.rfind(before);
    const long last = at == std::string::npos ? 0 : str::Int(name.substr(at + before.size()));
    if (last < 1 || last > MostSlices) return;
    name.resize(at);
    for (long slice = last; slice > 0; --slice) storage.Delete(name + before + str::Str(slice) + behind);
    if (dar) name += ".1.dar";
  }
  const std::string tail = str::EndsWith(name, ending) ? ending : ".1.dar";
  if (name.size() <= tail.size()) return;
  const std::string stem = name.substr(0, name.size() - tail.size());
  // The listing and the side file lie beside it, without the letter.
  const auto plain = [](const std::string& file) {
    return str::StartsWith(file, "C") ? "custom" + file.substr(std::min<size_t>(11, file.size())) : file.substr(1);
  };
  storage.Delete(plain(name));
  const std::string local = axo_file::ConcatPath(folder, plain(stem));
  axo_file::RemoveFile(local + ".tgz");
  if (ForgetEncryptedIndexes(local + ".tgz.aes")) axo_file::RemoveFile(local + ".tgz.aes");
  storage.Delete(plain(stem) + ".info");
  axo_file::RemoveFile(local + ".info");
}

/// The archive of a role, when its entry names the same file as the backup itself.
std::string RoleArchive(std::string name, const std::string& role, const std::string& ending) {
  const size_t at = name.find(ending);
  if (at == std::string::npos) return name;
  name.insert(at, role);
  return str::EndsWith(name, ending) ? name : name.substr(0, name.rfind(".part"));
}

void DeleteLocalFolder(const std::string& folder, const std::string& info_file) {
  const std::string name = axo_file::Name(info_file);
  // Where others' side files lie too, only this backup's files go.
  if (axo_file::Name(folder) != backup2::GetDate(name)) return DeleteLocalFiles(folder, GetPrefix(name));
  ForgetEncryptedIndexes(folder);
  axo_file::Remove(folder);
  rmdir(axo_file::SplitPath(folder).first.c_str());  // stays when anything is in it
}

/// The local folder of a storage, by that of a backup in it.
std::string StorageFolder(const std::string& folder) {
  const std::string parent = axo_file::SplitPath(axo_file::GoodPath(folder)).first,
                    above = axo_file::SplitPath(parent).first;
  return backup2::IsAdminData(above) ? above : parent;
}

void DeleteFolders(backup2::Storage& storage, const std::string& stored, const std::string& info_file, StringMap info) {
  const std::string folder = axo_file::SplitPath(info_file).first, name = axo_file::Name(info_file);
  // A storage that is away, or lets nobody delete, keeps all of it: then it stays a backup here, too.
  storage.Delete(axo_file::ConcatPath(stored, name));
  // Half of it is no backup any more, whatever keeps us from deleting the rest. The next server does that then.
  std::unique_ptr<backup2::Cleanup> rest;
  try {
    rest = std::make_unique<backup2::Cleanup>(StorageFolder(folder), axo_env::GetEnv("BACKUP_TOKEN"),
                                              backup2::GetUserName(name), backup2::GetDate(name),
                                              name.find('#') != std::string::npos);
    info.erase("finished");
    backup2::SetInfo(info_file, info);
  } catch (const std::exception& error) {
    // On a full disk there is no room for a note, and nothing makes room but a deletion.
    AXO_LOG(logger, WARNING, "%s", error.what());
    axo_file::RemoveFile(info_file);
  }
  storage.RmDir(stored);
  DeleteLocalFolder(folder, info_file);
  if (rest) rest->RemoveItem();
}

void DeleteFiles(backup2::Storage& storage, const std::string& info_file) {
  storage.CheckServer();
  StringMap info = backup2::GetInfo(info_file);
  const std::string folder = axo_file::SplitPath(info_file).first, ending = backup2::GetExtByInfo(info);
  const std::string last = info["last-slice"];  // also where there is none: then it goes by its name
  for (auto entry = info.rbegin(); entry != info.rend(); ++entry) {
    const auto& [key, value] = *entry;
    const bool is_role = str::StartsWith(key, "role-");
    if (!is_role && key != "last-slice") continue;
    const std::string name = str::CGetWord(value);
    if (name.empty()) {
      AXO_LOG(logger, WARNING, "Last slice in '%s' is empty", info_file.c_str());
      DeleteByPrefix(storage, info_file);
    } else if (const std::string stored = axo_file::SplitPath(name).first; stored.empty()) {
      DeleteFlat(storage, folder, is_role && name == last ? RoleArchive(name, key.substr(5), ending) : name, ending);
    } else if (!is_role) {  // one folder holds the archives of all roles
      DeleteFolders(storage, stored, info_file, info);
    }
  }
}

/// Keeps others from backups that are about to go.
class Locks {
 public:
  /// False when somebody reads the backup.
  bool Take(const std::string& info_file) {
    const std::string folder = axo_file::SplitPath(info_file).first;
    if (!locks_.try_emplace(folder, folder, backup2::Lock::TryAlone).first->second.IsBusy()) return true;
    AXO_LOG(logger, WARNING, "Backup '%s' is in use", info_file.c_str());
    return false;
  }

 private:
  std::map<std::string, backup2::Lock> locks_;  // by folder; in the old layout many share one
};

/// The side files of the backups that build on a full one, the latest first.
StringVector Dependents(const std::string& info_file, StringMap info) {
  const auto [folder, file] = axo_file::SplitPath(info_file);
  const std::string stored = axo_file::SplitPath(info["last-slice"]).first;
  const std::string root = axo_file::GoodPath(stored.empty() ? folder : str::CGetWord(folder, stored));
  const std::string name = file.substr(0, file.rfind(".info"));
  if (name.empty()) throw std::runtime_error("Bad info file name");
  const std::string archive = axo_file::ConcatPath(stored, "F" + name + backup2::GetExtByInfo(info));

  // Only those of the same week do.
  const std::string user = backup2::GetUserName(file);
  const std::string local = backup2::IsAdminData(root) ? root : axo_file::ConcatPath(root, user);
  const axo_date::Date day(backup2::GetDate(file));
  StringVector found;
  for (axo_date::Date later = day + (6 - day.weekday()); later != day; later -= 1) {
    const std::string candidate = backup2::GetInfoFile(local, user, later.AsDate());
    if (axo_file::Exists(candidate) && backup2::GetInfo(candidate)["base"] == archive) found.push_back(candidate);
  }
  return found;
}

/// Deletes what a broken copy has left in a storage and here.
void DeleteIncomplete(const std::string& folder, const backup2::BackupToken& token, const std::string& prefix,
                      bool nobody_copies) {
  const std::string id = backup2::GetDate(prefix);
  const std::string user = backup2::GetUserName(prefix + ".info");
  if (id.empty() || user.empty()) return;
  const std::string info_file = backup2::GetInfoFile(folder, prefix.substr(std::min(id.size() + 1, prefix.size())), id);
  // A copy that succeeded when it was tried again. What can't be read now may be one too.
  const bool is_known = axo_file::Exists(info_file);
  if (is_known && str::Split<StringMap>(axo_file::Read(info_file), "\n").contains("finished")) return;

  const auto storage = backup2::GetStorage(token);
  storage->CheckServer();
  const std::string own = axo_file::ConcatPath(user, id);
  // The side file comes last: whoever made this backup may be about to move his copy here. What isn't known here can
  // have become whole since, when the machine was put back to a snapshot of that night, and in a customer's own storage
  // another server can have made it.
  const bool may_be_good = !nobody_copies || !is_known;
  if (may_be_good && IsListed(*storage, axo_file::ConcatPath(own, prefix + ".info"))) return;
  for (const std::string& place : {std::string(), own}) {
    if (!IsListed(*storage, place)) continue;
    size_t others = 0;
    for (const auto& name : ListFolder(*storage, place)) {
      if (GetPrefix(name) != prefix) {
        ++others;
        continue;
      }
      AXO_LOG(logger, EXT, "Delete file %s (incomplete backup)", name.c_str());
      storage->Delete(axo_file::ConcatPath(place, name));
    }
    if (place == own && !others) storage->RmDir(place);
  }
  DeleteLocalFiles(folder, prefix);
  DeleteLocalFolder(axo_file::SplitPath(info_file).first, info_file);
}

}  // namespace

void CommandDelete(const axo_args::Result& args) {
  const std::string info_file = GetArgPath(args.Args(0));
  AXO_LOG(logger, INFO, "Delete %s", info_file.c_str());
  if (!axo_file::Exists(info_file)) return;
  const bool force = args.Has("force");
  if (backup2::BackupToken(axo_env::GetEnv("BACKUP_TOKEN")))
    DeleteWithDepends(*GetStorageByEnv(), info_file, force);
  else
    SendCommand((force ? "DELETEALL " : "DELETE ") + info_file);
}

void CommandClear() {
  AXO_LOG(logger, INFO, "Clear all storage");
  const auto storage = GetStorageByEnv();
  storage->CheckServer();
  storage->Clear();
  // Most kinds can't do it, and only log that. A local one's folder has gone now.
  const bool local = backup2::BackupToken(axo_env::GetEnv("BACKUP_TOKEN")).IsLocal();
  if (!local && !ListFolder(*storage, "").empty())
    throw std::runtime_error("This storage can only be emptied on its own server");
  axo_file::Remove("var/backup/panvera");
  axo_file::Remove("var/backup/panvera.private");
}

void DeleteWithDepends(backup2::Storage& storage, const std::string& info_file, bool force) {
  StringMap info = backup2::GetInfo(info_file);
  StringVector all;
  if (info["type"] == "full") all = Dependents(info_file, info);
  if (!all.empty() && !force)
    throw std::runtime_error("Failed to delete backup. Depended backup '" + all.front() + "' still exists");
  all.push_back(info_file);

  Locks locks;  // all of them, before the first one goes
  for (auto backup = all.rbegin(); backup != all.rend(); ++backup)
    if (!locks.Take(*backup)) throw std::runtime_error("Backup '" + *backup + "' is in use");
  for (const auto& backup : all) DeleteFiles(storage, backup);
}

bool Delete(backup2::Storage& storage, const std::string& info_file, bool skip_full) {
  if (!axo_file::Exists(info_file)) return true;
  if (skip_full && backup2::GetInfo(info_file)["type"] == "full") {
    AXO_LOG(logger, INFO, "Skip full backup %s", info_file.c_str());
    return true;
  }
  Locks locks;
  if (!locks.Take(info_file)) return false;
  DeleteFiles(storage, info_file);
  return true;
}

void CleanUp(const std::string& folder, bool nobody_copies) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  const std::string path = axo_file::ConcatPath(folder, ".cleanup");
  if (!axo_file::Exists(path)) return;
  const backup2::BackupToken present(axo_env::GetEnv("BACKUP_TOKEN"));
  StringSet done;
  std::chrono::steady_clock::duration wasted{};
  std::string text = axo_file::Read(path);
  while (text.find('\n') != std::string::npos && wasted < MostWaste) {
    const std::string line = str::GetWord(text, '\n');
    std::string prefix = line;
    const backup2::BackupToken token(str::badchars::Unescape(str::GetWord(prefix, '\t'), '\\'));
    // A server that isn't in use any more may have gone, which takes a minute to show. And many shut out who comes
    // again and again with an old password.
    if (!token.IsLocal() && !(token == present)) continue;
    const auto begin = std::chrono::steady_clock::now();
    try {
      DeleteIncomplete(folder, token, prefix, nobody_copies);
      done.insert(line);
    } catch (...) {
      wasted += std::chrono::steady_clock::now() - begin;
      AXO_LOG(logger, WARNING, "Failed to remove incomplete backup files. You can get failed list in %s file. What: %s",
              path.c_str(), Reason().c_str());
    }
  }

  if (!nobody_copies) return;
  // Others have written into it meanwhile.
  axo_file::Lock lock;
  lock.DoLock(path, true);
  std::string left;
  for (text = lock.Read(); !text.empty();)
    if (const std::string line = str::GetWord(text, '\n'); !done.contains(line)) left += line + "\n";
  if (left.empty())
    axo_file::RemoveFile(path);
  else
    lock.Write(left);
}

bool ForgetEncryptedIndexes(const std::string& path) {
  std::string folder = path, key;
  for (int level = 0; level < 3 && !folder.empty(); ++level) {  // FOLDER/USER/DATE/NAME
    const auto [parent, name] = axo_file::SplitPath(folder);
    folder = parent;
    key = axo_file::ConcatPath(name, key);
    const std::string list = axo_file::ConcatPath(folder, ".encrypted_indexes");
    if (!axo_file::Exists(list)) continue;
    axo_file::Lock lock;
    auto entries = str::Split<StringMap>(lock.DoLock(list, true).Read(), "\n");
    const auto gone = std::erase_if(
        entries, [&](const auto& entry) { return entry.first == key || str::StartsWith(entry.first, key + "/"); });
    if (gone) lock.Write(str::Join(entries, "\n"));
    return gone;
  }
  return false;
}

void RemoveMissedDirs(const StringList& names, const std::string& folder) {
  const StringSet present(names.begin(), names.end());
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (!present.contains(dir.name()) && !IsOwn(dir.name())) axo_file::Remove(dir.FullName());
}

bool IsOwn(const std::string& name) {
  return name == "undo" || str::StartsWith(name, ".") || str::StartsWith(name, backup2::ServersOwn);
}

std::string GetPrefix(const std::string& name) {
  // Behind the ending may stand a piece's number, or the mark of a file that never became whole.
  size_t at = 0;
  for (const char* ending : {".info", ".tgz"})
    if (const size_t found = name.rfind(ending); found != std::string::npos) at = std::max(at, found);
  if (at == 0) return {};
  const std::string stem = name.substr(0, at);
  // An imported backup has the day of its import in its archives' names alone.
  if (stem[0] == 'C') return "custom" + stem.substr(std::min<size_t>(11, stem.size()));
  return str::StartsWith(stem, "custom") || (stem[0] >= '0' && stem[0] <= '9') ? stem : stem.substr(1);
}

}  // namespace backup2_copy
