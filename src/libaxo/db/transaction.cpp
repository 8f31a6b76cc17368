#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread_state.h>
#include <libaxo/db/cache_impl.h>

#include <utility>

// Where a thread's transaction begins and ends.
namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

// The caches whose transactions this thread has begun and its jobs are to end, in that order.
thread_local std::vector<Cache*> open_caches;

bool Close(Cache* cache) {
  return std::erase(open_caches, cache) != 0;
}

// Ends the transaction together with the thread's other changes.
class CacheJob : public axo_job::SafeJob {
 public:
  explicit CacheJob(Cache* cache) : cache_(cache) {}

 protected:
  void onCommit() override {
    if (Close(cache_)) cache_->Commit();
  }
  void onRollback() override {
    if (Close(cache_)) cache_->Rollback();
  }

 private:
  Cache* cache_;
};

}  // namespace

Cache::~Cache() {
  Close(this);
  if (!impl_->revision.Get()) return;
  try {
    Rollback();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "A database is closed with an open transaction: %s", e.what());
  }
}

Cache::Revision* Cache::GetRevision() {
  if (const auto open = impl_->revision.Get()) return static_cast<Revision*>(open);
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // First what is known, then the transaction: the database may then show more than the cache, never less.
  auto revision = std::make_unique<Revision>(&impl_->common);
  auto& connection = *GetConnection();
  try {
    connection.Begin();
  } catch (...) {
    impl_->connections.FreeConnection();
    throw;
  }
  const auto opened = revision.release();
  impl_->revision.Set(opened);
  try {
    onBeginTransaction();
  } catch (...) {
    Rollback();
    throw;
  }
  return opened;
}

void Cache::EndRevision(Revision* revision) {
  revision->set_commited();
  impl_->revision.Set(nullptr);
  delete revision;
}

void Cache::Commit() {
  const auto revision = static_cast<Revision*>(impl_->revision.Get());
  if (!revision) return;
  const axo_thread::NoFail no_fail;  // between the database and the cache there is no stopping
  std::vector<std::string> rebuild;
  {
    const axo_thread::SafeSection section(impl_->commit);
    try {
      GetConnection()->Commit();
    } catch (...) {
      EndRevision(revision);
      impl_->connections.FreeConnection();
      throw;
    }
    impl_->common.MergeChanges(*revision);
    for (const auto& [table, fingerprint] : revision->tables_made) impl_->fingerprints.Set(table, fingerprint);
    EndRevision(revision);
    impl_->connections.FreeConnection();
    rebuild.swap(impl_->rebuild);
  }
  // The changes stand: what fails from here on is not the caller's failure.
  try {
    WithFingerprints([](auto& all) { all.Save(); });
    for (const auto& table : rebuild) TableByName(table)->RebuildGlobalIndex();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Committed, but not all that follows was done: %s", e.what());
  }
}

void Cache::Rollback() {
  const auto revision = static_cast<Revision*>(impl_->revision.Get());
  if (!revision) return;
  const axo_thread::NoFail no_fail;
  EndRevision(revision);
  try {
    GetConnection()->Rollback();
  } catch (...) {
    impl_->connections.FreeConnection();
    throw;
  }
  impl_->connections.FreeConnection();
}

int Cache::Snapshot() {
  return GetRevision()->version();
}
int Cache::LastCommit() const {
  return impl_->common.version();
}

// SQL in the thread's transaction.

Connection* Cache::GetConnection() {
  return impl_->connections.GetConnection();
}
Connection& Cache::Begun() {
  GetRevision();
  return *GetConnection();
}
QueryPtr Cache::Query(const std::string& sql) {
  Connection& connection = Begun();
  const bool reads = !connection.InTransaction();
  auto result = connection.Query(sql);
  if (reads && connection.InTransaction()) SeeOthersChanges();
  return result;
}
// The database's lock has come, maybe after others have had it.
void Cache::SeeOthersChanges() {
  if (params().type != "sqlite") return;  // on servers this is only the first question
  const axo_thread::SafeSection section(impl_->commit);  // what they have committed is in the common records, too
  if (auto& revision = *GetRevision(); revision.version() != LastCommit()) revision.Forget();
}
std::string Cache::EscapeValue(const std::string& value) {
  return Begun().EscapeValue(value);
}
std::string Cache::ForUpdate(const std::string& select) {
  return Begun().ForUpdate(select);
}
std::string Cache::ConcatValues(const std::string& first, const std::string& second, const std::string& separator) {
  return Begun().ConcatValues(first, second, separator);
}
Stmt Cache::Prepare(const std::string& sql) {
  return Stmt(&impl_->connections, sql);
}

// What other tables held of changed rows.

const std::multimap<std::string, Cache::RevReference>& Cache::GetReferenceList() const {
  return impl_->references;
}

void Cache::ClearCache(const std::string& table, ClearReason reason) {
  ClearTable(table);
  std::set<std::string> visited;
  CheckClearRefs(table, visited, reason);
}

bool Cache::ClearTable(const std::string& table) {
  const auto known = impl_->tables.find(table);
  if (known == impl_->tables.end()) return false;
  GetRevision()->Clear(impl_->pools.at(known->second).number);
  return true;
}

void Cache::CheckClearRefs(const std::string& table, std::set<std::string>& visited, ClearReason reason) {
  if (reason == ClearReason::Changed || !visited.insert(table).second) return;
  const auto [begin, end] = impl_->references.equal_range(table);
  for (auto it = begin; it != end; ++it) {
    const auto& reference = it->second;
    const bool deleted = reason == ClearReason::Deleted;
    const auto kind = deleted ? reference.on_delete : reference.on_update;
    if (kind <= ReferenceType::Refuse || !ClearTable(reference.table)) continue;
    const bool cascades = kind == ReferenceType::Cascade;
    if (deleted ? cascades || reference.in_key : cascades && reference.in_key) {
      CheckClearRefs(reference.table, visited, reason);
    }
  }
}

void JobCache::onBeginTransaction() {
  new CacheJob(this);
  Close(this);
  open_caches.push_back(this);
}

void CommitDatabases() {
  while (!open_caches.empty()) {
    const auto cache = open_caches.front();
    Close(cache);
    cache->Commit();
  }
}

}  // namespace axo_db
