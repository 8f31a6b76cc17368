#include <backup/engine/backup.h>
#include <backup/engine/backup_type.h>
#include <backup/engine/helper.h>
#include <backup/engine/pending.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage.h>
#include <backup/engine/tmpdir.h>
#include <backup/runner/panel.h>
#include <backup/runner/restore.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axothread_state.h>
#include <storage/coming_back.h>

#include <algorithm>
#include <ctime>
#include <map>
#include <vector>

namespace backup_runner {

namespace {

using namespace backup_engine;
using backup_system::Data;
using Record = backup_system::Backup;
using Listing = DataListing<Data>;

const axo_log::Module logger("backuprun", "core");
const axo_file::Attrs Closed(0700);
const std::string ClaimName = "claim";

// Who wants that folder of a storage. The server there may have put something of its own into it.
StringSet ClaimsIn(const Storage& storage, const std::string& folder) {
  StringList names;
  storage.Listing(folder + "/", names);
  names.remove_if([](const std::string& name) { return !name.starts_with(ClaimName); });
  return {names.begin(), names.end()};
}

// Beside a backup's listings as long as it is being made, locked by its runner.
std::string MarkOf(const std::string& id) {
  return axo_file::ConcatPath(Record::SDir(), Record::Prefix() + id, "unfinished");
}

// A run that was killed has left a part of a backup, which must not pass for a good one.
void DropUnfinished() {
  StringVector ids;
  for (axo_file::Dir dir(Record::SDir(), axo_file::IgnoreMissed); dir.Read();)
    if (const std::string id = dir.name().substr(std::min(dir.name().size(), Record::Prefix().size()));
        Record::Exists(id) && axo_file::Exists(MarkOf(id)))
      ids.push_back(id);
  for (const auto& id : ids) {
    axo_file::Lock lock;
    if (!lock.TryLock(MarkOf(id), true)) continue;
    AXO_LOG(logger, WARNING, "Backup '%s' was interrupted and is removed", id.c_str());
    // Another server may have a backup of that name on the others.
    if (const std::string claimed = lock.Read(); !claimed.empty()) pending::Delete(id, Storages(claimed));
    axo_file::Remove(axo_file::SplitPath(MarkOf(id)).first);  // whatever becomes of this run
  }
}

class BackupRun {
 public:
  BackupRun(const Run& run, const std::string& plan) : run_(run), plan_(plan), storages_(plan_.get("storage")) {
    for (const Storage& storage : storages_) all_ += storage.id().empty() ? 0 : 1;
  }

  void Start();

 private:
  void ChooseId();
  bool Claim(const Storage& storage);
  bool ClaimAll();
  bool ClaimLate(const Storage& storage);
  std::string Claimed() const;
  std::string Base(const backup_type::BackupTypeBase& kind) const;
  void Prepare(std::list<Data>& items, backup_type::BackupTypeBase& kind);
  bool IsHalf(const Data& item);
  void SaveItem(Record& record, const std::string& key);
  void WriteNote();
  std::string Reachable();
  void CheckStorages(const std::string& tried, const Data& data);

  std::string WorkDir() const { return axo_file::ConcatPath(GetBackupTmpDir(), run_["plan"], id_); }

