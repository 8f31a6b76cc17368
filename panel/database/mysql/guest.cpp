#include <database/impostor.h>
#include <database/interface.h>
#include <database/mysql/guest.h>
#include <database/mysql/objects.h>
#include <database/mysql/sql_text.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <map>

namespace tvopriv_dbms_mysql {
namespace {

/// The values of one column of the panel's tables, for this server.
StringSet Recorded(const Server& server, const std::string& column, const std::string& table, const std::string& key,
                   const std::string& value) {
  return tvopriv_dbms::Column(tvo_db::GetCache()->Query("SELECT " + column + " FROM " + table +
                                                            " JOIN db_server ON db_server.id = db_server WHERE " + key +
                                                            " = ? AND db_server.type = 'mysql' AND db_server.host = ?",
                                                        value, server.params().host));
}

/// Leaves those that views of `db` name. The text of somebody who has rights only there can name anything; but a view
/// that really reads another may have got him as its definer later.
void LeaveNamed(const Server& server, const std::string& db, std::map<std::string, std::string>& rights) {
  StringMap texts = ViewTexts(server, db);
  if (texts.empty()) return rights.clear();
  StringSet names;
  for (const auto& [pattern, unused] : rights) names.insert(Name(NameInPattern(pattern)));
  std::map<std::string, StringSet> definers;  // by the databases that their views name, or "" if one surely reads it
  for (const auto& object : ListObjects(server, db))
    if (object.kind == "VIEW")
      for (const auto& name : NamesIn(texts[object.name], "", names))
        definers[name].insert(HasColumnOf(texts[object.name], name) ? "" : object.user);
  StringSet here = UsersOf(server, db);
  std::erase_if(here, [&](const auto& user) { return server.Accounts(user).empty(); });  // a stand-in
  std::erase_if(rights, [&](const auto& right) {
    const std::string name = NameInPattern(right.first);
    StringSet& users = definers[Name(name)];
    if (users.empty()) return true;
    StringSet there = UsersOf(server, name);
    // On a server of one's own, guides give an account all databases, or all that begin alike.
    there.merge(
        tvopriv_dbms::Column(server.Query("SELECT User FROM mysql.user WHERE Select_priv = 'Y' UNION"
                                          " SELECT User FROM mysql.db WHERE " +
                                          server.Quote(name) + " LIKE Db")));
    return std::ranges::all_of(users, [&](const auto& user) { return here.contains(user) && !there.contains(user); });
  });
}

}  // namespace

Patience::Patience(const Server& server, const Server& watched, int seconds) {
  const std::string id = watched.Query("SELECT CONNECTION_ID()")->Str();
  watch_ = std::async(std::launch::async, [=, link = tvopriv_dbms::Reach(server.params()), over = over_.get_future()] {
    for (int left = seconds; left > 0;) {
      if (over.wait_for(std::chrono::seconds(1)) == std::future_status::ready) return;
      const auto row = link->Query("SELECT COMMAND FROM information_schema.PROCESSLIST WHERE ID = " + id);
      if (row->Str() != "Sleep") --left;
    }
    AXO_LOG(tvopriv_dbms::logger, WARNING, "A customer's views took more than %d seconds of work: it is ended",
            seconds);
    link->Query("KILL " + id);
  });
}

Guest::Guest(const Server& server, const StringSet& databases, Task task, const std::string& name) : server_(server) {
  if (databases.empty()) return;
  try {
    Make(databases, task, name);
  } catch (const std::exception&) {
    Drop();
    throw;
  }
}

void Guest::Make(const StringSet& databases, Task task, const std::string& name) {
  auto login = server_.params();
  login.user = name;
  login.password = dbms::TemporaryPassword();
  StringVector hosts = {MainHost};
  if (login.host != MainHost) hosts.push_back("%");  // else we come by the socket
  for (const auto& host : hosts) {
    const std::string account = server_.Who(login.user, host);
    server_.Query("CREATE USER " + account + " IDENTIFIED BY " + server_.Quote(login.password));
    accounts_.push_back(account);
    for (const auto& database : databases)
      server_.Query("GRANT ALL ON " + Name(Pattern(database)) + ".* TO " + account);
    if (const std::string right = server_.DefinerRight(); task == Create && !right.empty())
      server_.Query("GRANT " + right + " ON *.* TO " + account);
  }
  StringSet owners;
  for (const auto& database : task == Look || task == Dump ? StringSet() : databases)
    owners.merge(Recorded(server_, "db_assign.users", "db_assign", "db_assign.name", database));
  for (const auto& owner : owners) ShowOthers(server_, owner, login.user);
  guest_ = std::make_unique<Server>(tvopriv_dbms::Reach(login), login);
  // Whoever can take his change back doesn't wait a day for a site's lock.
  const int longest_lock = server_.Query("SELECT @@lock_wait_timeout")->Int();
  guest_->Query("SET lock_wait_timeout = " + str::Str(longest_lock));
  patience_ = std::make_unique<Patience>(server_, *guest_, task == Dump ? 3600 : task == Look ? 60 : 10 + longest_lock);
}

void Guest::Drop() noexcept {
  try {
    patience_.reset();
    guest_.reset();
    for (const auto& account : accounts_) server_.Query("DROP USER " + account);
  } catch (const std::exception& error) {
    AXO_LOG(tvopriv_dbms::logger, WARNING, "Can't drop an account for looking at views: %s", error.what());
  }
}

StringSet OwnersAccounts(const Server& server, const std::string& db) {
  StringSet accounts;
  for (const auto& owner : Recorded(server, "db_assign.users", "db_assign", "db_assign.name", db))
    accounts.merge(Recorded(server, "db_users_password.name", "db_users_password", "db_users_password.users", owner));
  return accounts;
}

void ShowOthers(const Server& server, const std::string& owner_id, const std::string& user, const std::string& db) {
  const auto readable = [&] {
    const auto recorded = [&](const std::string& table) {
      return Recorded(server, table + ".name", table, table + ".users", owner_id);
    };
    std::map<std::string, std::string> rights;  // by the pattern of a database's name
    const StringSet own = recorded("db_users_password");
    for (auto row = server.Query("SELECT Db, User FROM mysql.db WHERE Select_priv = 'Y'"); !row->Eof(); row->Next())
      if (own.contains(row->AsString(1)) && !server.IsAdministrator(row->AsString(1)))
        rights[row->AsString(0)] = "SELECT";
    for (const auto& database : recorded("db_assign")) rights[Pattern(database)] = "SELECT, SHOW VIEW, EXECUTE";
    return rights;
  };
  auto rights = readable();
  if (!db.empty()) LeaveNamed(server, db, rights);
  for (const auto& account : server.Accounts(user))
    for (const auto& [pattern, allowed] : rights)
      server.Query("GRANT " + allowed + " ON " + Name(pattern) + ".* TO " + server.Who(user, account.host));
  // One may have got another owner since, and this user his right on it only after all others had lost theirs.
  const auto still = readable();
  for (const auto& [pattern, allowed] : rights)
    if (!still.contains(pattern)) RevokeAll(server, NameInPattern(pattern), user);
}

}  // namespace tvopriv_dbms_mysql
