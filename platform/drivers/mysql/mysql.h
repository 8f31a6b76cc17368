/*
 * Holds one client handle and runs statements over it: DoQuery and Control both go through Send,
 * and a failure there ends in Raise, which finds out whether an open transaction survived before
 * it throws.
 */
#pragma once
#include <libaxo/db/driver.h>
#include <mysql.h>

#include <memory>
#include <string>

namespace mysql {

/// A connection to a MariaDB or MySQL server.
class Connection : public axo_db::LateConnection {
 public:
  explicit Connection(const axo_db::ConnectionParams& params);

  std::string EscapeValue(const std::string& value) override;
  std::string ConcatValues(const std::string& first, const std::string& second, const std::string& separator) override;
  std::string ForUpdate(const std::string& select) override { return select + " FOR UPDATE"; }
  bool FixTable(const axo_db::TableDesc& table) override;
  /// Every change of a table commits what is open.
  bool NeedCommitBeforeFix() override { return true; }
  std::string DuplicateColumns(const std::string& failure, const axo_db::TableDesc& table) override;
  bool IsAlive() override;

 protected:
  axo_db::QueryPtr DoQuery(const std::string& sql) override;
  void Control(const std::string& sql) override;
  const char* BeginStatement() const override { return "START TRANSACTION"; }

 private:
  // Leaves the server's answer unread. DoQuery fetches it, but Control doesn't, so Control suits
  // statements that return no rows; unread rows would block the next statement.
  void Send(const std::string& sql);
  [[noreturn]] void Raise();

  struct Close {
    void operator()(MYSQL* server) const { mysql_close(server); }
  };
  std::unique_ptr<MYSQL, Close> server_;
};

}  // namespace mysql
