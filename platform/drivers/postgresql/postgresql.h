#pragma once
#include <libaxo/db/driver.h>
#include <libpq-fe.h>

#include <memory>
#include <string>

namespace postgresql {

struct FreeResult {
  void operator()(PGresult* result) const { PQclear(result); }
};
using Result = std::unique_ptr<PGresult, FreeResult>;

/// A connection to a PostgreSQL server.
class Connection : public axo_db::LateConnection {
 public:
  explicit Connection(const axo_db::ConnectionParams& params);

  std::string EscapeValue(const std::string& value) override;
  std::string ConcatValues(const std::string& first, const std::string& second, const std::string& separator) override;
  std::string ForUpdate(const std::string& select) override { return select + " FOR UPDATE"; }
  bool FixTable(const axo_db::TableDesc& table) override;
  std::string DuplicateColumns(const std::string& failure, const axo_db::TableDesc& table) override;
  bool IsAlive() override;

 protected:
  axo_db::QueryPtr DoQuery(const std::string& sql) override;
  void Control(const std::string& sql) override;

 private:
  /// The next result of what was sent, and null behind the last. A server that is silent for so many seconds loses the
  /// connection, and that is the result.
  Result Next(int patience = LongestStatement);
  /// The last result of all, or the first failure.
  Result Last();
  Result RunGuarded(const std::string& sql);
  [[noreturn]] void Raise(const PGresult* result);

  static constexpr int LongestStatement = 900;  // as with MySQL

  struct Close {
    void operator()(PGconn* server) const { PQfinish(server); }
  };
  std::unique_ptr<PGconn, Close> server_;
};

}  // namespace postgresql
