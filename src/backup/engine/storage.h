#pragma once
#include <backup/engine/data.h>
#include <backup/engine/records.h>
#include <backup/engine/storage_base.h>

#include <functional>
#include <memory>
#include <string>

namespace backup_engine {

/// A storage as it was set up: how it is reached, and with which settings. The file holds passwords, and is for its
/// owner only.
class Storage : public FileBase {
 public:
  /// A new one with the next free id, which is used up even if it is never saved.
  Storage();
  /// Throws EBackup("no_storage_exist"), and axo_err::Missed "Product" for a kind that this build doesn't know.
  explicit Storage(const std::string& id);

  static std::string SDir();
  static std::string Prefix() { return "st_"; }
  static bool Exists(const std::string& id);

  axo_xml::Xml ToXml(const std::string& name, const std::string& text) const override;
  // A failed request gets the old file back.
  void Save() const;
  void Delete() const;

  StringMap settings() const;
  void set_settings(const StringMap& settings) const;

  /// Puts a file of so many MiB there, fetches and removes it, and throws if one of that doesn't work. The settings can
  /// be other ones afterwards.
  /// `tell` hears what comes next, and of the file that it is about.
  void IsGood(const std::string& size,
              const std::function<void(const std::string& step, const std::string& file)>& tell = {});
  /// Whether it takes a small file right now.
  bool IsAvailable() const;

  // All throw EBackup("storage_not_initialized") before the storage was loaded or tested.

  std::string destination() const;
  void Listing(const std::string& folder, StringList& names) const;
  std::string Fetch(const std::string& remote, const std::string& local) const;
  std::string Upload(const std::string& local, const std::string& remote) const;
  void Remove(const std::string& remote) const;

 private:
  void Construct(const std::string& id);
  void MakeBackEnd();
  storage::StorageBase& BackEnd() const;

  std::shared_ptr<storage::StorageBase> back_end_;
};

/// All storages, or those of a list "3,5".
using Storages = FileBases<Storage>;

/// The user with whose rights an item's files are read. Empty stands for root.
std::string GuessUsername(const backup_system::Data& item);

}  // namespace backup_engine
