#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/db/desc.h>

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <type_traits>

namespace axo_client {
class Local;
}

namespace axo_db {

class Connection;

/// Where a database is and how to log in to it.
struct ConnectionParams {
  std::string type;  // the driver: "sqlite", "mysql", "postgresql"
  std::string host;  // a name or address, with ":port" where it isn't the usual one
  std::string db;    // for "sqlite" the path of the file
  std::string user;
  std::string password;
  std::string socket;  // of a server on this machine
  std::string label;   // tells this database's add-on files from those of others
  std::shared_ptr<void> reserved_ref;
};

/// A failure of type "db". `report` is what the database itself said, for the one who reads the error.
class Fail : public axo_err::Error {
 public:
  Fail(const std::string& object, const std::string& value, const std::string& report);
};

/// The result of a statement. It stands on the first row at the start:
///
///   for (auto q = connection->Query("SELECT id, name FROM users"); !q->Eof(); q->Next()) Use(q->AsString("name"));
///
/// Columns count from 0. NULL reads as an empty text and as 0. While a result lives, its connection stays with its
/// thread.
class Query {
 public:
  explicit Query(Connection* connection);
  virtual ~Query();
  Query(const Query&) = delete;
  Query& operator=(const Query&) = delete;

  virtual bool Eof() = 0;
  virtual void Next() = 0;
  /// Back to the first row.
  virtual void First() = 0;
  virtual int ColCount() = 0;
  virtual std::string AsString(int column) = 0;
  virtual int AsInt(int column) = 0;
  virtual std::int64_t AsLong(int column) = 0;
  virtual double AsDouble(int column) = 0;
  virtual bool IsNull(int column) = 0;
  virtual std::string ColName(int column) = 0;
  /// How many rows an UPDATE or DELETE met, whether their values changed or not; -1 when the driver can't tell.
  virtual std::int64_t Affected() { return -1; }

  /// Number of the column with that name; of the last one when several have it. Throws Missed("dbfield", name).
  int ColId(const std::string& name);
  std::string AsString(const std::string& name) { return AsString(ColId(name)); }
  int AsInt(const std::string& name) { return AsInt(ColId(name)); }
  std::int64_t AsLong(const std::string& name) { return AsLong(ColId(name)); }
  double AsDouble(const std::string& name) { return AsDouble(ColId(name)); }
  bool IsNull(const std::string& name) { return IsNull(ColId(name)); }
  std::string operator[](const std::string& name) { return AsString(name); }

  /// The first value of the current row; an empty text and 0 when there is no row.
  std::string Str() { return Eof() ? std::string() : AsString(0); }
  int Int() { return Eof() ? 0 : AsInt(0); }

 private:
  std::shared_ptr<std::uint32_t> alive_;
  std::map<std::string, int> columns_;
};

using QueryPtr = std::shared_ptr<Query>;

/// An open connection, for one thread at a time.
///
/// Values get into a statement as arguments for its "?" marks, never by themselves:
///
///   connection->Query("SELECT name FROM site WHERE owner = ? AND name IN (?)", user->Id, names);
///
/// - A text, a date and a column of a table object become a quoted text, which any column compares with; a flag "on" or
///   "off". A number stays a number, so it also does for LIMIT and COUNT(*), but not for a column of texts.
/// - A list becomes its values with "," between them. An empty one is NULL, so nothing is IN it, nor NOT IN it.
/// - A "?" inside of quotes is text. So a value that is in the SQL already may hold one.
///
/// What all drivers promise:
/// - A statement that a reference refuses throws an error whose object is "constraint"; one that would repeat a unique
///   value throws Exists, whose value DuplicateColumns understands. Everything else is a Fail. Inside a transaction the
///   failed statement has changed nothing, and the transaction goes on, unless the database gave it up: then every
///   later statement and the Commit fail.
/// - Begin sends nothing and never waits: the database's own transaction starts with the first statement that needs it.
///   On SQLite that is the first change or the first ForUpdate; what is read before is what was last committed.
/// - A failed Commit has changed nothing, and leaves no transaction open.
/// - An empty text is no date and no number: servers refuse it in such columns, so write NULL.
class Connection {
 public:
  Connection() = default;
  virtual ~Connection() = default;
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  /// The value as a literal for a statement, with its quotes.
  virtual std::string EscapeValue(const std::string& value) = 0;
  /// How long a value is when it is compared with the column's size.
  virtual std::size_t FieldValueSize(const TableDesc::Field& field, const std::string& value) const;
  /// An SQL expression for one SQL expression, then the separator (a plain text), then another SQL expression.
  virtual std::string ConcatValues(const std::string& first, const std::string& second,
                                   const std::string& separator) = 0;
  /// The same SELECT, whose rows nobody else can change until the transaction ends.
  virtual std::string ForUpdate(const std::string& select);
  /// Creates the table, or changes the one that is there to match, and answers whether it was created. No row is lost,
  /// and columns that the description doesn't know stay (without their rules). On failure the table is as it was; a
  /// server whose changes of tables can't be undone may have made some of them, and goes on from there the next time.
  virtual bool FixTable(const TableDesc& table) = 0;
  /// Whether FixTable must not run inside a transaction.
  virtual bool NeedCommitBeforeFix() { return false; }
  /// Columns, joined with ",", of the rule that a statement broke which threw Exists with this value. Empty: unknown.
  virtual std::string DuplicateColumns(const std::string& failure, const TableDesc& table) = 0;
  /// Whether an idle connection still works. It asks the server.
  virtual bool IsAlive() = 0;

