/*
 * Answers requests about one database server: its settings, its databases that no user owns, and
 * small questions such as which MySQL server is the default. Most actions find the server's row by
 * the name in the request, connect a driver to it and work through that. The settings list and the
 * list of unowned databases get the server in "elid"; for a single entry of either, "elid" names
 * the entry and "plid" the server. Nothing is held between requests, so a change checks the
 * server's present state, not what the page showed. AddTools makes the actions as children of
 * "db.server".
 */
#include <libaxo/axostr.h>
#include <tvoapi/output.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "action_server.h"
#include "restore.h"

// A server's settings, its databases that are nobody's, and what other modules ask about servers.
namespace tvopriv_action_database {
namespace {

using tvo_api::Session;

// Lookup moves the cursor to the row of that name, so what is returned already stands on the
// server. An unknown name ends the request with an error that names the parameter, and callers
// need no check of their own.
ServerCursor ServerIn(const Session& ses, const char* param) {
  const auto server = tvo_db::GetCache()->Get<DbServer>();
  if (!server->Name.Lookup(ses.Param(param))) throw axo_err::Missed(param, ses.Param(param));
  return server;
}

// An empty result stands for a server outside a container. It goes to the driver with each call on
// settings, and Set also goes by it when it decides whether to try the connection again.
std::string ContainerOf(const Session& ses, const ServerCursor& server) {
  return ses.IParam("docker") == "on" ? server->Name.AsString() : std::string();
}

/// The setting that a form is about.
struct Setting {
  // The constructor does the checks for both showing and changing, so neither can get at a setting
  // of a remote server or one that the server doesn't list. The name is tested before anything
  // connects. After it, `now` holds a description that the server has really given.
  Setting(const Session& ses, const std::string& name) {
    if (name.empty()) throw axo_err::Missed("elid", "");
    const auto server = ServerIn(ses, "plid");
    driver = Connect(server);
    if (!driver->IsLocal()) throw axo_err::Error("dbms", "remote_settings");
    container = ContainerOf(ses, server);
    dbms::SrvParams params;
    driver->GetServerParams(params, container);
    if (!params.contains(name)) throw axo_err::Value("elid", name);
    now = params[name];
  }

  Driver driver;
  std::string container;
  dbms::SrvParamDesc now;
};

/// A form that comes back with an error can't be filled while the server is down: that error is the one to show.
void RepeatFailedRollback(const Session& ses) {
  // It has to run before Setting is made, because Setting connects, and with the server down its
  // connection error would hide this one. Requests without an error, or with another one, pass
  // through.
  if (!ses.IHas("error")) return;
  const axo_xml::XmlString error(ses.IParam("error"));
  const auto root = error.GetRoot();
  if (root.GetProp("type") != "dbms" || root.GetProp("object") != "restart_settings_badrollback") return;
  // Reads a parameter of the earlier error by its name. One that isn't there gives an empty text.
  const auto param = [&](const std::string& name) {
    const auto node = error.GetNode("/*/param[@name='" + name + "']");
    return node ? node.Str() : std::string();
  };
  throw axo_err::Error("dbms", "restart_settings_badrollback", param("value")).add_param("revalue", param("revalue"));
}

// The type is guessed from the present value alone. A number must survive the way to an integer
// and back: "64" does and is "int", while "064" and "16M" come back different and are "str". Only
// TRUE and FALSE in capitals are "bool", so "ON" is a string too.
std::string TypeOf(const std::string& value) {
  if (value == "TRUE" || value == "FALSE") return "bool";
  return std::to_string(str::Int64(value)) == value ? "int" : "str";
}

// The free text goes before the typed fields. Otherwise the first "type_..." that is on, the flag
// that Get has put into the form, says which field holds the value. An empty value is passed on as
// it is; only a form with no type at all is refused.
std::string NewValue(const Session& ses) {
  if (ses.Checked("use_custom")) return ses.Param("str_value");
  for (const std::string type : {"str", "int", "bool"})
    if (ses.Param("type_" + type) == "on") return ses.Param(type + "_value");
  throw axo_err::Missed("param_type", "");
}

/// Sizes are bytes. Of whoever enters "64" and means MB, the server would take no requests of a site any more, or keep no
/// tables in memory.
void RefuseTinySize(const Session& ses, const std::string& name, const std::string& before) {
  const std::string value = str::Trim(NewValue(ses));
  const long long number = str::Int64(value);
  // For example, with 16777216 before, "64" is refused, as it lies between 0 and 4096. "64M"
  // passes because it isn't equal to its number written out, and so does 0. Settings that were
  // below 65536 are left alone, since small values are usual for them.
  if ((name.ends_with("size") || name.ends_with("packet")) && str::Int64(before) >= 1 << 16 && number > 0 &&
      number < 1 << 12 && std::to_string(number) == value)
    throw axo_err::Value(ses.Checked("use_custom") ? "str_value" : "int_value", value, "dbunit", "");
}

/// Another port or socket would also cut off sites and backups, and nobody could take it back on this page.
void KeepInReach(const ServerCursor& server) {
  try {
    Connect(server);
  } catch (const axo_err::Error& error) {
    // The cause goes to the log, as the error for the page carries just the server's name.
    AXO_LOG(logger, WARNING, "The database server is out of reach with its new settings: %s", error.what());
    throw axo_err::Error("dbms", "settings_out_of_reach", server->Name);
  }
}

StringSet Unassigned(const Driver& driver, const ServerCursor& server) {
  StringSet names;
  GetUnassignedDbList(driver, server, names);
  return names;
}

}  // namespace

class ActionDbServer::Settings : public tvo_api::StdListAction {
 public:
  explicit Settings(const Action* parent) : StdListAction("settings", axo_access::AccessSuper, parent) {}

