#pragma once
#include <libaxo/db/field.h>

#include <cstddef>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// Table classes. An object is a cursor: it holds one current record, or none, and belongs to one thread from the
/// moment when the cache hands it out until it is given back.
///
///   auto site = cache.Get<Site>();
///   site->Assert(id);                 // or Find, which returns false
///   site->Active = false;
///   site->Post();                     // stores what has changed
///
/// All of it happens in the thread's transaction; nothing here commits.
namespace axo_db {

class Cache;
class CustomTable;
struct TableData;
struct HistoryChink;
struct TablePool;

/// Sees what a thread does with records of all tables.
class Watcher {
 public:
  virtual ~Watcher() = default;
  /// It was found by its key, a column or a condition. Throws to keep it from the finder.
  virtual void Found(CustomTable& record) = 0;
  virtual void Stored(CustomTable& record) = 0;
};
/// From now on this one watches the calling thread, or nobody. Returns the one before.
Watcher* SetWatcher(Watcher* watcher);

class CustomTable {
 public:
  explicit CustomTable(const std::string& name);
  CustomTable(const CustomTable&) = delete;
  CustomTable& operator=(const CustomTable&) = delete;
  virtual ~CustomTable();

  // -- What a table class may decide.

  /// Whether Post writes this column's change into the history.
  virtual bool SaveHistory(const TableDesc::Field&) { return true; }
  /// Starts a new record with every column at its default.
  virtual void New();
  /// Whether a caller of that access level may reach the record with that key.
  virtual bool CheckAccess(int /*level*/, const std::string& /*key*/) { return true; }
  /// Fills a table that was made: runs the statements of etc/sql/[LABEL.]TABLE.sql, one a line.
  virtual void OnCreateTable();
  virtual void OnAfterPost() {}
  virtual void OnAfterDelete() {}
  virtual void OnBeforePost() {}
  virtual void OnBeforeDelete() {}
  /// The SQL condition that selects the current record, or the one with that key.
  virtual std::string KeysCondition();
  virtual std::string KeysCondition(const std::string& key);

  // -- Finding. A key of several columns is written with "," between them. What is not found leaves no current record.

  bool Find(const std::string& key) { return Find(key, false); }
  /// With `for_update` the record is read from the database and stays locked until the transaction ends: needed when
  /// the new value depends on the old one.
  bool Find(const std::string& key, bool for_update);
  bool FindForUpdate(const std::string& key) { return Find(key, true); }
  /// The first record that matches an SQL condition, always read from the database. Values stand in place of "?" marks,
  /// as axo_db::Connection says; a wrong number of them throws.
  ///
  ///   folder->DbFind("path = ? AND webdomain = ?", path, site->Id);
  bool DbFind(const std::string& condition, bool for_update = false);
  template <class... Args>
  requires(sizeof...(Args) > 0) bool DbFind(const std::string& condition, const Args&... args) {
    return DbFind(Database().Sql(condition, args...));
  }
  bool DbFindForUpdate(const std::string& condition) { return DbFind(condition, true); }
  template <class... Args>
  requires(sizeof...(Args) > 0) bool DbFindForUpdate(const std::string& condition, const Args&... args) {
    return DbFind(Database().Sql(condition, args...), true);
  }
  bool FindByField(const Field& field, const std::string& value);
  /// Find and FindForUpdate that throw axo_err::Missed with the table's name and the key.
  void Assert(const std::string& key);
  void AssertForUpdate(const std::string& key);

  // -- Changing.

  /// Stores the current record: a new one, or the changed columns of one that was found; without a change it does
  /// nothing. Throws "constraint_update" when a reference forbids it, "exists" with the values (and their columns in
  /// the parameter "cols") or "table_value_exists" for a duplicate, axo_err::Missed when the record is gone. After a
  /// failure the record stays as it is and can be posted again.
  void Post();
  /// Deletes the current record, which stays readable. Throws "constraint_delete" when a reference forbids it.
  void Delete();
  /// Deletes every record that matches an SQL condition, without the table's hooks.
  void DbDelete(const std::string& condition);
  template <class... Args>
  requires(sizeof...(Args) > 0) void DbDelete(const std::string& condition, const Args&... args) {
    DbDelete(Database().Sql(condition, args...));
  }
  /// Makes a new record of the current one, with the same values but for those that New sets.
  void Clone();
  /// Makes the current record a private copy, as any change does.
  void Edit();

