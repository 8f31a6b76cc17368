#pragma once
#include <backup/engine/factory.h>
#include <libaxo/axorpc_ftp.h>
#include <libaxo/axotypes.h>
#include <storage/storage.h>

#include <memory>
#include <string>

/// The places where archives are kept. Paths on a storage are relative to its root.
namespace backup_engine::storage {

class StorageBase {
 public:
  explicit StorageBase(const StringMap& params) : params_(params) {}

  /// Completes the settings. True when they changed and have to be kept.
  virtual bool Init(StringMap&) { return false; }
  /// Returns the path under which the file is kept. A target that ends in a slash is a folder. It throws unless the
  /// storage has taken the whole file.
  virtual std::string Put(const std::string& source, const std::string& destination) = 0;
  /// Returns the local path. It may be given as a folder.
  virtual std::string Get(const std::string& source, const std::string& destination) = 0;
  /// A file, or a folder with all in it; nothing there is no error.
  virtual void Delete(const std::string& path) = 0;
  /// Adds the names in a folder, or that of a file.
  virtual void List(const std::string& path, StringList& names) = 0;
  /// For people: where the archives go.
  virtual std::string Destination() const = 0;

 protected:
  ~StorageBase() = default;
  /// An item without files has no archive, and the deletion of nothing must not take the whole storage.
  static bool IsWhole(const std::string& path) { return path.find_first_not_of("./") == std::string::npos; }

  StringMap params_;
};

using Storages = factory::FactoryInit<StorageBase, StringMap>;

class LocalStorage : public StorageBase {
 public:
  using StorageBase::StorageBase;
  std::string Put(const std::string& source, const std::string& destination) override;
  std::string Get(const std::string& source, const std::string& destination) override;
  void Delete(const std::string& path) override;
  void List(const std::string& path, StringList& names) override;
  std::string Destination() const override { return params_.at("path"); }

 private:
  std::string Full(const std::string& path) const;
};

/// Files on a server. How they get there and back is what all backups of the panel have in common.
class ServerStorage : public StorageBase {
 public:
  using StorageBase::StorageBase;
  std::string Put(const std::string& source, const std::string& destination) override;
  std::string Get(const std::string& source, const std::string& destination) override;
  void Delete(const std::string& path) override;

 protected:
  /// One connection for the object's life.
  backup2::Storage& Server();
  virtual backup2::StoragePtr Connect() = 0;

 private:
  backup2::StoragePtr connected_;
};

class FtpStorage : public ServerStorage {
 public:
  using ServerStorage::ServerStorage;
  void List(const std::string& path, StringList& names) override;
  std::string Destination() const override { return params_.at("url"); }

  std::shared_ptr<axo_rpc::Ftp> MakeServer();

  // For modules outside: nothing in this repository calls these.

  bool IsExist(const std::string& path);

 protected:
  backup2::StoragePtr Connect() override;

 private:
  std::shared_ptr<axo_rpc::Ftp> server_;
};

/// Encrypted when its address begins with "ftps".
class FtpsStorage : public FtpStorage {
 public:
  using FtpStorage::FtpStorage;
};

/// A remote path as folder and file; the file is empty when the path ends in a slash.
struct DirName {
  std::string dir, file;
};
DirName FtpDirName(const std::string& path);

// What every kind does alike.

/// Throws EBackup("put_nonexist_file") or EBackup("put_directory").
void CheckSource(const std::string& source);
/// Where a download goes: into the folder, if the destination is one.
std::string LocalTarget(const std::string& destination, const std::string& name);

}  // namespace backup_engine::storage
