#include "accounts.h"

#include <libaxo/axojob/end.h>
#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "holds.h"
#include "repair.h"
#include "restore.h"

namespace tvopriv_action_database {
namespace {

using AccountCursor = std::shared_ptr<DbUsersPasswords>;

/// Without a record when there is none.
AccountCursor Find(const std::string& server_id, const std::string& user, bool for_update = false) {
  const auto account = tvo_db::GetCache()->Get<DbUsersPasswords>();
  account->FindByName(user, server_id, for_update);
  return account;
}

AccountCursor FindOrMake(const std::string& server_id, const std::string& user) {
  const auto account = Find(server_id, user, true);
  if (account->Eof()) {
    account->New();
    account->Name = user;
    account->Server.Set(server_id);
  }
  return account;
}

/// Guides and monitors have administrators give accounts of these names rights on all databases, and MariaDB takes a
/// customer's without a word: he would only have to set a new password. What he has already, or an administrator
/// brings, keeps its name.
bool IsForAdministrators(const tvo_api::Session& ses, const std::string& name) {
  static const auto names = str::Split<StringSet>(
      "admin administrator backup datadog dbadmin debian-sys-maint exporter mariabackup monitor munin netdata "
      "phpmyadmin pmm prometheus repl replication replication_user zabbix zbx_monitor",
      " ");
  const bool returns = ses.Checked("backup2") || ses.Checked("userimport_import");
  // Anybody can send these fields, or write such an archive.
  return names.contains(name) && !(returns && ses.conn.isAdmin() && ses.Param("for_admin") != "off");
}

/// Once all jobs have ended: others hold the tables while they wait for what this request has locked.
void ForgetIfGone(const Driver& driver, const std::string& server_id, const std::string& user) {
  axo_job::AtLeisure([=] {
    // The row is locked first, for the name may be given to somebody else at this moment.
    const auto account = Find(server_id, user, true);
    if (account->Eof() || driver->UserExists(user)) return;
    if (!IsHeldByAnother(Kind::Account, server_id, user)) return account->Delete();
    // Whoever renames an account does it on the server before he stores it. But if he fails, the row stays as it is.
    axo_job::AtLeisure([=] {
      if (AwaitName(Kind::Account, server_id, user)) ForgetIfGone(driver, server_id, user);
    });
  });
}

/// Leaves rights on the database only to those of its users who are among the accounts. `databases` are its owner's.
void Close(const Driver& driver, const std::string& database, const StringSet& databases, StringSet users,
           const StringSet& accounts) {
  std::erase_if(users, [&](const auto& user) { return !accounts.contains(user); });
  driver->CloseDatabase(database, databases, users, MostPrivileged(driver, database, users));
}

}  // namespace

std::string GetUserPassword(const std::string& server_id, const std::string& user) {
  const auto account = Find(server_id, user);
  return account->Eof() ? std::string() : account->Password.AsString();
}

std::string PasswordInUse(const Driver& driver, const std::string& server_id, const std::string& user) {
  const std::string stored = GetUserPassword(server_id, user);
  return driver->HasPassword(user, stored) ? stored : "";
}

void SetUserPassword(const std::string& server_id, const std::string& user, const std::string& password) {
  const auto account = FindOrMake(server_id, user);
  account->Password = password;
  account->Passed = false;
  account->Post();
}

void DropUserPassword(const std::string& server_id, const std::string& user) {
  if (const auto account = Find(server_id, user); !account->Eof()) account->Delete();
}

void TakeUserName(const tvo_api::Session& ses, const Driver& driver, const std::string& server_id,
                  const std::string& owner_id, const std::string& name) {
  ValidateName("username", name);
  if (dbms::IsForPackages(name) || IsForAdministrators(ses, name)) throw axo_err::Error("dbms", "name_reserved", name);
  // Such an account would be taken for one that loads a dump: nobody suspends it, or takes its rights when its database
  // gets another owner. On PostgreSQL a restored database can stay its loader's, who then comes back from backups.
  if (dbms::IsTemporaryUser(name) && driver->HasMultiuserAccess()) throw axo_err::Value("username", name);
  // First, or anybody could keep its owner from changing it.
  if (driver->UserExists(name)) throw axo_err::Exists("username", name);
  const Hold hold = HoldName(Kind::Account, server_id, name);
  if (hold == Hold::Ours) return;
  if (hold == Hold::Refused || driver->UserExists(name)) throw axo_err::Exists("username", name);
  try {
    driver->ReleaseUser(name, DatabasesOf(owner_id, server_id));
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Something still runs in the name of '%s', so nobody gets it: %s", name.c_str(),
            error.what());
    throw axo_err::Exists("username", name);
  }
}

