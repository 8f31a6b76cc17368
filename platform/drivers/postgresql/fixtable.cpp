/*
 * Brings a PostgreSQL table in line with its description inside one transaction.
 * Connection::FixTable hands the work to Table, whose overrides give the base class the PostgreSQL
 * spelling of names, types and ALTER TABLE parts. A reference to a table that doesn't exist yet is
 * left by AddReference as a comment on the column, and Welcome turns it into a constraint once the
 * other table is created, so both must keep to the same layout of that text.
 */
#include <algorithm>

#include "libaxo/db/servertable.h"
#include "postgresql.h"

using axo_db::FieldType;

namespace postgresql {
namespace {

// On a column: the reference that it gets as soon as the other table is there.
constexpr const char* Waiting = "waiting for ";

class Table : public axo_db::ServerTable {
 public:
  Table(Connection& connection, const axo_db::TableDesc& table)
      : ServerTable(connection, table, str::Lower(table.name)) {}

  /// Adds the references of other tables that waited for this one.
  void Welcome() {
    // The text is three parts split by line breaks: the quoted table, the constraint's name, then
    // the rule. Cutting off the first leaves "name\nrule" for GetWord.
    const std::string waiting = Waiting + Name(table_.name) + "\n";
    // An objsubid of 0 would be a comment on the table itself. With LIKE instead of starts_with,
    // an underscore in a table's name would match any character.
    for (auto q = connection_.Query(
             "SELECT d.objoid::regclass, a.attname, d.description FROM pg_description d JOIN pg_attribute a ON "
             "a.attrelid=d.objoid AND a.attnum=d.objsubid WHERE d.classoid='pg_class'::regclass AND d.objsubid<>0 AND "
             "starts_with(d.description, " +
             Text(waiting) + ")");
         !q->Eof(); q->Next()) {
      // The cast to regclass already gives the table's name with quotes and schema where needed,
      // so it isn't quoted again.
      const std::string child = q->AsString(0), column = Name(q->AsString(1));
      std::string rule = q->AsString(2).substr(waiting.size());
      const std::string name = str::GetWord(rule, '\n');
      connection_.Query("ALTER TABLE " + child + " ADD CONSTRAINT " + Name(name) + " FOREIGN KEY (" + column + ") " +
                        rule + " NOT VALID");
      // Otherwise the note would still be found the next time the other table is created.
      connection_.Query("COMMENT ON COLUMN " + child + "." + column + " IS NULL");
    }
  }

 protected:
  // Statements name tables and columns without quotes, and the server then reads them in lower case.
  std::string Name(const std::string& name) const override { return axo_db::QuoteName(str::Lower(name)); }

  // Spelled as the catalogue does.
  std::string Type(const axo_db::TableDesc::Field& field, std::uint64_t size) const override {
    constexpr std::uint64_t LongestVarchar = 10'000'000, Digits = 1000;
    // Change compares this text with what format_type reported in OldColumns. "varchar(40)" for
    // "character varying(40)" would look like a new type on each run.
    switch (field.type) {
      case FieldType::Int:
      case FieldType::Reference:
        return "integer";
      case FieldType::Long:
        return "bigint";
      case FieldType::Money:
        return "numeric(19,4)";
      case FieldType::Float:
      case FieldType::Double:
        return "double precision";
      case FieldType::Decimal:
        if (size == 0) return "numeric";
        // Size 1200 with precision 2 gives numeric(1000,2), and size 5 with precision 8 gives
        // numeric(5,5).
        return "numeric(" + std::to_string(std::min(size, Digits)) + "," +
               std::to_string(std::min(field.precision, size)) + ")";
      case FieldType::Date:
        return "date";
      case FieldType::DateTime:
        return "timestamp(0) without time zone";
      case FieldType::String:
        if (size > 0 && size <= LongestVarchar) return "character varying(" + std::to_string(size) + ")";
        break;
      case FieldType::Text:
        break;
    }
    return "text";
  }

  std::vector<Column> OldColumns() override {
    std::vector<Column> columns;
    // For a missing table to_regclass is null, so there are no rows and no error. Dropped columns
    // stay in pg_attribute and are left out. Nullability and default aren't read, since Change
    // sets both whatever they were.
    for (auto q = connection_.Query(
             "SELECT attname, format_type(atttypid, atttypmod) FROM pg_attribute WHERE attrelid=to_regclass(" +
             Text(Name(table_.name)) + ") AND attnum>0 AND NOT attisdropped");
         !q->Eof(); q->Next())
      columns.push_back({q->AsString(0), q->AsString(1), true, ""});
    return columns;
  }

  std::string Schema() const override { return "current_schema()"; }
  StringVector OldIndexes() override {
    return Read("SELECT indexname FROM pg_indexes WHERE schemaname=current_schema() AND tablename=" + Text(known_));
  }

  std::string Change(const Column& from, const Column& to) const override {
    const std::string column = "ALTER COLUMN " + Name(to.name);
    // The old default goes first, because the server refuses a new type that the default can't be
    // cast to.
    std::string parts = column + " DROP DEFAULT";
    if (from.type != to.type) {
      const bool text = to.type == "text" || str::StartsWith(to.type, "character");
      // Values pass through text. On the way to a number or date an empty text becomes null, since
      // '' has no such value; from text to integer it reads NULLIF("x"::text, '')::integer.
      const std::string value = Name(to.name) + "::text";
      parts +=
          ", " + column + " TYPE " + to.type + " USING " + (text ? value : "NULLIF(" + value + ", '')::" + to.type);
    }
    parts += ", " + column + (to.nullable ? " DROP NOT NULL" : " SET NOT NULL");
    if (!to.preset.empty()) parts += ", " + column + " SET DEFAULT " + to.preset;
    return parts;
  }

  std::string DropKey() override {
    // The key's name is looked up because it needn't follow the usual pattern, and it is quoted
    // without Name, which would change its case.
    return "DROP CONSTRAINT " +
           axo_db::QuoteName(
               connection_
                   .Query("SELECT conname FROM pg_constraint WHERE contype='p' AND conrelid=to_regclass(" +
                          Text(Name(table_.name)) + ")")
                   ->Str());
  }
  std::string DropReference(const std::string& name) const override {
    return "DROP CONSTRAINT " + axo_db::QuoteName(name);
  }
  std::string DropIndex(const std::string& name) const override { return "DROP INDEX " + axo_db::QuoteName(name); }

  void AddReference(const axo_db::TableDesc::Field& field, const std::string& name, const std::string& rule) override {
    const std::string other = Name(field.ref_table);
    if (connection_.Query("SELECT to_regclass(" + Text(other) + ")")->IsNull(0)) {
      connection_.Query("COMMENT ON COLUMN " + Name(table_.name) + "." + Name(field.name) + " IS " +
                        Text(Waiting + other + "\n" + name + "\n" + rule));
    } else {
      // NOT VALID lets old rows that refer to nothing stand, while new and changed rows are
      // checked.
      Alter("ADD CONSTRAINT " + Name(name) + " FOREIGN KEY (" + Name(field.name) + ") " + rule + " NOT VALID");
    }
  }
};

}  // namespace

bool Connection::FixTable(const axo_db::TableDesc& desc) {
  bool created = false;
  Begin();
  try {
    Table table(*this, desc);
    created = table.Fix();
    // A table that was there before has no notes waiting for it, as AddReference writes them while
    // the table is missing.
    if (created) table.Welcome();
  } catch (...) {
    Rollback();
    throw;
  }
  Commit();
  return created;
}

}  // namespace postgresql