  const Run& run_;
  const Plan plan_;
  const Storages storages_;
  std::string id_, type_, parent_;
  std::size_t all_ = 0;
  std::map<std::string, time_t> down_;       // storages, and when they failed last
  StringMap claims_;                         // the others, and the file that keeps the backup's name there
  std::map<std::string, StringSet> stored_;  // what lay there before
  StringSet half_;                           // customers who were on their way here
  axo_file::Lock mark_;
  int patience_ = 10;
};

// False when another server has a backup of that name: two can share a storage, and cron starts them at the same
// second.
bool BackupRun::Claim(const Storage& storage) {
  const axo_file::Tmp claim(axo_file::ConcatPath(GetBackupTmpDir(), ClaimName));
  const std::string folder = Record::Prefix() + id_, name = folder + "/" + axo_file::Name(claim.path);
  StringList names;
  storage.Listing("/", names);
  if (std::find(names.begin(), names.end(), folder) != names.end()) {
    // Nobody would ever get a name at a place that the plan has twice.
    const StringSet others = ClaimsIn(storage, folder);
    if (std::ranges::any_of(claims_, [&](const auto& ours) { return others.contains(axo_file::Name(ours.second)); }))
      throw EBackup("no_storage_available", storage.get("name"));
    return false;
  }
  stored_[storage.id()] = StringSet(names.begin(), names.end());
  storage.Upload(claim.path, folder + "/");
  const std::size_t all = ClaimsIn(storage, folder).size();
  if (all == 0) throw EBackup("file_was_not_put", name);
  if (all == 1) claims_[storage.id()] = name;
  if (all > 1) storage.Remove(name);
  return all == 1;
}

bool BackupRun::ClaimAll() {
  claims_.clear();
  down_.clear();
  bool is_free = true, may_return = false;
  for (const Storage& storage : storages_) {
    try {
      is_free = Claim(storage);
    } catch (const axo_err::Error& e) {  // the others may be fine
      AXO_LOG(logger, WARNING, "Storage %s can't be claimed: %s", storage.id().c_str(), e.what());
      down_[storage.id()] = time(nullptr);
      may_return |= storage.get("type") != "local";
    }
    if (!is_free) break;
  }
  if (is_free && claims_.empty()) {
    // A server that restarts is back soon, and nobody would be saved this night.
    if (!may_return || patience_-- <= 0) {
      // One that is full takes not even the name of a backup.
      const auto kind = Singleton<backup_type::Types>::Instance().Create(plan_.get("backup_type"));
      const std::string refused = kind->ShouldDoFullBackup(plan_.id()) ? id_ : "";
      InternalCall("backup.deleteold", StringMap{{"elid", plan_.id()}, {"sok", "ok"}, {"refused", refused}});
      throw EBackup("no_storage_available");
    }
    axo_proc::Sleep(30000);
    return false;
  }
  if (is_free) return true;
  for (const auto& [storage, name] : claims_) {
    try {
      Storage(storage).Remove(name);
    } catch (const axo_err::Error& e) {
      AXO_LOG(logger, WARNING, "A claim stays on storage %s: %s", storage.c_str(), e.what());
    }
  }
  return false;
}

// One that was down at the beginning. Another server may have used it meanwhile.
bool BackupRun::ClaimLate(const Storage& storage) {
  static const time_t day = 86400;
  try {
    if (!Claim(storage)) {
      down_[storage.id()] = time(nullptr) + day;
      return false;
    }
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, WARNING, "Storage %s can't be claimed: %s", storage.id().c_str(), e.what());
    down_[storage.id()] = time(nullptr);
    return false;
  }
  mark_.Write(Claimed());
  return true;
}

std::string BackupRun::Claimed() const {
  std::string ids;
  for (const auto& [storage, name] : claims_) str::inpl::Append(ids, storage, ",");
  return ids;
}

void BackupRun::ChooseId() {
  // No time ahead is taken: the order of the names is that of the backups.
  for (;; axo_proc::Sleep(1000)) {
    id_ = backup_system::Datetime2Backupid(axo_date::DateTime());
    if (Record::Exists(id_)) continue;
    if (ClaimAll()) return;
    axo_proc::Sleep(20 * str::Random<unsigned char>());  // or both servers would meet again
  }
}

// The newest backup that each storage has with all that it builds on: one that was down for a night could restore
// nothing from later ones. Nothing where a storage is new, or lacks even the full backup, as when its disk wasn't mounted
// then, or isn't now. One that is down now has to wait, or every night would be full.
std::string BackupRun::Base(const backup_type::BackupTypeBase& kind) const {
  StringList chain;
  try {
    kind.ParentDependencies(kind.GetBaseBackup(plan_.id(), ""), &chain);
  } catch (const EBackup& e) {
    AXO_LOG(logger, WARNING, "No backup can build on the last one: %s", e.what());
    return {};
  }
  const auto missing = std::ranges::find_if(chain, [this](const std::string& id) {
    const Record record(id, false);
    return std::ranges::any_of(claims_, [&](const auto& claim) {
      return !record.IsInStorage(claim.first) || !record.IsAmong(stored_.at(claim.first));
    });
  });
  return missing == chain.begin() ? "" : *std::prev(missing);
}

void BackupRun::Prepare(std::list<Data>& items, backup_type::BackupTypeBase& kind) {
  const std::string server = axo_net::GetHostName();
  const Data* before = nullptr;
  int index = 0;
  StringSet storages;
  for (const auto& [storage, name] : claims_) storages.insert(storage);
  for (Data& data : items) {
    data.set("plantype", plan_.get("backup_type"));
    data.set("backuptype", type_);
    data.set("parent", parent_);
    data.set("backupdate", id_);
    data.set("plan", plan_.id());
    data.set("server", server);
    if (!parent_.empty()) data.set("before", kind.ListingBefore(data.Id(), parent_, storages));
    data.set("state", "started");
    data.set("index", str::Str(long(index++)));
    if (before && before->type() == data.type() && before->name() == data.name()) data.set("after", before->partname());
    before = &data;
    data.SetDestinationPath(data.ConstructDestinationDir() + data.ConstructDestinationName());
  }
}

// One that doesn't answer costs a minute for each file that it is offered, and there are thousands. It is asked again
// some minutes later.
std::string BackupRun::Reachable() {
  static const time_t pause = 300;
  // A server that restarts is back soon. One that isn't fails what is left, and that quickly.
  for (; down_.size() == all_ && patience_ > 0; --patience_) {
    axo_proc::Sleep(30000);
    std::erase_if(down_, [](const auto& failed) { return Storage(failed.first).IsAvailable(); });
  }
  std::string ids;
  for (const Storage& storage : storages_) {
    const auto failed = down_.find(storage.id());
    if (failed != down_.end() && time(nullptr) - failed->second < pause) continue;
    if (!claims_.contains(storage.id()) && !ClaimLate(storage)) continue;
    down_.erase(storage.id());
    str::inpl::Append(ids, storage.id(), ",");
  }
  return ids;
}

void BackupRun::CheckStorages(const std::string& tried, const Data& data) {
  const StringList stored = data.GetStoragesList();
  for (const Storage& storage : Storages(tried)) {
    if (std::find(stored.begin(), stored.end(), storage.id()) != stored.end() || storage.IsAvailable()) continue;
    AXO_LOG(logger, WARNING, "Storage %s doesn't answer and is left out for a while", storage.id().c_str());
    down_[storage.id()] = time(nullptr);
  }
}

// Whether his customer is being restored or moved in: what has come so far must not pass for all that he has.
bool BackupRun::IsHalf(const Data& item) {
  const std::string customer = run_.build.machines ? "" : CustomerOf(item);
  if (!customer.empty() && backup2::IsComingBack(customer)) half_.insert(customer);
  return half_.contains(customer);
}

void BackupRun::SaveItem(Record& record, const std::string& key) {
  const std::string path = axo_file::ConcatPath(WorkDir(), listing::FilenameFromId(key));
  const bool is_half = IsHalf(Listing(path).data);
  const std::string storages = Reachable();
  const auto reply = is_half || storages.empty() ? axo_xml::Xml()
                                                 : Child(run_, {"--plan", run_["plan"], "--backup", id_, "--listkey",
                                                                key, "--storage", storages, "backupone"});
  Listing listing(path);
  const std::string state = listing.data.get("state");
  std::string error = is_half            ? Words(EBackup("half_here", CustomerOf(listing.data)))
                      : storages.empty() ? Words(EBackup("no_storage_available"))
                                         : ErrorOf(reply);
  if (error.empty() && (state != "done" || !reply.GetNode("/doc/ok"))) error = "Failed to finish '" + state + "' phase";
  listing.data.set("state", error.empty() ? "done" : "fail");
  if (!error.empty()) {
    AXO_LOG(logger, WARNING, "'%s' isn't saved: %s", key.c_str(), error.c_str());
    listing.data.set("error", helper::Message(error));
  }
  listing.Save();
  record.AddList(path);
  CheckStorages(storages, listing.data);
}

// What lets another server find the backup when this one is lost.
void BackupRun::WriteNote() {
  std::string lines;
  for (axo_file::Dir dir(WorkDir()); dir.Read();) {
    if (!listing::IsListingFilename(dir.name())) continue;
    const Data data = Listing(dir.FullName()).data;
    if (data.get("state") == "fail") continue;
    // An item without files has a listing alone, which is named without its ending.
    std::string line = data.get("archive").empty() ? data.get("destination") : data.get("archive");
    line += " - " + data.type();
    for (const auto& word : {data.name(), data.partname()}) str::inpl::Append(line, word, " ");
    str::inpl::Append(lines, str::Replace(line, "\n", " "), "\n");
  }
  if (lines.empty()) return;
  pending::Announce(helper::BackupName(plan_.id(), id_), lines);
}

void BackupRun::Start() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  ChooseId();
  bool is_empty = false;
  try {
    new axo_job::CreateDir(axo_file::ConcatPath(GetBackupTmpDir(), run_["plan"]), &Closed);
    new axo_job::CreateDir(WorkDir(), &Closed);
    auto items = run_.build.select(GetBackupListXml(true), plan_);
    for (const Data& item : items) IsHalf(item);  // the list lacks what hadn't come

    const std::string plan_type = plan_.get("backup_type");
    const auto kind = Singleton<backup_type::Types>::Instance().Create(plan_type);
    // When a full one is made, the others before it go: none is made before its time without need.
    if (!kind->ShouldDoFullBackup(plan_.id())) parent_ = Base(*kind);
    type_ = parent_.empty() ? "full" : plan_type;
    Prepare(items, *kind);

    StringVector keys;
    for (const Data& data : items) {
      keys.push_back(data.ConstructDestinationName());
      Listing listing(axo_file::ConcatPath(WorkDir(), listing::FilenameFromId(keys.back())));
      listing.data = data;
      listing.Save();
    }
    items.clear();

    Record record(id_, plan_.id(), plan_type, type_, parent_);
    mark_.DoLock(MarkOf(id_), true).Write(Claimed());
    for (const auto& key : keys) SaveItem(record, key);
    record.UpdateDataCache();
    is_empty = !record.IsExistOnAnyStorage();
    WriteNote();
    axo_file::Remove(MarkOf(id_));
  } catch (...) {
    const axo_thread::NoFail no_fail;
    pending::Delete(id_, Storages(Claimed()));
    throw;
  }
  // Whatever goes wrong from here on, the backup is good.
  axo_job::Commit();
  InternalCall("backup.finish", StringMap{{"backup", id_}, {"owner", run_["initiator"]}, {"sok", "ok"}});
  if (is_empty) pending::Delete(id_, Storages(Claimed()));  // the panel has forgotten it
}

}  // namespace

void Backup(const Run& run) {
  const std::string plan = CheckName(run["plan"]);
  DropUnfinished();
  pending::Retry();
  axo_job::Commit();  // what storages have been told stays so, whatever becomes of this run
  BackupRun backup(run, plan);
  try {
    backup.Start();
  } catch (const axo_err::Error&) {
    LeaveBanner("backup_error_" + plan, run["initiator"]);
    throw;
  }
  new axo_job::RemoveFile(axo_file::ConcatPath(GetBackupTmpDir(), plan));
}

}  // namespace backup_runner
