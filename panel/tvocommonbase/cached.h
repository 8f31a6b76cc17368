#pragma once
#include <libaxo/axodate.h>

#include <map>
#include <optional>
#include <string>

/// Small facts with the time when they were learned, in text files that change with the transactions of their users. A
/// key holds neither tab nor line feed, a text no line feed.
namespace cached {

struct CacheRecord {
  axo_date::DateTime time;
  std::string data;
};

/// Reads and changes the records of one file. A thread sees its own changes at once, others after the commit.
class MemFileCache {
 public:
  explicit MemFileCache(const std::string& path) : path_(path) {}
  /// Saves, unless Abort was called.
  ~MemFileCache();
  MemFileCache(const MemFileCache&) = delete;
  MemFileCache& operator=(const MemFileCache&) = delete;

  // False, and the value as it was, when there is no such record.
  bool GetData(const std::string& key, std::string& data) const;
  bool GetTime(const std::string& key, axo_date::DateTime& time) const;
  bool GetRecord(const std::string& key, CacheRecord& record) const;

  /// The record's time becomes now.
  void SetData(const std::string& key, const std::string& data);
  void RemoveData(const std::string& key);

  /// Hands the changes to the thread's transaction.
  void Save();
  void Abort() { aborted_ = true; }

  using Changes = std::map<std::string, std::optional<CacheRecord>>;  // without a record: to be removed

 private:
  std::string path_;
  Changes changes_;
  bool aborted_ = false;
};

/// Whether the item is older than so many minutes, or new. A yes makes it current: the caller renews then what it
/// stands for. With the option DisableCacheCheck it is always no.
bool IsInvalid(const std::string& key, int minutes);

}  // namespace cached