void SetUserOwner(const std::string& server_id, const std::string& user, const std::string& owner_id) {
  const auto account = FindOrMake(server_id, user);
  if (!account->Owner.IsNull() && account->Owner.AsString() != owner_id) account->Passed = true;
  account->Owner.Set(owner_id);
  account->Post();
}

void RenameStoredUser(const std::string& server_id, const std::string& from, const std::string& to) {
  DropUserPassword(server_id, to);  // left of an account that was dropped by hand
  const auto account = Find(server_id, from);
  if (account->Eof()) return;
  account->Name = to;
  account->Post();
}

StringSet AccountsOf(const std::string& owner_id, const ServerCursor& server) {
  StringSet names;
  const auto rows =
      tvo_db::GetCache()->Query("SELECT name, db_server FROM db_users_password WHERE users = ?", owner_id);
  for (; !rows->Eof(); rows->Next())
    if (server->Id == rows->AsInt(1)) names.insert(rows->AsString(0));
  names.erase(server->UserName);
  return names;
}

bool IsOwnAccount(const DatabaseCursor& database, const std::string& user) {
  return AccountsOf(database->Owner.AsString(), ServerOf(database)).contains(user);
}

StringSet OwnUsers(const Driver& driver, const DatabaseCursor& database) {
  return OwnUsers(driver, ServerOf(database), database->Owner.AsString(), {database->Name});
}

StringSet OwnUsers(const Driver& driver, const ServerCursor& server, const std::string& owner_id,
                   const StringSet& databases) {
  const StringSet accounts = AccountsOf(owner_id, server);
  StringSet own;
  for (const auto& [database, users] : UsersOf(driver, databases))
    for (const auto& user : users)
      if (accounts.contains(user)) own.insert(user);
  return own;
}

StringSet FormerUsers(const Driver& driver, const DatabaseCursor& database) {
  const auto server = ServerOf(database);
  const std::string name = database->Name, owner_id = database->Owner.AsString();
  if (driver->HasMultiuserAccess()) return OwnUsers(driver, database);
  const StringSet busy = OwnUsers(driver, server, owner_id, DatabasesOf(owner_id, server->Id.AsString()));
  StringSet idle = AccountsOf(owner_id, server);
  std::erase_if(idle, [&](const auto& user) { return busy.contains(user) || !driver->UserExists(user); });
  if (idle.contains(name)) return {name};
  return idle.size() == 1 ? idle : StringSet();
}

Rights RightsOf(const Driver& driver, const std::string& database, const std::string& user) {
  Rights rights;
  driver->GetPermissions(database, user, rights.privileges, rights.remote, rights.hosts);
  return rights;
}

std::string MostPrivileged(const Driver& driver, const std::string& database, const StringSet& users) {
  std::map<std::string, StringSet> all;
  driver->GetAllDatabaseUsers(all);
  std::string best;
  std::tuple<bool, std::size_t, std::size_t> most;
  for (const auto& user : users) {
    const StringSet privileges = RightsOf(driver, database, user).privileges;
    const std::size_t databases =
        std::ranges::count_if(all, [&user](const auto& other) { return other.second.contains(user); });
    const std::tuple may(privileges.contains("update"), privileges.size(), databases);
    if (best.empty() || may > most) std::tie(best, most) = std::tie(user, may);
  }
  return best;
}

bool IsActive(const std::string& owner_id) {
  return tvo_db::GetCache()->Query("SELECT active FROM users WHERE id = " + owner_id)->Str() == "on";
}

