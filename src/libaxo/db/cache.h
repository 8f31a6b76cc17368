#pragma once
#include <libaxo/db/table.h>
#include <libaxo/db/tconnection.h>

#include <cstddef>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <typeinfo>
#include <vector>

namespace axo_db {

/// What was done to the rows of a table.
enum class ClearReason : int {
  Changed = 0,  // other columns than the key
  Updated = 1,  // keys too
  Deleted = 2,
};

/// One database for all threads of the process: its tables, and the records that were read lately.
///
/// A thread's first use begins its transaction. Until Commit or Rollback the thread works on records of its own; others
/// see its changes after the Commit, and a thread that began before it doesn't see them at all, unless it reads the
/// database. On SQLite it does so from its own first change or lock on: what it finds then is as others have left it. A
/// thread must end what it began.
class Cache {
 public:
  /// `limit`: how many records of one table are kept, in common and for each thread.
  Cache(const ConnectionParams& params, size_t limit);
  virtual ~Cache();
  Cache(const Cache&) = delete;

  ConnectionParams& params();

  // -- Tables. They are registered while modules load, before other threads use the cache.

  /// Makes a table class known and brings its table in the database in line with it.
  template <class T>
  void Register() {
    Register(typeid(T).name(), &Create<T>);
  }
  /// A table object without a current record. It goes back to the cache with its last pointer.
  template <class T>
  std::shared_ptr<T> Get() {
    CustomTable* table = Get(typeid(T).name());
    return std::shared_ptr<T>(static_cast<T*>(table), &Deleter);
  }
  /// The same, on the record with that key. Throws axo_err::Missed.
  template <class T>
  std::shared_ptr<T> Get(const std::string& key) {
    auto table = Get<T>();
    table->Assert(key);
    return table;
  }

  using CustomTablePtr = std::shared_ptr<CustomTable>;
  /// By the table's name in the database.
  CustomTablePtr TableByName(const std::string& name);
  /// Appends the names of all tables.
  void GetTableList(std::vector<std::string>& names) const;

  // The same with names and factories in place of types. What Get(name) hands out must go to Put.
  using Fabric = CustomTable* (*)(Cache* cache, size_t number);
  void Register(const std::string& name, Fabric fabric);
  CustomTable* Get(const std::string& name);
  static void Put(CustomTable* table);
  static void Deleter(CustomTable* table) { Put(table); }
  template <class T>
  static CustomTable* Create(Cache* cache, size_t number) {
    auto table = std::make_unique<T>();
    cache->InitTable(table.get(), number, table.get());
    return table.release();
  }
  /// Binds a new object to the cache and adds the columns of etc/sql/[LABEL.]TABLE.addon/. Factories end with it.
  CustomTable* InitTable(CustomTable* table, size_t number, void* self);
  /// Adds the columns that the files of a directory describe.
  void AddonFields(CustomTable* table, const std::string& directory);
  /// Has the driver create or alter a table whose description changed since the last time; true when it was created.
  bool FixTable(Connection* connection, const TableDesc& desc);

  // -- SQL in the thread's transaction. After changing rows with it, call ClearCache. Values stand in place of "?"
  // marks, as Connection says; a wrong number of them throws.

  QueryPtr Query(const std::string& sql);
  template <class... Args>
  requires(sizeof...(Args) > 0) QueryPtr Query(const std::string& sql, const Args&... args) {
    return Query(Sql(sql, args...));
  }
  /// The first column of all rows.
  template <class List = StringVector, class... Args>
  List Column(const std::string& sql, const Args&... args) {
    List values;
    for (const auto rows = Query(sql, args...); !rows->Eof(); rows->Next()) values.insert(values.end(), rows->Str());
    return values;
  }
  /// A condition or other SQL with its values, to be put together with more.
  template <class... Args>
  std::string Sql(const std::string& sql, const Args&... args) {
    return Begun().Sql(sql, args...);
  }
  /// The value as a literal with its quotes.
  std::string EscapeValue(const std::string& value);
  std::string ForUpdate(const std::string& select);
  /// An SQL expression that joins two others with a text between them.
  std::string ConcatValues(const std::string& first, const std::string& second, const std::string& separator);
  /// A statement that runs in the thread's transaction if there is one, and begins none.
  Stmt Prepare(const std::string& sql);
  /// The thread's connection; begins no transaction.
  Connection* GetConnection();

  /// Forgets the records of a table whose rows were changed with SQL, and what tables that refer to it hold.
  void ClearCache(const std::string& table, ClearReason reason = ClearReason::Changed);

  // -- The transaction.

  /// Throws when the database refuses; everything since the first use is undone then.
  void Commit();
  void Rollback();

  // For those who keep what they have read in common for all threads: commits are counted. What a transaction reads is
  // as new as the commit of its Snapshot() or newer, and may miss what came later.
  int Snapshot();
  int LastCommit() const;

  /// Starts RebuildGlobalIndex of every table.
  void RebuildGlobalIndex();

  // -- For the layer itself.

  class Revision;
  struct RevReference {
    std::string table;  // that refers
    std::string column;
    bool in_key = false;
    ReferenceType on_update = ReferenceType::None;
    ReferenceType on_delete = ReferenceType::None;
  };
  /// By the name of the table referred to.
  const std::multimap<std::string, RevReference>& GetReferenceList() const;
  void CheckClearRefs(const std::string& table, std::set<std::string>& visited, ClearReason reason);
  /// The thread's own records; begins the transaction.
  Revision* GetRevision();
  std::shared_ptr<IncCounter> GetCounterPtr(const std::string& table, const std::string& column);

 protected:
  /// A thread has begun a transaction.
  virtual void onBeginTransaction() {}

 private:
  friend class CustomTable;
  Connection* ConnectionForFix(Connection* connection);
  template <class F>
  auto WithFingerprints(F use);
  void EndRevision(Revision* revision);
  void SeeOthersChanges();
  Connection& Begun();
  bool ClearTable(const std::string& table);

  struct Impl;
  std::unique_ptr<Impl> impl_;
};

/// A cache whose transactions end with the thread's jobs: axo_job::Commit and axo_job::Rollback.
///
/// A job can't report a failure. So whoever answers for a unit of work calls CommitDatabases() first:
///
///   try {
///     Work();
///     axo_db::CommitDatabases();
///     axo_job::Commit();
///   } catch (...) {
///     axo_job::Rollback();
///     throw;
///   }
class JobCache : public Cache {
 public:
  using Cache::Cache;

 protected:
  void onBeginTransaction() override;
};

/// Commits the thread's transactions of every JobCache, in the order in which they began. Throws what the first failing
/// database says: its changes are undone, and the later ones still wait for Commit or Rollback.
void CommitDatabases();

}  // namespace axo_db
