#pragma once
#include <libaxo/axothread.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/record.h>

#include <list>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace axo_db {

/// The records of one table that a revision holds, at most `limit` of them: the one added longest ago makes room.
class TableInfo {
 public:
  struct Entry {
    RecordPtr record;
    RecordPtr base;  // the common record that a thread's first change of this key came from
    std::list<const std::string*>::iterator place;
  };
  using Records = std::map<std::string, Entry>;

  explicit TableInfo(size_t limit) : limit_(limit) {}

  const Entry* Find(const std::string& key) const;
  const Records& records() const { return records_; }

  /// Whether records were dropped: what isn't here may still have been changed by this thread.
  bool overflow() const { return overflow_; }

  /// Replaces the record of that key, if there is one. Its base stays.
  void Put(RecordPtr record, RecordPtr base);
  /// Takes an entry out of released records, in place of the one that is here.
  void Take(Records& from, Records::iterator entry);
  Records Release() { return std::move(records_); }
  void Drop(const std::string& key);
  void Clear();

 private:
  void MakeRoom();

  size_t limit_;
  Records records_;
  std::list<const std::string*> recent_;  // keys, the latest first
  bool overflow_ = false;
};

/// What is known of the database at one moment: in common to all threads, as of the last commit, or in one thread's
/// transaction, on top of the common one.
class Cache::Revision {
 public:
  /// The common one.
  explicit Revision(size_t limit) : limit_(limit) {}
  /// A thread's, which sees the common one as it is now.
  explicit Revision(Revision* common);
  ~Revision();

  /// Whether the revision knows the key. The record is none when it knows that there isn't one.
  bool Find(size_t table, const std::string& key, RecordPtr& record);
  /// The thread's own record with that text in a column, if it has one.
  RecordPtr Lookup(size_t table, size_t column, const std::string& text);

  /// Keeps a record that was read or posted. True when the record isn't the one that the database holds now, because
  /// another object changed the same record since it was read.
  bool Add(size_t table, RecordPtr record);
  /// Forgets the table's records, also the common ones when the transaction is committed.
  void Clear(size_t table) { GetInfo(table).Clear(); }

  /// Forgets what a thread has read before its first change.
  void Forget();

  /// Takes over what a committed transaction has read and written. What may be outdated is dropped instead.
  void MergeChanges(Revision& thread) noexcept;

  /// Fingerprints of tables that this transaction has made or altered.
  StringMap tables_made;

  void set_commited() { finished_ = true; }
  /// The number of the last commit that it knows.
  int version();
  /// Ends the revision of a thread that ends.
  static void Free(void* revision);

 private:
  void Merge(size_t table, TableInfo& changes, int snapshot, int previous);
  TableInfo& GetInfo(size_t table);

  Revision* common_ = nullptr;
  size_t limit_;
  std::vector<std::unique_ptr<TableInfo>> tables_;
  std::vector<int> lost_;  // common: the last version in which a table's changed record was dropped, not kept
  int version_ = 0;
  bool forgot_ = false;
  bool finished_ = false;
  axo_thread::RwLock lock_;  // of the common one
};

}  // namespace axo_db
