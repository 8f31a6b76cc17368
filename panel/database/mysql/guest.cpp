#include <database/interface.h>
#include <database/mysql/guest.h>
#include <tvodb/tvodb.h>

namespace tvopriv_dbms_mysql {
namespace {

/// With the others of their owners on this server.
StringSet WithNeighbours(const Server& server, StringSet databases) {
  for (const auto& database : StringSet(databases))
    databases.merge(tvopriv_dbms::Column(
        tvo_db::GetCache()->Query("SELECT other.name FROM db_assign one JOIN db_server ON db_server.id = one.db_server"
                                  " JOIN db_assign other ON other.users = one.users AND other.db_server = one.db_server"
                                  " WHERE one.name = ? AND db_server.type = 'mysql' AND db_server.host = ?",
                                  database, server.params().host)));
  return databases;
}

}  // namespace

Guest::Guest(const Server& server, const StringSet& databases, Task task) : server_(server) {
  // Before that version only an administrator may name other definers.
  if (databases.empty() || !server.IsMariaDb() || (task == Create && !server.Since("10.5.2", ""))) return;
  try {
    Make(databases, task);
  } catch (const std::exception&) {
    Drop();
    throw;
  }
}

void Guest::Make(const StringSet& databases, Task task) {
  auto login = server_.params();
  login.user = dbms::TemporaryUserName();
  login.password = dbms::TemporaryPassword();
  const StringSet reached = task == Create ? WithNeighbours(server_, databases) : databases;
  for (const auto& host : StringVector{MainHost, "%"}) {
    accounts_.push_back(server_.Who(login.user, host));
    const std::string& account = accounts_.back();
    server_.Query("CREATE USER " + account + " IDENTIFIED BY " + server_.Quote(login.password));
    for (const auto& database : reached) server_.Query("GRANT ALL ON " + Name(Pattern(database)) + ".* TO " + account);
    if (task == Create) server_.Query("GRANT SET USER ON *.* TO " + account);
  }
  guest_ = std::make_unique<Server>(axo_db::Connect(login), login);
}

void Guest::Drop() noexcept {
  try {
    guest_.reset();
    for (const auto& account : accounts_) server_.Query("DROP USER IF EXISTS " + account);
  } catch (const std::exception& error) {
    AXO_LOG(tvopriv_dbms::logger, WARNING, "Can't drop an account for looking at views: %s", error.what());
  }
}

}  // namespace tvopriv_dbms_mysql
