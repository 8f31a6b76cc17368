#pragma once
#include <string>

namespace tvo_db {

/// Sets a value in a table of names and values; an empty one takes the row away. False when nothing has changed.
template <class Table>
bool SetNamedValue(Table& table, const std::string& name, const std::string& value) {
  if (!table.FindForUpdate(name)) {
    if (value.empty()) return false;
    table.New();
    table.Name = name;
  } else if (value.empty()) {
    table.Delete();
    return true;
  } else if (table.Value == value) {
    return false;
  }
  table.Value = value;
  table.Post();
  return true;
}

}  // namespace tvo_db
