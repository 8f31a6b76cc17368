/*
 * Keeps the records of backups: a folder for each, with a listing for every item and an "info"
 * file that holds the plain fields and, behind them, a cache of the items. The listings are what
 * counts; UpdateDataCache() derives the cache from them, and AddList() drops it. Above that, a map
 * shared by the whole process remembers the fields and what each asker may see, for as long as the
 * stamp of the info file stays the same. Save() replaces that file and forgets its summary. What
 * changes listings holds the folder's lock alone, readers share it, and jobs undo the changes of a
 * failed request.
 */
#include <backup/engine/backup.h>
#include <backup/engine/helper.h>
#include <fcntl.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/reshandle.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <mutex>
#include <utility>

namespace backup_engine::backup_system {

namespace {

// The subfolder for items that couldn't be saved. Walk() doesn't look into it, so they stay out of
// the cache and the sizes.
const std::string Failed = "failed";
const axo_file::Attrs Closed(0750), Private(0600);

// Without `empty_ones` a listing of no bytes is passed over. A missing folder counts as an empty
// one, which is usual for that of the failed items.
void WalkListings(const std::string& folder, bool empty_ones,
                  const std::function<void(const std::string& path)>& visit) {
  StringList paths;  // first, since listings are replaced on the way
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
    if (listing::IsListingFilename(dir.name()) && (empty_ones || dir.Info(axo_file::IgnoreMissed).Size()))
      paths.push_back(dir.FullName());
  for (const auto& path : paths) visit(path);
}

// What stands before the items, and whether there are any. They can be megabytes, and most callers don't need them.
std::pair<axo_xml::Xml, bool> ReadHead(const std::string& path) {
  // Relies on Save() writing the cache last. The text before the mark is closed by hand: "<doc>",
  // "<plan>p</plan>", "<cache>" becomes a whole document with the plan alone. Without the mark the
  // file is complete as it is, and false tells that the items are still to be gathered.
  static const std::string items = "<cache>";
  std::ifstream in(path);
  std::string head;
  for (std::string line; std::getline(in, line);) {
    const std::size_t at = line.find(items);
    head += line.substr(0, at) + "\n";
    if (at != std::string::npos) return {axo_xml::XmlString(head + "</doc>"), true};
  }
  return {axo_xml::XmlString(head), false};
}

// Changes with each new text of the file, which is always a new file.
std::string Stamp(const std::string& path) {
  // An inode number can be used again, so time and size belong to the stamp as well. A missing
  // file gives an empty one, which the callers must not take for a match: a fresh summary has an
  // empty stamp too.
  struct stat info;
  if (stat(path.c_str(), &info) != 0) return {};
  return str::Format("%lu %ld.%ld %ld", static_cast<unsigned long>(info.st_ino), long(info.st_mtim.tv_sec),
                     info.st_mtim.tv_nsec, long(info.st_size));
}

}  // namespace

// What somebody sees of a backup.
struct BackupView {
  bool available = false;
  std::map<std::string, double> sizes;  // MiB on each storage
  StringList types;
};

namespace {

// What is known of a backup without its items, of which there can be many thousands.
struct Summary {
  // The state of the info file for which the rest holds.
  std::string stamp;
  StringMap info;
  // By the name and level of whoever asks.
  std::map<std::pair<std::string, int>, BackupView> views;
};

/// Once a failed request has given the listings back, what is known of them is read anew.
class CacheAsBefore : public axo_job::SafeJob {
 public:
  explicit CacheAsBefore(std::string id) : id_(std::move(id)) {}

 protected:
  // Works from the id alone, since the object that changed the listings may be gone by the time of
  // the rollback.
  void onRollback() override { Backup(id_, false).UpdateDataCache(); }

