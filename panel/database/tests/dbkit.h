#pragma once
#include <gmock/gmock.h>
#include <kit/panel.h>

#include <string>

namespace dbkit {

/// A kind of server, and the lines with which its own client reaches it.
struct MariaDb {
  static inline const std::string package = "mysql", name = "MySQL";
  static std::string Client(const std::string& user, const std::string& password, const std::string& db,
                            const std::string& host) {
    return "mariadb --no-defaults -N -h " + host + " -u " + user + " -p" + password + " " + db + " -e ";
  }
  static inline const std::string root = "mariadb -N -e ";
  static inline const std::string list =
      "SELECT schema_name FROM information_schema.schemata UNION SELECT user FROM mysql.user";
  static inline const std::string statements = "SHOW FULL PROCESSLIST";
};
struct PostgreSql {
  static inline const std::string package = "postgresql", name = "PostgreSQL";
  static std::string Client(const std::string& user, const std::string& password, const std::string& db,
                            const std::string& host) {
    return "env PGPASSWORD=" + password + " psql -XAtq -h " + host + " -U " + user + " " + db + " -c ";
  }
  static inline const std::string root = "env -C / runuser -u postgres -- psql -XAtq -c ";
  static inline const std::string list = "SELECT datname FROM pg_database UNION SELECT rolname FROM pg_roles";
  static inline const std::string statements = "SELECT wait_event, query FROM pg_stat_activity";
};
using Both = testing::Types<MariaDb, PostgreSql>;

/// A panel with that server from "Software", and the users ann and bob, who may have 100 databases each.
///
///   class Dumps : public dbkit::On<dbkit::MariaDb> {};
///   TEST_F(Dumps, ...) {
///     AddDatabase("shop", "ann");
///     EXPECT_EQ(As("shop", "shop", "SELECT 1").text, "1\n");
///   }
template <class Server>
class On : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = "mariadb-server postgresql"})) return;
    // The panel makes up for failures every minute. Here it does so when a test asks, and not while one looks.
    InPanel("systemctl stop cron");
    Software("+" + Server::package);
    for (const char* user : {"ann", "bob"}) AddUser(user, "limit_db=100 limit_db_users=100");
  }

  /// A database's key, quoted for the shell.
  static std::string Key(const std::string& db) { return "'" + db + "->" + Server::name + "'"; }

  /// The request for a database with a user of the same name, whose password is NAME-secret.
  static std::string NewDatabase(const std::string& db, const std::string& owner) {
    return "db.edit sok=ok server=" + Server::name + " name=" + db + " username=" + db + " password=" + db +
           "-secret su=" + owner;
  }
  static void AddDatabase(const std::string& db, const std::string& owner) { Must(NewDatabase(db, owner)); }

  /// The request that adds a user to a database, or changes that of "elid".
  static std::string User(const std::string& db, const std::string& fields) {
    return "db.users.edit sok=ok plid=" + Key(db) + " " + fields;
  }

  /// Logs in with the password USER-secret, and runs a statement.
  static testkit::Output As(const std::string& user, const std::string& db, const std::string& sql) {
    return InPanel(Server::Client(user, user + "-secret", db, "localhost") + testkit::Quote(sql));
  }
  static bool GetsIn(const std::string& user, const std::string& db) { return As(user, db, "SELECT 1").code == 0; }

  /// Leaves a client's line running, once the server's list of statements tells that it has come so far.
  static void Leave(const std::string& line, const std::string& statement) {
    InPanel("(setsid " + line + " >/dev/null 2>&1 &)");
    EXPECT_TRUE(Soon(Server::root + testkit::Quote(Server::statements), statement));
  }

  static std::string AsRoot(const std::string& sql) {
    const auto result = InPanel(Server::root + testkit::Quote(sql));
    EXPECT_EQ(result.code, 0) << sql << ": " << result.text;
    return result.text;
  }
  /// Whether the server has a database or an account of that name.
  static bool Has(const std::string& name) {
    return ("\n" + AsRoot(Server::list)).find("\n" + name + "\n") != std::string::npos;
  }

  /// Whether the request fails, with these words in its error.
  static testing::AssertionResult Refused(const std::string& request, const std::string& words) {
    const auto reply = Call(request);
    if (reply.code != 0 && reply.text.find(words) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << request << " answered: " << reply.text;
  }
};

}  // namespace dbkit
