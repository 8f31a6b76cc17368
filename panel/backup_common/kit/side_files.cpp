/*
 * Finds, reads and rewrites the side files of backups, and locks the folders that they lie in.
 * GetServiceFile makes a path from folder, user and id; GetInfo and GetInfoToChange turn the file
 * into a map without paths that lead out. SetInfo writes the whole map back, so a change starts
 * from GetInfoToChange. IsAdminData decides the layout, since the panel's own folder has a level
 * for users above that of the backups.
 */
#include <backup_common/kit/side_files.h>
#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <storage/doubt.h>
#include <storage/names.h>
#include <storage/token.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

const std::string AdminData = "var/backup/panvera";

/// Side files also come from storages, which may be a customer's own server, and root deletes what such a path names.
bool LeadsOut(const std::string& path) {
  // "u/d/x 100" becomes "/u/d/x/100/" and passes, "/etc/x" becomes "//etc/x/" and doesn't, nor
  // does "a/.. 5", which becomes "/a/../5/". A name like "..b" is no step upwards and passes. An
  // empty value gives "//" and is dropped too.
  const std::string parts = "/" + str::Replace(path, " ", "/") + "/";  // behind a blank may stand a size
  return str::StartsWith(parts, "//") || parts.find("/../") != std::string::npos;
}

// The keys whose values are checked as paths; a new key that holds a path must be added here, or
// it is taken as it stands.
bool IsPath(const std::string& key) {
  return key == "last-slice" || key == "base" || str::StartsWith(key, "role-");
}

bool IsBackupFolder(const std::string& name) {
  return name == "custom" || test::Const<test::Date>(name);
}

void FindIn(StringVector& list, const std::string& folder, const std::string& user, const std::string& date) {
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (CheckCondition(dir, user, date, false)) list.push_back(dir.FullName());
}

StringMap ParseInfo(const std::string& text) {
  StringMap info;
  str::Split(text, "\n", info);
  std::erase_if(info, [](const auto& entry) { return IsPath(entry.first) && LeadsOut(entry.second); });
  return info;
}

}  // namespace

std::string GetServiceFile(const std::string& folder, const std::string& user, const std::string& id,
                           const std::string& suffix) {
  const std::string name = id + "." + user + suffix;
  std::string path = ConcatPath(folder, name);
  if (!folder.empty() && !axo_file::Exists(path)) {
    // The flat place was tried first. In the panel's folder the user "anna#x" with the id "custom"
    // has his file at anna/custom/custom.anna#x.info, below the part of his name before "#".
    const std::string owner = IsAdminData(folder) ? str::CGetWord(user, '#') : "";
    path = ConcatPath(folder, axo_file::ConcatPath(owner, id, name));
  }
  CheckLinkPath(path);
  return path;
}

std::string GetInfoFile(const std::string& folder, const std::string& user, const std::string& id) {
  return GetServiceFile(folder, user, id, ".info");
}

std::string GetIndexFile(const std::string& folder, const std::string& user, const std::string& id) {
  return GetServiceFile(folder, user, id, ".tgz");
}

StringMap GetInfo(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s info_file = '%s'", __func__, path.c_str());
  CheckLinkPath(path);
  return ParseInfo(axo_file::ReadE(path));
}

// If an unreadable file counted as empty, SetInfo would then replace it with the new entries
// alone.
StringMap GetInfoToChange(const std::string& path) {
  CheckLinkPath(path);
  return ParseInfo(axo_file::ReadAny(path));
}

void SetInfo(const std::string& path, const StringMap& info) {
  axo_file::Replace(path, str::Join(info, "\n"));
}

bool IsHis(const StringMap& info) {
  return !info.contains("deleted") && !info.contains(Unproven);
}

// Side files may lie in the folder itself, in a folder below it, or in a backup's folder one level
// further down. In the panel's folder those directly in a user's folder are passed over. Missing
// folders add nothing.
void GetInfoFiles(StringVector& list, const std::string& folder, bool all, const std::string& user,
                  const std::string& date) {
  list.clear();
  const bool admin = IsAdminData(folder);
  for (axo_file::Dir top(folder, axo_file::IgnoreMissed); top.Read();) {
    const std::string name = top.name();
    if (name[0] == '.') continue;
    // Among thousands of users' folders only his own is opened.
    if (admin && !user.empty() && name != user && !top.HasExt(".info")) continue;
    // Links aren't followed, so a linked folder is never entered.
    if (!top.Info(axo_file::NoFollow | axo_file::IgnoreMissed).IsDir()) {
      if (CheckCondition(top, user, date, all)) list.push_back(top.FullName());
      continue;
    }
    for (axo_file::Dir dir(top.FullName(), axo_file::IgnoreMissed); dir.Read();) {
      const std::string id = dir.name();
      if (admin && !date.empty() && id != date) continue;
      if (IsBackupFolder(id) && dir.Info(axo_file::NoFollow | axo_file::IgnoreMissed).IsDir()) {
        // The folder must bear the whole date, while CheckCondition is content with a file name
        // that begins with it.
        if (date.empty() || date == id) FindIn(list, dir.FullName(), user, date);
      } else if (!admin && CheckCondition(dir, user, date, all)) {
        list.push_back(dir.FullName());
      }
    }
  }
}

