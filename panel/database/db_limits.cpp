#include "db_limits.h"

#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>

#include "accounts.h"
#include "common.h"

namespace tvopriv_action_database {
namespace {

const std::string AllAccounted = " FROM db_assign WHERE unaccounted != 'on'";

std::string Accounted(const tvo_limit::UserCursor& user) {
  return AllAccounted + " AND users = " + user->Id.AsString();
}

}  // namespace

std::string DatabaseLimit::GetUsed(const tvo_limit::UserCursor& user) const {
  return tvo_db::GetCache()->Query("SELECT COUNT(*)" + Accounted(user))->Str();
}

tvo_limit::UsedByUser DatabaseLimit::GetUsedByAll() const {
  return ByUser("SELECT users, COUNT(*)" + AllAccounted + " GROUP BY users");
}

// A server that doesn't answer counts with the accounts that are recorded for the owner.
std::string DbUsersLimit::GetUsed(const tvo_limit::UserCursor& user) const {
  std::map<std::string, StringSet> by_server;
  for (auto rows = tvo_db::GetCache()->Query("SELECT db_server, name" + Accounted(user)); !rows->Eof(); rows->Next())
    by_server[rows->AsString(0)].insert(rows->AsString(1));

  int total = 0;
  for (const auto& [server_id, databases] : by_server) {
    const auto server = tvo_db::GetCache()->Get<DbServer>(server_id);
    const auto driver = ConnectIfPossible(server);
    StringSet accounts = driver ? StringSet() : AccountsOf(user->Id.AsString(), server);
    if (driver)
      for (auto& [database, users] : UsersOf(driver, databases)) accounts.merge(users);
    const int count = static_cast<int>(accounts.size());
    AXO_DEBUG(logger, "DBuser count for type->server: '%s->%s' = '%d'", server->Type.AsString().c_str(),
              server->Name.AsString().c_str(), count);
    total += count;
  }
  return str::Str(total);
}

tvo_limit::UsedByUser DbUsersLimit::GetUsedByAll() const {
  std::map<std::string, std::map<std::string, int>> owners;  // by server and database
  const auto rows =
      tvo_db::GetCache()->Query("SELECT db_server, name, users" + AllAccounted + " AND users IS NOT NULL");
  for (; !rows->Eof(); rows->Next()) owners[rows->AsString(0)][rows->AsString(1)] = rows->AsInt(2);

  tvo_limit::UsedByUser used;
  for (const auto& [server_id, databases] : owners) {
    std::map<std::string, StringSet> users;
    const auto server = tvo_db::GetCache()->Get<DbServer>(server_id);
    const auto driver = ConnectIfPossible(server);
    if (driver) driver->GetAllDatabaseUsers(users);
    std::map<int, StringSet> accounts;
    for (const auto& [database, owner] : databases)
      accounts[owner].merge(driver ? users[database] : AccountsOf(str::Str(owner), server));
    for (const auto& [owner, names] : accounts) used[owner] += std::ssize(names);
  }
  return used;
}

}  // namespace tvopriv_action_database
