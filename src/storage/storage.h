#pragma once
#include <storage/token.h>

#include <chrono>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>

namespace backup2 {

/// A place where backups are kept. Paths are relative to the token's folder there. Pieces of encrypted archives are
/// encrypted on their way in and decrypted on their way out; all other files travel as they are.
///
/// One thread at a time.
class Storage {
 public:
  /// Fetches a file. What stood at the local path stays until all of it has come.
  virtual void Get(const std::string& name, const std::string& local);
  /// Stores a local file under a name. False when there is no room for it. Any other failure throws, also one in
  /// reading the local file.
  virtual bool Put(const std::string& name, const std::string& local);
  /// Removes everything, where the kind can do so.
  virtual void Clear();
  /// Forgets what is kept about the log-in outside of the token.
  virtual void DropToken();
  /// For kinds without a Get and Put of their own: the bytes as they are stored. A file that doesn't come or arrive
  /// whole must throw.
  virtual void GetArch(const std::string& name, std::ostream& out) = 0;
  virtual bool PutArch(const std::string& name, std::istream& in) = 0;
  /// A missing file is no error.
  virtual void Delete(const std::string& name) = 0;
  /// Appends the names in a folder. They come from outside: those that IsSafeName refuses are left out.
  virtual void List(StringList& list, const std::string& dir) = 0;
  /// Makes a folder and its parents, by the path that MkDir has put together.
  virtual void RealMkDir(const std::string& path) = 0;
  /// Removes a folder with all in it, and its parent when nothing else is there.
  virtual void RmDir(const std::string& path) = 0;

  /// Throws unless the folder is still that of the server that the token names, if it names one. Before anything is
  /// stored or deleted there.
  void CheckServer();
  /// Makes a folder, if this object hasn't done so yet.
  void MkDir(const std::string& path);
  /// Whether a file of that name travels as it is.
  bool SkipEncrypt(const std::string& name) const;
  /// The path in its normal form; empty, with a warning, when it is no folder that may be removed.
  std::string GetValidPath(const std::string& path) const;
  /// How much room the storage counts for a local file.
  std::int64_t Size(const std::string& local) const;
  /// For the copy utility: "USER/DATE/NAME SIZE HASH".
  std::string GetFileInfo(const std::string& local) const;

 protected:
  explicit Storage(const BackupToken& token);
  ~Storage() = default;  // objects go as what they are: see GetStorage
  /// The folder above one that is to be removed; nothing, with a warning, when the path can't be meant.
  static std::optional<std::string> FolderAbove(const std::string& path);
  Storage(const Storage&) = delete;
  Storage& operator=(const Storage&) = delete;

  const BackupToken token_;
  const std::string password_;  // of the archives
  StringSet made_dirs_;

 private:
  std::chrono::steady_clock::time_point trusted_until_;
};

using StoragePtr = std::shared_ptr<Storage>;

/// Throws std::runtime_error for a type that we don't know.
StoragePtr GetStorage(const BackupToken& token);

bool IsS3Type(const std::string& type);

/// Whether a local file is the stored one itself, under whatever path: after Put it must not be deleted. The folder of
/// a local storage can be the one in which backups are made.
bool IsInPlace(const BackupToken& token, const std::string& name, const std::string& local);

/// Whether a name that a storage lists may be joined to a path: no empty one, no "." or "..", no slash and no control
/// characters. The server may be the customer's own. A folder that holds such
/// a name isn't empty.
bool IsSafeName(const std::string& name);

}  // namespace backup2
