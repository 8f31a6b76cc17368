#include "action_server.h"

#include <libaxo/axoenv.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>
#include <libaxo/db/driver.h>
#include <tvoapi/filter.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "local_files.h"
#include "repair.h"

namespace tvopriv_action_database {
namespace {

using tvo_api::Session;

void AddTypes(Session& ses) {
  for (const auto& [type, driver] : dbms::ProviderPtr->drivers) ses.AddChildNode("msg", type);
}

bool InContainer(const Session& ses) {
  return ses.IParam("docker") == "on";
}

bool IsLocalMySQL(const ServerCursor& server) {
  return server->Type == "mysql" && dbms::IsLocalHost(server->Host);
}

void CheckTexts(const ServerCursor& server) {
  const auto control = [](unsigned char c) { return c < ' '; };
  for (const auto field : {&server->Name, &server->Host})
    if (const std::string text = *field; text.empty() || std::ranges::any_of(text, control))
      throw axo_err::Value(field->info().name, text);
  if (server->Name.AsString().find("->") != std::string::npos) throw axo_err::Value("name", server->Name);
}

/// This machine's is the same server at each of its addresses.
std::string PlaceOf(const std::string& host, const std::string& type) {
  const auto [name, port] = axo_db::SplitHost(host);
  const int usual_port = type == "mysql" ? 3306 : 5432;
  const bool is_here = dbms::IsLocalHost(host) || host.starts_with('/') || name == "0.0.0.0";  // an open container's
  return (is_here ? "localhost" : name) + ":" + str::Str(port ? port : usual_port);
}

/// By a second row, all databases of the first one would be nobody's, and could be deleted as such.
void RefuseTwin(const ServerCursor& server) {
  const std::string host = server->Host, name = server->Name, type = server->Type;
  const std::string others = "SELECT name, host FROM db_server WHERE type = ? AND id != ?";
  for (auto row = tvo_db::GetCache()->Query(others, type, server->IsNew() ? "0" : server->Id.AsString()); !row->Eof();
       row->Next()) {
    if (PlaceOf(row->AsString("host"), type) == PlaceOf(host, type)) throw axo_err::Exists("server_host", host);
    if (row->AsString("name") == name) throw axo_err::Exists("server_name", name);
  }
}

/// Who means to add a server may write its address over this one's. Customers' databases would be looked for where they
/// never were, and left out of all backups. A server that is lost holds nobody up.
void KeepDatabases(const ServerCursor& server) {
  const std::string id = server->Id.AsString();
  const Driver former = ConnectIfPossible(tvo_db::GetCache()->Get<DbServer>(id));
  if (!former) return;
  const Driver next = dbms::ProviderPtr->Create(ConnectionOf(server));
  for (auto row = tvo_db::GetCache()->Query("SELECT name FROM db_assign WHERE db_server = ?", id); !row->Eof();
       row->Next())
    if (const std::string name = row->AsString("name"); former->DatabaseExists(name) && !next->DatabaseExists(name))
      throw axo_err::Error("dbms", "left_behind", name);
}

void ClearOtherDefault(const ServerCursor& server) {
  const auto other = tvo_db::GetCache()->Get<DbServer>();
  if (!other->DbFindForUpdate("default_aps = 'on' AND id != " + server->Id.AsString())) return;
  other->DefaultAps = false;
  other->Post();
}

// From Debian 9 on, root gets in over the socket whatever password he gives.
bool TakesAnyPassword(const axo_db::ConnectionParams& params) {
  if (axo_env::GetOsType() != axo_env::Debian || params.type != "mysql" || params.user != "root") return false;
  const auto release = str::Int(axo_env::GetOsVersion());
  return release == 9 || (release > 9 && params.host == "localhost");
}

/// While no name server answers, the drivers ask again for half a minute. Nobody waits so long for a form.
void RequireAddress(const std::string& server) {
  if (server[0] == '/') return;  // the folder of a socket
  constexpr int seconds = 4;
  const std::string host = axo_db::SplitHost(server).host;
  if (axo_proc::Execute({"getent", "ahosts", "--", host}, 0).SetTimeout(seconds).Result() != 0)
    throw axo_db::Fail("connect", server, "The host has no address");
}

/// Has a MySQL server listen on another address. That restarts it, so it is a task of its own.
class jSetRemoteAccess : public axo_job::SafeJob {
 public:
  jSetRemoteAccess(const std::string& server_name, const std::string& address)
      : params_{{"elid", "bind-address"},
                {"plid", server_name},
                {"str_value", address},
                {"type_str", "on"},
                {"sok", "ok"}} {}

