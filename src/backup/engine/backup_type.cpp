#include <backup/engine/backup_type.h>
#include <backup/engine/helper.h>
#include <backup/engine/plan.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <ctime>
#include <vector>

namespace backup_engine::backup_type {

namespace {

const axo_log::Module logger("backup", "backup");

using backup_system::Backup;
using backup_system::Data;
using Backups = FileBases<Backup>;

const char None[] = "none";

// The order in which folders are walked: a folder, what is in it, then its neighbours. So "a/x" comes before "a.b".
int Compare(const std::string& a, const std::string& b) {
  const auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin(), b.end());
  if (x == a.end() || y == b.end()) return int(x != a.end()) - int(y != b.end());
  const auto rank = [](char c) { return c == '/' ? 0 : int(static_cast<unsigned char>(c)); };
  return rank(*x) - rank(*y);
}

// A listing in the order of the walk. One that was made by several walks is sorted in memory.
class Sorted {
 public:
  explicit Sorted(const ReadListing& listing) : listing_(listing) {
    std::string last;
    for (auto record = listing.First(); !(record == ListRecord()) && in_order_; record = listing.Next()) {
      in_order_ = Compare(last, record.name()) <= 0;
      last = record.name();
    }
    if (in_order_) {
      record_ = listing.First();
      return;
    }
    for (auto record = listing.First(); !(record == ListRecord()); record = listing.Next()) records_.push_back(record);
    std::stable_sort(records_.begin(), records_.end(),
                     [](const ListRecord& a, const ListRecord& b) { return Compare(a.name(), b.name()) < 0; });
    record_ = records_.front();
  }

  explicit operator bool() const { return !(record_ == ListRecord()); }
  const ListRecord& operator*() const { return record_; }
  const ListRecord* operator->() const { return &record_; }

  /// To the next name: one that stands there twice counts once.
  void Step() {
    const std::string name = record_.name();
    do {
      record_ = in_order_ ? listing_.Next() : ++at_ < records_.size() ? records_[at_] : ListRecord();
    } while (*this && record_.name() == name);
  }

 private:
  ReadListing listing_;
  bool in_order_ = true;
  std::vector<ListRecord> records_;
  std::size_t at_ = 0;
  ListRecord record_;
};

bool IsSame(const ListRecord& a, const ListRecord& b) {
  return a.attrs() == b.attrs() && a.date() == b.date() && a.size() == b.size() && a.type() == b.type();
}

// Whether a file was changed after that time, whatever its date says: "cp -p", "rsync -t" and npm put a new one in the
// place of the old with the same date, and perhaps size.
bool IsTouched(const std::string& path, std::int64_t walked) {
  struct stat info;
  // What changed later than now comes from a clock that was wrong.
  return walked && lstat(path.c_str(), &info) == 0 && info.st_ctime >= walked && info.st_ctime <= time(nullptr);
}

bool IsIn(const StringList& folders, const std::string& name) {
  return std::any_of(folders.begin(), folders.end(), [&name](const std::string& folder) {
    return name == folder || name.starts_with(helper::BackSlashed(folder));
  });
}

// How an item's folders are compared.
struct Folders {
  StringList all;           // if given: what lay elsewhere, such as the last dump, is none of this backup's business
  StringList whole;         // always saved as they are
  StringList unread;        // could not be looked into: all in there is as it was
  std::int64_t walked = 0;  // when the base's files were looked at, if known
};

void CompareListings(const ReadListing& base_listing, const ReadListing& current_listing, const Folders& folders,
                     WriteListing* out) {
  const auto add = [out](ListRecord record, const char* state) {
    record.set_state(state);
    out->Add(record);
  };
  Sorted base(base_listing), current(current_listing);
  while (base || current) {
    const int order = !base ? 1 : !current ? -1 : Compare(base->name(), current->name());
    if (order < 0) {
      if (folders.all.empty() || IsIn(folders.all, base->name()))
        add(*base, base->state() != "del" && IsIn(folders.unread, base->name()) ? "old" : "del");
    } else if (order > 0 || base->state() == "del" || IsIn(folders.whole, current->name())) {
      add(*current, "new");
    } else {
      add(*current, IsSame(*base, *current) && !IsTouched(current->name(), folders.walked) ? "old" : "mod");
    }
    if (order <= 0) base.Step();
    if (order >= 0) current.Step();
  }
}

std::string Newest(const std::string& plan, const std::string& type, const std::string& date) {
  const std::string now = backup_system::Datetime2Backupid(axo_date::DateTime());
  std::string best, best_time;
  for (const Backup& backup : Backups()) {
    // After a night with the clock ahead all others would build on that one, and no full backup would be due.
    if (date.empty() && backup.id() > now) continue;
    // A date asks for the base of a backup that somebody else may have made as well.
    if (date.empty() ? !backup.IsOf(plan) : backup.Plan() != plan) continue;
    if (!type.empty() && backup.type() != type) continue;
    const std::string time = backup.AsDateTime().AsDateTime();
    if (!date.empty() && time >= date) continue;
    if (!best.empty() && time <= best_time) continue;
    best = backup.id();
    best_time = time;
  }
  return best;
}

}  // namespace

void RemoveUnmodified(const ReadListing& base, const ReadListing& current, WriteListing* out) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  CompareListings(base, current, {}, out);
}

bool hasFullBackup(const std::string& plan) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  return !Newest(plan, "full", "").empty();
}

std::string GetLastBackup(const std::string& plan, const std::string& type, const std::string& date) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  return Newest(plan, type, date.empty() ? date : axo_date::DateTime(date).AsDateTime());
}

