/*
 * Moves backup files to and from a folder on this machine or a server, behind the same Put, Get,
 * Delete and List. LocalStorage sends its paths through Full, which checks them and the disk, and
 * leaves copying to jobs. ServerStorage does the checks and works out the names, and connects at
 * first use through Connect, which FtpStorage supplies. Put returns the path inside the storage,
 * and Get the local path that the file goes to.
 */
#include <backup/engine/error.h>
#include <backup/engine/fsinfo.h>
#include <backup/engine/storage_base.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <storage/kinds/local.h>
#include <storage/network/ftp.h>

#include <algorithm>
#include <cstdint>
#include <stdexcept>

namespace backup_engine::storage {

namespace {

const axo_log::Module logger("backup", "backup");

bool Has(const StringList& names, const std::string& name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

// Links aren't followed, so a link to a folder is no folder here. A missing path gives false.
bool IsFolder(const std::string& path) {
  const axo_file::Info info(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  return !info.IsMissed() && info.IsDir();
}

}  // namespace

// "a/b/c.tgz" gives "a/b" and "c.tgz", "a/b/" gives "a/b" and an empty file, and "c.tgz" gives an
// empty folder. Callers take an empty file to mean that a folder was named.
DirName FtpDirName(const std::string& path) {
  const std::size_t slash = path.rfind('/');
  const DirName parts =
      slash == std::string::npos ? DirName{"", path} : DirName{path.substr(0, slash), path.substr(slash + 1)};
  AXO_DEBUG(logger, "FTP DIR '%s' FILE '%s'", parts.dir.c_str(), parts.file.c_str());
  return parts;
}

// Both Put methods call this first, before anything is made or sent at the other end.
void CheckSource(const std::string& source) {
  if (axo_file::Info(source, axo_file::NoFollow | axo_file::IgnoreMissed).IsMissed())
    throw EBackup("put_nonexist_file", source);
  if (IsFolder(source)) throw EBackup("put_directory", source);
}

// A slash at the end means a folder even if there is none yet. With "a.tgz", "/tmp/" becomes
// "/tmp/a.tgz", but "/tmp/b.tgz" stays and renames the file.
std::string LocalTarget(const std::string& destination, const std::string& name) {
  return IsFolder(destination) || destination.ends_with('/') ? axo_file::ConcatPath(destination, name) : destination;
}

// Just a whole part ".." is refused: "a/../b" throws and "a..b" passes. The disk is checked on
// each call, as it can go missing between two.
std::string LocalStorage::Full(const std::string& path) const {
  // Paths come from listings too, and those from a storage that others write to.
  if (Has(str::Split<StringList>(path, "/"), "..")) throw EBackup("bad_id", path);
  // Else each night would be a full backup on the server's own disk.
  if (const std::string disk = fs::MissingDisk(params_.at("path")); !disk.empty()) throw EBackup("disk_missing", disk);
  return axo_file::ConcatPath(params_.at("path"), path);
}

std::string LocalStorage::Put(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s src = %s dst = %s", "Put", source.c_str(), destination.c_str());
  CheckSource(source);
  // This path is relative to the storage, since it is returned to the caller, and Full is applied
  // again wherever the disk is touched. "daily/" and "/tmp/a.tgz" give "daily/a.tgz".
  const std::string stored = IsFolder(Full(destination)) || destination.empty() || destination.ends_with('/')
                                 ? axo_file::ConcatPath(destination, axo_file::Name(source))
                                 : axo_file::GoodPath(destination);
  const axo_file::Attrs closed(0750);
  const std::string folder = axo_file::SplitPath(Full(stored)).first;
  axo_file::MkDir(folder, &closed);
  // What the disk has left belongs to the rest of the server. Small ones never use it up, and there have to be some: a
  // night that saves nothing deletes no old backup either.
  const std::uint64_t size = axo_file::Info(source).Size();
  // On a full disk a file may take a thousandth of what is free: with 5000000000 bytes left, up to
  // 5000000 pass. Otherwise HasRoom decides.
  if (axo_file::IsFull(folder) ? size > fs::FreeSpaceSize(folder) / 1000 : !backup2::HasRoom(folder, source))
    throw EBackup("no_enough_space", params_.at("path"));
  new axo_job::CopyFile(source, Full(stored));
  return stored;
}

std::string LocalStorage::Get(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s src = %s dst = %s", "Get", source.c_str(), destination.c_str());
  const std::string stored = Full(source);
  if (!axo_file::Exists(stored)) throw EBackup("get_nonexist_file", stored);
  if (IsFolder(stored)) throw EBackup("get_directory", stored);
  const std::string target = LocalTarget(destination, axo_file::Name(stored));
  new axo_job::CopyFile(stored, target);
  return target;
}

void LocalStorage::Delete(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s del = %s", "Delete", path.c_str());
  // A path that IsWhole accepts is passed over without an error, here and in ServerStorage.
  if (!IsWhole(path)) axo_file::Remove(Full(path));
}

void LocalStorage::List(const std::string& path, StringList& names) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string full = Full(path);
  // Links are followed here, unlike in IsFolder, so a storage whose path is a link to a folder can
  // be listed. A missing path adds no names and is no error.
  const axo_file::Info info(full, axo_file::IgnoreMissed);
  if (info.IsMissed()) return;
  if (info.IsFile()) names.push_back(axo_file::Name(full));
  if (!info.IsDir()) return;
  for (axo_file::Dir dir(full, axo_file::IgnoreMissed); dir.Read();) names.push_back(dir.name());
}

// If Connect throws, connected_ stays empty and the next call tries again.
backup2::Storage& ServerStorage::Server() {
  if (!connected_) connected_ = Connect();
  return *connected_;
}

std::string ServerStorage::Put(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s src = %s dst = %s", "Put", source.c_str(), destination.c_str());
  CheckSource(source);
  const auto [dir, file] = FtpDirName(destination);
  // "daily/" and "/tmp/a.tgz" give "daily/a.tgz". Without the slash "daily" is the file's new
  // name, even if the server has such a folder, while LocalStorage looks whether there is one.
  const std::string remote = str::Append(dir, file.empty() ? axo_file::Name(source) : file, "/");
  if (!Server().Put(remote, source)) throw EBackup("file_was_not_put", remote);
  return remote;
}

std::string ServerStorage::Get(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s src = %s dst = %s", "Get", source.c_str(), destination.c_str());
  // A path that ends in a slash leaves no file name, and is refused before the server is asked.
  const std::string file = FtpDirName(source).file;
  if (file.empty()) throw EBackup("get_directory", source);
  const std::string target = LocalTarget(destination, file);
  try {
    Server().Get(source, target);
  } catch (const std::runtime_error& e) {  // it is too slow, or sends more than there is room for
    throw EBackup("storage_get", e.what());
  }
  return target;
}

void ServerStorage::Delete(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s del = %s", "Delete", path.c_str());
  if (!IsWhole(path)) Server().Delete(path);
}

// The object is made once and kept in server_, so Connect and IsExist start from the same one.
std::shared_ptr<axo_rpc::Ftp> FtpStorage::MakeServer() {
  if (!server_) {
    server_ = std::make_shared<axo_rpc::Ftp>(params_.at("url"), params_.at("username"), params_.at("password"), 60);
  }
  return server_;
}

backup2::StoragePtr FtpStorage::Connect() {
  return std::make_shared<backup2::FtpStorage>(*MakeServer());
}

// Each part is looked up in the listing of its parent: for "a/b" the root has to list "a", and
// then "a" has to list "b". The first one missing ends it, so no missing folder is listed.
bool FtpStorage::IsExist(const std::string& path) {
  std::string at;
  for (const auto& name : str::Split<StringList>(path, "/")) {
    StringList names;
    MakeServer()->List(at, names);
    if (!Has(names, name)) return false;
    str::inpl::Append(at, name, "/");
  }
  return true;
}

void FtpStorage::List(const std::string& path, StringList& names) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto [dir, file] = FtpDirName(path);
  StringList all;
  Server().List(all, dir);
  // The last part works as a filter: "daily/" gives what is in that folder, but "daily" lists the
  // root and gives at most the name "daily".
  for (const auto& name : all)
    if (file.empty() || name == file) names.push_back(name);
}

}  // namespace backup_engine::storage
