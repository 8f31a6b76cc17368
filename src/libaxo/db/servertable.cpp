#include "libaxo/db/servertable.h"

#include <algorithm>

#include "libaxo/axolog.h"

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

}  // namespace

std::string IndexName(const std::string& table, const std::string& columns, bool unique) {
  return RuleName(table, columns + (unique ? "!" : ""));
}

std::string IndexColumns(const TableDesc& table, const std::string& name) {
  for (const auto& [columns, unique] : table.indexes)
    if (name == IndexName(table.name, columns, unique)) return columns;
  return "";
}

bool ServerTable::Fix() {
  const auto old = OldColumns();
  if (old.empty()) {
    std::string columns;
    for (const auto* field : table_.fields) {
      const bool nullable = field->nullable && !field->primary;
      str::inpl::Append(columns, Definition({field->name, Type(*field, field->size), nullable, Preset(*field)}), ", ");
    }
    const std::string key = PrimaryKey(table_);
    if (!key.empty()) columns += ", PRIMARY KEY (" + Names(key) + ")";
    connection_.Query("CREATE TABLE " + Name(table_.name) + " (" + columns + ")" + Options());
  } else {
    FixColumns(old);
  }
  // An index that a reference leans on can't go before it, nor the reference come before its index.
  const auto references = MissingReferences();
  FixIndexes();
  for (const auto& [name, reference] : references) AddReference(*reference.first, name, reference.second);
  return old.empty();
}

std::string ServerTable::Preset(const TableDesc::Field& field) const {
  return field.has_default ? Text(FillValue(field)) : "";
}

std::string ServerTable::Names(const std::string& list) const {
  std::string names, rest = list;
  while (!rest.empty()) str::inpl::Append(names, Name(str::GetWord(rest, ',')), ", ");
  return names;
}

StringVector ServerTable::Read(const std::string& sql) const {
  StringVector values;
  for (auto q = connection_.Query(sql); !q->Eof(); q->Next()) values.push_back(q->AsString(0));
  return values;
}

void ServerTable::Alter(const std::string& parts) const {
  if (!parts.empty()) connection_.Query("ALTER TABLE " + Name(table_.name) + " " + parts);
}

std::string ServerTable::Definition(const Column& column) const {
  return Name(column.name) + " " + column.type + (column.nullable ? "" : " NOT NULL") +
         (column.preset.empty() ? "" : " DEFAULT " + column.preset);
}

// A column never gets too short for what it holds.
std::uint64_t ServerTable::Size(const TableDesc::Field& field, const Column* old) const {
  if (!old || field.size == 0 || IsNumber(field.type)) return field.size;
  if (old->type.find("char") == std::string::npos && old->type.find("text") == std::string::npos) return field.size;
  const auto longest = connection_.Query("SELECT MAX(CHAR_LENGTH(" + Name(field.name) + ")) FROM " + Name(table_.name));
  return std::max<std::uint64_t>(field.size, longest->AsLong(0));
}

// A reference has no value that could stand for none.
bool ServerTable::MayBeEmpty(const TableDesc::Field& field, bool filled) const {
  if (field.nullable && !field.primary) return true;
  if (field.ref_table.empty() || filled) return false;
  AXO_LOG(logger, WARNING, "Column '%s' of table '%s' may stay empty: some records refer to nothing",
          field.name.c_str(), table_.name.c_str());
  return true;
}

const ServerTable::Column* ServerTable::Find(const std::vector<Column>& columns, const std::string& name) {
  const auto found = std::find_if(columns.begin(), columns.end(),
                                  [&](const Column& column) { return str::Lower(column.name) == str::Lower(name); });
  return found == columns.end() ? nullptr : &*found;
}

// New columns begin empty, or with their default: a rule for them can hold only when all rows have a value.
void ServerTable::AddColumns(const std::vector<Column>& old) {
  std::string parts;
  for (const auto* field : table_.fields)
    if (!Find(old, field->name))
      str::inpl::Append(
          parts, "ADD COLUMN " + Definition({field->name, Type(*field, field->size), true, Preset(*field)}), ", ");
  Alter(parts);
}

