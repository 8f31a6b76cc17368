/*
 * Brings an SQLite table in line with its description. Connection::FixTable switches references
 * off, opens a write transaction and gives Fixer one function to read and one to write. Fixer
 * composes the rules it wants and compares them with the statement kept in sqlite_master; if they
 * differ, it copies the rows into a new table that takes the old one's place, and then it sets the
 * indexes right. Since texts are compared, a mere change in how a rule is spelled here rebuilds
 * existing tables.
 */
#include <functional>

#include "libaxo/axolog.h"
#include "sqlite.h"

using axo_db::FieldType;
using axo_db::QuoteName;
using axo_db::QuoteNames;

namespace sqlite {
namespace {

axo_log::Module logger("db", "core");

// The type decides how SQLite stores and compares a value, not how long it may be.
std::string ColumnType(const axo_db::TableDesc::Field& field) {
  switch (field.type) {
    case FieldType::Int:
    case FieldType::Reference:
    case FieldType::Long:
      return "INTEGER";
    case FieldType::Decimal:
      // A binary number keeps 15 digits. More of them only a text does, which then sorts as one.
      return field.size > 0 && field.size <= 15 ? "NUMERIC" : "TEXT";
    default:
      return axo_db::IsNumber(field.type) ? "NUMERIC" : "TEXT";
  }
}

struct Column {
  std::string name;
  std::string rule;  // as CREATE TABLE wants it
  std::string fill;  // the expression that takes its values from the old table
};

// The part is chosen by a pointer to a member, so lists of names and of fills made from one vector
// keep the same order.
std::string List(const std::vector<Column>& columns, std::string Column::*part) {
  std::string list;
  for (const auto& column : columns) str::inpl::Append(list, column.*part, ", ");
  return list;
}

// References rest while a table is rebuilt: dropping the old one would delete what refers to it.
class WithoutReferences {
 public:
  explicit WithoutReferences(sqlite3* database) : database_(database) {
    Run("PRAGMA foreign_keys=OFF; PRAGMA legacy_alter_table=ON");
  }
  ~WithoutReferences() { Run("PRAGMA legacy_alter_table=OFF; PRAGMA foreign_keys=ON"); }

 private:
  void Run(const char* sql) { sqlite3_exec(database_, sql, nullptr, nullptr, nullptr); }
  sqlite3* database_;
};

/// Brings one table in line, inside an open transaction.
class Fixer {
 public:
  using Read = std::function<axo_db::QueryPtr(const std::string&)>;
  using Write = std::function<void(const std::string&)>;

  Fixer(const axo_db::TableDesc& table, Read read, Write write)
      : table_(table), name_(QuoteName(table.name)), read_(std::move(read)), write_(std::move(write)) {}

  bool Run() {
    const auto old = read_("SELECT sql FROM sqlite_master WHERE type='table' AND name=" + Text(table_.name));
    const bool create = old->Eof();
    // Must come before Columns, which takes an empty old_ to mean that the table is new.
    if (!create) ReadOldColumns();
    const auto columns = Columns();
    // Begins at the bracket because just the end of the stored statement is compared: after a
    // rename SQLite has put another name in front.
    const std::string rules = " (" + List(columns, &Column::rule) + KeyRule() + ")";
    if (create) {
      write_("CREATE TABLE " + name_ + rules);
    } else if (!str::EndsWith(old->Str(), rules)) {
      Rebuild(columns, rules);
    }
    // Comes after Rebuild, since dropping the old table takes its indexes along.
    FixIndexes();
    return create;
  }

 private:
  static std::string Text(const std::string& value) { return QuoteName(value, '\''); }

  void ReadOldColumns() {
    for (auto q = read_("PRAGMA table_info(" + name_ + ")"); !q->Eof(); q->Next())
      old_[str::Lower(q->AsString("name"))] = {q->AsString("name"), q->AsString("type")};
  }

  // What the description wants, then what only the old table has: an add-on that is switched on again finds its data.
  std::vector<Column> Columns() {
    std::vector<Column> columns;
    auto left = old_;
    // erase returns 1 if the old table had the column, which tells Declared where its values come
    // from. What stays in left is unknown to the description.
    for (const auto* field : table_.fields)
      columns.push_back(Declared(*field, left.erase(str::Lower(field->name)) != 0));
    for (const auto& [key, column] : left) {
      const std::string name = QuoteName(column.name);
      // Keeps the type but neither NOT NULL nor a default, so that an INSERT that doesn't know the
      // column still succeeds.
      columns.push_back({name, name + " " + column.type, name});
    }
    return columns;
  }