std::string GetLastFullBackup(const std::string& plan, const std::string& date) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  return GetLastBackup(plan, "full", date);
}

const BackupTypeBase::Base* BackupTypeBase::Find(const std::string& id) {
  if (const auto known = bases_.find(id); known != bases_.end()) return &known->second;
  if (id.empty() || !Backup::Exists(id)) return nullptr;
  Base& base = bases_.emplace(id, Base{Backup(id, false), {}}).first->second;
  for (const auto& item : base.backup.GetCachedData(backup_system::SuperAuth()))
    if (!item.get("archive").empty() && !item.GetStoragesList().empty()) base.items.emplace(item.Id(), item);
  return &base;
}

bool BackupTypeBase::LiesOnAll(const std::string& item, const std::string& backup, const StringSet& storages) {
  StringSet seen;
  for (std::string id = backup; seen.insert(id).second;) {
    const Base* base = Find(id);
    const auto found = base ? base->items.find(item) : decltype(base->items.end())();
    if (!base || found == base->items.end()) return false;
    const auto has = str::Split<StringSet>(found->second.get("storages"), ",");
    if (!std::includes(has.begin(), has.end(), storages.begin(), storages.end())) return false;
    id = found->second.BuildsOn();
    if (id.empty() || id == Data::Whole) return true;
  }
  return false;
}

std::optional<DataListing<Data>> BackupTypeBase::Before(const std::string& item, const std::string& base,
                                                        const StringSet& storages) {
  // One that failed that night, or whose archive is lost, is compared with the last good one.
  StringSet seen;
  for (std::string id = base; seen.insert(id).second;) {
    const Base* at = Find(id);
    if (!at) break;
    if (LiesOnAll(item, id, storages)) return at->backup.FindListing(at->items.at(item).get("archive"));
    if (at->backup.type() == "full") break;
    id = at->backup.Parent();
  }
  return {};
}

std::string BackupTypeBase::ListingBefore(const std::string& item, const std::string& base, const StringSet& storages) {
  const auto before = Before(item, base, storages);
  return before ? before->path : None;
}

void BackupTypeBase::Filter(DataListing<backup_system::Data>& listing, const std::string&, const std::string& base,
                            const StringList& unread) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string known = listing.data.get("before");
  listing.data.drop("before");
  listing.data.set("builds_on", Data::Whole);
  if (known == None) return;
  const auto before =
      axo_file::Exists(known) ? std::make_optional<DataListing<Data>>(known) : Before(listing.data.Id(), base, {});
  if (!before) return;
  listing.data.set("builds_on", before->data.BackupId());
  Folders folders{{}, {}, unread, str::Int64(before->data.get("walked"))};
  for (const auto& part : listing.data.parts()) {
    const std::string path = part.get("basepath");
    if (path.empty()) continue;
    folders.all.push_back(path);
    if (part.IsFull()) folders.whole.push_back(path);
  }
  WriteListing marked;
  CompareListings(before->listing, listing.listing, folders, &marked);
  listing.set_listing(marked);
}

bool BackupTypeBase::ShouldDoFullBackup(const std::string& plan_id) const {
  const Plan plan(plan_id);
  const axo_date::DateTime now;
  const std::string last = GetLastFullBackup(plan_id, "");
  if (last.empty()) return true;
  const axo_date::DateTime full = Backup(last, false).AsDateTime();
  const bool today = full.AsDate() == now.AsDate();
  axo_date::DateTime due = full;
  if (plan.get("full_period") == "monthly") {
    due.AddMonth(1);
    return (!today && now.day() == str::Int(plan.get("full_monthday"))) || due <= now;
  }
  if (plan.get("full_period") == "weekly") {
    const std::string day = plan.get("full_weekday");
    due.AddDays(7);
    return (!today && !day.empty() && now.weekday() == day.back() - '0') || due <= now;
  }
  return false;
}

void BackupTypeBase::ParentDependencies(const std::string& id, StringList* list) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  StringSet seen;
  for (std::string at = id; !at.empty();) {
    list->push_front(at);
    if (!seen.insert(at).second || !Backup::Exists(at)) throw EBackup("no_parent_backup", at);
    const Backup backup(at, false);
    if (backup.type() == "full") return;
    at = backup.Parent();
  }
}

void IncrementalBackup::ChildDependencies(const std::string& id, StringList* list) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  std::vector<std::pair<std::string, std::string>> parents;  // read once: each one is a file
  for (const Backup& backup : Backups()) parents.emplace_back(backup.id(), backup.Parent());
  StringVector open{id};
  for (StringSet seen; !open.empty();) {
    const std::string at = open.back();
    open.pop_back();
    if (!seen.insert(at).second) continue;
    list->push_back(at);
    for (auto backup = parents.rbegin(); backup != parents.rend(); ++backup)
      if (backup->second == at) open.push_back(backup->first);
  }
}

std::string IncrementalBackup::GetBaseBackup(const std::string& plan, const std::string& date) const {
  return GetLastBackup(plan, "", date);
}

void DifferentialBackup::ChildDependencies(const std::string& id, StringList* list) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  list->push_back(id);
  if (Backup(id, false).type() != "full") return;
  for (const Backup& backup : Backups())
    if (backup.Parent() == id) list->push_back(backup.id());
}

std::string DifferentialBackup::GetBaseBackup(const std::string& plan, const std::string& date) const {
  return GetLastFullBackup(plan, date);
}

}  // namespace backup_engine::backup_type