  void List(Session& ses) const override {
    const auto server = ServerIn(ses, "elid");
    ses.NewNode("plid", server->Name);
    tvo_api::InternalCall("docker.check.restart", StringMap{{"container", server->Name}});
    const auto driver = Connect(server);
    // MySQL's are read from the program on this machine, which says nothing of a server elsewhere.
    if (server->Type == "mysql" && !driver->IsLocal()) throw axo_err::Error("dbms", "remote_settings");
    dbms::SrvParams params;
    StringMap custom;
    driver->GetServerParams(params, ContainerOf(ses, server));
    driver->GetCustomConfigParams(custom, ContainerOf(ses, server));
    // The column is dropped when no setting has a description, as it would be empty in each row.
    if (std::ranges::all_of(params, [](const auto& param) { return param.second.description.empty(); }))
      ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='addition']");

    const bool page = ses.conn.format().IsHtml();  // its cells show text as it is
    for (const auto& [name, param] : params) {
      ses.NewElem();
      ses.AddChildNode("name", name);
      ses.AddChildNode("value", param.value);
      ses.AddChildNode("default_value", param.default_value);
      ses.AddChildNode("status", param.value == param.default_value ? "default" : "changed");
      ses.AddChildNode("addition", page ? str::Replace(param.description, "<br/>", " ") : param.description);
      // Marks a value that the configuration holds but the server doesn't use. With a default of
      // 151, 500 in the configuration and 151 in use, the row gets "notchanged" although its
      // status is "default". Asking contains() first also keeps custom[name] from adding entries.
      if (custom.contains(name) && custom[name] != param.default_value && custom[name] != param.value)
        ses.AddChildNode("notchanged", "on");
    }
  }

  void Get(Session& ses, const std::string& name) const override {
    RepeatFailedRollback(ses);
    // The three names follow the order of the fields in SrvParamDesc. They keep their own copy, so
    // the temporary Setting may end here together with its driver.
    const auto [value, default_value, description] = Setting(ses, name).now;
    ses.NewSelect("bool_value");
    for (const char* choice : {"FALSE", "TRUE"}) ses.AddChildNode("val", choice);
    ses.NewNode("name", name);
    ses.NewNode("value", value);
    // Filled for numbers and booleans too, so that the custom field starts with the present value.
    ses.NewNode("str_value", value);
    ses.NewNode("default_value", default_value);
    const std::string type = TypeOf(value);
    if (type != "str") ses.NewNode(type + "_value", value);
    // A string is already entered as free text, which leaves the check box nothing to switch.
    if (type == "str") ses.xml.RemoveNodes("/doc/metadata/form/field[@name='use_custom']");
    ses.NewNode("type_" + type, "on");
    ses.NewNode("no_default", value == default_value ? "on" : "");
    if (!description.empty()) ses.NewNode("addition", description);
    ses.NewNode("has_info", description.empty() ? "" : "yes");
  }

  void Set(Session& ses, const std::string& name) const override {
    // This reads the settings from the server again, so the comparisons below are with the value
    // in use now.
    const Setting setting(ses, name);
    if (ses.Checked("use_default")) {
      ses.SetParam("default_value", setting.now.default_value);  // for the hooks
      // A setting that already has its default is not touched.
      if (setting.now.value != setting.now.default_value) setting.driver->DropServerParam(name, setting.container);
    } else {
      RefuseTinySize(ses, name, setting.now.value);
      // Without passwords everybody is root there.
      if (name == "skip-grant-tables" && NewValue(ses) != "FALSE")
        throw axo_err::Value("bool_value", NewValue(ses), "dbopen", "");
      setting.driver->SetServerParam(name, NewValue(ses), setting.container);
    }
    // Only a new connection shows whether the settings let one in, so this comes after the change.
    // The server is looked up again because Setting keeps the driver and not the row.
    if (setting.container.empty()) KeepInReach(ServerIn(ses, "plid"));
  }
};

