#pragma once
#include <backup/engine/backup.h>
#include <backup/engine/factory.h>
#include <backup/engine/listing.h>
#include <libaxo/axotypes.h>

#include <map>
#include <optional>
#include <string>

/// Full, incremental and differential backups: what each builds on, and what needs it.
namespace backup_engine::backup_type {

class BackupTypeBase {
 public:
  /// Marks in an item's listing what changed since the base, or since the last backup below it that has the item, so
  /// that only that is archived: save it first. An item that none of them has stays as it is, and so do parts that are
  /// always saved whole. `unread` are folders that the walk had to pass over. One object reads the base's items once:
  /// keep it for a whole run.
  virtual void Filter(DataListing<backup_system::Data>& listing, const std::string& plan, const std::string& base,
                      const StringList& unread = {});
  /// What to put into an item's "before", so that Filter needn't look for it among all items of the base: the newest
  /// listing whose archive lies on all these storages, with what it builds on. From each of them alone the item can be
  /// restored then.
  std::string ListingBefore(const std::string& item, const std::string& base, const StringSet& storages);
  /// Puts what is needed to restore a backup in front of the list, the full one first. Throws
  /// EBackup("no_parent_backup").
  virtual void ParentDependencies(const std::string& id, StringList* list) const;
  /// Adds the backup and all that are worth nothing without it.
  virtual void ChildDependencies(const std::string& id, StringList* list) const = 0;
  /// What a backup made at that time builds on; an empty time stands for now.
  virtual std::string GetBaseBackup(const std::string& plan, const std::string& date) const = 0;
  /// Whether the plan's next backup has to be a full one all the same.
  virtual bool ShouldDoFullBackup(const std::string& plan) const;

 protected:
  ~BackupTypeBase() = default;

 private:
  struct Base {
    backup_system::Backup backup;
    std::map<std::string, backup_system::CachedData> items;  // that can be fetched
  };
  /// None when there is no such backup.
  const Base* Find(const std::string& id);
  bool LiesOnAll(const std::string& item, const std::string& backup, const StringSet& storages);
  std::optional<DataListing<backup_system::Data>> Before(const std::string& item, const std::string& base,
                                                         const StringSet& storages);

  std::map<std::string, Base> bases_;
};

class FullBackup : public BackupTypeBase {
 public:
  void ParentDependencies(const std::string& id, StringList* list) const override { list->push_back(id); }
  void ChildDependencies(const std::string& id, StringList* list) const override { list->push_back(id); }
  std::string GetBaseBackup(const std::string&, const std::string&) const override { return {}; }
  bool ShouldDoFullBackup(const std::string&) const override { return true; }
};

class IncrementalBackup : public BackupTypeBase {
 public:
  void ChildDependencies(const std::string& id, StringList* list) const override;
  std::string GetBaseBackup(const std::string& plan, const std::string& date) const override;
};

class DifferentialBackup : public BackupTypeBase {
 public:
  void ChildDependencies(const std::string& id, StringList* list) const override;
  std::string GetBaseBackup(const std::string& plan, const std::string& date) const override;
};

using Types = factory::Factory<BackupTypeBase>;

/// Compares two listings and writes the new one, with the states of all its lines. What is gone stays in it as "del".
void RemoveUnmodified(const ReadListing& base, const ReadListing& current, WriteListing* out);

/// The newest one of the plan before that time. Empty texts stand for any type and for no limit; empty when there is
/// none.
std::string GetLastBackup(const std::string& plan, const std::string& type, const std::string& date);
std::string GetLastFullBackup(const std::string& plan, const std::string& date);

// For modules outside: nothing in this repository calls these.

bool hasFullBackup(const std::string& plan);

}  // namespace backup_engine::backup_type
