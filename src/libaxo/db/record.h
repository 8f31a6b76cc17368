#pragma once
#include <memory>
#include <string>
#include <vector>

namespace axo_db {

/// One record of a table, or the knowledge that there is none under a key.
///
/// A stored record is shared by cursors, threads and caches, and never changes: Edit makes a copy.
struct TableData {
  struct Value {
    std::string text;  // empty for NULL
    bool null = true;
    bool changed = false;  // since it was read or posted
  };

  std::string key;                 // the SQL condition that selects it
  std::vector<Value> values;       // by column number; none: no such record
  std::shared_ptr<TableData> old;  // what this one was copied from
  int version = 0;                 // in the common cache: the commit that brought it; in a thread's: 0 if written there
  bool stored = false;

  bool Exists() const { return !values.empty(); }
};
using RecordPtr = std::shared_ptr<TableData>;

/// A marker: there is no record under this key.
inline RecordPtr Absent(const std::string& key, int version) {
  auto marker = std::make_shared<TableData>();
  marker->key = key;
  marker->version = version;
  marker->stored = true;
  return marker;
}

}  // namespace axo_db