class ActionDbServer::DbUnassigned : public tvo_api::StdListAction {
 public:
  explicit DbUnassigned(const Action* parent) : StdListAction("dbunassigned", axo_access::AccessSuper, parent) {}

  void List(Session& ses) const override {
    const auto server = ServerIn(ses, "elid");
    ses.NewNode("plid", server->Name);
    for (const auto& name : Unassigned(Connect(server), server)) {
      ses.NewElem();
      ses.AddChildNode("id", DatabaseKey(name, server->Name));
      ses.AddChildNode("name", name);
    }
  }

  void Del(Session& ses, const std::string& key) const override {
    const auto server = ServerIn(ses, "plid");
    const auto driver = Connect(server);
    // The key is "NAME->SERVER", so "shop->main" gives "shop". Without an arrow, find() returns
    // npos and the whole key is the name.
    const std::string name = key.substr(0, key.find("->"));
    KeepDatabase(server->Id.AsString(), name);
    // The list is read anew, so a database that got an owner since the page was shown is not
    // dropped. In that case, and on a remote server, the request ends without an error and the
    // database stays.
    if (driver->IsLocal() && Unassigned(driver, server).contains(name)) driver->DropDatabase(name);
  }
};

class ActionDbServer::GetDefaultMysql : public tvo_api::ConstAction {
 public:
  explicit GetDefaultMysql(const Action* parent) : ConstAction("default.mysql", axo_access::AccessAdmin, parent) {}

  void Execute(Session& ses) const override {
    // The server marked as default wins, whatever its type. Then come MySQL servers on this
    // machine, then the others, and the lowest id decides between equals. With a remote server 1
    // and a local server 2, neither marked, the answer is 2.
    const auto best = tvo_db::GetCache()->Query(
        "SELECT name FROM db_server WHERE default_aps = 'on' OR type = 'mysql' ORDER BY CASE"
        " WHEN default_aps = 'on' THEN 0 WHEN host IN ('localhost', '127.0.0.1') THEN 1 ELSE 2 END, id");
    ses.NewNode("default_aps", best->Str());
  }
};

class ActionDbServer::UpdateVersion : public tvo_api::Action {
 public:
  explicit UpdateVersion(const Action* parent) : Action("update_version", axo_access::AccessSuper, parent) {}

  void Execute(Session& ses) const override {
    // Here the server is given by its id, not by its name. The test stands outside the try block
    // so that a request without one fails, while a server that can't be asked still gets an OK.
    if (ses.Param("id").empty()) throw axo_err::Value("id", "");
    try {
      const auto server = tvo_db::GetCache()->Get<DbServer>(ses.Param("id"));
      server->SavedVer = Connect(server)->GetServerVer();
      server->Post();
    } catch (const axo_err::Error&) {
      // The version that it told last is the best we know.
    }
    ses.Ok();
  }
};

class ActionDbServer::GetServerMaxUsernameLen : public tvo_api::ConstAction {
 public:
  explicit GetServerMaxUsernameLen(const Action* parent)
      : ConstAction("get_max_username", axo_access::AccessAdmin, parent) {}

  void Execute(Session& ses) const override {
    const std::string type = ses.Param("server_type");
    if (type.empty()) throw axo_err::Value("server_type", "");
    constexpr int FitsEverywhere = 16;
    // 0 means that no server has been seen yet, and it is also the answer when there is none of
    // this type. A server that can't be reached counts with 16. So one that allows 32 and one that
    // is down give 16, a length that suits both.
    int shortest = 0;
    const auto servers = tvo_db::GetCache()->Query("SELECT name FROM db_server WHERE type=?", type);
    for (; !servers->Eof(); servers->Next()) {
      const auto driver = ConnectIfPossible(ServerByName(servers->Str()));
      const int length = driver ? driver->GetMaxUsernameLen() : FitsEverywhere;
      if (shortest == 0 || length < shortest) shortest = length;
    }
    ses.NewNode("username_max_len", str::Str(shortest));
  }
};

void ActionDbServer::AddTools() {
  new Settings(this);
  new DbUnassigned(this);
  new GetDefaultMysql(this);
  new UpdateVersion(this);
  new GetServerMaxUsernameLen(this);
  for (const char* func : {"db.server.settings", "db.server.settings.edit"}) JoinFlow(func);
}

}  // namespace tvopriv_action_database