 protected:
  void onCommit() override {
    // Each is a task of its own: one that runs already would swallow the next.
    axo_task::LongTask task("sbin/axoctl", str::hex::Encode(str::Random(8)), "database");
    task.SetParams({"-m", "panvera", "db.server.settings.edit"});
    for (const auto& [name, value] : params_) task.SetParam(name + "=" + value);
    task.Start(axo_task::AtCommit | axo_task::Reenter);
  }

 private:
  const StringMap params_;
};

// Stands before a chosen address: most frameworks connect there, and their sites would be down.
constexpr char AlsoHere[] = "127.0.0.1,";

void SetRemoteAccess(const Session& ses, const ServerCursor& server) {
  std::string address = server->RemoteAccess ? ses.Param("ip_select") : "127.0.0.1";
  if (address.empty()) return;
  if (address != "*" && !test::Ip(address)) {
    if (address == ses.OldValue("ip_select")) return;  // several, or a name, as somebody has set it by hand
    throw axo_err::Value("ip_select", address);
  }
  const std::string version = server->SavedVer;
  const bool takes_several = version.find("MariaDB") != std::string::npos && str::CompareVersion(version, "10.11") >= 0;
  if (takes_several && !StringSet{"*", "0.0.0.0", "::", "127.0.0.1"}.contains(address)) address = AlsoHere + address;
  new jSetRemoteAccess(server->Name, address);
}

}  // namespace

class ActionDbServer::Filter : public tvo_api::DbFilterAction {
 public:
  explicit Filter(ActionDbServer* list) : DbFilterAction(list) {}

