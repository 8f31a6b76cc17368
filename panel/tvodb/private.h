#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>

#include <string>

namespace tvo_db {

/// Defaults of database parameters.
struct ConfParams {
  StringMap defaults;
  axo_thread::RwLock lock;
};
ConfParams* GetConfParams();

/// Finds the row of a named value among a user's or a preset's.
inline std::string PropKey(int owner, const std::string& name) {
  return std::to_string(owner) + "," + name;
}

/// Gives a property's record its value; an empty one removes the record. `found` says whether it is the current one,
/// `name` fills the key of a new one. True when something changed.
template <class Table, class Name>
bool StoreValue(Table& record, bool found, const std::string& value, Name name) {
  if (!found) {
    if (value.empty()) return false;
    record.New();
    name();
  } else if (value.empty()) {
    record.Delete();
    return true;
  } else if (record.Value == value) {
    return false;
  }
  record.Value = value;
  record.Post();
  return true;
}

}  // namespace tvo_db

namespace tvopriv_tvodb {

extern axo_log::Module logger;

/// Make the module's functions and events, in its constructor.
void MakeInjection();
void MakeGlobalSearch();

}  // namespace tvopriv_tvodb