  // -- The current record, by column number.

  const std::string& name() const { return desc_.name; }
  bool Eof() const { return !record_; }
  /// Made by New or Clone and not stored yet; also in the hooks of the Post that stores it.
  bool IsNew() const;
  bool IsNull(size_t column) const;
  /// The stored text; AsString gives the readable one, of an encrypted column for example.
  std::string Get(size_t column) const;
  std::string AsString(size_t column) const;
  std::string OldValue(size_t column) const;
  void Set(size_t column, const std::string& value);
  void SetNull(size_t column);
  bool IsChanged(size_t column, const TableDesc::Field* desc = nullptr) const;
  /// What the columns' own Set and SetNull end in: the stored text.
  void DoSet(size_t column, const std::string& value);
  void DoSetNull(size_t column);

  // -- The table.

  /// Called by every column's constructor; returns its number.
  size_t AddField(Field* field);
  /// The columns of a unique index can't be NULL.
  void AddIndex(IndexType type, Field& a);
  void AddIndex(IndexType type, Field& a, Field& b);
  void AddIndex(IndexType type, Field& a, Field& b, Field& c);
  void AddIndex(IndexType type, Field& a, Field& b, Field& c, Field& d);
  /// The column of that name, or null.
  Field* FieldByName(const std::string& name) const;
  const TableDesc& desc() const;

  /// Drops what the thread holds of this table; with `reset_counter` the next id follows the greatest one again.
  void ClearCache(bool reset_counter);
  /// Starts the program that writes this table's rows of the global search anew. Returns the task's id, or an empty
  /// text for a table without searched columns.
  std::string RebuildGlobalIndex();

  Cache* cache() const { return cache_; }
  std::shared_ptr<IncCounter> GetIncCounter(const std::string& column) const;

 private:
  friend class Cache;
  struct Change;

  Connection& Database() const;
  bool Reached();
  TableData& Record(size_t column) const;
  void AddIndex(IndexType type, const std::vector<Field*>& fields);
  std::vector<size_t> KeyColumns() const;
  std::string IdText(const TableData& record) const;
  Change CollectInsert();
  Change CollectUpdate();
  void Store(const Change& change);
  void WriteHistory(const std::vector<HistoryChink>& entries);
  void AddFromDate(std::vector<HistoryChink>& entries);
  void IndexWords(const Field& field);
  void ForgetWords(const TableData& record, const Field* field);
  [[noreturn]] void Refuse(const axo_err::Error& error, const char* type);

  mutable TableDesc desc_;
  std::map<std::string, Field*> by_name_;
  std::vector<Field*> fields_;
  std::vector<std::shared_ptr<Field>> addons_;
  std::shared_ptr<TableData> record_;
  std::shared_ptr<TableData> inserted_;  // while OnAfterPost runs for a new record
  Cache* cache_ = nullptr;
  size_t number_ = 0;
  void* self_ = nullptr;       // the object as its own class
  TablePool* pool_ = nullptr;  // set while the object is lent out
};

/// A table whose key "id" numbers itself.
class IdTable : public CustomTable {
 public:
  explicit IdTable(const std::string& name);
  void New() override;
  AutoIncrement Id;
};

/// A table whose records also have a unique name.
class Table : public IdTable {
 public:
  explicit Table(const std::string& name, size_t name_size = 64);
  /// Throws axo_err::Missed with the table's name and this one.
  void AssertByName(const std::string& name);
  StringField Name;
};

/// Pairs of records of two tables. A pair goes when one of its records goes. An empty column name means the table's.
class Many2Many : public CustomTable {
 public:
  Many2Many(const std::string& name, const std::string& first_table, const std::string& second_table,
            const std::string& first_column, const std::string& second_column);

  void Set(const std::string& first, const std::string& second);
  bool Find(const std::string& first, const std::string& second);
  void Assert(const std::string& first, const std::string& second);
  void Insert(const std::string& first, const std::string& second);

 protected:
  ReferenceField first_;
  ReferenceField second_;
};

/// Narrows an SQL query by one more condition. Brackets keep its meaning where either side holds an OR.
std::string AddCondition(const std::string& query, const std::string& condition);

}  // namespace axo_db