 private:
  const std::string id_;
};

// Hold it only around the map. Items() can end in Save(), which takes it again, and a std::mutex
// that its own thread locks twice hangs.
std::mutex summaries_lock;  // guards the summaries
std::map<std::string, Summary> summaries;

}  // namespace

std::string Timestamp2Backupid(int seconds) {
  return Datetime2Backupid(axo_date::DateTime(time_t(seconds)));
}

std::string Datetime2Backupid(const axo_date::DateTime& time) {
  return String2Backupid(time.AsDateTime());
}

std::string String2Backupid(const std::string& text) {
  // A colon tells the two forms apart: "2015-06-01 03:00:05" becomes "2015-06-01_03-00-05", a text
  // without one is read as seconds.
  if (text.find(':') == std::string::npos) return Timestamp2Backupid(int(str::Int(text)));
  return helper::colon2dash(helper::space2under(text));
}

axo_date::DateTime Backupid2Datetime(const std::string& id) {
  std::string time = id;
  // Each call cuts a piece off the front, so the order counts: "2015-06-01" up to the underscore,
  // then "03" and "00", and "05" is left. The text has to have the form that IsBackupId() tests.
  const std::string date = str::GetWord(time, '_');
  const std::string hour = str::GetWord(time, '-'), minute = str::GetWord(time, '-');
  return axo_date::DateTime(date + " " + hour + ":" + minute + ":" + time);
}

bool IsBackupId(const std::string& id) {
  static const std::string form = "0000-00-00_00-00-00";
  // A zero in the form stands for any digit, every other character for itself, and another length
  // fails. Only the form is tested: month 13 passes, but a slash or a dot never does, which
  // matters as the id becomes part of a path.
  return std::equal(id.begin(), id.end(), form.begin(), form.end(),
                    [](char c, char f) { return f == '0' ? c >= '0' && c <= '9' : c == f; });
}

Backup::Backup(const std::string& id, const std::string& plan, const std::string& plantype, const std::string& type,
               const std::string& parent)
    : id_(id),
      directory_(axo_file::ConcatPath(SDir(), Prefix() + id)),
      info_path_(axo_file::ConcatPath(directory_, "info")) {
  if (!IsBackupId(id)) throw EBackup("bad_id", id);
  // Only a folder that wasn't there gets a job, so a failed request doesn't take an existing one
  // along.
  if (!axo_file::Exists(directory_)) new axo_job::CreateDir(directory_, &Closed);
  info_ = {{"plan", plan},
           {"plantype", plantype},
           {"type", type},
           {"date", Backupid2Datetime(id).AsDateTime()},
           {"parent", parent}};
  // has_items_ is true from the start, so this writes an empty list of items and doesn't look for
  // an info file that isn't there yet.
  Save();
}

Backup::Backup(const std::string& id, bool deleted) : id_(id) {
  if (!IsBackupId(id)) throw EBackup("bad_id", id);
  directory_ = axo_file::ConcatPath(SDir(), Prefix() + id);
  // The folder in use comes first; the one marked for deletion is a fallback.
  if (deleted && !axo_file::Exists(directory_)) directory_ = ToDeletePath();
  info_path_ = axo_file::ConcatPath(directory_, "info");
  if (!axo_file::Exists(info_path_)) throw ENoBackupInfoFile(info_path_);

  // Taken before the file is read. If it is replaced in between, the new text is kept under the
  // old stamp and read once more next time; the other way round, old text would pass for new.
  stamp_ = Stamp(info_path_);
  {
    const std::lock_guard lock(summaries_lock);
    if (const auto& summary = summaries[info_path_]; !stamp_.empty() && summary.stamp == stamp_) {
      info_ = summary.info;
      has_items_ = false;
      return;
    }
  }
  info_["plantype"];  // older ones have none
  const auto [head, has_cache] = ReadHead(info_path_);
  for (auto node = head.GetRoot().FirstChild(); node; node = node.Next())
    if (node.IsNode()) info_[node.Name()] = node.Str();
  if (!info_.contains("date")) throw ENoBackupInfoFile(info_path_);  // it is damaged, and every list would end at it
  // The cache was dropped, or never written. This gathers it from the listings and saves it, so
  // the next object finds it in the file.
  if (!has_cache) {
    UpdateDataCache();
    return;
  }
  has_items_ = false;
  const std::lock_guard lock(summaries_lock);
  summaries[info_path_] = {stamp_, info_, {}};
}

void Backup::ReadItems() const {
  cache_.clear();
  // Set before the file is parsed: should that throw, Items() goes on to the listings and doesn't
  // try the same file again.
  has_items_ = true;
  const axo_xml::XmlFile xml(info_path_);
  const auto cache = xml.GetRoot().FindNode("cache");
  for (auto item = cache ? cache.FirstChild() : cache; item; item = item.Next())
    if (item.IsNode()) cache_.emplace_back(item);
}

const std::list<CachedData>& Backup::Items() const {
  if (!has_items_) {
    try {
      ReadItems();
    } catch (const axo_err::Error&) {  // it is in the log, and the listings know them all
    }
    // An empty cache can't be told from a missing one, so a backup without items has its folder
    // searched too, once for each object.
    if (cache_.empty()) UpdateDataCache();
  }
  return cache_;
}

// Answers from the summary if that belongs to the file this object has read, and otherwise goes
// through the items and notes the answer there.
BackupView Backup::Look(const Auth& auth) const {
  const std::pair key(auth.name, auth.level);
  if (!stamp_.empty()) {
    const std::lock_guard lock(summaries_lock);
    const auto& summary = summaries[info_path_];
    if (const auto view = summary.views.find(key); summary.stamp == stamp_ && view != summary.views.end())
      return view->second;
  }
  BackupView view;
  for (const CachedData& item : Items()) {
    if (!item.IsAvailable(auth)) continue;
    view.available = true;
    const double size = str::Double(item.get("size")) / 1024 / 1024;
    // An item on two storages counts in full on both: 3145728 bytes add 3 to each.
    for (const auto& storage : item.GetStoragesList()) view.sizes[storage] += size;
    // Hidden items are left out of the types only; their sizes count, and they make the backup
    // available.
    if (const std::string type = item.type();
        !item.IsHidden() && std::find(view.types.begin(), view.types.end(), type) == view.types.end())
      view.types.push_back(type);
  }
  const std::lock_guard lock(summaries_lock);
  // The stamp is compared again, since the lock was free meanwhile. Items() may have saved the
  // file, which empties stamp_, or another thread may have dropped the summary; then the answer is
  // returned but not kept.
  if (auto& summary = summaries[info_path_]; !stamp_.empty() && summary.stamp == stamp_) summary.views[key] = view;
  return view;
}

std::string Backup::SDir() {
  return settings_directory() + "/backups/";
}

bool Backup::Exists(const std::string& id) {
  return IsBackupId(id) && axo_file::Exists(axo_file::ConcatPath(SDir(), Prefix() + id));
}

bool Backup::IsUnfinished() const {
  return axo_file::Exists(axo_file::ConcatPath(directory_, "unfinished"));
}

bool Backup::IsBeingMade() const {
  // By no Lock: it would leave a new mark where the runner has just removed its own.
  const ResHandle mark = open(axo_file::ConcatPath(directory_, "unfinished").c_str(), O_RDONLY | O_CLOEXEC);
  // A shared lock is refused only while somebody holds the mark alone, so two callers who ask at
  // once don't take each other for the maker. A mark that nobody holds is left from a run that was
  // stopped.
  return mark && flock(mark, LOCK_SH | LOCK_NB) != 0;
}

std::string Backup::ToDeletePath() const {
  return axo_file::ConcatPath(SDir(), ".backup_" + id_ + ".todelete");
}

void Backup::DoLock(axo_file::Lock& lock, bool exclusive, int patience) const {
  const std::string path = axo_file::ConcatPath(directory_, "lock");
  // The number counts the pauses: 30 means up to 31 attempts, 0 a single one without waiting.
  for (int left = patience; !lock.TryLock(path, exclusive); --left) {
    if (!left) throw EBackup("can_not_lock_try_again", id_);
    axo_proc::Sleep(1000);
  }
}

void Backup::Save() const {
  axo_xml::Xml xml;
  const auto root = xml.SetRoot("doc");
  // The plain fields have to stand before the cache, because ReadHead() stops reading there.
  for (const auto& [name, value] : info_) root.AppendChild(name, value);
  if (const auto& items = Items(); !items.empty()) {
    const auto cache = root.AppendChild("cache");
    for (const CachedData& item : items) cache.AppendChild(item.AsXmlNode());
  }
  axo_file::Replace(info_path_, xml.Str(true));
  // What this object knows no longer comes from a file it has read, so Look() neither takes
  // answers from the shared summaries nor adds any until the backup is opened anew.
  stamp_.clear();
  const std::lock_guard lock(summaries_lock);
  summaries.erase(info_path_);
}

void Backup::MarkForeign(const std::string& server) {
  // "on" stands for a server whose name isn't known. IsOf() only asks whether the field is there.
  info_["foreign"] = server.empty() ? "on" : server;
  Save();
}

// Empty for a backup made here and for one of an unknown server alike.
std::string Backup::Server() const {
  const auto server = info_.find("foreign");
  return server == info_.end() || server->second == "on" ? "" : server->second;
}

void Backup::CleanCache() {
  cache_.clear();
  // Without this Save() would fetch the old items from the file and write them back.
  has_items_ = true;
  Save();
}

void Backup::ReadCache() const {
  cache_.clear();
  has_items_ = true;
  Walk([this](const std::string& path) { cache_.push_back(DataListing<Data>(path).data); });
}

void Backup::UpdateDataCache() const {
  axo_file::Lock lock;  // until it is saved: a listing added in between would be missing in the lists for ever
  // Sharing is enough, since AddList() wants the lock for itself.
  DoLock(lock, false);
  ReadCache();
  Save();
}

void Backup::Walk(const std::function<void(const std::string& path)>& visit) const {
  WalkListings(directory_, false, visit);
}

void Backup::WalkFailed(const std::function<void(const std::string& path)>& visit) const {
  WalkListings(axo_file::ConcatPath(directory_, Failed), true, visit);
}

void Backup::AddList(const std::string& path) {
  const Data item = DataListing<Data>(path).data;
  std::string folder = directory_;
  if (item.get("state") == "fail") {
    folder = axo_file::ConcatPath(directory_, Failed);
    axo_file::MkDir(folder, &Closed);
  }
  axo_file::Lock lock;
  // A page that reads thousands of listings takes minutes, and a whole night's backup would be given up for it.
  DoLock(lock, true, 600);
  const std::string target = axo_file::ConcatPath(folder, listing::FilenameFromId(item.ConstructDestinationName()));
  // Whoever is killed here leaves no half listing behind: that would hide the whole backup.
  axo_file::Tmp whole(target);
  axo_file::CopyFile(path, whole.path, &Private);
  // Puts aside an earlier listing of the same item, so that it can come back if the request fails.
  // It must come before the move, which would overwrite it.
  new axo_job::RemoveFile(target);
  axo_file::Move(whole.path, target);
  // A list that was shown meanwhile has written down the items so far.
  if (!clean_stamp_.empty() && Stamp(info_path_) == clean_stamp_) return;
  CleanCache();
  clean_stamp_ = Stamp(info_path_);
}

std::list<Data> Backup::GetAlldata(const Auth& auth) const {
  std::list<Data> items;
  axo_file::Lock lock;
  DoLock(lock, false);
  Walk([&](const std::string& path) {
    if (const DataListing<Data> listing(path); listing.data.IsAvailable(auth)) items.push_back(listing.data);
  });
  return items;
}

std::list<Data> Backup::GetFaileddata(const Auth& auth) const {
  std::list<Data> items;
  axo_file::Lock lock;
  DoLock(lock, false);
  WalkFailed([&](const std::string& path) {
    if (const DataListing<Data> listing(path); listing.data.IsAvailable(auth)) items.push_back(listing.data);
  });
  return items;
}

std::list<DataListing<Data>> Backup::GetListings(const Auth& auth) const {
  std::list<DataListing<Data>> listings;
  axo_file::Lock lock;
  DoLock(lock, false);
  Walk([&](const std::string& path) {
    if (const DataListing<Data> listing(path); listing.data.IsAvailable(auth)) listings.push_back(listing);
  });
  return listings;
}

std::list<CachedData> Backup::GetCachedData(const Auth& auth) const {
  std::list<CachedData> items;
  // The first call loads the items, the second returns the same list, so both iterators belong
  // together.
  std::copy_if(Items().begin(), Items().end(), std::back_inserter(items),
               [&auth](const CachedData& item) { return item.IsAvailable(auth); });
  return items;
}

DataListing<Data> Backup::FindListing(const std::string& archive) const {
  // Otherwise the first item without an archive would match, as its field is empty too.
  if (archive.empty()) throw EBackup("no_data_found", archive);  // many items have none
  // Both have the item's name; only a backup from elsewhere has to be searched, which takes long for each of many
  // items.
  const std::string name = axo_file::Name(archive), id = name.substr(0, name.rfind('.'));
  if (const DataListing<Data> listing(axo_file::ConcatPath(directory_, listing::FilenameFromId(id)));
      listing.data.get("archive") == archive)
    return listing;
  for (const auto& listing : GetListings(SuperAuth()))
    if (listing.data.get("archive") == archive) return listing;
  throw EBackup("no_data_found", archive);
}

DataListing<Data> Backup::FindListing(const CachedData& item) const {
  const std::string name = axo_file::Name(item.get("destination")), id = item.Id();
  // The same short way by the destination's name, proved by the item's id.
  if (const DataListing<Data> listing(axo_file::ConcatPath(directory_, listing::FilenameFromId(name)));
      listing.data.Id() == id)
    return listing;
  for (const auto& listing : GetListings(SuperAuth()))
    if (listing.data.Id() == id) return listing;
  throw EBackup("no_data_found", id);
}

bool Backup::IsAvailable(const Auth& auth) const {
  return Look(auth).available;
}

void Backup::GetStoragesAndSizes(const Auth& auth, std::map<std::string, double>& sizes) const {
  // Adds to what is there, so one map can gather the sums of many backups.
  for (const auto& [storage, size] : Look(auth).sizes) sizes[storage] += size;
}

StringList Backup::GetTypes(const Auth& auth) const {
  return Look(auth).types;
}

bool Backup::IsExistOnAnyStorage() const {
  // An item of no bytes still makes an entry for its storage, so the keys tell where something
  // lies, whatever the sizes.
  return !Look(SuperAuth()).sizes.empty();
}

bool Backup::IsInStorage(const std::string& storage) const {
  return Look(SuperAuth()).sizes.contains(storage);
}

bool Backup::IsAmong(const StringSet& names) const {
  if (names.contains(Prefix() + id_)) return true;
  // Earlier versions gave it no folder.
  return std::any_of(Items().begin(), Items().end(), [&names](const CachedData& item) {
    // The first part of the archive's path is the name at the top: "x/y.tgz" is looked for as "x".
    return names.contains(str::CGetWord(item.get("archive"), '/'));
  });
}

void Backup::FillNamesForIds(const Auth& auth, const StringList& ids, StringMap& names) const {
  const StringSet wanted(ids.begin(), ids.end());
  for (const CachedData& item : Items())
    if (const std::string id = item.Id(); wanted.contains(id) && item.IsAvailable(auth))
      names[id] = item.display_name();
}

void Backup::RemoveStorage(const std::string& storage) {
  new CacheAsBefore(id_);  // before the listings' jobs, since it is undone after them
  axo_file::Lock lock;
  DoLock(lock, true);
  // The cache is filled again during the walk, from the listings as they are after the change, so
  // Save() needs no second pass.
  cache_.clear();
  has_items_ = true;
  Walk([&](const std::string& path) {
    DataListing<Data> listing(path);
    // Only a listing that had the storage is written anew. The fresh copy is complete before the
    // old file is put aside, so an error while writing leaves that one in place.
    if (listing.data.RemoveStorage(storage)) {
      const axo_file::Tmp fresh(path);
      listing.Save(fresh.path);
      new axo_job::RemoveFile(path);
      axo_file::Move(fresh.path, path);
    }
    cache_.push_back(listing.data);
  });
  Save();
}

void Backup::MoveDataToPack(ListingPack& pack) {
  axo_file::Lock lock;
  DoLock(lock, true);
  const auto move = [&pack](const std::string& path) {
    // Appended first, so a listing that can't be packed isn't lost. The removal is immediate and,
    // unlike that in Delete(), no job brings the file back.
    pack.Append(path);
    axo_file::RemoveFile(path);
  };
  Walk(move);
  WalkFailed(move);
}

void Backup::Delete() {
  axo_file::Lock lock;
  DoLock(lock, true);
  new axo_job::RemoveFile(directory_);
}

void Backup::MarkForDelete() {
  axo_file::Lock lock;
  DoLock(lock, true);
  // From here on Exists() denies the backup, and only the constructor with `deleted` finds it.
  // This object still holds the old path.
  new axo_job::MoveFile(directory_, ToDeletePath());
}

}  // namespace backup_engine::backup_system
