/*
 * Caches records per table on two levels: one revision for each transaction on top of a common one
 * for all threads. Find looks at the transaction's own records and then at the common ones, as far
 * as they are no newer than the version noted when the transaction's revision was made. Add keeps
 * what was read or posted, and MergeChanges moves it into the common revision at commit under a
 * new version number. Where records were dropped, overflow and lost_ keep a missing entry from
 * being taken for an unchanged one. Access to the common revision goes through its lock.
 */
#include "libaxo/db/revision.h"

#include <utility>

#include "libaxo/axolog.h"
#include "libaxo/axothread_state.h"

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

}  // namespace

const TableInfo::Entry* TableInfo::Find(const std::string& key) const {
  const auto found = records_.find(key);
  return found == records_.end() ? nullptr : &found->second;
}

void TableInfo::Put(RecordPtr record, RecordPtr base) {
  const auto held = records_.find(record->key);
  if (held != records_.end()) {
    AXO_DEBUG(logger, "Version %s %d, %d", record->key.c_str(), record->version, held->second.record->version);
    // What this thread wrote stays marked as such, also when it is read again.
    if (held->second.record->version == 0) record->version = 0;
    held->second.record = std::move(record);
    // Splicing moves the list node itself, so the stored `place` stays valid.
    recent_.splice(recent_.begin(), recent_, held->second.place);
    return;
  }
  MakeRoom();
  const auto added = records_.try_emplace(record->key).first;
  // The list points at the key inside the map. Map nodes don't move, so the pointer holds until
  // the entry is erased.
  recent_.push_front(&added->first);
  added->second = {std::move(record), std::move(base), recent_.begin()};
}

void TableInfo::Take(Records& from, Records::iterator entry) {
  // An entry under the same key would make the insert below fail.
  Drop(entry->first);
  MakeRoom();
  // The node moves over whole, key included, but its `place` still belongs to the other list and
  // has to be set anew.
  const auto taken = records_.insert(from.extract(entry)).position;
  recent_.push_front(&taken->first);
  taken->second.place = recent_.begin();
  taken->second.base.reset();
}

void TableInfo::Drop(const std::string& key) {
  const auto held = records_.find(key);
  if (held == records_.end()) return;
  recent_.erase(held->second.place);
  records_.erase(held);
}

void TableInfo::Clear() {
  recent_.clear();
  records_.clear();
  // An empty table would otherwise look unchanged, and Find would go on serving the common
  // records.
  overflow_ = true;
  AXO_DEBUG(logger, "Set overflow after clear");
}

void TableInfo::MakeRoom() {
  // With a limit of 3 and three records held, the oldest goes and the new one becomes the third
  // again.
  if (records_.size() < limit_) return;
  AXO_DEBUG(logger, "Cache overflow, drop one");
  overflow_ = true;
  if (!recent_.empty()) Drop(std::string(*recent_.back()));
}

Cache::Revision::Revision(Revision* common) : common_(common), limit_(common->limit_) {
  const axo_thread::LockRead lock(common->lock_);
  version_ = common->version_;
}

Cache::Revision::~Revision() = default;

int Cache::Revision::version() {
  const axo_thread::LockRead lock(lock_);
  return version_;
}

TableInfo& Cache::Revision::GetInfo(size_t table) {
  if (table >= tables_.size()) tables_.resize(table + 1);
  if (!tables_[table]) tables_[table] = std::make_unique<TableInfo>(limit_);
  // The tables are held by pointer, so this reference survives when the vector grows for another
  // table.
  return *tables_[table];
}

bool Cache::Revision::Find(size_t table, const std::string& key, RecordPtr& record) {
  const auto& own = GetInfo(table);
  AXO_LOG(logger, TRACE, "%s index = %zu, key = '%s', cache size = %zu", "Find", table, key.c_str(),
          own.records().size());
  const auto take = [&record](const TableInfo::Entry& entry) {
    record = entry.record->Exists() ? entry.record : nullptr;
    return true;
  };
  if (const auto held = own.Find(key)) return take(*held);
  // After an overflow this thread may have changed the record and dropped it again, so the common
  // one can't stand in for it and the database must be asked.
  if (own.overflow() || !common_) return false;
  const axo_thread::LockRead lock(common_->lock_);
  // Looks without GetInfo, which would create the table: that is a change, and only a read lock is
  // held here.
  if (table >= common_->tables_.size() || !common_->tables_[table]) return false;
  const auto held = common_->tables_[table]->Find(key);
  // Later commits are not for this transaction.
  return held && held->record->version <= version_ && take(*held);
}

RecordPtr Cache::Revision::Lookup(size_t table, size_t column, const std::string& text) {
  for (const auto& [key, entry] : GetInfo(table).records()) {
    // Markers of absence have no values, and the check of the size passes over them.
    if (column < entry.record->values.size() && entry.record->values[column].text == text) return entry.record;
  }
  return nullptr;
}