std::string ServerTable::ChangeColumn(const TableDesc::Field& field, const Column* from) {
  const std::string table = Name(table_.name), name = Name(field.name);
  if ((field.primary || !field.nullable) && field.ref_table.empty())
    connection_.Query("UPDATE " + table + " SET " + name + "=" + Text(FillValue(field)) + " WHERE " + name +
                      " IS NULL");
  const bool filled = Read("SELECT 1 FROM " + table + " WHERE " + name + " IS NULL LIMIT 1").empty();
  const Column to{field.name, Type(field, Size(field, from)), MayBeEmpty(field, filled), Preset(field)};
  return Change(from ? *from : to, to);
}

std::string ServerTable::ChangeKey() {
  const std::string key = PrimaryKey(table_);
  const auto columns = Read(
      "SELECT k.column_name FROM information_schema.table_constraints c JOIN information_schema.key_column_usage k ON "
      "k.constraint_schema=c.constraint_schema AND k.constraint_name=c.constraint_name AND k.table_name=c.table_name "
      "WHERE c.constraint_type='PRIMARY KEY' AND c.table_schema=" +
      Schema() + " AND c.table_name=" + Text(known_) + " ORDER BY k.ordinal_position");
  if (str::Join(columns, ",") == key) return "";
  if (!columns.empty()) Alter(DropKey());
  return "ADD PRIMARY KEY (" + Names(key) + ")";
}

void ServerTable::FixColumns(std::vector<Column> old) {
  AddColumns(old);
  std::string parts;
  for (const auto* field : table_.fields) {
    str::inpl::Append(parts, ChangeColumn(*field, Find(old, field->name)), ", ");
    std::erase_if(old, [&](const Column& column) { return str::Lower(column.name) == str::Lower(field->name); });
  }
  // What is left: an add-on that is switched on again finds its data. Until then nothing may ask for values there.
  for (const auto& column : old) str::inpl::Append(parts, Change(column, {column.name, column.type, true, ""}), ", ");
  str::inpl::Append(parts, ChangeKey(), ", ");
  Alter(parts);
}

void ServerTable::FixIndexes() {
  StringMap wanted;
  for (const auto& [columns, unique] : AllIndexes(table_))
    wanted[IndexName(table_.name, columns, unique)] = (unique ? "UNIQUE INDEX|" : "INDEX|") + columns;
  StringVector obsolete;
  for (const auto& name : OldIndexes())
    if (!wanted.erase(name) && str::StartsWith(name, RulePrefix(table_.name))) obsolete.push_back(name);
  for (auto& [name, kind] : wanted) {
    const std::string words = str::GetWord(kind, '|');
    connection_.Query("CREATE " + words + " " + Name(name) + " ON " + Name(table_.name) + " (" + Names(kind) + ")");
  }
  for (const auto& name : obsolete) connection_.Query(DropIndex(name));
}

std::map<std::string, std::pair<const TableDesc::Field*, std::string>> ServerTable::MissingReferences() {
  std::map<std::string, std::pair<const TableDesc::Field*, std::string>> wanted;
  for (const auto* field : table_.fields) {
    if (field->ref_table.empty()) continue;
    const std::string rule =
        "REFERENCES " + Name(field->ref_table) + " (" + Name(field->ref_field) + ")" + ReferenceActions(*field);
    wanted[RuleName(table_.name, field->name + " " + rule)] = {field, rule};
  }
  for (const auto& name : Read("SELECT constraint_name FROM information_schema.table_constraints WHERE table_schema=" +
                               Schema() + " AND constraint_type='FOREIGN KEY' AND table_name=" + Text(known_)))
    if (!wanted.erase(name) && str::StartsWith(name, RulePrefix(table_.name))) Alter(DropReference(name));
  return wanted;
}

}  // namespace axo_db
