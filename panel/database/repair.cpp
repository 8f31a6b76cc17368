#include "repair.h"

#include <database/driver_tools.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished_later.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include "accounts.h"
#include "holds.h"
#include "local_files.h"
#include "restore.h"

namespace tvopriv_action_database {
namespace {

constexpr char Database[] = "database", Owner[] = "db_owner", DatabaseRename[] = "database_rename";
constexpr char Account[] = "db_account", AccountChange[] = "db_account_change";
constexpr char Restore[] = "database_restore", Passed[] = "database_passed";
constexpr char ServerPassword[] = "db_server_password", Granting[] = "db_granting", Hosts[] = "db_hosts";

const StringSet Kinds = {Database, Owner,  DatabaseRename, Account,  AccountChange,
                         Restore,  Passed, ServerPassword, Granting, Hosts};

// A note's key is the server's id, which no renaming changes, and the object's name.
void Note(const char* kind, const std::string& server_id, const std::string& name, const StringMap& facts) {
  tvo_api::NoteUnfinished(kind, server_id + "/" + name, facts);
}

using Repair = void (*)(const ServerCursor& server, const std::string& name, StringMap& facts);

void On(const char* kind, Repair repair) {
  tvo_api::OnUnfinished(kind, [repair](std::string key, StringMap facts) {
    const auto server = tvo_db::GetCache()->Get<DbServer>();
    if (server->Find(str::GetWord(key, '/'))) repair(server, key, facts);
  });
}

/// The panel's start waits for this, but not for another machine: that can let us in, and then be stuck. A silent one
/// costs time with the first note of many, and not with each.
Driver Reach(const ServerCursor& server) {
  const bool starts = !tvo_api::HasAction("db.unfinished");  // which comes a minute later
  const auto driver = starts && !dbms::IsLocalHost(server->Host) ? nullptr : ConnectIfPossible(server);
  if (!driver) throw axo_db::Fail("connect", server->Name, "The server doesn't answer");
  return driver;
}

/// To be called before anything is read. A note can be old, and somebody be making a new one of this name: when he is
/// done, there is a row.
void Reserve(Kind kind, const ServerCursor& server, const StringSet& names) {
  for (const auto& name : names)
    if (HoldName(kind, server->Id.AsString(), name) == Hold::Refused) throw axo_err::Exists("name", name);
}

/// Null when there is none.
DatabaseCursor Row(const ServerCursor& server, const std::string& name) {
  const auto database = tvo_db::GetCache()->Get<DbAssign>();
  return database->FindByName(name, server->Id.AsString()) ? database : nullptr;
}

bool IsRecorded(const ServerCursor& server, const std::string& user) {
  return tvo_db::GetCache()->Get<DbUsersPasswords>()->FindByName(user, server->Id.AsString());
}

/// His state stays as it is until this is done.
void SwitchAsOwner(const Driver& driver, const DatabaseCursor& database) {
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
  if (owner->DbFindForUpdate("id = ?", database->Owner)) SwitchUsers(driver, database, owner->Active);
}

void RepairDatabase(const ServerCursor& server, const std::string& name, StringMap& facts) {
  Reserve(Kind::Database, server, {name});
  const auto driver = Reach(server);
  if (const auto database = Row(server, name)) return SwitchAsOwner(driver, database);
  const StringSet own = str::Split<StringSet>(facts["users"], " ");
  // Of a customer who is gone. What others let them do would keep them.
  const auto account = tvo_db::GetCache()->Get<DbUsersPasswords>();
  for (const auto& user : own)
    if (account->FindByName(user, server->Id.AsString()) && account->Owner.IsNull())
      driver->RevokeElsewhere(name, user);
  StringSet left;
  if (driver->DatabaseExists(name)) {
    driver->GetDatabaseUsers(name, left);
    driver->DropDatabaseAndUsers(name, own);
  }
  for (const auto& user : own)
    if (!left.contains(user) && driver->UserExists(user)) driver->DropUser(name, user);
  new jCheckAndDropUserPasswd(driver, name, server->Id.AsString(), own);
}

void RepairOwner(const ServerCursor& server, const std::string& owner_id, StringMap&) {
  const std::string server_id = server->Id.AsString();
  if (IsUsedByAnother(Kind::Owner, server_id, owner_id)) throw axo_err::Exists("owner", owner_id);
  const auto driver = Reach(server);
  const bool active = IsActive(owner_id);
  for (const auto& name : DatabasesOf(owner_id, server_id))
    if (const auto database = Row(server, name)) SwitchUsers(driver, database, active);
}

/// Of a database that is to be renamed, among the facts.
void KeepTriggers(const Driver& driver, const std::string& name, StringMap& facts) {
  int number = 1000;  // so their order stays
  for (const auto& text : driver->GetTriggers(name)) facts["trigger" + std::to_string(++number)] = text;
}

void AddTriggers(const Driver& driver, const std::string& name, const StringMap& facts) {
  StringVector texts;
  for (const auto& [fact, text] : facts)
    if (fact.starts_with("trigger")) texts.push_back(text);
  driver->AddTriggers(name, texts);
}

/// MySQL makes the new database first, and then moves the tables. It was killed before it dropped the old one.
void TakeBackRenaming(const Driver& driver, const std::string& from, const std::string& to, const StringMap& facts) {
  if (driver->GetDatabaseSize(to) > 0) driver->TakeBackRenaming(from, to);
  AddTriggers(driver, from, facts);
  driver->DropDatabaseAndUsers(to, {});
}

void RepairDatabaseRename(const ServerCursor& server, const std::string& from, StringMap& facts) {
  // The server is done before the row changes.
  const std::string to = facts["to"];
  Reserve(Kind::Database, server, {from, to});
  if (Row(server, to) || !Row(server, from)) return;
  const auto driver = Reach(server);
  if (!driver->DatabaseExists(to)) return;
  driver->DatabaseExists(from) ? TakeBackRenaming(driver, from, to, facts) : driver->RenameDatabase(to, from);
}

void RepairRestore(const ServerCursor& server, const std::string& name, StringMap& facts) {
  Reserve(Kind::Database, server, {name});
  const auto driver = Reach(server);
  const std::string aside = facts["aside"], loader = facts["loader"];
  if (!driver->DatabaseExists(aside)) return;
  const auto holds_data = [&](const std::string& db) {
    return driver->DatabaseExists(db) && driver->GetDatabaseSize(db) > 0;
  };
  const bool is_half = facts.contains("failed") && holds_data(aside) && holds_data(name);
  // One that is recorded keeps the new database.
  if (is_half || (driver->UserExists(loader) && !IsRecorded(server, loader))) {
    const auto commit = [&] {
      axo_job::Commit();  // the name has to be free now
      Reserve(Kind::Database, server, {name});
    };
    if (driver->DatabaseExists(name)) driver->DropDatabaseAndUsers(name, {});
    commit();
    // Last: without the loader, a new database that stays would pass for whole at the next try, and the old one go.
    if (!driver->DatabaseExists(name)) driver->DropUser(name, loader);
    commit();
    if (driver->UserExists(loader) || driver->DatabaseExists(name))
      throw dbms::Fail("half_renamed", name).add_param("to", aside);
  }
  if (!driver->DatabaseExists(name)) {
    driver->RenameDatabase(aside, name);
    if (const auto database = Row(server, name)) SwitchAsOwner(driver, database);
    return;
  }
  // There are both when all was done but the last step, and on MySQL in the middle of a renaming.
  const bool has_tables = driver->GetDatabaseSize(aside) > 0;
  if (has_tables && driver->GetDatabaseSize(name) == 0) return TakeBackRenaming(driver, name, aside, facts);
  if (!has_tables) AddTriggers(driver, name, facts);
  const auto database = Row(server, name);
  const StringSet own = database ? AccountsOf(database->Owner.AsString(), server) : StringSet();
  if (database) driver->PassGrants(aside, name, own);
  driver->DropDatabaseAndUsers(aside, own);
  new jCheckAndDropUserPasswd(driver, aside, server->Id.AsString(), own);
}

void RepairHandOver(const ServerCursor& server, const std::string& owner_id, StringMap& facts) {
  const auto still_his = [&](const char* fact, const StringSet& his) {
    auto names = str::Split<StringSet>(facts[fact], "\n");
    std::erase_if(names, [&](const auto& name) { return !his.contains(name); });
    return names;
  };
  Reserve(Kind::Database, server, str::Split<StringSet>(facts["databases"], "\n"));
  const StringSet databases = still_his("databases", DatabasesOf(owner_id, server->Id.AsString()));
  if (!databases.empty()) HandOver(Reach(server), databases, still_his("accounts", AccountsOf(owner_id, server)));
}

void RepairAccount(const ServerCursor& server, const std::string& user, StringMap& facts) {
  Reserve(Kind::Account, server, {user});
  const auto driver = Reach(server);
  const std::string name = facts["db"];
  StringSet users;
  driver->GetDatabaseUsers(name, users);
  if (const auto database = Row(server, name); database && users.contains(user) && IsRecorded(server, user))
    return SwitchAsOwner(driver, database);
  if (driver->UserExists(user)) driver->DropUser(name, user);
  new jDropUserPassword(driver, server->Id.AsString(), user);
}

void RepairAccountChange(const ServerCursor& server, const std::string& from, StringMap& facts) {
  const std::string to = facts["to"];
  Reserve(Kind::Account, server, {from, to});
  const auto driver = Reach(server);
  const std::string user = IsRecorded(server, from) ? from : to;
  const auto database = Row(server, facts["db"]);
  if (!database) return;
  ShareDatabase(database);
  if (!IsOwnAccount(database, user)) return;
  if (user != to && !IsRecorded(server, to) && driver->UserExists(to)) driver->RenameUser(to, user);
  if (!driver->UserExists(user)) return DropUserPassword(server->Id.AsString(), user);

  if (const std::string password = GetUserPassword(server->Id.AsString(), user); !password.empty())
    driver->SetPassword(user, password, false);
  driver->SetPermissions(database->Name, user, str::Split<StringSet>(facts["privileges"], " "), facts["remote"] == "on",
                         str::Split<StringSet>(facts["hosts"], " "));
  if (facts["passed"] == "on") EndHandOver(driver, database, user);
  SwitchAsOwner(driver, database);
}

void RepairServerPassword(const ServerCursor& server, const std::string&, StringMap& facts) {
  auto params = ConnectionOf(server);
  const std::string recorded = params.password, old = tvo_db::Decode(facts["old"]);
  const std::string other = recorded == old ? tvo_db::Decode(facts["new"]) : old;
  Driver driver;
  try {
    driver = Connect(server);
  } catch (const axo_err::Error&) {
    params.password = other;
    driver = dbms::ProviderPtr->Create(params);
  }
  driver->SetPassword(params.user, recorded, false);  // over its socket MariaDB takes any password
  if (params.type == "mysql") ChangeLocalConfig(params.host, other, recorded);
}

void RepairGranting(const ServerCursor& server, const std::string&, StringMap&) {
  Reach(server)->EndGranting(tvopriv_dbms::Column(tvo_db::GetCache()->Query(
      "SELECT name FROM db_users_password WHERE users IS NOT NULL AND db_server = ?", server->Id)));
}

void RepairHosts(const ServerCursor& server, const std::string& name, StringMap&) {
  const auto database = Row(server, name);
  if (!database) return;
  ShareDatabase(database);
  const auto driver = Reach(server);
  for (const auto& user : OwnUsers(driver, database)) {
    const Rights rights = RightsOf(driver, name, user);
    driver->SetPermissions(name, user, rights.privileges, rights.remote, rights.hosts);
  }
}

struct ActionUnfinished : tvo_api::ConstAction {
  ActionUnfinished() : ConstAction("db.unfinished", axo_access::AccessSuper) {}
  void Execute(tvo_api::Session&) const override { tvo_api::RetryUnfinished(Kinds); }
};

// Not before the start has tried it.
TVO_MODULE(database_unfinished, "database periodic axo:services") {
  new ActionUnfinished;
  axo_cf::AddParam("DBUnfinishedPeriod", "1");
  periodic::RegisterAction("db.unfinished", "", "DBUnfinishedPeriod");
}

}  // namespace

void KeepNotes() {
  tvo_api::KeepUnfinished(Kinds);
}

// That of a repair which fails stays anyway. A second one would double them with each attempt.
void KeepNotesOfFailure() {
  if (!tvo_api::IsRepairing()) KeepNotes();
}

void NoteDatabase(const std::string& server_id, const std::string& name, const StringSet& own_users) {
  Note(Database, server_id, name, own_users.empty() ? StringMap() : StringMap{{"users", str::Join(own_users, " ")}});
}

void NoteOwner(const std::string& server_id, const std::string& owner_id) {
  Note(Owner, server_id, owner_id, {});
  tvo_api::KeepUnfinished({Owner});
}

void NoteDatabaseRename(const Driver& driver, const std::string& server_id, const std::string& from,
                        const std::string& to) {
  StringMap facts = {{"to", to}};
  KeepTriggers(driver, from, facts);
  Note(DatabaseRename, server_id, from, facts);
}

void NoteRestore(const Driver& driver, const std::string& server_id, const std::string& name, const std::string& aside,
                 const std::string& loader) {
  StringMap facts = {{"aside", aside}, {"loader", loader}};
  KeepTriggers(driver, name, facts);
  Note(Restore, server_id, name, facts);
}

void NoteFailedRestore(const std::string& server_id, const std::string& name) {
  Note(Restore, server_id, name, {{"failed", "on"}});
}

bool AwaitsOldDatabase(const std::string& server_id, const std::string& name) {
  const std::string key = server_id + "/" + name;
  return tvo_api::AwaitingRepair(Restore).contains(key) || tvo_api::AwaitingRepair(DatabaseRename).contains(key);
}

void NoteHandOver(const std::string& server_id, const std::string& owner_id, const StringSet& databases,
                  const StringSet& accounts) {
  Note(Passed, server_id, owner_id,
       {{"databases", str::Join(databases, "\n")}, {"accounts", str::Join(accounts, "\n")}});
}

void NoteAccount(const DatabaseCursor& database, const std::string& user) {
  Note(Account, database->Server.AsString(), user, {{"db", database->Name}});
}

void NoteAccountChange(const Driver& driver, const DatabaseCursor& database, const std::string& from,
                       const std::string& to) {
  const Rights rights = RightsOf(driver, database->Name, from);
  Note(AccountChange, database->Server.AsString(), from,
       {{"to", to},
        {"db", database->Name},
        {"passed", str::OnOff(IsPassed(database->Server.AsString(), from))},
        {"privileges", str::Join(rights.privileges, " ")},
        {"remote", str::OnOff(rights.remote)},
        {"hosts", str::Join(rights.hosts, " ")}});
}

void NoteServerPassword(const ServerCursor& server) {
  // Both as the column stores them: encrypted.
  const std::string id = server->Id.AsString();
  const auto stored = tvo_db::GetCache()->Query("SELECT password FROM db_server WHERE id = ?", id);
  Note(ServerPassword, id, "", {{"old", stored->Str()}, {"new", server->Get(server->Password.index())}});
}

void NoteGranting(const std::string& server_id) {
  Note(Granting, server_id, "", {});
  tvo_api::KeepUnfinished({Granting});
}

void NoteHosts(const std::string& server_id, const std::string& database) {
  Note(Hosts, server_id, database, {});
  tvo_api::KeepUnfinished({Hosts});
}

void RegisterRepairs() {
  On(Database, RepairDatabase);
  On(Owner, RepairOwner);
  On(DatabaseRename, RepairDatabaseRename);
  On(Restore, RepairRestore);
  On(Passed, RepairHandOver);
  On(Account, RepairAccount);
  On(AccountChange, RepairAccountChange);
  On(ServerPassword, RepairServerPassword);
  On(Granting, RepairGranting);
  On(Hosts, RepairHosts);
}

}  // namespace tvopriv_action_database
