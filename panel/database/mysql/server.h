#pragma once
#include <database/driver_tools.h>
#include <libaxo/db/connection.h>

#include <memory>
#include <string>
#include <vector>

/// Which column of mysql.user holds the password's hash.
namespace mysql_dispatch {

class MySQLDispatch {
 public:
  virtual std::string GetPasswordField() const { return "Password"; }
  virtual ~MySQLDispatch() = default;
};

class MySQL57Dispatch : public MySQLDispatch {
 public:
  std::string GetPasswordField() const override { return "authentication_string"; }
};

}  // namespace mysql_dispatch

namespace tvopriv_dbms_mysql {

/// A user is an account at this host, and one more for each address that he may come from.
inline const std::string MainHost = "localhost";
/// Stands before the hosts of a user who is switched off.
inline const std::string DisabledPrefix = "dsbl_";

/// No password's hash ends so. It marks the accounts of StandIns.
inline const std::string StandInHash(40, '0');

/// The host as it is while the user is switched on.
std::string EnabledHost(const std::string& host);

/// An identifier between backticks.
std::string Name(const std::string& name);

/// A database's name in a grant, where "_" alone would match any character: "a_b" would open a neighbour's "axb".
std::string Pattern(const std::string& db);
std::string NameInPattern(const std::string& pattern);

struct Account {
  std::string host;
  std::string plugin;  // how he logs in; empty on old servers
  std::string hash;
};

/// A connection, and the dialect that is spoken on it. Copies share it.
class Server {
 public:
  Server(std::shared_ptr<axo_db::Connection> connection, axo_db::ConnectionParams params);

  axo_db::QueryPtr Query(const std::string& sql) const { return connection_->Query(sql); }
  std::string Quote(const std::string& value) const { return connection_->EscapeValue(value); }
  /// 'user'@'host'; a role has no host.
  std::string Who(const std::string& user, const std::string& host) const;
  /// The condition for a database's rows in mysql.db, where others may have written its plain name.
  std::string IsDb(const std::string& db) const;
  /// The server reads its grant tables again. Slow with many accounts: only after a direct write to them.
  void Flush() const { Query("FLUSH PRIVILEGES"); }

  /// With which it was made.
  const axo_db::ConnectionParams& params() const { return params_; }
  const std::string& version() const { return version_; }
  bool IsMariaDb() const;
  bool IsMySql8() const;
  /// Whether it is at least that version of the one product or of the other.
  bool Since(const std::string& mariadb, const std::string& mysql) const;
  /// The right that lets an account name other definers than itself, and no more than that; empty on old servers.
  std::string DefinerRight() const {
    if (!Since("10.5.2", "8.0.16")) return "";
    return IsMariaDb() ? "SET USER" : Since("", "8.2") ? "SET_ANY_DEFINER, SYSTEM_USER" : "SET_USER_ID, SYSTEM_USER";
  }
  bool CanLock() const { return Since("10.4.2", "5.7.6"); }
  std::string PasswordField() const { return dispatch_->GetPasswordField(); }

  bool IsAdministrator(const std::string& user) const { return user == "root" || user == params_.user; }
  /// From where it sees us come, and with us the sites here: "localhost" by its socket, or our name, and while its name
  /// servers fail our address.
  const StringSet& OurHosts() const { return our_hosts_; }
  /// The order of a user's accounts: first that with which the sites here log in.
  std::string OursFirst() const;
  /// In that order, and without stand-ins.
  std::vector<Account> Accounts(const std::string& user) const;
  /// How a stand-in would log in.
  Account StandIn() const;
  void DropStandIns(const std::string& user) const;
  /// Ends a user's connections, or with an empty one everybody's, but for those of administrators; with a database only
  /// those that have it open. They keep rights that are gone, and get those of the next account or database of the
  /// name.
  void Disconnect(const std::string& user, const std::string& db = {}) const;
  /// The end of a statement that gives an account this hash. Without a plugin it is one of GetPasswordHash.
  std::string IdentifiedAs(const Account& login) const;

 private:
  std::vector<Account> AllAccounts(const std::string& user) const;

  std::shared_ptr<axo_db::Connection> connection_;
  axo_db::ConnectionParams params_;
  std::string version_;
  StringSet our_hosts_;
  std::shared_ptr<mysql_dispatch::MySQLDispatch> dispatch_;
};

/// Where the server keeps rights on single tables and routines. They name a database as it is, without a pattern.
inline const StringVector GrantTables = {"tables_priv", "columns_priv", "procs_priv"};

/// Everybody who may do something in a database, but for those who just load or dump it.
StringSet UsersOf(const Server& server, const std::string& db);

/// Takes all that a user may do in a database, from all of his hosts; with an empty user, from everybody. Whoever loses
/// a right loses his connections: what one has opened with HANDLER, or made a temporary table of, it reads without any,
/// also in the next database of the name.
void RevokeAll(const Server& server, const std::string& db, const std::string& user);

/// For a database with another owner, who has these: ends what its tables and those of others have to do with each
/// other. The server asks for a right there only when such tables are made.
void CutOff(const Server& server, const std::string& db, const StringSet& databases);

/// A job that keeps the connection open.
class Job : public tvopriv_dbms::ServerJob {
 protected:
  explicit Job(const Server& server) : server_(server) {}

  /// Makes a change of several statements. When one fails, onRollback runs before the error leaves.
  template <class Change>
  void AllOrNothing(const Change& change) {
    try {
      change();
    } catch (const std::exception&) {
      Rollback();
      throw;
    }
  }

  const Server server_;
};

}  // namespace tvopriv_dbms_mysql
