/*
 * Looks up the panel's rows of database servers and databases, opens connections to those servers,
 * and decides which names, addresses and callers pass. A server's name or a database key leads to
 * a row from the cache, and Connect hands its type, host and login to dbms::ProviderPtr, which
 * makes the driver. The row tells what the panel knows and the driver what the server really has,
 * so the functions that list or create databases ask both. The only state kept between calls is
 * the table of slow servers in ConnectIfPossible.
 */
#include "common.h"

#include <libaxo/axoclient.h>
#include <libaxo/axoenv.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvocommonbase/dbms.h>
#include <tvodb/tvodb.h>

#include <chrono>
#include <mutex>

void dbms::CheckDbName(const std::string& name) {
  if (DbNameInvalid(name)) throw axo_err::Error("dbms", "name_reserved", name);
}

namespace tvopriv_action_database {

axo_log::Module logger("database", "panvera");

namespace {

constexpr std::size_t LongestName = 63;  // PostgreSQL cuts longer ones without a word
// Reading the users of all databases takes as long as asking for so many one by one.
constexpr std::size_t FewDatabases = 3;

// Capitals pass because the text is lowered first. An empty text passes too, so callers that need
// a value must test for that themselves, as IsName does.
bool ConsistsOf(const std::string& text, const std::string& signs) {
  return str::Lower(text).find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789" + signs) == std::string::npos;
}

bool IsName(const std::string& name) {
  return !name.empty() && name[0] != '-' && name[0] != '.' && ConsistsOf(name, "_.-");
}

bool IsAddress(const std::string& address) {
  return address.size() <= 255 && ConsistsOf(address, "-./:_%");  // as long as a host's name may be
}

}  // namespace

// ---- Servers

ServerCursor ServerByName(const std::string& name) {
  const auto server = tvo_db::GetCache()->Get<DbServer>();
  server->AssertByName(name);
  return server;
}

ServerCursor ServerOf(const DatabaseCursor& database) {
  return tvo_db::GetCache()->Get<DbServer>(database->Server.AsString());
}

axo_db::ConnectionParams ConnectionOf(const ServerCursor& server) {
  axo_db::ConnectionParams params;
  params.type = server->Type;
  params.host = server->Host;
  params.user = server->UserName;
  params.password = server->Password;
  return params;
}

Driver Connect(const ServerCursor& server) {
  return dbms::ProviderPtr->Create(ConnectionOf(server));
}

Driver Connect(const std::string& server_name) {
  return Connect(ServerByName(server_name));
}

// Only a failure that took over a second is remembered. A server that refuses after 10 ms is tried
// again at the next call, while one that fails after 30 s gives null at once for the minute after
// that failure. Exceptions other than axo_err::Error still reach the caller.
Driver ConnectIfPossible(const ServerCursor& server) {
  using Clock = std::chrono::steady_clock;
  static std::mutex mutex;
  static std::map<std::string, Clock::time_point> silent;  // by id: those that keep everybody waiting for half a minute
  const auto began = Clock::now();
  {
    // The lock covers the map alone and is released before Connect, so a server that keeps one
    // thread waiting doesn't hold up calls about the others.
    const std::lock_guard lock(mutex);
    const auto since = silent.find(server->Id.AsString());
    if (since != silent.end() && began - since->second < std::chrono::minutes(1)) return nullptr;
  }
  try {
    return Connect(server);
  } catch (const axo_err::Error& error) {
    const std::lock_guard lock(mutex);
    // Entries are never removed: one older than a minute has no effect, and the next slow failure
    // overwrites it.
    if (Clock::now() - began > std::chrono::seconds(1)) silent[server->Id.AsString()] = Clock::now();
    AXO_LOG(logger, WARNING, "The database server '%s' doesn't answer: %s", server->Name.AsString().c_str(),
            error.what());
    return nullptr;
  }
}

bool HidesRemoteAccess(const ServerCursor& server) {
  return server->Type == "mysql" && !server->RemoteAccess;
}

std::string GetMySQLBindAddress(const tvo_api::Session& ses, const std::string& server_name) {
  const bool container = ses.IParam("docker") == "on";
  const auto server = ServerByName(server_name);
  if (!container && !dbms::IsLocalHost(server->Host)) return {};
  StringMap options;
  Connect(server)->GetCustomConfigParams(options, container ? server_name : "");
  return options["bind-address"];
}

// Names that the caller has already put into the set are erased as well if this server has a row
// for them.
void GetUnassignedDbList(const Driver& driver, const ServerCursor& server, StringSet& names) {
  axo_err::Assert(!server->Eof(), "Try to get unassigned db list for dummy server");
  driver->GetDatabases(names);
  const auto rows = tvo_db::GetCache()->Query("SELECT name FROM db_assign WHERE db_server=?", server->Id);
  for (; !rows->Eof(); rows->Next()) names.erase(rows->AsString(0));
}

// Only the part before the first dot counts: "6.10" gives "6", and "7.9" gives "7".
bool IsCentos6() {
  const auto os = axo_env::GetOsType();
  return (os == axo_env::CentOS || os == axo_env::CloudLinux) && str::CGetWord(axo_env::GetOsVersion(), '.') == "6";
}

// ---- Databases

std::string DatabaseKey(const std::string& name, const std::string& server_name) {
  return name + "->" + server_name;
}

DatabaseCursor DatabaseByKey(const std::string& key) {
  std::string name = key;
  // This cuts the server off the end of the copy: "shop->MySQL" gives "MySQL" and leaves "shop" in
  // name, which the lookup below relies on.
  const auto server = ServerByName(str::RGetWord(name, "->"));
  const auto database = tvo_db::GetCache()->Get<DbAssign>();
  database->AssertByName(name, server->Id.AsString());
  return database;
}

void RefuseHidden(const std::string& name, const std::string& server_id) {
  tvo_db::GetCache()->Get<DbAssign>()->FindByName(name, server_id);  // nobody finds what is hidden from him
}

StringSet DatabasesOf(const std::string& owner_id, const std::string& server_id) {
  StringSet names;
  // Most databases are on one server: its index would read them all.
  const auto rows = tvo_db::GetCache()->Query("SELECT name, db_server FROM db_assign WHERE users = ?", owner_id);
  for (; !rows->Eof(); rows->Next())
    if (rows->AsString(1) == server_id) names.insert(rows->AsString(0));
  return names;
}

// Three databases cost three calls, four cost a single one for the whole server. With up to three,
// each name asked for gets an entry even if it has no users; beyond that, a name is there only if
// the driver delivered it, so callers shouldn't count on finding it.
std::map<std::string, StringSet> UsersOf(const Driver& driver, const StringSet& databases) {
  std::map<std::string, StringSet> users;
  if (databases.size() <= FewDatabases) {
    for (const auto& name : databases) driver->GetDatabaseUsers(name, users[name]);
    return users;
  }
  driver->GetAllDatabaseUsers(users);
  std::erase_if(users, [&](const auto& entry) { return !databases.contains(entry.first); });
  return users;
}

// The outer loop sets the preference, so "utf8mb4" wins wherever it stands in the set. The result
// keeps the server's own spelling: "UTF8" is matched as "utf8" but returned as "UTF8".
std::string BestCharset(const Driver& driver) {
  StringSet charsets;
  driver->GetCharsets(charsets);
  for (const char* best : {"utf8mb4", "utf8"})  // MySQL's "utf8" lacks the characters of four bytes
    for (const auto& name : charsets)
      if (str::Lower(name) == best) return name;
  return {};
}

// ---- Who may

void RefuseCall(const std::string& func) {
  throw axo_err::Access("function", func).add_message("msgval", func);
}

// Levels between User and Admin are refused, hence the equality on one side and the range on the
// other.
bool MayUseDatabases(const tvo_api::Authen& who) {
  return who.level() == axo_access::User || who.level() >= axo_access::Admin;
}

void CheckUserAccess(const tvo_api::Session& ses, const DatabaseCursor& database, const std::string& param) {
  if (!MayUseDatabases(ses.auth)) RefuseCall(ses.action.name());
  if (!database->CheckAccess(ses.auth.level(), ses.auth.ext("id")))
    throw axo_err::Missed("database", param.empty() ? database->Name.AsString() : ses.Param(param));
}

// ---- Names

void ValidateName(const std::string& field, const std::string& name) {
  if (!IsValidName(name)) throw axo_err::Value(field, name);
}

bool IsValidName(const std::string& name) {
  return IsName(name) && name.size() <= LongestName;
}

std::string NameInRightCase(const tvo_api::Session& ses, const std::string& name) {
  return ses.Checked("backup2") || ses.Checked("userimport_import") ? name : dbms::NameInAllowedCase(name);
}

// The form is checked first, so the driver is never asked about a malformed name. Both lookups are
// needed: a database can exist on the server without a row, and a row without its database.
void CheckNewDatabaseName(const Driver& driver, const std::string& name, const std::string& server_id) {
  ValidateName("name", name);
  dbms::CheckDbName(name);
  if (driver->DatabaseExists(name) || tvo_db::GetCache()->Get<DbAssign>()->FindByName(name, server_id))
    throw axo_err::Exists("name", name);
}

void ValidateUserName(const std::string& name, int max_length) {
  if (std::ssize(name) > max_length)
    throw axo_err::Error("dbserver", "usernamelen", str::Str(max_length)).add_param("input", "username");
}

// Entries are copied out of the set because test::Ip may rewrite them. What goes into the result
// is the rewritten form, so two spellings of one address end up as one entry.
StringSet ReadAddresses(const std::string& list) {
  StringSet addresses;
  for (auto address : str::Split<StringSet>(str::Lower(str::Trim(list)), " ")) {
    if (address.empty() || !IsAddress(address)) throw axo_err::Value("addr_list", address);
    test::Ip(address);  // MariaDB compares texts: 2001:db8:0::2 would let in nobody
    addresses.insert(address);
  }
  return addresses;
}

// Trims the caller's value in place. The length isn't tested here: a name of 64 characters passes
// this check and is refused only by ValidateName.
bool CheckDBName::Check(std::string& value, const std::string&) const {
  value = str::Trim(value);
  return IsName(value);
}

bool CheckDBAddr::Check(std::string& value, const std::string&) const {
  return IsAddress(value);
}

void LocalCall(axo_client::Local& core, const tvo_api::BaseConnection& connection, const tvo_api::Authen& who,
               const std::string& func) {
  const bool as_user = who.level() < axo_access::System;
  // It is root's own request, in which these would count.
  const StringSet not_his = {"su", "all_rights", "for_admin", "given_names"};
  StringVector names;
  connection.GetParams(names);
  // "func" is left out because the query below names the new function.
  for (const auto& name : names)
    if (name != "func" && name != "out" && !(as_user && not_his.contains(name)))
      core.AddParam(name, connection.param(name));
  // Added after the filter has dropped the request's own "su", so below System level the user is
  // always the one in who. From System level on, none is added and a "su" in the request is passed
  // along.
  if (as_user) core.AddParam("su", who.name());
  core.Query("func=" + func);
}

}  // namespace tvopriv_action_database