bool IsInfoFile(const axo_file::Dir& entry) {
  return entry.HasExt(".info") && entry.Info(axo_file::NoFollow | axo_file::IgnoreMissed).IsFile();
}

bool CheckCondition(const axo_file::Dir& entry, const std::string& user, const std::string& date, bool) {
  // An empty date is the beginning of each name. The test that has to look at the file itself
  // comes last.
  return str::StartsWith(entry.name(), date) && (user.empty() || GetUserName(entry.name()) == user) &&
         IsInfoFile(entry);
}

std::string GetLastSliceLocalPath(const std::string& info_file) {
  // Gives an empty string when the key is missing or its path was dropped as leading out.
  return GetInfo(info_file)["last-slice"];
}

void CheckPassword(const BackupToken& token, const std::string& user, const std::string& id, bool own) {
  // With ".private" the path no longer ends in AdminData, so GetServiceFile treats it as a user's
  // folder, without a level for users.
  const std::string folder = own ? axo_file::ConcatPath(AdminData + ".private", user) : AdminData;
  const StringMap info = GetInfo(GetInfoFile(folder, user, id));
  const auto hash = info.find("key_hash");
  // A side file without a hash, or none at all, lets any password pass.
  if (hash != info.end() && hash->second != token.Hash()) throw axo_err::Error("backup2_invalid_password");
}

bool IsAdminData(const std::string& path) {
  // Compares the end only, so the path may be absolute but must not end with a slash.
  return str::EndsWith(path, AdminData);
}

bool IsForRootAlone(const BackupToken& storage) {
  return storage.IsLocal() && IsForRootAlone(storage.GetParam("path"));
}

std::string GetLocalBackupPath(const std::string& path) {
  const std::string folder = axo_file::SplitPath(path).first;
  // The first side file found settles the answer.
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasExt(".info")) return IsForRootAlone(folder) ? folder : path;
  return path;
}

std::string MkLocalDir(const std::string& folder, const std::string& user, const std::string& name) {
  const std::string path = axo_file::ConcatPath(folder, IsAdminData(folder) ? user : "", name);
  // For root alone, with the parents that it makes: what lies here decides what root deletes and restores.
  const axo_file::Attrs attrs(0700, 0, 0);
  axo_file::MkDir(path, &attrs);
  return path;
}

Lock::Lock(const std::string& folder, Way way) {
  const std::string path = axo_file::ConcatPath(folder, ".backup.inuse");
  try {
    // Nothing is held then, yet IsBusy says false.
    if (!axo_file::Exists(folder)) return;
    if (way == TryAlone)
      busy_ = !lock_.TryLock(path, true);
    else
      lock_.DoLock(path, way == Alone);
  } catch (const axo_file::Lock::LockFail&) {
    if (axo_file::Exists(folder)) throw;  // else the one before us has deleted the backup
  }
  // path_ stays empty when the lock wasn't got or is shared, so that the destructor doesn't delete
  // a file that others hold.
  if (lock_ && way != Shared) path_ = path;
}

// The file goes before lock_ is destroyed, so while the lock is still held. The other way round,
// somebody could lock the file just before it is deleted.
Lock::~Lock() {
  // Whoever waits for the old file sees that it has gone, and makes a new one.
  if (!path_.empty()) unlink(path_.c_str());
}

void CheckLinkPath(const std::string& path) {
  // Looks at the link itself and not its target; a missing path passes.
  if (axo_file::Info(path, axo_file::NoFollow | axo_file::IgnoreMissed).IsLink())
    axo_err::Fault("Path is symlink_link");
}

void CreateAttemptsFile(const std::string& path) {
  axo_file::Create(path + ".attempts", "");
}

void WriteSystemFile(const std::string& path, const std::string& content) {
  axo_file::Write(path, content);
  const timespec before{std::time(nullptr) - 3600, 0};
  // Access and modification time, set after the write, which would renew the latter.
  const timespec times[] = {before, before};
  if (utimensat(AT_FDCWD, path.c_str(), times, 0) != 0) throw axo_file::Fail("write", path);
}

void CopyFullIndexes(const std::string&, const std::string&, const std::string&) {}

}  // namespace backup2