void SwitchUsers(const Driver& driver, const DatabaseCursor& database, bool on) {
  for (const auto& user : OwnUsers(driver, database))
    on ? driver->EnableUser(database->Name, user) : driver->DisableUser(database->Name, user);
}

void HandOver(const Driver& driver, const StringSet& databases, const StringSet& accounts) {
  const auto users_of = UsersOf(driver, databases);
  driver->EndGranting(accounts);
  for (const auto& name : databases) {
    const auto users = users_of.find(name);
    Close(driver, name, databases, users == users_of.end() ? StringSet() : users->second, accounts);
  }
  for (const auto& account : accounts) driver->ReleaseUser(account, databases);
}

bool IsPassed(const std::string& server_id, const std::string& user) {
  const auto account = Find(server_id, user);
  return !account->Eof() && account->Passed;
}

void EndHandOver(const Driver& driver, const DatabaseCursor& database, const std::string& user) {
  const std::string owner_id = database->Owner.AsString();
  const StringSet databases = DatabasesOf(owner_id, database->Server.AsString());
  StringSet reached;
  for (const auto& [name, users] : UsersOf(driver, databases))
    if (users.contains(user)) reached.insert(name);
  // Else an account that just gets one of them would pass for a stranger's.
  for (const auto& name : reached) KeepDatabase(database->Server.AsString(), name);
  StringSet accounts = AccountsOf(owner_id, ServerOf(database));
  accounts.insert(user);  // perhaps under a new name
  for (const auto& [name, users] : UsersOf(driver, reached)) Close(driver, name, databases, users, accounts);
  driver->ReleaseUser(user, databases);
}

void LeaveOthers(const Driver& driver, const DatabaseCursor& database, const StringSet& users) {
  const std::string owner_id = database->Owner.AsString(), server_id = database->Server.AsString();
  StringSet others = DatabasesOf(owner_id, server_id);
  others.erase(database->Name);
  // Its accounts don't show on one that is being restored, and it needs them.
  if (std::ranges::any_of(others, [&](const auto& name) { return IsBeingRestored(server_id, name); })) return;
  const StringSet staying = others.empty() ? StringSet() : OwnUsers(driver, ServerOf(database), owner_id, others);
  for (const auto& user : users) {
    if (staying.contains(user)) continue;
    KeepAccount(database, user);
    driver->RevokeElsewhere(database->Name, user);
  }
}

void DropDatabase(const Driver& driver, const DatabaseCursor& database) {
  const std::string name = database->Name, server_id = database->Server.AsString();
  KeepDatabase(database, name);
  const StringSet own = driver->DatabaseExists(name) ? OwnUsers(driver, database) : FormerUsers(driver, database);
  // After a restore that died with the server the old one comes back first, with its accounts, and goes then.
  const bool returns = AwaitsOldDatabase(server_id, name);
  NoteDatabase(server_id, name, returns ? AccountsOf(database->Owner.AsString(), ServerOf(database)) : own);
  if (returns) KeepNotes();
  LeaveOthers(driver, database, own);
  driver->DropDatabaseAndUsers(name, own);
  new jCheckAndDropUserPasswd(driver, name, server_id, own);
}

jDropUserPassword::jDropUserPassword(Driver driver, std::string server_id, std::string user)
    : driver_(std::move(driver)), server_id_(std::move(server_id)), user_(std::move(user)) {}

void jDropUserPassword::onCommit() {
  if (user_ != "root") ForgetIfGone(driver_, server_id_, user_);
}

jCheckAndDropUserPasswd::jCheckAndDropUserPasswd(Driver driver, std::string database, std::string server_id,
                                                 StringSet users)
    : driver_(std::move(driver)),
      database_(std::move(database)),
      server_id_(std::move(server_id)),
      users_(std::move(users)) {}

void jCheckAndDropUserPasswd::onCommit() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  AXO_DEBUG(logger, "check db users for %s db", database_.c_str());
  for (const auto& user : users_) {
    AXO_DEBUG(logger, "check user %s", user.c_str());
    ForgetIfGone(driver_, server_id_, user);
  }
}

}  // namespace tvopriv_action_database
