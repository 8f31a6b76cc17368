#pragma once
#include <libaxo/db/connection.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

/// What the drivers of all databases have in common.
namespace axo_db {

/// A result that was read to its end: it keeps no lock and no server busy.
class Rows : public Query {
 public:
  using Names = std::shared_ptr<const std::vector<std::string>>;
  /// What the rows are kept in. A connection uses it again: asking the system for memory takes longer than reading a
  /// row.
  struct Store {
    std::string text;                // all values, each closed by a zero byte
    std::vector<std::size_t> cells;  // where each value ends, behind that byte; NULL has no text, and a mark
    std::size_t Begin(std::size_t cell) const { return cell == 0 ? 0 : cells[cell - 1] & ~Null; }
  };

  /// `affected`: see Query::Affected.
  Rows(Connection* connection, std::shared_ptr<Store> store, Names names, std::int64_t affected);
  ~Rows() override;

  // Row after row, value after value.
  void Add(std::string_view value);
  void AddNull() { store_->cells.push_back(store_->text.size() | Null); }

  bool Eof() override { return row_ >= store_->cells.size(); }
  void Next() override { row_ += names_->size(); }
  void First() override { row_ = 0; }
  int ColCount() override { return static_cast<int>(names_->size()); }
  std::string AsString(int column) override;
  int AsInt(int column) override { return static_cast<int>(AsLong(column)); }
  std::int64_t AsLong(int column) override;
  double AsDouble(int column) override;
  bool IsNull(int column) override { return store_->cells[Cell(column)] & Null; }
  std::string ColName(int column) override;
  std::int64_t Affected() override { return affected_; }

 private:
  static constexpr std::size_t Null = ~(~std::size_t{0} >> 1);
  std::size_t Cell(int column) const;

  std::shared_ptr<Store> store_;
  Names names_;
  std::int64_t affected_;
  std::size_t row_ = 0;  // the first cell of the current row
};

/// A connection whose transactions begin late: Begin is only noted, so that it never waits.
class LateConnection : public Connection {
 public:
  bool InTransaction() const override { return open_ > 0; }

 protected:
  /// To be called before every statement. Throws when the database gave the transaction up. For a statement that
  /// belongs in it, opens the transaction, and a savepoint for each inner level.
  void Enter(bool belongs);
  /// The database ended the transaction by itself: with its changes lost, nothing more may be done in it, and its
  /// Commit must fail.
  void GaveUp() { gave_up_ = true; }
  /// The database ended the transaction by itself, with its changes made. The next statement opens another.
  void EndedEarly() { open_ = 0; }

  /// Runs BEGIN, SAVEPOINT and the like.
  virtual void Control(const std::string& sql) = 0;
  virtual const char* BeginStatement() const { return "BEGIN"; }

  void DoBegin() override {}
  void DoCommit() override;
  void DoRollback() override;

  /// An empty result for a statement that has run.
  std::shared_ptr<Rows> MakeRows(Rows::Names names, std::int64_t affected);

 private:
  std::shared_ptr<Rows::Store> store_;
  std::uint32_t open_ = 0;  // how many of the levels the database knows
  bool gave_up_ = false;
};

/// The table's indexes, and one for each reference that none of them serves: without it every change of a referred
/// record reads the whole table.
std::map<std::string, bool> AllIndexes(const TableDesc& table);

/// Names of the key columns, joined with ",".
std::string PrimaryKey(const TableDesc& table);

/// A value for rows that had none when the column may no longer be empty: the default, or nothing, as far as a value of
/// its type can say it. Not for references: those have no such value.
std::string FillValue(const TableDesc::Field& field);

/// What becomes of the column when the record that it refers to goes or gets another key, for the end of its reference.
std::string ReferenceActions(const TableDesc::Field& field);

bool IsNumber(FieldType type);

/// A name for an index or reference rule, the same at every start and at most 63 bytes long. All those of a table begin
/// alike, which tells them from what an administrator made.
std::string RulePrefix(const std::string& table);
std::string RuleName(const std::string& table, const std::string& columns);

/// A name between quotes, which are doubled inside it.
std::string QuoteName(const std::string& name, char quote = '"');

/// "host:port", "[address]:port" or a host alone; an IPv6 address needs the brackets when a port follows.
struct HostPort {
  std::string host;
  int port = 0;  // none given
};
HostPort SplitHost(const std::string& host);

// For modules outside: nothing in this repository calls these.

/// Names joined with ",", each between quotes.
std::string QuoteNames(const std::string& names, char quote = '"');

}  // namespace axo_db
