/*
 * Leads a customer from the panel into phpMyAdmin or phpPgAdmin. The redirect action checks the
 * request and sends the browser to the cgi program, which then asks the identity action for
 * account, password, server and the address of the login form. The menu entries use the same
 * address without an account. Apart from these, one action finds the password of a database
 * account by way of the panel's own lists and forms. AddSignIn registers them all and needs
 * "db.users" to exist already.
 */
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/db/driver.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <sstream>

#include "accounts.h"
#include "action_users.h"
#include "local_files.h"
#include "parts.h"

// A button leads to the program cgi/dbadmin, which asks "db.users.identity" and logs the browser in with the answer.
namespace tvopriv_action_database {
namespace {

using tvo_api::Session;

/// From the list of users "plid" is the database, from that of databases "elid".
std::string KeyIn(const Session& ses) {
  return ses.Param(ses.Param("plid").empty() ? "elid" : "plid");
}

// Everyone with access on the server, not just the owner's accounts.
StringSet Users(const Driver& driver, const DatabaseCursor& database) {
  StringSet users;
  driver->GetDatabaseUsers(database->Name, users);
  return users;
}

// To be called only when "plid" is given, since "elid" is the account only then. The name comes
// from the request, so it counts only if the server lists it for this database.
std::string NamedUser(const Session& ses, const Driver& driver, const DatabaseCursor& database) {
  if (!Users(driver, database).contains(ses.Param("elid"))) throw axo_err::Missed("elid", ses.Param("elid"));
  return ses.Param("elid");
}

/// The panel's name in the browser, unless a customer's "Default site" answers there too: its pages could reach the
/// tool.
std::string ToolHost(const Session& ses) {
  const bool shared = tvo_api::HasAction("webdomain") &&
                      !tvo_db::GetCache()->Query("SELECT 1 FROM webdomain WHERE foreground='on'")->Eof();
  // The Host header may carry a port: "panel:1500" gives "panel".
  return shared ? axo_net::GetHostName() : axo_net::SplitBind(ses.conn.env("HTTP_HOST")).first;
}

// A configured address wins, with $site filled in. The result is tried out once, which can delay
// the caller by seconds.
std::string ToolAddress(Session& ses, const std::string& tool) {
  const std::string host = ToolHost(ses);
  std::string address = str::Replace(axo_cf::GetPath(tool + "-redirect"), "$site", host);
  if (address.empty()) {
    address = ses.GetManagerUrl();
    // Replaces the last part of the panel's own address: /a/b becomes /a/phpmyadmin/index.php or
    // /a/phppgadmin/redirect.php.
    address =
        address.substr(0, address.rfind('/')) + "/" + tool + (tool == "phpmyadmin" ? "/index.php" : "/redirect.php");
  }
  try {
    std::ostringstream answer;  // the caller has chosen the host: it gets little time, and leads nowhere else
    // The answer is thrown away; what counts is whether the query throws.
    axo_rpc::HttpQuery().SetTimeout(5).SetMaxSize(1 << 16).SetFollowRedirect(false).Post(address, "", answer);
  } catch (const axo_err::Error&) {
    // The https address isn't tried in turn, and one that was https already stays as it is.
    address = str::Replace(address, "http://", "https://");
  }
  return address;
}

/// The entry of the menu: the tool's own page for logging in.
struct ActionTool : tvo_api::ConstAction {
  // The tool's name is also the name of the action, which Execute hands on to ToolAddress.
  explicit ActionTool(const std::string& tool) : ConstAction(tool, axo_access::AccessUser) {}

  void Execute(Session& ses) const override { ses.Ok(Session::OkUrl, ToolAddress(ses, name())); }
};

/// For the installers of web applications.
struct ActionGetDBUserPasswd : tvo_api::ConstAction {
  ActionGetDBUserPasswd() : ConstAction("get_dbuser_passwd", 1u << axo_access::User) {}

  // The first database on that server whose form shows a password for the account decides. If
  // there is none, the answer simply lacks the "password" node, without an error.
  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    for (const char* param : {"db_user", "server"})
      if (ses.Param(param).empty()) throw axo_err::Value(param, "");
    const std::string user = ses.Param("db_user");
    for (const auto& database : tvo_api::InternalCall(ses, "db", "out=xml").GetNodes("/doc/elem")) {
      // Comes before HasUser, which costs an internal call for each database.
      if (database.Text("server") != ses.Param("server")) continue;
      const std::string key = database.Text("pair");
      if (!HasUser(ses, key, user)) continue;
      const auto form = tvo_api::InternalCall(ses, "db.users.edit", {{"elid", user}, {"plid", key}, {"out", "xml"}});
      if (const auto password = form.GetNode("/doc/password")) return void(ses.NewNode("password", password.Str()));
    }
  }

