/*
 * Brings a table on the server in line with its description. FixTable makes a Table for the
 * connection and runs Fix on it; the overrides here supply what is particular to MySQL: quoted
 * names, column types, queries of information_schema and the pieces of the changing statements.
 * Foreign keys go unchecked meanwhile.
 */
#include <algorithm>

#include "libaxo/db/servertable.h"
#include "mysql.h"

using axo_db::FieldType;

namespace mysql {
namespace {

class Table : public axo_db::ServerTable {
 public:
  Table(Connection& connection, const axo_db::TableDesc& table) : ServerTable(connection, table, table.name) {}

 protected:
  std::string Name(const std::string& name) const override { return axo_db::QuoteName(name, '`'); }

  std::string Type(const axo_db::TableDesc::Field& field, std::uint64_t size) const override {
    // A string of size 0 or above 16000 becomes LONGTEXT: 255 gives VARCHAR(255), 20000 doesn't.
    constexpr std::uint64_t LongestVarchar = 16000, Digits = 65, Decimals = 30;
    switch (field.type) {
      case FieldType::Int:
      case FieldType::Reference:
        return "INT";
      case FieldType::Long:
        return "BIGINT";
      case FieldType::Money:
        return "DECIMAL(19,4)";
      case FieldType::Float:
      case FieldType::Double:
        return "DOUBLE";
      case FieldType::Decimal:
        if (size == 0) return "DECIMAL(65,30)";
        // MySQL refuses more decimals than digits, so size limits them too: size 10 with precision
        // 2 gives DECIMAL(10,2), size 2 with precision 5 gives DECIMAL(2,2), and size 100 with
        // precision 40 gives DECIMAL(65,30).
        return "DECIMAL(" + std::to_string(std::min(size, Digits)) + "," +
               std::to_string(std::min({field.precision, size, Decimals})) + ")";
      case FieldType::Date:
        return "DATE";
      case FieldType::DateTime:
        return "DATETIME";
      case FieldType::String:
        if (size > 0 && size <= LongestVarchar) return "VARCHAR(" + std::to_string(size) + ")";
        break;
      case FieldType::Text:
        break;
    }
    return "LONGTEXT";
  }

  std::vector<Column> OldColumns() override {
    std::vector<Column> columns;
    for (auto q = connection_.Query("SELECT COLUMN_NAME, COLUMN_TYPE FROM information_schema.COLUMNS " + Where());
         !q->Eof(); q->Next())
      columns.push_back({q->AsString(0), q->AsString(1), true, ""});
    return columns;
  }

  std::string Schema() const override { return "DATABASE()"; }
  // STATISTICS has a row for each column of an index, hence DISTINCT.
  StringVector OldIndexes() override {
    return Read("SELECT DISTINCT INDEX_NAME FROM information_schema.STATISTICS " + Where());
  }

  // An unchanged column costs the server nothing.
  std::string Change(const Column&, const Column& to) const override { return "MODIFY COLUMN " + Definition(to); }
  std::string DropKey() override { return "DROP PRIMARY KEY"; }
  std::string DropReference(const std::string& name) const override { return "DROP FOREIGN KEY " + Name(name); }
  // A whole statement that names its table, unlike the clauses of ALTER TABLE above.
  std::string DropIndex(const std::string& name) const override {
    return "DROP INDEX " + Name(name) + " ON " + Name(table_.name);
  }
  void AddReference(const axo_db::TableDesc::Field& field, const std::string& name, const std::string& rule) override {
    Alter("ADD CONSTRAINT " + Name(name) + " FOREIGN KEY (" + Name(field.name) + ") " + rule);
  }

  // Names that differ only in case are different ones, as in the panel's own code.
  std::string Options() const override { return " ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_bin"; }

 private:
  std::string Where() const { return "WHERE TABLE_SCHEMA=DATABASE() AND TABLE_NAME=" + Text(table_.name); }
};

}  // namespace

bool Connection::FixTable(const axo_db::TableDesc& table) {
  // MySQL commits an open transaction when a table is altered, so the caller couldn't take its
  // changes back any more.
  axo_err::Assert(!InTransaction(), "A table can't be changed inside a transaction");
  // Tables may refer to one that comes later, and old rows to nothing.
  DoQuery("SET foreign_key_checks=0");
  // This owns no connection: its deleter only turns the checks on again when the function is left,
  // also by an exception. Otherwise the connection would go on without them.
  const std::unique_ptr<MYSQL, void (*)(MYSQL*)> checks(server_.get(),
                                                        [](MYSQL* s) { mysql_query(s, "SET foreign_key_checks=1"); });
  return Table(*this, table).Fix();
}

}  // namespace mysql
