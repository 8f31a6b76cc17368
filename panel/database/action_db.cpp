#include "action_db.h"

#include <database/driver_tools.h>
#include <libaxo/axostr.h>
#include <tvoapi/filter.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/network.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

namespace tvopriv_action_database {
namespace {

using tvo_api::Session;
using tvopriv_dbms::ClientProgram;

void WarnOfMissingTools(Session& ses) {
  const auto warn = [&](const char* banner, const char* programs) {
    ses.NewBanner(banner, Session::Banner::Error).SetParam("value", programs);
  };
  const auto types = tvo_db::GetCache()->Query(
      "SELECT DISTINCT type FROM db_server WHERE EXISTS (SELECT 1 FROM db_assign WHERE db_server = db_server.id)");
  for (; !types->Eof(); types->Next()) {
    if (types->Str() == "mysql" && (ClientProgram("mysqlcheck").empty() || ClientProgram("mysqldump").empty()))
      warn("mysql_no_dump_util", "mysqlcheck, mysqldump");
    if (types->Str() == "postgresql" && ClientProgram("pg_dump").empty()) warn("pgsql_no_dump_util", "pg_dump");
  }
}

/// What the rows of one server have in common.
struct ServerColumns {
  ServerColumns(const std::string& name, const StringSet& databases) {
    const auto server = ServerByName(name);
    const auto driver = ConnectIfPossible(server);
    answers = driver != nullptr;
    if (driver) users = UsersOf(driver, databases);
    host = server->Host;
    if (str::CGetWord(host, ':') == "0.0.0.0") {  // a container that listens on every address
      StringVector addresses;
      tvo_api::GetIpAddrList(addresses);
      if (!addresses.empty()) host = str::Replace(host, "0.0.0.0", addresses[0]);
    }
    const std::string type = str::Lower(server->Type);
    version = str::Append(server->Type, str::CGetWord(server->SavedVer, '-'), "-");
    has_tool = (type == "mysql" && tvo_api::HasFeature("phpmyadmin")) ||
               (type == "postgresql" && tvo_api::HasFeature("phppgadmin"));
  }

  bool answers;
  std::map<std::string, StringSet> users;
  std::string host;
  std::string version;
  bool has_tool;
};

std::map<std::string, ServerColumns> ReadServers(const axo_db::QueryPtr& rows) {
  std::map<std::string, StringSet> databases;
  for (; !rows->Eof(); rows->Next()) databases[rows->AsString("server")].insert(rows->AsString("name"));
  rows->First();
  std::map<std::string, ServerColumns> servers;
  for (const auto& [server, names] : databases) servers.try_emplace(server, server, names);
  return servers;
}

}  // namespace

class ActionDatabase::Filter : public tvo_api::DbFilterAction {
 public:
  explicit Filter(ActionDatabase* list) : DbFilterAction(list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayUseDatabases(who); }

  void FormTune(Session& ses) const override {
    std::string types = "SELECT DISTINCT ds.type FROM db_assign dba INNER JOIN db_server ds ON ds.id = dba.db_server";
    if (ses.auth.level() == axo_access::User) types += tvo_db::Sql(" WHERE dba.users = ?", ses.auth.ext("id"));
    ses.NewSelect("type");
    ses.AddChildNode("msg", "*");
    for (auto rows = tvo_db::GetCache()->Query(types); !rows->Eof(); rows->Next()) ses.AddChildNode("msg", rows->Str());
    if (ses.auth.level() >= axo_access::Admin) tvo_api::GetUsersSelectForFilter(ses, "owner", true);
  }
};

class ActionDatabase::HappyFilter : public tvo_api::HappyFilterAction {
 public:
  using HappyFilterAction::HappyFilterAction;
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayUseDatabases(who); }

  std::shared_ptr<tvo_db::User> GetOwnerByElid(Session&, const std::string& key) const override {
    return tvo_db::GetCache()->Get<tvo_db::User>(DatabaseByKey(key)->Owner.AsString());
  }
};

ActionDatabase::ActionDatabase() : TableIdListAction("db", axo_access::AccessUser, *tvo_db::GetCache()) {
  new Filter(this);
  new HappyFilter(this);
  AddDumps();
}

bool ActionDatabase::Authorize(const tvo_api::Authen& who) const {
  if (!TableIdListAction::Authorize(who) || cache().Query("SELECT COUNT(*) FROM db_server")->Int() == 0) return false;
  if (who.level() >= axo_access::Admin) return true;
  const auto user = cache().Get<tvo_db::User>();
  if (!user->Find(who.ext("id"))) return false;
  const std::string limit = tvo_limit::GetLimit(user, "db");
  return limit.empty() || str::Int64(limit) != 0;
}

bool ActionDatabase::Find(Session&, const DatabaseCursor& database, const std::string& key) const {
  std::string server_name = key;
  const std::string name = str::GetWord(server_name, "->");
  return database->FindByName(name, ServerByName(server_name)->Id.AsString());
}

std::string ActionDatabase::KeyValue(const DatabaseCursor& database) const {
  return DatabaseKey(database->Name, ServerOf(database)->Name);
}

void ActionDatabase::List(Session& ses) const {
  WarnOfMissingTools(ses);
  const bool all = ses.auth.level() >= axo_access::Admin;
  std::string visible =
      "SELECT db_assign.id AS id, db_assign.name AS name, db_server.name AS server, users.name AS owner FROM db_assign"
      " INNER JOIN db_server ON db_assign.db_server = db_server.id INNER JOIN users ON db_assign.users = users.id";
  if (!all) visible += tvo_db::Sql(" WHERE users.name = ?", ses.auth.name());
  const auto rows = cache().Query(AddFilter(ses, visible));

  const auto item = ses.xml.GetNode("/doc/messages/msg[@name='msg_item_delete']");
  const std::string item_text = item ? item.Str() : std::string();
  if (const auto metadata = ses.xml.GetNode("/doc/metadata"); metadata && !item) metadata.DropProp("keyname");
  StringMap sizes;
  GetDbSizes(sizes);

  for (auto servers = ReadServers(rows); !rows->Eof(); rows->Next()) {
    const std::string name = rows->AsString("name"), server_name = rows->AsString("server");
    ServerColumns& server = servers.at(server_name);
    const auto size = sizes.find(rows->AsString("id"));
    ses.NewElem();
    ses.AddChildNode("pair", DatabaseKey(name, server_name));
    ses.AddChildNode("name", name);
    ses.AddChildNode("server", server_name);
    ses.AddChildNode("server_host", server.host);
    ses.AddChildNode("version", server.version);
    if (all) ses.AddChildNode("owner", rows->AsString("owner"));
    ses.AddChildNode("user_count", server.answers ? str::Str(std::ssize(server.users[name])) : "");
    if (size == sizes.end()) ses.AddChildNode("pending", "on");
    ses.AddChildNode("size", size == sizes.end() ? "0" : size->second);
    if (item)
      ses.AddChildNode("item", str::Replace(str::Replace(item_text, "__name__", name), "__server__", server_name));
    ses.AddChildNode("has_feature", server.has_tool ? "yes" : "no");
  }
}

}  // namespace tvopriv_action_database
