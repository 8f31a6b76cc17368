#pragma once
#include <libaxo/db/desc.h>

#include <deque>
#include <string>
#include <vector>

namespace axo_db {

/// The table that keeps the changes of another one: "history_" and its name, with the old and the new value of each
/// column that is marked for it.
class HistoryTable {
 public:
  explicit HistoryTable(const TableDesc& table);
  HistoryTable(const HistoryTable&) = delete;
  const TableDesc& desc() const { return desc_; }

 private:
  TableDesc::Field& Add(const std::string& name, FieldType type, size_t size = 0);
  void Add(TableDesc::Field field);

  std::deque<TableDesc::Field> fields_;
  TableDesc desc_;
};

/// One row of history in the making.
struct HistoryChink {
  std::string changed;  // names of the columns, joined with ","
  std::string columns;  // what the row fills, as SQL lists
  std::string values;
};

/// The row that takes this column: a new one when the names get too long for it.
HistoryChink& AddEntry(std::vector<HistoryChink>& entries, const std::string& column);

}  // namespace axo_db
