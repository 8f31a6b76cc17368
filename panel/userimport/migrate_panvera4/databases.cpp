/*
 * Stores the old panel's database servers, its databases and whose they are. DatabaseServers
 * restarts the old panel when it names no server, then copies each server's settings and may leave
 * a client file for root. Databases writes one row for each database, and one more for each server
 * that they use.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>

#include <algorithm>
#include <cctype>

#include "messages.h"
#include "oldpanel.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

constexpr char RootsClient[] = "/root/.my.cnf";

std::optional<std::string> ServerType(const std::string& type) {
  return type == "pgsql" ? "postgresql" : type;
}

const Field serverFields[] = {
    {"name", "name"}, {"dbtype", "type", ServerType}, {"addr", "host"}, {"user", "username"}, {"passwd", "password"}};

// The old list names a database's server in the field "dbtype".
const Field databaseFields[] = {
    {"name", "name"},
    {"dbtype", "reference", [](const std::string&) { return std::optional<std::string>("db_server"); }},
    {"dbtype", "db_server_name"},
    {"owner", "reference", [](const std::string&) { return std::optional<std::string>("users"); }},
    {"owner", "users_name"}};

/// It can take minutes to come back, and finds its servers a moment after that.
void RestartFor(axo_xml::XPath& servers) {
  constexpr int patience = 300, moment = 10;  // seconds
  CallFunc("exit");
  // One round lasts a second or more. Only replies with a document count as answers, so a panel
  // that comes back in round 40 but names no server is given up after round 49, not 300.
  for (int waited = 0, answered = 0; !servers && waited < patience && answered < moment; ++waited) {
    axo_proc::Sleep(1000);
    const auto reply = CallFunc("dbconf");
    servers = reply.GetNodes("/doc/elem/name");
    if (reply.GetNode("/doc")) ++answered;
  }
}

/// A value of an option file of MySQL, which takes "#" for a comment.
std::string OptionValue(const std::string& text) {
  // Letters and digits need no quotes, and an empty text passes as it is. Otherwise pa#s"s becomes
  // "pa#s\"s". The unsigned char matters: isalnum is undefined for negative values.
  if (std::all_of(text.begin(), text.end(), [](unsigned char c) { return std::isalnum(c); })) return text;
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '\\' || c == '"') quoted += '\\';
    quoted += c;
  }
  return quoted + "\"";
}

void LetRootIn(const axo_xml::XmlNode& server) {
  // These are the new field names, so the row must have gone through TakeFields before.
  if (LastText(server, "type") != "mysql" || LastText(server, "username") != "root" ||
      LastText(server, "host") != "localhost")
    return;
  // A file that root already has is left as it is.
  if (axo_file::Exists(RootsClient)) return;
  const axo_file::Attrs attrs(0400);
  axo_file::Create(RootsClient, "[client]\npassword = " + OptionValue(LastText(server, "password")) + "\n", &attrs);
}

}  // namespace

void DatabaseServers(const axo_xml::Xml& store) {
  auto servers = CallFunc("dbconf").GetNodes("/doc/elem/name");
  if (!servers) {
    AXO_LOG(logger, WARNING, "empty db server list, attempting restart panvera4");
    RestartFor(servers);
  }
  if (!servers) {
    OutLogError(
        "Panvera 4 names no database server. If it had any, their databases are left out: please collect again");
    return;
  }
  const auto rows = AddData(store, "func", "db.server.edit");
  for (const auto& name : servers) {
    const auto row = rows.AppendChild("elem");
    TakeFields(CallFunc("dbconf.edit", {{"elid", name.Str()}}).GetRoot(), row, serverFields);
    LetRootIn(row);
  }
}

void Databases(const axo_xml::Xml& store) {
  const auto databases = CallFunc("db").GetNodes("/doc/elem");
  if (!databases) return;
  const auto rows = AddData(store, "db", "db_assign"), accounts = AddData(store, "func", "db.adopt");
  StringSet servers;
  for (const auto& database : databases) {
    TakeFields(database, rows.AppendChild("elem"), databaseFields);
    const std::string server = LastText(database, "dbtype");
    // insert tells whether the server is new: three databases on two servers give three rows
    // above, but two here.
    if (servers.insert(server).second) accounts.AppendChild("elem").AppendChild("elid", server);
  }
}

}  // namespace migrate
