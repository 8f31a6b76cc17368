#include <backup/engine/error.h>
#include <backup/engine/storage_base.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>

namespace backup_engine::storage {

namespace {

const axo_log::Module logger("backup", "backup");

bool Has(const StringList& names, const std::string& name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

bool IsFolder(const std::string& path) {
  const axo_file::Info info(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  return !info.IsMissed() && info.IsDir();
}

}  // namespace

DirName FtpDirName(const std::string& path) {
  const std::size_t slash = path.rfind('/');
  const DirName parts =
      slash == std::string::npos ? DirName{"", path} : DirName{path.substr(0, slash), path.substr(slash + 1)};
  AXO_DEBUG(logger, "FTP DIR '%s' FILE '%s'", parts.dir.c_str(), parts.file.c_str());
  return parts;
}

void CheckSource(const std::string& source) {
  if (axo_file::Info(source, axo_file::NoFollow | axo_file::IgnoreMissed).IsMissed())
    throw EBackup("put_nonexist_file", source);
  if (IsFolder(source)) throw EBackup("put_directory", source);
}

std::string LocalTarget(const std::string& destination, const std::string& name) {
  return IsFolder(destination) || destination.ends_with('/') ? axo_file::ConcatPath(destination, name) : destination;
}

std::string LocalStorage::Full(const std::string& path) const {
  // Paths come from listings too, and those from a storage that others write to.
  if (Has(str::Split<StringList>(path, "/"), "..")) throw EBackup("bad_id", path);
  return axo_file::ConcatPath(params_.at("path"), path);
}

std::string LocalStorage::Put(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s src = %s dst = %s", "Put", source.c_str(), destination.c_str());
  CheckSource(source);
  const std::string stored = IsFolder(Full(destination)) || destination.empty() || destination.ends_with('/')
                                 ? axo_file::ConcatPath(destination, axo_file::Name(source))
                                 : axo_file::GoodPath(destination);
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(axo_file::SplitPath(Full(stored)).first, &closed);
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
  if (!IsWhole(path)) axo_file::Remove(Full(path));
}

void LocalStorage::List(const std::string& path, StringList& names) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string full = Full(path);
  const axo_file::Info info(full, axo_file::IgnoreMissed);
  if (info.IsMissed()) return;
  if (info.IsFile()) names.push_back(axo_file::Name(full));
  if (!info.IsDir()) return;
  for (axo_file::Dir dir(full, axo_file::IgnoreMissed); dir.Read();) names.push_back(dir.name());
}

std::shared_ptr<axo_rpc::Ftp> FtpStorage::MakeServer() {
  if (!server_) {
    server_ = std::make_shared<axo_rpc::Ftp>(params_.at("url"), params_.at("username"), params_.at("password"), 60);
  }
  return server_;
}

std::string FtpStorage::Put(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  CheckSource(source);
  const auto [dir, file] = FtpDirName(destination);
  const std::string remote = str::Append(dir, file.empty() ? axo_file::Name(source) : file, "/");
  if (!MakeServer()->Put(source, remote)) throw EBackup("file_was_not_put", remote);
  return remote;
}

std::string FtpStorage::Get(const std::string& source, const std::string& destination) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string file = FtpDirName(source).file;
  if (file.empty()) throw EBackup("get_directory", source);
  const std::string target = LocalTarget(destination, file);
  MakeServer()->Get(source, target);
  return target;
}

bool IsThere(const std::string& path, const std::function<void(const std::string&, StringList&)>& list) {
  std::string at;
  for (const auto& name : str::Split<StringList>(path, "/")) {
    StringList names;
    list(at, names);
    if (!Has(names, name)) return false;
    str::inpl::Append(at, name, "/");
  }
  return true;
}

bool FtpStorage::IsExist(const std::string& path) {
  return IsThere(path, [this](const std::string& folder, StringList& names) { MakeServer()->List(folder, names); });
}

void FtpStorage::Delete(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (IsExist(path)) MakeServer()->Delete(path);
}

void FtpStorage::List(const std::string& path, StringList& names) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto [dir, file] = FtpDirName(path);
  StringList all;
  MakeServer()->List(dir, all);
  for (const auto& name : all)
    if (file.empty() || name == file) names.push_back(name);
}

}  // namespace backup_engine::storage