  /// For many small questions in a row. While the result lives, all that this connection reads is of one moment, where
  /// each statement would take a lock of its own otherwise. It ends early with the connection's next change or Begin.
  [[nodiscard]] virtual std::shared_ptr<void> HoldReads() { return nullptr; }

  /// Levels of a transaction: only the outermost Commit makes the changes last, and a Rollback undoes its own level.
  void Begin();
  void Commit();
  void Rollback();
  /// Levels that are open now.
  std::uint32_t TransactionCount() const { return transactions_; }
  /// Whether the database knows of the transaction. On SQLite all others who write wait for its end then.
  virtual bool InTransaction() const { return transactions_ != 0; }
  /// Results of this connection that still live.
  std::uint32_t QueryCount() const { return *queries_; }

  /// Runs one statement as it stands.
  QueryPtr Query(const std::string& sql);
  /// Puts the values in place of the "?" marks, in order. More values than marks are ignored, fewer throw
  /// Fail("not_enough_args") before anything runs. The vector holds a value for each mark; it is no list for IN.
  QueryPtr Query(const std::string& sql, const StringVector& args);
  template <class... Args>
  requires(sizeof...(Args) > 0) QueryPtr Query(const std::string& sql, const Args&... args) {
    return Query(PutLiterals(sql, {Literal(args)...}, MayBeLeft));
  }
  /// SQL with its values, to be put together with more: a condition, or a whole statement. Throws Fail when there are
  /// more or fewer values than marks.
  template <class... Args>
  std::string Sql(const std::string& sql, const Args&... args) {
    return PutLiterals(sql, {Literal(args)...}, AllUsed);
  }

  /// Makes the table "global_index" of searchable words, and answers whether it was created. (globalindex.cpp)
  bool CreateGlobalSearchIndex();

 protected:
  /// During these, TransactionCount is the number of levels around the one that begins or ends.
  virtual void DoBegin() = 0;
  virtual void DoCommit() = 0;
  virtual void DoRollback() = 0;
  virtual QueryPtr DoQuery(const std::string& sql) = 0;

 private:
  friend class axo_db::Query;
  enum Surplus { MayBeLeft, AllUsed };
  static std::string PutLiterals(const std::string& sql, const StringVector& literals, Surplus surplus);

  std::string Literal(const std::string& text) { return EscapeValue(text); }
  template <class Number>
  requires(std::integral<Number> || std::is_enum_v<Number>) std::string Literal(Number number) {
    if constexpr (std::same_as<Number, bool>) return EscapeValue(number ? "on" : "off");
    return std::to_string(static_cast<std::int64_t>(number));
  }
  template <class List>
  requires(!std::convertible_to<List, std::string> && requires(const List& list) { list.begin(); }) std::string
      Literal(const List& list) {
    std::string literals;
    for (const auto& value : list) str::inpl::Append(literals, Literal(value), ", ");
    return literals.empty() ? "NULL" : literals;
  }

  std::uint32_t transactions_ = 0;
  std::shared_ptr<std::uint32_t> queries_ = std::make_shared<std::uint32_t>(0);  // a result may outlive the connection
};

/// A new connection. The driver is loaded when it is the first of its type. Throws Missed("db_driver", type) when there
/// is no such driver, and what the driver throws.
std::shared_ptr<Connection> Connect(const ConnectionParams& params);
/// A new connection to the database of a running panel, which the panel itself names.
std::shared_ptr<Connection> Connect(axo_client::Local& panel);

/// A driver is a library "lib" + type + ".so.5.275.0" whose function `extern "C" void Register()` enters its factory
/// here.
using DriverFactory = std::shared_ptr<Connection> (*)(const ConnectionParams& params);
void RegisterDriver(const std::string& type, DriverFactory factory);

/// The statement with "'*'" in place of what it stores in secret columns (passwords and the like), for a log.
std::string HideParams(const std::string& sql);

}  // namespace axo_db
