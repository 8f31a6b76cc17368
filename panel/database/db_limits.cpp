#include "db_limits.h"

#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>

#include "common.h"

namespace tvopriv_action_database {
namespace {

std::string Accounted(const tvo_limit::UserCursor& user) {
  return " FROM db_assign WHERE unaccounted != 'on' AND users = " + user->Id.AsString();
}

}  // namespace

std::string DatabaseLimit::GetUsed(const tvo_limit::UserCursor& user) const {
  return tvo_db::GetCache()->Query("SELECT COUNT(*)" + Accounted(user))->Str();
}

std::string DbUsersLimit::GetUsed(const tvo_limit::UserCursor& user) const {
  std::map<std::string, StringSet> by_server;
  for (auto rows = tvo_db::GetCache()->Query("SELECT db_server, name" + Accounted(user)); !rows->Eof(); rows->Next())
    by_server[rows->AsString(0)].insert(rows->AsString(1));

  int total = 0;
  for (const auto& [server_id, databases] : by_server) {
    const auto server = tvo_db::GetCache()->Get<DbServer>(server_id);
    StringSet accounts;
    for (auto& [database, users] : UsersOf(Connect(server), databases)) accounts.merge(users);
    const int count = static_cast<int>(accounts.size());
    AXO_DEBUG(logger, "DBuser count for type->server: '%s->%s' = '%d'", server->Type.AsString().c_str(),
              server->Name.AsString().c_str(), count);
    total += count;
  }
  return str::Str(total);
}

}  // namespace tvopriv_action_database
