/*
 * Describes the history table that belongs to a table, and writes the rows that record a change.
 * AddEntry spreads the changed columns over as many entries as their names need, AddFromDate adds
 * since when the old values stood, and WriteHistory inserts one row per entry. Both of the latter
 * append to column lists that must already have a first column.
 */
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/history.h>
#include <libaxo/db/record.h>

#include <utility>

namespace axo_db {
namespace {

constexpr size_t kNamesSize = 255;

// Who works in this thread: "real#shown" when one acts as another.
std::string UserName() {
  const std::string shown = axo_thread::GetInfo("displayname");
  const std::string real = axo_thread::GetInfo("realdisplayname");
  // "admin" acting as "bob" gives "admin#bob"; without a real name it is just "bob".
  return real.empty() || real == shown ? shown : real + "#" + shown;
}

}  // namespace

HistoryTable::HistoryTable(const TableDesc& table) {
  desc_.name = "history_" + table.name;
  auto& reference = Add("reference", FieldType::Reference);
  reference.nullable = false;
  reference.ref_table = table.name;
  // The first field has to be the key: the history rows are tied to values[0] of the record.
  reference.ref_field = table.fields[0]->name;
  reference.on_delete = reference.on_update = ReferenceType::Cascade;
  Add("username", FieldType::String, 64);
  Add("request_ip", FieldType::String, 40);
  Add("request_action", FieldType::String, 64);
  Add("fromdate", FieldType::DateTime);
  Add("changedate", FieldType::DateTime);
  Add("changedfields", FieldType::String, kNamesSize);
  for (const auto column : table.fields) {
    if (!column->save_history) continue;
    TableDesc::Field value = *column;
    value.has_default = false;
    // A row fills in only the columns that changed, so the others must be able to stay NULL.
    value.nullable = true;
    value.on_delete = ReferenceType::SetNull;
    value.on_update = ReferenceType::Cascade;
    Add(value);
    value.name += "_new";
    Add(value);
  }
}

TableDesc::Field& HistoryTable::Add(const std::string& name, FieldType type, size_t size) {
  TableDesc::Field field;
  field.name = name;
  field.type = type;
  field.size = size;
  Add(std::move(field));
  return fields_.back();
}

void HistoryTable::Add(TableDesc::Field field) {
  // desc_ keeps pointers to these elements, so fields_ must be a container that doesn't move them
  // when it grows.
  fields_.push_back(std::move(field));
  desc_.fields.push_back(&fields_.back());
}

HistoryChink& AddEntry(std::vector<HistoryChink>& entries, const std::string& column) {
  // The comma needs a byte too: 250 bytes and a name of 4 make exactly 255, while a name of 5
  // starts a new entry. The returned reference holds until the next call, which may move the
  // entries.
  if (entries.empty() || entries.back().changed.size() + column.size() >= kNamesSize) entries.emplace_back();
  str::inpl::Append(entries.back().changed, column, ",");
  return entries.back();
}

// Since when the old values stood: since the record's last change that is known.
void CustomTable::AddFromDate(std::vector<HistoryChink>& entries) {
  if (entries.empty()) return;
  // The old key, because earlier history rows bear it until a changed key is stored and cascades
  // to them. The record must have its old values.
  const std::string reference = cache_->EscapeValue(record_->old->values[0].text);
  const auto last = cache_->Query("SELECT MAX(changedate) FROM history_" + name() + " WHERE reference = " + reference);
  // MAX gives NULL when the record has no history yet, and the start then stays unknown.
  const std::string since = last->Str().empty() ? "NULL" : cache_->EscapeValue(last->Str());
  for (auto& entry : entries) {
    entry.columns += ", fromdate";
    entry.values += ", " + since;
  }
}

void CustomTable::WriteHistory(const std::vector<HistoryChink>& entries) {
  if (entries.empty()) return;
  const auto quoted = [this](const std::string& text) { return cache_->EscapeValue(text); };
  const std::string reference = quoted(record_->values[0].text);
  // Built once, so all rows of one change bear the same time. The order must match the column
  // names in the INSERT below.
  const std::string end = ", " + quoted(axo_date::DateTime().AsDateTime()) + ", " + reference + ", " +
                          quoted(axo_thread::GetInfo("action")) + ", " + quoted(axo_thread::GetInfo("ip")) + ", " +
                          quoted(UserName()) + ", ";
  for (const auto& entry : entries) {
    cache_->Query("INSERT INTO history_" + name() + " (" + entry.columns +
                  ", changedate, reference, request_action, request_ip, username, changedfields) VALUES(" +
                  entry.values + end + quoted(entry.changed) + ")");
  }
}

}  // namespace axo_db