  Column Declared(const axo_db::TableDesc::Field& field, bool had) {
    Column column{QuoteName(field.name), "", ""};
    const std::string value = Text(axo_db::FillValue(field));
    // An old column keeps its values; a new one gets its default, or NULL without one.
    column.fill = had ? column.name : field.has_default ? value : "NULL";
    bool nullable = field.nullable && !field.primary;
    if (!nullable && field.ref_table.empty()) {
      // A required column can't take NULL, so gaps get the fill value. A reference gets no such
      // value, as it might point to no record.
      column.fill = had ? "COALESCE(" + column.name + ", " + value + ")" : value;
    } else if (!nullable && !old_.empty() && HasEmpty(column.name, had)) {
      // The column is left nullable so that the copy doesn't fail. Once no row is empty, a later
      // run asks for NOT NULL again, the rules differ and the table is rebuilt.
      AXO_LOG(logger, WARNING, "Column '%s' of table '%s' may stay empty: some records refer to nothing",
              field.name.c_str(), table_.name.c_str());
      nullable = true;
    }
    column.rule = column.name + " " + ColumnType(field);
    if (!nullable) column.rule += " NOT NULL";
    // This matches a key of one column. On an INTEGER column it makes the key the rowid, which
    // SQLite numbers by itself. KeyRule writes a key of several.
    if (field.name == axo_db::PrimaryKey(table_)) column.rule += " PRIMARY KEY";
    if (field.has_default) column.rule += " DEFAULT " + Text(field.default_value);
    if (!field.ref_table.empty())
      column.rule += " REFERENCES " + QuoteName(field.ref_table) + " (" + QuoteName(field.ref_field) + ")" +
                     axo_db::ReferenceActions(field);
    return column;
  }

  bool HasEmpty(const std::string& column, bool had) {
    // A column that the old table lacks would be empty in all rows, so one row of any kind is
    // enough.
    return !read_("SELECT 1 FROM " + name_ + (had ? " WHERE " + column + " IS NULL" : "") + " LIMIT 1")->Eof();
  }

  // A key of several columns.
  std::string KeyRule() {
    const std::string key = axo_db::PrimaryKey(table_);
    return key.find(',') == std::string::npos ? "" : ", PRIMARY KEY (" + QuoteNames(key) + ")";
  }

  void Rebuild(const std::vector<Column>& columns, const std::string& rules) {
    // What an administrator made by hand goes with the old table, so it is made again.
    StringVector extras;
    // Read before the old table is dropped. Indexes that SQLite makes for its own constraints have
    // no sql and come back with the table; those with our prefix are left to FixIndexes.
    for (auto q =
             read_("SELECT name, sql FROM sqlite_master WHERE type IN ('index', 'trigger') AND sql IS NOT NULL AND "
                   "tbl_name=" +
                   Text(table_.name));
         !q->Eof(); q->Next())
      if (!str::StartsWith(q->AsString(0), axo_db::RulePrefix(table_.name))) extras.push_back(q->AsString(1));

    const std::string fresh = QuoteName(table_.name + ":new");
    write_("CREATE TABLE " + fresh + rules);
    write_("INSERT INTO " + fresh + " (" + List(columns, &Column::name) + ") SELECT " + List(columns, &Column::fill) +
           " FROM " + name_);
    write_("DROP TABLE " + name_);
    write_("ALTER TABLE " + fresh + " RENAME TO " + name_);
    // Their statements name the table by its final name, so they have to wait for the rename.
    for (const auto& sql : extras) write_(sql);
  }

  void FixIndexes() {
    // Maps an index's name to the exact statement that makes it. What is still here after the loop
    // gets created.
    StringMap wanted;
    for (const auto& [columns, unique] : axo_db::AllIndexes(table_)) {
      const std::string index = axo_db::RuleName(table_.name, columns);
      wanted[index] = std::string(unique ? "CREATE UNIQUE INDEX " : "CREATE INDEX ") + QuoteName(index) + " ON " +
                      name_ + " (" + QuoteNames(columns) + ")";
    }
    for (auto q = read_("SELECT name, sql FROM sqlite_master WHERE type='index' AND tbl_name=" + Text(table_.name));
         !q->Eof(); q->Next()) {
      const std::string index = q->AsString(0);
      const auto same = wanted.find(index);
      if (same != wanted.end() && same->second == q->AsString(1)) {
        // Already there with the same text, so there is nothing to do.
        wanted.erase(same);
      } else if (str::StartsWith(index, axo_db::RulePrefix(table_.name))) {
        // An index of ours that is outdated or no longer wanted. If just its text changed, it
        // stays in wanted and is made anew below, once the name is free. Indexes without our
        // prefix aren't touched.
        write_("DROP INDEX " + QuoteName(index));
      }
    }
    for (const auto& [index, sql] : wanted) write_(sql);
  }

  struct OldColumn {
    std::string name;
    std::string type;
  };

  // Held by reference, so the description must outlive the Fixer.
  const axo_db::TableDesc& table_;
  const std::string name_;
  const Read read_;
  const Write write_;
  std::map<std::string, OldColumn> old_;  // by the name in lower case, as SQLite compares them
};

}  // namespace

bool Connection::FixTable(const axo_db::TableDesc& table) {
  axo_err::Assert(!InTransaction(), "A table can't be changed inside a transaction");
  UseWriteAheadLog();
  // Declared ahead of BEGIN and outside the try, so that references come back on after COMMIT or
  // ROLLBACK.
  const WithoutReferences without(database_.get());
  // IMMEDIATE takes the write lock at once, so no other connection can change the table between
  // the comparison and the rebuild.
  Control("BEGIN IMMEDIATE");
  try {
    Fixer fixer(
        table, [this](const std::string& sql) { return DoQuery(sql); },
        [this](const std::string& sql) { Control(sql); });
    const bool created = fixer.Run();
    Control("COMMIT");
    return created;
  } catch (...) {
    // Called directly because sqlite3_exec reports failure by its return value: the error that led
    // here is the one thrown on.
    sqlite3_exec(database_.get(), "ROLLBACK", nullptr, nullptr, nullptr);
    throw;
  }
}

}  // namespace sqlite
