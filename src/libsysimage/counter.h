#pragma once
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>
#include <libaxo/db/field.h>
#include <libaxo/db/table.h>
#include <libsysimage/stat.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// The process's only object of a class, made when it is first asked for. It stays to the end: other objects may ask
/// for it while the process ends.
template <class T>
struct Singleton {
  static T& Instance() {
    static T& instance = *new T;
    return instance;
  }
};

/// What counters stood at when they were last read.
namespace counter {

class Value {
 public:
  Value() = default;
  Value(long value) : value_(value) {}
  Value(const Stat::DataField& field) : value_(field.Int()) {}

  long Val() const { return value_; }
  /// The former reading becomes what the counter has grown by since.
  void Normalize(const Value& current);

 private:
  long value_ = 0;
};

/// Keeps the readings between runs in var/stat.counters:
///
///   row.Normalize();  // Stat::Recordset
///   Singleton<counter::Cache>::Instance().Flush();
///
/// Keys and names in that file are single words; what isn't is kept for this run only. Any thread may use it.
class Cache {
 public:
  /// Reads the file, once. What was stored before that is dropped.
  void Load();
  /// Writes the file, if it has been read.
  void Flush();

  bool HasCounter(const std::string& key, const std::string& name);
  /// Throws std::out_of_range.
  Value GetCounter(const std::string& key, const std::string& name);
  void UpdateCounter(const std::string& key, const std::string& name, const Value& value);
  /// A reading becomes the increase since the last one; 0 for the first.
  void Normalize(const std::string& key, Stat::DataField& field);

 private:
  std::map<std::string, std::map<std::string, Value>> counters_;
  std::atomic<bool> loaded_ = false;
  axo_thread::RwLock lock_;
};

}  // namespace counter

namespace Stat {

/// The same in a database, for a collector that registers it.
class CountersTable : public axo_db::IdTable {
 public:
  CountersTable();
  axo_db::StringField Name;
  axo_db::StringField CName;
  axo_db::LongField Value;
};

}  // namespace Stat

namespace StatUtils {

/// The database of statistics, for the whole process. It is set before other threads ask.
void InitStatsDB(std::shared_ptr<axo_db::Cache> cache);
/// Throws an axo_err::Error "db_doesnt_init".
std::shared_ptr<axo_db::Cache> DB();

/// Seconds of local time before UTC, now.
long block_offset();
/// The first and the last second of the block that holds a time. Blocks begin at local midnight.
long block_left(long time, long length);
long block_right(long time, long length);

/// The names in a path, and those that begin with "@", without it.
StringVector SplitPath(std::string path);
StringVector SplitKeys(std::string path);

}  // namespace StatUtils

namespace fts {

/// Adds all regular files below a path, without following links, and returns how many. What can't be read is left out.
std::int64_t GetList(const std::string& path, std::vector<std::string>& files);

}  // namespace fts
