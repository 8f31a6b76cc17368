#pragma once
#include <libaxo/db/driver.h>
#include <sqlite3.h>

#include <ctime>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace sqlite {

/// Takes the texts in quotes out of a statement, so that statements which differ only in values share one compiled
/// form. False when the statement must run as it stands.
bool TakeLiterals(std::string_view sql, std::string& common, std::vector<std::string>& literals);

struct CloseStatement {
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
struct CloseDatabase {
  void operator()(sqlite3* database) const { sqlite3_close_v2(database); }
};

/// One SQLite file.
///
/// A reading statement runs by itself and sees what was last committed, so that nobody who reads can hold up a writer.
/// The write lock is taken with the first change of a transaction, in a queue with everybody else who writes.
class Connection : public axo_db::LateConnection {
 public:
  explicit Connection(const axo_db::ConnectionParams& params);

  std::string EscapeValue(const std::string& value) override;
  std::string ConcatValues(const std::string& first, const std::string& second, const std::string& separator) override;
  std::string ForUpdate(const std::string& select) override;
  bool FixTable(const axo_db::TableDesc& table) override;
  /// References must be off while a table is rebuilt, and they can't be switched inside a transaction.
  bool NeedCommitBeforeFix() override { return true; }
  std::string DuplicateColumns(const std::string& failure, const axo_db::TableDesc& table) override;
  bool IsAlive() override;
  std::shared_ptr<void> HoldReads() override;

 protected:
  /// What a transaction reads is never older than its beginning.
  void DoBegin() override { EndHold(); }
  axo_db::QueryPtr DoQuery(const std::string& sql) override;
  void Control(const std::string& sql) override;
  const char* BeginStatement() const override { return "BEGIN IMMEDIATE"; }

 private:
  struct Statement {
    std::unique_ptr<sqlite3_stmt, CloseStatement> code;
    axo_db::Rows::Names names;
    bool reads;
  };

  static int WaitForWriter(void* connection, int tries);
  Statement Compile(std::string_view sql);
  Statement* FindCompiled(const std::string& common);
  axo_db::QueryPtr Run(Statement& statement, bool lock);
  [[noreturn]] void Raise(int code);
  void UseWriteAheadLog();
  void EndHold() { sqlite3_reset(reader_.get()); }

  std::unique_ptr<sqlite3, CloseDatabase> database_;
  std::string file_;  // which file was opened: the path may name another one by now
  bool ahead_ = false;
  struct {
    std::pair<time_t, long> written;  // when somebody last did
    int since;                        // the first try after that
  } queue_{};
  std::shared_ptr<sqlite3_stmt> reader_;  // while it stands on a row, the file stays locked for reading
  std::unordered_map<std::string, Statement> compiled_;
  std::string common_;
  std::vector<std::string> literals_;
};

}  // namespace sqlite
