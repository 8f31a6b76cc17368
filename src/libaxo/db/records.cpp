/*
 * Loads records into table objects and writes them back, with the search index, the history and
 * the cache kept in step. Find asks the thread's revision first and falls back on DbFind, which
 * reads the row and adds it to the revision. Post builds one statement out of the changed columns,
 * runs it through Store and only then hands the record to the revision. Delete leaves a marker
 * there that the key has no record. The methods share record_, which must not be changed once it
 * is marked as stored, and the SQL condition on the primary key, under which the revision keeps a
 * record.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axolog.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/history.h>
#include <libaxo/db/record.h>
#include <libaxo/db/revision.h>
#include <libaxo/db/searchindex.h>

#include <algorithm>
#include <utility>

// How table objects find, store and delete records.
namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

thread_local Watcher* watcher = nullptr;

// Takes the words of matching records out of the search, while the records still tell their ids.
void ForgetRecords(Cache& cache, const std::string& table, const std::string& condition) {
  const auto records = cache.TableByName(table);
  const auto& fields = records->desc().fields;
  if (std::none_of(fields.begin(), fields.end(), [](const auto* field) { return field->global_search; })) return;
  cache.Query("DELETE FROM global_index WHERE table_name=" + cache.EscapeValue(table) +
              " AND record_id IN (SELECT id FROM " + table + " WHERE " + condition + ")");
}

// The same for what the database itself deletes along with those records. `above` are the tables on the way there.
void ForgetReferring(Cache& cache, const std::string& table, const std::string& condition, StringSet above = {}) {
  // Each branch has its own copy of `above`, so only a circle ends the descent: a table that is
  // reached by two separate ways is handled on both.
  if (!above.insert(table).second) return;
  const auto [begin, end] = cache.GetReferenceList().equal_range(table);
  for (auto it = begin; it != end; ++it) {
    const auto& reference = it->second;
    if (reference.on_delete != ReferenceType::Cascade) continue;
    // Conditions nest on the way down. For "id=7" in table a, the rows of b are "a_id IN (SELECT
    // id FROM a WHERE id=7)", and those of c are selected by that whole condition on b. The rows
    // must therefore still exist at every level.
    const std::string rows = reference.column + " IN (SELECT id FROM " + table + " WHERE " + condition + ")";
    ForgetRecords(cache, reference.table, rows);
    ForgetReferring(cache, reference.table, rows, above);
  }
}

}  // namespace

// Returns the former watcher of this thread, so that the caller can put it back. Null turns
// watching off.
Watcher* SetWatcher(Watcher* next) {
  return std::exchange(watcher, next);
}

Connection& CustomTable::Database() const {
  return cache_->Begun();
}

// The order is that of fields_. Keys given as text, such as "7,web", must name their values in
// this order.
std::vector<size_t> CustomTable::KeyColumns() const {
  std::vector<size_t> keys;
  for (size_t i = 0; i < fields_.size(); ++i) {
    if (fields_[i]->info().primary) keys.push_back(i);
  }
  if (keys.empty()) axo_err::Fault("Call of CustomTable::KeysCondition");
  return keys;
}

std::string CustomTable::KeysCondition(const std::string& key) {
  std::string rest = key;
  std::string condition;
  for (const size_t column : KeyColumns()) {
    const TableDesc::Field& info = fields_[column]->info();
    std::string value = str::GetWord(rest, ',');
    // To the database "007" and "7.0" are 7, but a watcher looks for the record's own number in the request.
    if (watcher && info.type == FieldType::Int && value != std::to_string(str::Int64(value))) value.clear();
    str::inpl::Append(condition, info.name + "=" + cache_->EscapeValue(value), " AND ");
  }
  return condition;
}

// The revision compares conditions as plain text, so this must come out exactly like the condition
// that Find makes from the same key.
std::string CustomTable::KeysCondition() {
  std::string condition;
  for (const size_t column : KeyColumns()) {
    str::inpl::Append(condition, fields_[column]->info().name + "=" + cache_->EscapeValue(Get(column)), " AND ");
  }
  return condition;
}

// What finding ends in.
bool CustomTable::Reached() {
  // The revision also answers for keys that are known to have no record. record_ is empty then,
  // and finding ends in false without a query.
  if (Eof()) return false;
  if (!watcher) return true;
  try {
    watcher->Found(*this);
  } catch (...) {
    // A caller that catches the exception must not go on reading a record that the watcher has
    // refused.
    record_.reset();
    throw;
  }
  return true;
}

bool CustomTable::Find(const std::string& key, bool for_update) {
  const std::string condition = KeysCondition(key);
  auto& revision = *cache_->GetRevision();
  // Reading for update always goes to the database, because a cached record would lock nothing.
  if (!for_update && revision.Find(number_, condition, record_)) return Reached();
  if (DbFind(condition, for_update)) return true;
  // Version 1 says that this was only read. 0 would count as a change by this transaction when it
  // is merged.
  revision.Add(number_, Absent(condition, 1));
  return false;
}

bool CustomTable::DbFind(const std::string& condition, bool for_update) {
  const std::string sql = "SELECT * FROM " + name() + " WHERE " + condition;
  const auto result = cache_->Query(for_update ? cache_->ForUpdate(sql) : sql);
  record_.reset();
  if (result->Eof()) return false;

  auto record = std::make_shared<TableData>();
  // There is a value for every field, also when its column is NULL or not in the result. Those
  // keep null = true, and the record still counts as existing because `values` isn't empty.
  record->values.resize(fields_.size());
  record->stored = true;
  for (int i = result->ColCount() - 1; i >= 0; --i) {
    const std::string column = result->ColName(i);
    const auto field = FieldByName(column);
    if (!field || result->IsNull(i)) continue;
    auto& value = record->values[field->index()];
    value = {result->AsString(i), false, false};
    AXO_DEBUG(logger, "Field[%s] = '%s'", column.c_str(), axo_client::ParamIsHidden(column) ? "*" : value.text.c_str());
  }
  record_ = std::move(record);
  // The key is made from the values that were read, not from `condition`, which may name another
  // column (FindByField) or spell a number as "007". record_ has to be set before, as
  // KeysCondition reads from it.
  record_->key = KeysCondition();
  record_->version = 1;
  cache_->GetRevision()->Add(number_, record_);
  return Reached();
}

// Looks through the thread's own records first, since they include what it has posted. The common
// cache isn't asked, and a miss isn't remembered.
bool CustomTable::FindByField(const Field& field, const std::string& value) {
  if (const auto own = cache_->GetRevision()->Lookup(number_, field.index(), value)) {
    record_ = own;
    return Reached();
  }
  return DbFind(field.info().name + "=" + cache_->EscapeValue(value));
}

void CustomTable::Assert(const std::string& key) {
  if (!Find(key)) throw axo_err::Missed(name(), key);
}

void CustomTable::AssertForUpdate(const std::string& key) {
  if (!FindForUpdate(key)) throw axo_err::Missed(name(), key);
}

/// What Post is about to do.
struct CustomTable::Change {
  std::string statement;  // none: nothing has changed
  std::vector<HistoryChink> history;
  bool key_changed = false;
};

// The key that rows of the search index carry.
std::string CustomTable::IdText(const TableData& record) const {
  const auto id = FieldByName("id");
  return id ? record.values[id->index()].text : "";
}

CustomTable::Change CustomTable::CollectInsert() {
  Change change;
  std::string columns;
  std::string values;
  for (const auto& [column, field] : by_name_) {
    const auto& value = record_->values[field->index()];
    const std::string quoted = value.null ? "NULL" : cache_->EscapeValue(value.text);
    // Columns that nobody has set are left out, so that the database fills in its defaults.
    if (value.changed) {
      str::inpl::Append(columns, column, ", ");
      str::inpl::Append(values, quoted, ", ");
    }
    // A new row has no old values, so its history has only the "_new" columns. It takes any value
    // that isn't empty, whether marked as changed or not.
    if (field->info().save_history && !value.text.empty() && SaveHistory(field->info())) {
      auto& entry = AddEntry(change.history, column);
      str::inpl::Append(entry.columns, column + "_new", ", ");
      str::inpl::Append(entry.values, quoted, ", ");
    }
  }
  if (!columns.empty()) change.statement = "INSERT INTO " + name() + " (" + columns + ") VALUES(" + values + ")";
  return change;
}

CustomTable::Change CustomTable::CollectUpdate() {
  Change change;
  std::string set;
  for (const auto& [column, field] : by_name_) {
    const auto quote = [this](const TableData::Value& v) { return v.null ? "NULL" : cache_->EscapeValue(v.text); };
    const auto& value = record_->values[field->index()];
    if (!value.changed) continue;
    const std::string quoted = quote(value);
    if (field->info().primary) change.key_changed = true;
    str::inpl::Append(set, column + "=" + quoted, ", ");
    if (field->info().save_history && SaveHistory(field->info())) {
      auto& entry = AddEntry(change.history, column);
      // A name that goes from "a" to "b" fills "name, name_new" with 'a' and 'b'.
      str::inpl::Append(entry.columns, column + ", " + column + "_new", ", ");
      str::inpl::Append(entry.values, quote(record_->old->values[field->index()]) + ", " + quoted, ", ");
    }
  }
  if (set.empty()) return change;
  AddFromDate(change.history);
  // The row is still stored under its former key, even when this update changes a key column.
  change.statement = "UPDATE " + name() + " SET " + set + " WHERE " + record_->old->key;
  return change;
}

// Enters what a searched column now says in place of what it said before.
void CustomTable::IndexWords(const Field& field) {
  const auto& value = record_->values[field.index()];
  const std::string id = IdText(*record_);
  if (const auto& old = record_->old) {
    // An unchanged text must be entered again when the id has changed, because its words are
    // stored under the id.
    if (!value.changed && IdText(*old) == id) return;
    if (!old->values[field.index()].null) ForgetWords(*old, &field);
  }
  AddIndexWords(*cache_->GetConnection(), name(), field.info().name, id, value.text);
}

// Of one column, or of all.
void CustomTable::ForgetWords(const TableData& record, const Field* field) {
  cache_->Query("DELETE FROM global_index WHERE table_name=" + cache_->EscapeValue(name()) +
                (field ? " AND table_field=" + cache_->EscapeValue(field->info().name) : "") +
                " AND record_id=" + cache_->EscapeValue(IdText(record)));
}

void CustomTable::Store(const Change& change) {
  const auto result = cache_->Query(change.statement);
  // For an update, no affected row means that the record is gone. The error names the former key,
  // with commas as Find takes it.
  if (record_->old && result->Affected() == 0) {
    std::string key;
    for (const size_t column : KeyColumns()) str::inpl::Append(key, record_->old->values[column].text, ",");
    throw axo_err::Missed(name(), key);
  }
  WriteHistory(change.history);
  for (const auto& [column, field] : by_name_) {
    if (field->info().global_search) IndexWords(*field);
  }
}

void CustomTable::Post() {
  axo_err::Assert(record_ != nullptr, "Try to get data of nll record");
  if (record_->stored) return;
  // The hook runs before the changes are collected, so what it sets still gets into the statement.
  OnBeforePost();

  const bool is_new = !record_->old;
  const Change change = is_new ? CollectInsert() : CollectUpdate();
  if (change.statement.empty()) {
    // The edited copy is given up for the stored record that it came from. A new record without
    // any set column stays as it is, not stored.
    if (!is_new) record_ = record_->old;
    return;
  }
  try {
    Store(change);
  } catch (const axo_err::Error& error) {
    // Refuse never returns: it throws an error of its own or passes on the one being handled, so
    // it may only be called inside a catch block.
    Refuse(error, "constraint_update");
  }
  // Only now: a record that was refused can be posted again.
  for (auto& value : record_->values) value.changed = false;
  record_->key = KeysCondition();
  if (watcher) watcher->Stored(*this);
  const bool outdated = cache_->GetRevision()->Add(number_, record_);
  AXO_DEBUG(logger, "'%s' changed = %s", record_->key.c_str(), outdated ? "true" : "false");
  if (change.key_changed) {
    std::set<std::string> visited;
    cache_->CheckClearRefs(name(), visited, ClearReason::Updated);
  }
  // From here on the record is shared: the hook, too, changes a copy.
  const auto posted = record_;
  posted->stored = true;
  // inserted_ is set only while OnAfterPost runs, and is taken back also when the hook throws.
  if (is_new) inserted_ = posted;
  try {
    OnAfterPost();
  } catch (...) {
    inserted_.reset();
    throw;
  }
  inserted_.reset();
  // Another object has changed the same row since this one was read. If that one set the name and
  // this one the size, the row now has both, but this record still has the old name, so it is read
  // again. When the hook has moved on to another record, that one is left alone.
  if (outdated && record_ == posted && !DbFind(std::string(posted->key))) {
    axo_err::Fault("Record was deleted before Post");
  }
}

// Says in the user's words what a rule of the database refused; any other failure goes on as it is.
void CustomTable::Refuse(const axo_err::Error& error, const char* type) {
  if (error.object() == "constraint") throw axo_err::Error(type, name(), KeysCondition());
  if (error.type() != "exists") throw;
  const std::string columns =
      error.value().empty() ? "" : cache_->GetConnection()->DuplicateColumns(error.value(), desc());
  if (columns.empty()) throw axo_err::Error("table_value_exists", name());
  std::string values;
  // A column that the table doesn't know leaves its place empty, so that values and columns still
  // match: "a,x,b" without a field x gives "1,,2".
  for (std::string rest = columns; !rest.empty();) {
    const auto field = FieldByName(str::GetWord(rest, ','));
    if (field) values += Get(field->index());
    if (!rest.empty()) values += ",";
  }
  throw axo_err::Error("exists", name(), values).add_param("cols", columns);
}

void CustomTable::Delete() {
  OnBeforeDelete();
  // An edited copy may hold another key by now; what goes is the record that was found.
  const auto& found = record_->stored || !record_->old ? *record_ : *record_->old;
  const std::string condition = &found == record_.get() ? KeysCondition() : found.key;
  try {
    // This has to come before the DELETE, whose cascade takes away the rows that the conditions
    // select from. The record's own words can wait, as its id is still in memory.
    ForgetReferring(*cache_, name(), condition);
    cache_->Query("DELETE FROM " + name() + " WHERE " + condition);
    for (const auto& [column, field] : by_name_) {
      if (!field->info().global_search || found.values[field->index()].null) continue;
      // One call removes the words of all columns, so the first searched column that has a value
      // is enough.
      ForgetWords(found, nullptr);
      break;
    }
  } catch (const axo_err::Error& error) {
    if (error.object() == "constraint") throw axo_err::Error("constraint_delete", name(), KeysCondition());
    throw;
  }
  // Version 0 marks the deletion as this transaction's own change.
  cache_->GetRevision()->Add(number_, Absent(condition, 0));
  std::set<std::string> visited;
  cache_->CheckClearRefs(name(), visited, ClearReason::Deleted);
  OnAfterDelete();
}

// Deletes by condition without loading records, so the hooks of Delete don't run. The ids come out
// of the table itself, so the words must go first, and the whole table leaves the cache because
// nobody knows which records matched.
void CustomTable::DbDelete(const std::string& condition) {
  ForgetReferring(*cache_, name(), condition);
  ForgetRecords(*cache_, name(), condition);
  cache_->Query("DELETE FROM " + name() + " WHERE " + condition);
  cache_->ClearCache(name(), ClearReason::Deleted);
}

void CustomTable::ClearCache(bool reset_counter) {
  cache_->GetRevision()->Clear(number_);
  // Only a first column that is both primary and an AutoIncrement has a counter to reset.
  if (!reset_counter || fields_.empty() || !fields_[0]->info().primary) return;
  if (const auto id = dynamic_cast<AutoIncrement*>(fields_[0])) id->Reset();
}

}  // namespace axo_db