  void FormTune(Session& ses) const override {
    ses.NewSelect("type");
    ses.AddChildNode("msg", "*");
    AddTypes(ses);
  }
};

ActionDbServer::ActionDbServer() : NameKeyed("db.server", axo_access::AccessAdmin, *tvo_db::GetCache()) {
  new Filter(this);
  AddTools();
  for (const char* func : {"db.server", "db.server.edit", "db.server.delete"}) JoinFlow(func);
}

void ActionDbServer::JoinFlow(const std::string& func) {
  const_cast<Action&>(tvo_api::GetAction(func)).set_flow_flags(-1, "dbserver");
}

void ActionDbServer::List(Session& ses) const {
  const std::string all =
      "SELECT s.id, s.name, s.type, s.host, s.username, s.password, s.savedver, s.default_aps FROM db_server s";
  for (auto rows = cache().Query(AddLimit(ses, AddFilter(ses, all))); !rows->Eof(); rows->Next()) {
    ses.NewElem();
    for (const char* column : {"id", "name", "type", "host", "username"})
      ses.AddChildNode(column, rows->AsString(column));
    // Not every call inside the process: some are made for a page that an administrator reads.
    if (ses.auth.level() == axo_access::System)
      ses.AddChildNode("password", tvo_db::Decode(rows->AsString("password")));
    if (rows->AsString("default_aps") == "on") ses.AddChildNode("aps", "on");
    ses.AddChildNode("savedver", str::CGetWord(rows->AsString("savedver"), '-'));
  }
}

// ---- The form

void ActionDbServer::FillBindSelect(Session& ses) {
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  ses.NewSelect("ip_select");
  ses.AddChildNode("msg", "*");
  ses.NodeProp("key", IsCentos6() ? "0.0.0.0" : "*");  // with "::" MariaDB would listen on IPv6 alone
  for (const auto& address : addresses) ses.AddChildNode("val", address);
}

void ActionDbServer::TableDefaults(Session& ses) const {
  ses.NewSelect("type");
  AddTypes(ses);
  ses.NewNode("host", "localhost");
  ses.xml.RemoveNodes("/doc/metadata/form//field[@name='change_password' or @name='reinstall']");
  FillBindSelect(ses);
  if (ses.Param("version") == "exist") FormSetValues(ses, "host", ses.Param("host"));
  ses.NewSelect("version");  // last: hooks add their choices to the current element
  ses.AddChildNode("msg", "exist");
}

void ActionDbServer::TableGet(Session& ses, const ServerCursor& server) const {
  if (ses.auth.level() != axo_access::System) ses.NewNode("password", "");
  ses.NewSelect("type");
  ses.AddChildNode("msg", server->Type);
  ses.xml.RemoveNodes("/doc/metadata/form//field[@name='version']");
  if (!InContainer(ses)) ses.xml.RemoveNodes("/doc/metadata/form//field[@name='reinstall']");
  if (!InContainer(ses) && !IsLocalMySQL(server)) {
    ses.NewNode("hide_remote_access", "on");
    return;
  }
  FillBindSelect(ses);
  if (!server->RemoteAccess) return;
  try {
    std::string address = GetMySQLBindAddress(ses, server->Name);
    if (address.empty()) return;
    if (address.starts_with(AlsoHere)) address.erase(0, std::size(AlsoHere) - 1);
    // A page would take the first choice in its place, "All addresses", and open the server with whatever is saved.
    const std::string same = axo_xml::EscapePropValue(address);
    if (!InContainer(ses) && !ses.xml.GetNode("/doc/slist[@name='ip_select']/*[.=" + same + " or @key=" + same + "]"))
      ses.AddChildNode("val", address);
    ses.NewNode("ip_select", address);
  } catch (const axo_err::Error&) {
    // The form must open while the server refuses us: it is where the password is put right.
  }
}

void ActionDbServer::FormSetValues(Session& ses, const std::string& field, const std::string& value) const {
  const bool existing = !ses.Has("version") || ses.Param("version") == "exist";
  const bool hide = (field == "type" && value != "mysql") || (field == "host" && existing && !dbms::IsLocalHost(value));
  ses.NewNode("hide_remote_access", hide ? "on" : "");
}

// ---- Storing it

void ActionDbServer::ChangeServerPasswd(const ServerCursor& server, axo_db::ConnectionParams& params) {
  if (server->IsNew()) return;
  const std::string password = server->Password;
  params.password = server->Password.OldValue();
  const auto driver = dbms::ProviderPtr->Create(params);
  NoteServerPassword(server);
  driver->SetPassword(params.user, password, false);
  if (params.type == "mysql") ChangeLocalConfig(params.host, params.password, password);
}

void ActionDbServer::CheckServer(const Session& ses, const ServerCursor& server) {
  auto params = ConnectionOf(server);
  const bool new_password =
      !server->IsNew() && params.user == server->UserName.OldValue() && params.password != server->Password.OldValue();
  const bool change = new_password && ses.Checked("change_password");
  RequireAddress(params.host);
  try {
    const auto driver = dbms::ProviderPtr->Create(params);
    server->SavedVer = driver->GetServerVer();
    if (!new_password || !TakesAnyPassword(params)) return;
    if (!change) {
      const std::string hash = driver->GetPasswordHash("root");
      if (hash.empty() || hash != driver->GetStringHash(params.password))
        throw axo_err::Error("invalid_password").add_param("input", "password");
      return;
    }
  } catch (const axo_err::Error&) {
    if (!change) throw;
  }
  ChangeServerPasswd(server, params);
}

void ActionDbServer::TableSet(Session& ses, const ServerCursor& server) const {
  const bool edited = ses.Has("elid");
  CheckTexts(server);
  const bool moved = edited && PlaceOf(server->Host, server->Type) != PlaceOf(server->Host.OldValue(), server->Type);
  if (!edited || moved) RefuseTwin(server);
  if (ses.Param("password").empty()) server->Password = server->Password.OldValue();
  if (InContainer(ses) && ses.Has("username")) server->UserName = ses.Param("username");

  const bool local = IsLocalMySQL(server);
  if (local && edited && !InContainer(ses)) SetRemoteAccess(ses, server);
  // No row is written before this: a server that doesn't answer would keep all other requests waiting.
  CheckServer(ses, server);
  if (moved) KeepDatabases(server);
  if (ses.Checked("default_aps")) ClearOtherDefault(server);
  if (!local) server->RemoteAccess = true;
}

}  // namespace tvopriv_action_database
