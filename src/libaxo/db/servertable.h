#pragma once
#include <libaxo/db/driver.h>

#include <cstdint>
#include <string>
#include <vector>

namespace axo_db {

/// Brings one table of a database server in line with its description. Each server says what it does its own way.
class ServerTable {
 public:
  /// `known`: the table's name as the server's catalogue has it.
  ServerTable(Connection& connection, const TableDesc& table, const std::string& known)
      : connection_(connection), table_(table), known_(known) {}
  virtual ~ServerTable() = default;

  /// See Connection::FixTable.
  bool Fix();

 protected:
  struct Column {
    std::string name;
    std::string type;
    bool nullable = true;
    std::string preset;  // the default as a literal, if there is one
  };

  /// A name as the server wants it in a statement.
  virtual std::string Name(const std::string& name) const = 0;
  /// The type for a column whose longest value has `size` characters, 0 for no limit.
  virtual std::string Type(const TableDesc::Field& field, std::uint64_t size) const = 0;
  /// The table's columns with their types; none when there is no such table.
  virtual std::vector<Column> OldColumns() = 0;
  /// SQL for the schema that tables are made in.
  virtual std::string Schema() const = 0;
  /// Names of the table's indexes.
  virtual StringVector OldIndexes() = 0;

  // Parts of an ALTER TABLE.
  virtual std::string Change(const Column& from, const Column& to) const = 0;
  virtual std::string DropKey() = 0;
  virtual std::string DropReference(const std::string& name) const = 0;

  virtual std::string DropIndex(const std::string& name) const = 0;
  virtual void AddReference(const TableDesc::Field& field, const std::string& name, const std::string& rule) = 0;
  /// What a new table needs behind its columns.
  virtual std::string Options() const { return ""; }

  std::string Names(const std::string& list) const;
  std::string Text(const std::string& value) const { return connection_.EscapeValue(value); }
  StringVector Read(const std::string& sql) const;
  void Alter(const std::string& parts) const;
  std::string Definition(const Column& column) const;

  Connection& connection_;
  const TableDesc& table_;
  const std::string known_;

 private:
  static const Column* Find(const std::vector<Column>& columns, const std::string& name);
  void FixColumns(std::vector<Column> old);
  void AddColumns(const std::vector<Column>& old);
  std::string ChangeColumn(const TableDesc::Field& field, const Column* from);
  std::string ChangeKey();
  std::uint64_t Size(const TableDesc::Field& field, const Column* old) const;
  bool MayBeEmpty(const TableDesc::Field& field, bool filled) const;
  std::string Preset(const TableDesc::Field& field) const;
  void FixIndexes();
  /// Drops references that nobody wants any more, and returns those to add, by their names.
  std::map<std::string, std::pair<const TableDesc::Field*, std::string>> MissingReferences();
};

/// The name under which a server's index is kept. It tells all about the index, so that one that changes gets another.
std::string IndexName(const std::string& table, const std::string& columns, bool unique);

// For modules outside: nothing in this repository calls these.

/// Columns of the index with that name, joined with ","; empty when the description has none such.
std::string IndexColumns(const TableDesc& table, const std::string& name);

}  // namespace axo_db
