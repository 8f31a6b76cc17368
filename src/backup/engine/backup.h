#pragma once
#include <backup/engine/data.h>
#include <backup/engine/error.h>
#include <backup/engine/listing.h>
#include <backup/engine/listing_pack.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>

#include <functional>
#include <list>
#include <map>
#include <string>

namespace backup_engine::backup_system {

/// A backup is called by the local time at which it began: 2015-06-01_03-00-05. The order of the names is that of time.
std::string Timestamp2Backupid(int seconds);
std::string Datetime2Backupid(const axo_date::DateTime& time);
/// From "2015-06-01 03:00:05", or from seconds since 1970.
std::string String2Backupid(const std::string& text);
axo_date::DateTime Backupid2Datetime(const std::string& id);
/// Whether it has that form. Ids come from requests and storages, and become paths.
bool IsBackupId(const std::string& id);

struct BackupView;

/// One run of a plan, as the panel remembers it: a folder with a listing for each item.
class Backup {
 public:
  /// A new one. Its folder goes when the request fails.
  Backup(const std::string& id, const std::string& plan, const std::string& plantype, const std::string& type,
         const std::string& parent);
  /// Throws ENoBackupInfoFile; EBackup("bad_id") for what can't be an id. With `deleted`, one that is marked for
  /// deletion is found too.
  Backup(const std::string& id, bool deleted);

  static std::string SDir();
  static std::string Prefix() { return "backup_"; }
  static bool Exists(const std::string& id);

  std::string id() const { return id_; }
  std::string Id() const { return id_; }
  std::string Version() const { return id_; }
  bool is_internal() const { return false; }
  std::string Date() const { return info_.at("date"); }
  axo_date::DateTime AsDateTime() const { return axo_date::DateTime(Date()); }
  std::string AsDate() const { return AsDateTime().AsDate(); }
  int UnixTimeStamp() const { return int(long(AsDateTime())); }
  std::string type() const { return info_.at("type"); }
  std::string PlanType() const { return info_.at("plantype"); }
  std::string Plan() const { return info_.at("plan"); }
  std::string Parent() const { return info_.at("parent"); }
  /// Whether it is that plan's, made here. Another server that shares the storage can have a plan of the same name.
  bool IsOf(const std::string& plan) const { return Plan() == plan && !info_.contains("foreign"); }
  void MarkForeign(const std::string& server = "");
  /// The name of the other server that has made it, if that is known.
  std::string Server() const;

  /// Whether it is still being made, or was when its program was stopped: it lacks what comes last.
  bool IsUnfinished() const;
  /// Whether somebody is making it right now.
  bool IsBeingMade() const;

  static bool CompareByDate(const Backup& a, const Backup& b) { return a.id_ < b.id_; }
  static bool CompareByDateDesc(const Backup& a, const Backup& b) { return a.id_ > b.id_; }

  /// Waits for some seconds, then throws EBackup("can_not_lock_try_again"). What reads the listings shares the lock.
  void DoLock(axo_file::Lock& lock, bool exclusive, int patience = 30) const;

  void Save() const;
  void CleanCache();
  /// Reads what the lists show from the listings again.
  void UpdateDataCache() const;

  /// Takes a copy of a listing. That of an item that couldn't be saved is kept apart. After the last one
  /// UpdateDataCache spares the next reader to read them all.
  void AddList(const std::string& path);

  // What somebody may see. The first three read the listings themselves.

  std::list<Data> GetAlldata(const Auth& auth) const;
  std::list<Data> GetFaileddata(const Auth& auth) const;
  std::list<DataListing<Data>> GetListings(const Auth& auth) const;
  std::list<CachedData> GetCachedData(const Auth& auth) const;
  /// The listing that belongs to an archive, or to an item. Throws EBackup("no_data_found").
  DataListing<Data> FindListing(const std::string& archive) const;
  DataListing<Data> FindListing(const CachedData& item) const;
  // These three remember their answers for as long as the backup doesn't change: lists ask for all backups at once.
  bool IsAvailable(const Auth& auth) const;
  /// Adds the MiB on each storage.
  void GetStoragesAndSizes(const Auth& auth, std::map<std::string, double>& sizes) const;
  /// The kinds of data in it, but for hidden items.
  StringList GetTypes(const Auth& auth) const;
  void FillNamesForIds(const Auth& auth, const StringList& ids, StringMap& names) const;

  bool IsExistOnAnyStorage() const;
  bool IsInStorage(const std::string& storage) const;
  /// Whether one of the names at a storage's top is that of this backup. The record may be wrong: a disk that isn't
  /// mounted has nothing.
  bool IsAmong(const StringSet& names) const;
  /// The archives there are gone, or about to go.
  void RemoveStorage(const std::string& storage);

  void MoveDataToPack(ListingPack& pack);
  // A failed request gets the backup back.
  void Delete();
  void MarkForDelete();
  std::string ToDeletePath() const;

 private:
  /// Each listing of the backup, or of its items that failed, without a lock.
  void Walk(const std::function<void(const std::string& path)>& visit) const;
  void WalkFailed(const std::function<void(const std::string& path)>& visit) const;
  void ReadCache() const;
  void ReadItems() const;
  /// The cache, read when it is first needed: most callers only want to know the plan or the parent.
  const std::list<CachedData>& Items() const;
  BackupView Look(const Auth& auth) const;

  std::string id_, directory_, info_path_;
  StringMap info_;
  std::string clean_stamp_;    // of the file without items, as this object has left it
  mutable std::string stamp_;  // of the file that was read; empty when this object has changed it since
  mutable std::list<CachedData> cache_;
  mutable bool has_items_ = true;
};

}  // namespace backup_engine::backup_system
