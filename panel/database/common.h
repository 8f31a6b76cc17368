#pragma once
#include <database/interface.h>
#include <database/tables.h>
#include <libaxo/axolog.h>
#include <tvoapi/action_kinds.h>
#include <tvodb/user.h>

#include <map>
#include <string>

namespace axo_client {
class Local;
}

namespace dbms {

/// Throws "dbms" with "name_reserved" for a name of DbNameInvalid.
void CheckDbName(const std::string& name);

}  // namespace dbms

/// What the pages of servers, databases and their users share.
///
/// A page's own checks run only for requests from outside: every function checks its values with what stands here.
namespace tvopriv_action_database {

extern axo_log::Module logger;

// -- Servers

using Driver = std::shared_ptr<dbms::Interface>;

/// Throws Missed("db_server", name).
ServerCursor ServerByName(const std::string& name);
ServerCursor ServerOf(const DatabaseCursor& database);
axo_db::ConnectionParams ConnectionOf(const ServerCursor& server);

/// A new connection as the server's administrator. Throws Missed("dbm", type) when there is no such driver,
/// and what the server answers.
Driver Connect(const ServerCursor& server);
/// For what is also about other servers: null for one that doesn't answer. One that lets us wait isn't asked again for
/// a minute.
Driver ConnectIfPossible(const ServerCursor& server);

/// A MySQL server that doesn't listen to other hosts: forms don't offer access from there.
bool HidesRemoteAccess(const ServerCursor& server);
/// What the option file of a MySQL server says; empty when it says nothing, or lies on another machine.
std::string GetMySQLBindAddress(const tvo_api::Session& ses, const std::string& server_name);
/// Adds the server's databases that have no row.
void GetUnassignedDbList(const Driver& driver, const ServerCursor& server, StringSet& names);
bool IsCentos6();

// -- Databases

/// "shop->MySQL": how pages name a database. Neither name can hold "->".
std::string DatabaseKey(const std::string& name, const std::string& server_name);
/// The row of a key, whoever may see it. Throws Missed("db_server") and Missed("db_assign").
DatabaseCursor DatabaseByKey(const std::string& key);
/// Throws Missed for a database that is hidden from whoever has sent the request. For those who go to its server by a
/// name, because it may have no row.
void RefuseHidden(const std::string& name, const std::string& server_id);
/// The names of a panel user's databases on one server.
StringSet DatabasesOf(const std::string& owner_id, const std::string& server_id);
/// The users of each of these databases, with as few questions as it takes. Some may be strangers: see accounts.h.
std::map<std::string, StringSet> UsersOf(const Driver& driver, const StringSet& databases);
/// The character set to propose for a new database; empty when the server has none for all languages.
std::string BestCharset(const Driver& driver);

// -- Who may

using OwnerCursor = std::shared_ptr<tvo_db::User>;
/// Throws Access("function").
[[noreturn]] void RefuseCall(const std::string& func);
/// For the CheckAccess of every function on databases: hosting users and administrators.
bool MayUseDatabases(const tvo_api::Authen& who);
/// Throws Missed("database") for a hosting user whose it isn't, with the value of that parameter or else the
/// database's name; Access("function") for all others but administrators.
void CheckUserAccess(const tvo_api::Session& ses, const DatabaseCursor& database, const std::string& param = {});

// -- Names

/// For a database's or an account's name: 1 to 63 letters, digits, "_", "." and "-", with neither of the last two
/// first. Throws Value(field, name). Anything else would be a pattern to MySQL, or syntax to PostgreSQL's tools.
void ValidateName(const std::string& field, const std::string& name);
/// Whether it lets that name pass. One that was made by hand may have blanks.
bool IsValidName(const std::string& name);
/// What the request for a new database or account means: in lower case, unless capitals are allowed, or what had some
/// comes out of a backup or from another server.
std::string NameInRightCase(const tvo_api::Session& ses, const std::string& name);
/// The same, and that the name is neither reserved nor taken.
void CheckNewDatabaseName(const Driver& driver, const std::string& name, const std::string& server_id);
/// Throws "dbserver" with "usernamelen".
void ValidateUserName(const std::string& name, int max_length);
/// The addresses between blanks, in lower case. Throws Value("addr_list", address).
StringSet ReadAddresses(const std::string& list);

class CheckDBName : public tvo_api::CheckValue {
 public:
  CheckDBName() : CheckValue("dbname", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string& args) const override;
};

class CheckDBAddr : public tvo_api::CheckValue {
 public:
  CheckDBAddr() : CheckValue("dbaddr", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string& args) const override;
};

// For modules outside: nothing in this repository calls these.

/// Connect by the server's name. Throws Missed("db_server", name) too.
Driver Connect(const std::string& server_name);
/// Sends the request once more, to another function and as a request of its own, for the same user.
void LocalCall(axo_client::Local& core, const tvo_api::BaseConnection& connection, const tvo_api::Authen& who,
               const std::string& func);

}  // namespace tvopriv_action_database