bool Cache::Revision::Add(size_t table, RecordPtr record) {
  AXO_LOG(logger, TRACE, "%s %p:%zu '%s'", "Add", static_cast<void*>(this), table, record->key.c_str());
  auto& own = GetInfo(table);
  const RecordPtr old = record->old;
  if (!old) {
    own.Put(std::move(record), nullptr);
    return false;
  }
  AXO_DEBUG(logger, "Old key '%s'", old->key.c_str());
  const auto held = own.Find(old->key);
  // If the key isn't held, the old record came from the common revision and nothing has changed it
  // here, unless records were dropped or forgotten. Then it can't be told, and the answer is yes.
  const bool changed = held ? held->record != old : own.overflow() || forgot_;
  // Whoever posts one record again and again must not drag all its former values along. Besides the record, this
  // function and the cache, somebody else may still look at the old one.
  const long own_uses = held && held->record == old ? 3 : 2;
  if (old->old && old.use_count() == own_uses) old->old.reset();
  if (old->key == record->key) {
    own.Put(std::move(record), old);
  } else {
    // When a key goes from 7 to 8, 7 is marked as deleted by this transaction, and 8 is entered as
    // a record of its own.
    own.Put(Absent(old->key, 0), old);
    own.Put(std::move(record), nullptr);
  }
  return changed;
}

void Cache::Revision::Forget() {
  tables_.clear();
  // Objects may still hold records that were read before. Add now reports these as changed, so
  // that Post reads them again.
  forgot_ = true;
}

void Cache::Revision::MergeChanges(Revision& thread) noexcept {
  const axo_thread::LockWrite lock(lock_);
  const int previous = version_++;
  try {
    if (tables_.size() < thread.tables_.size()) tables_.resize(thread.tables_.size());
    if (lost_.size() < tables_.size()) lost_.resize(tables_.size());
    for (size_t table = 0; table < thread.tables_.size(); ++table) {
      if (thread.tables_[table]) Merge(table, *thread.tables_[table], thread.version_, previous);
    }
  } catch (const std::exception& e) {
    // Half a merge would be a lie: begin anew with an empty cache that no older transaction may fill.
    AXO_LOG(logger, ERROR, "Records of a commit are not cached: %s", e.what());
    tables_.clear();
    lost_.assign(lost_.size(), version_);
  }
}

void Cache::Revision::Merge(size_t table, TableInfo& changes, int snapshot, int previous) {
  AXO_DEBUG(logger, "Merge table '%zu'", table);
  if (changes.overflow() || (tables_[table] && tables_[table]->overflow())) {
    AXO_DEBUG(logger, "Overflow detected. Flush both caches");
    tables_[table].reset();
    lost_[table] = version_;
    return;
  }
  auto& common = GetInfo(table);
  // Taken before the loop, which may set lost_ to the new version. Compared with that, the
  // remaining records would all seem outdated.
  const int lost = lost_[table];
  auto records = changes.Release();
  for (auto next = records.begin(); next != records.end();) {
    // The iterator moves on first, because Take pulls the node out of the map.
    const auto entry = next++;
    const auto& record = entry->second.record;
    // Others have committed since this transaction began. A record is still good when the common one is the one that it
    // came from, or when nobody can have changed it.
    if (snapshot != previous) {
      const auto held = common.Find(entry->first);
      // With a snapshot of 4 and a previous version of 6, a key that isn't in the common table is
      // refused if a record was lost in version 5, but accepted if the last loss was in 3.
      if (held ? held->record != entry->second.base : snapshot < lost) {
        if (record->version != 0) continue;  // only read: what the others left is newer
        AXO_DEBUG(logger, "Drop '%s' both changed", entry->first.c_str());
        common.Drop(entry->first);
        lost_[table] = version_;
        continue;
      }
    }
    record->old.reset();
    // Transactions with an older snapshot pass over the record because of this number.
    record->version = version_;
    common.Take(records, entry);
  }
  // Making room has dropped common records, perhaps changed ones. The next merge of this table
  // finds the overflow and empties it.
  if (common.overflow()) lost_[table] = version_;
}

void Cache::Revision::Free(void* revision) {
  // Takes ownership, so the revision is deleted on every way out. Null is allowed.
  const std::unique_ptr<Revision> left(static_cast<Revision*>(revision));
  if (!left || left->finished_) return;
  const axo_thread::NoFail no_fail;
  try {
    axo_err::Fault("Thread finished without calling commit or rollback for DB connection");
  } catch (const axo_err::AssertError&) {
    // It is in the log; the connection's owner rolls the transaction back.
  }
}

}  // namespace axo_db