  // In "db.users" the database key is "elid", whereas "db.users.edit" above takes it as "plid" and
  // the account as "elid".
  static bool HasUser(const Session& ses, const std::string& key, const std::string& user) {
    const auto list = tvo_api::InternalCall(ses, "db.users", StringMap{{"elid", key}, {"out", "xml"}});
    for (const auto& name : list.GetNodes("/doc/elem/name"))
      if (name.Str() == user) return true;
    return false;
  }
};

}  // namespace

// Checks the database and the account before the browser leaves the page, and passes both
// parameters on as they came. No password gets into the address; the cgi program fetches it
// through Identity.
class ActionDbUsers::Redirect : public tvo_api::ConstAction {
 public:
  explicit Redirect(const Action* list) : ConstAction("redirect", axo_access::AccessUser, list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayUseDatabases(who); }

  void Execute(Session& ses) const override {
    const auto database = DatabaseByKey(KeyIn(ses));
    CheckUserAccess(ses, database);
    // Called only for its exception, the result isn't needed. From the list of databases no
    // account is named, and no connection is made.
    if (!ses.Param("plid").empty()) NamedUser(ses, Connect(ServerOf(database)), database);
    // Encoded because a "&" in a name would otherwise begin another parameter.
    ses.Ok(Session::OkUrl, "/mancgi/dbadmin?elid=" + str::url::Encode(ses.Param("elid")) +
                               "&plid=" + str::url::Encode(ses.Param("plid")));
  }
};

class ActionDbUsers::Identity : public tvo_api::ConstAction {
 public:
  explicit Identity(const Action* list) : ConstAction("identity", axo_access::AccessUser, list) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayUseDatabases(who); }

  void Execute(Session& ses) const override {
    // Without "elid" the answer stays empty, and Ok isn't called either.
    if (ses.Param("elid").empty()) return;
    ses.NewNode("plid", KeyIn(ses));
    const auto database = DatabaseByKey(KeyIn(ses));
    if (!database->CheckAccess(ses.auth.level(), ses.auth.ext("id"))) throw axo_err::Missed("plid", database->Name);
    const auto server = ServerOf(database);
    const auto driver = Connect(server);
    // From the list of databases nobody has chosen an account, so one is picked.
    const std::string user = ses.Param("plid").empty() ? BestUser(driver, database) : NamedUser(ses, driver, database);
    const std::string server_id = server->Id.AsString();
    const auto link = tvo_db::GetCache()->Get<DbConfigLink>();
    ses.NewNode("user", user);
    // An account that fails IsOwnAccount is still named, but its password node is left empty.
    ses.NewNode("upass", IsOwnAccount(database, user) ? PasswordInUse(driver, server_id, user) : "");
    // A server without a linked configuration falls back to "1".
    ses.NewNode("server", link->DbFind("db_server = " + server_id) ? link->ConfigId.AsString() : "1");
    ses.NewNode("db_type", server->Type);
    if (server->Type == "postgresql") {
      const auto [host, port] = PostgreSqlAddress(server->Host);
      // Yields, for instance, "db1:5432:allow".
      ses.NewNode("conn_server", host + ":" + port + ":allow");
    }
    // A caller that doesn't need the address can spare itself the trial query in ToolAddress,
    // which may take up to five seconds.
    if (!ses.Checked("skip_formaction")) {
      const std::string address = ToolAddress(ses, server->Type == "mysql" ? "phpmyadmin" : "phppgadmin");
      AXO_DEBUG(logger, "formaction '%s'", address.c_str());
      ses.NewNode("formaction", address);
    }
    ses.Ok();
  }

 private:
  // The owner's accounts come first, since Execute gives out passwords only for such. If he has
  // none here, the choice is among all users of the database.
  static std::string BestUser(const Driver& driver, const DatabaseCursor& database) {
    const StringSet own = OwnUsers(driver, database);
    return MostPrivileged(driver, database->Name, own.empty() ? Users(driver, database) : own);
  }
};

void AddSignIn() {
  const auto& users = tvo_api::GetAction("db.users");
  // Both are made with "db.users" as their parent action, which is why it is looked up first.
  new ActionDbUsers::Redirect(&users);
  new ActionDbUsers::Identity(&users);
  new ActionGetDBUserPasswd;
  // A tool whose feature is missing gets no menu entry; the actions above are there regardless.
  for (const char* tool : {"phpmyadmin", "phppgadmin"})
    if (tvo_api::HasFeature(tool)) new ActionTool(tool);
}

}  // namespace tvopriv_action_database
