#include <database/driver_tools.h>
#include <database/impostor.h>
#include <database/mysql/guest.h>
#include <database/mysql/mysql.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>
#include <functional>
#include <set>

using namespace tvopriv_dbms_mysql;
using tvopriv_dbms::Column;

namespace my_job {
namespace {

class jCreateUser : public Job {
 protected:
  jCreateUser(const Server& server, const std::string& user, const std::string& identified)
      : Job(server), account_(server.Who(user, MainHost)) {
    server_.Query("CREATE USER " + account_ + identified);
  }

 private:
  void onRollback() override { server_.Query("DROP USER " + account_); }

  std::string account_;
};

struct jCreateUserMysql5 : jCreateUser {
  jCreateUserMysql5(const Server& server, const std::string& user, const std::string& password, bool hashed)
      : jCreateUser(server, user, (hashed ? " IDENTIFIED BY PASSWORD " : " IDENTIFIED BY ") + server.Quote(password)) {}
};

struct jCreateUserMysql8 : jCreateUser {
  jCreateUserMysql8(const Server& server, const std::string& user, const std::string& password, bool hashed)
      : jCreateUser(server, user,
                    hashed ? server.IdentifiedAs({.hash = password}) : " IDENTIFIED BY " + server.Quote(password)) {}
};

class jRenameUser : public Job {
 public:
  jRenameUser(const Server& server, std::string from, std::string to)
      : Job(server), from_(std::move(from)), to_(std::move(to)) {
    server_.DropStandIns(to_);  // of a panel that was killed
    // Or the undo would take his accounts along.
    if (!server_.Accounts(to_).empty()) throw axo_err::Exists("username", to_);
    AllOrNothing([&] { Execute(from_, to_); });
  }

 private:
  void onCommit() override { server_.Disconnect(from_); }
  void onRollback() override { Execute(to_, from_); }

  void Execute(const std::string& from, const std::string& to) const {
    for (const auto& account : server_.Accounts(from))
      server_.Query("RENAME USER " + server_.Who(from, account.host) + " TO " + server_.Who(to, account.host));
  }

  std::string from_, to_;
};

class jDropUser : public Job {
 public:
  jDropUser(const Server& server, std::string db, std::string user, bool keep_account)
      : Job(server), db_(std::move(db)), user_(std::move(user)), keep_account_(keep_account) {
    if (user_.empty()) throw axo_err::Value("username", "");
  }

 private:
  void onCommit() override {
    RevokeAll(server_, db_, user_);
    if (keep_account_) return;
    // A temporary one may also read the owner's other databases.
    if (!dbms::IsTemporaryUser(user_) &&
        server_.Query("SELECT COUNT(*) FROM mysql.db WHERE User = " + server_.Quote(user_))->Int())
      return;
    for (const auto& account : server_.Accounts(user_)) server_.Query("DROP USER " + server_.Who(user_, account.host));
    server_.Disconnect(user_);
  }

  std::string db_, user_;
  bool keep_account_;
};

class jUserState : public Job {
 public:
  jUserState(const Server& server, std::string user, bool enable)
      : Job(server), user_(std::move(user)), enable_(enable) {}

 private:
  void onCommit() override {
    if (server_.IsAdministrator(user_)) return;
    server_.DropStandIns(user_);
    StringSet accounts;
    for (const auto& account : server_.Accounts(user_)) accounts.insert(account.host);
    // The prefix alone is not enough: "dsbl_%" still matches a host that calls itself dsbl-1.example.org.
    if (server_.CanLock())
      for (const auto& host : accounts)
        server_.Query("ALTER USER " + server_.Who(user_, host) + (enable_ ? " ACCOUNT UNLOCK" : " ACCOUNT LOCK"));

    for (const auto& host : accounts) {
      if (Wanted(host) == host) continue;
      MoveRights(Wanted(host), host);
      if (accounts.contains(Wanted(host))) server_.Query("DROP USER " + server_.Who(user_, Wanted(host)));
      server_.Query("RENAME USER " + server_.Who(user_, host) + " TO " + server_.Who(user_, Wanted(host)));
    }
    // Rights at a host where he has no account count too.
    for (const auto& host : Column(server_.Query("SELECT Host FROM mysql.db WHERE User = " + server_.Quote(user_))))
      if (Wanted(host) != host) MoveRights(host, Wanted(host));
    if (!enable_) server_.Disconnect(user_);
  }

  std::string Wanted(const std::string& host) const { return (enable_ ? "" : DisabledPrefix) + EnabledHost(host); }

  /// Where both hosts have rights on a database, those of `to` stay.
  void MoveRights(const std::string& from, const std::string& to) const {
    const std::string rows = " WHERE User = " + server_.Quote(user_) + " AND Host = " + server_.Quote(from);
    if (server_.Query("UPDATE IGNORE mysql.db SET Host = " + server_.Quote(to) + rows)->Affected() == 0) return;
    server_.Query("DELETE FROM mysql.db" + rows);
    server_.Flush();
  }

  std::string user_;
  bool enable_;
};

/// The user's accounts but those that read all databases, or one that he doesn't reach from here. An administrator may
/// have made himself one of that name, for another host, or have taken the user's by a GRANT: whoever sets its password
/// has others' databases.
std::vector<Account> OwnAccounts(const Server& server, const std::string& user) {
  auto accounts = server.Accounts(user);
  if (accounts.empty()) throw axo_err::Missed("username", user);
  if (server.IsAdministrator(user)) return accounts;
  const std::string name = "REPLACE(Db, CHAR(92), '')", rights = " FROM mysql.db WHERE User = " + server.Quote(user),
                    here = rights + " AND Host = " + server.Quote(MainHost);
  const StringSet hosts = Column(server.Query(
      "SELECT Host FROM mysql.user WHERE Select_priv = 'Y' AND User = " + server.Quote(user) + " UNION SELECT Host" +
      rights + " AND " + name + " NOT IN (SELECT " + name + here + ") AND EXISTS (SELECT 1" + here + ")"));
  std::erase_if(accounts, [&](const Account& account) { return hosts.contains(account.host); });
  if (accounts.empty()) throw axo_err::Error("dbms", "server_account", user);
  return accounts;
}

/// For each of the user's accounts; each gets its own hash back.
class jSetPassword : public Job {
 protected:
  jSetPassword(const Server& server, std::string user)
      : Job(server), user_(std::move(user)), before_(OwnAccounts(server, user_)) {}

  void Set(const std::string& password, bool hashed) {
    AllOrNothing([&] {
      for (const auto& account : before_) Execute({.host = account.host, .hash = password}, hashed);
    });
  }
  /// Unless `hashed`, the login's hash is the password itself.
  virtual void Execute(const Account& login, bool hashed) const = 0;

  const std::string user_;

 private:
  void onCommit() override { server_.Disconnect(user_); }
  void onRollback() override {
    for (const auto& account : before_) Execute(account, true);
  }

  const std::vector<Account> before_;
};

/// Also for MariaDB, where ALTER USER would end root's log-in by the socket, on which Debian's own scripts rely.
class jSetPasswordMysql5 : public jSetPassword {
 public:
  jSetPasswordMysql5(const Server& server, const std::string& user, const std::string& password, bool hashed)
      : jSetPassword(server, user) {
    Set(password, hashed);
  }

 private:
  void Execute(const Account& login, bool hashed) const override {
    const std::string value = hashed ? server_.Quote(login.hash) : "PASSWORD(" + server_.Quote(login.hash) + ")";
    if (server_.IsMariaDb()) {
      server_.Query("SET PASSWORD FOR " + server_.Who(user_, login.host) + " = " + value);
      return;
    }
    server_.Query("UPDATE mysql.user SET " + server_.PasswordField() + " = " + value +
                  " WHERE User = " + server_.Quote(user_) + " AND Host = " + server_.Quote(login.host));
    server_.Flush();
  }
};

class jSetPasswordMysql8 : public jSetPassword {
 public:
  jSetPasswordMysql8(const Server& server, const std::string& user, const std::string& password, bool hashed)
      : jSetPassword(server, user) {
    Set(password, hashed);
  }

 private:
  void Execute(const Account& login, bool hashed) const override {
    server_.Query("ALTER USER " + server_.Who(user_, login.host) +
                  (hashed ? server_.IdentifiedAs(login) : " IDENTIFIED BY " + server_.Quote(login.hash)));
  }
};

/// Whether a user loses what he may do in a database.
using Loses = std::function<bool(const std::string& db, const std::string& user)>;

void Revoke(const Server& server, const Loses& loses) {
  std::set<std::pair<std::string, std::string>> rights;
  for (auto row = server.Query("SELECT Db, User FROM mysql.db"); !row->Eof(); row->Next())
    rights.emplace(NameInPattern(row->AsString(0)), row->AsString(1));
  for (const auto& table : GrantTables)
    for (auto row = server.Query("SELECT Db, User FROM mysql." + table); !row->Eof(); row->Next())
      rights.emplace(row->AsString(0), row->AsString(1));
  for (const auto& [db, user] : rights)
    if (!server.IsAdministrator(user) && loses(db, user)) RevokeAll(server, db, user);
}

class jRevoke : public Job {
 public:
  jRevoke(const Server& server, Loses loses) : Job(server), loses_(std::move(loses)) {}

 private:
  void onCommit() override { Revoke(server_, loses_); }

  const Loses loses_;
};

class jCutOff : public Job {
 public:
  jCutOff(const Server& server, std::string db, StringSet databases)
      : Job(server), db_(std::move(db)), databases_(std::move(databases)), former_(OwnersAccounts(server, db_)) {}

 private:
  void onCommit() override {
    for (const auto& user : former_) server_.Disconnect(user);  // also who has given up his right, and kept a table
    CutOff(server_, db_, databases_);
  }

  const std::string db_;
  const StringSet databases_, former_;
};

}  // namespace
}  // namespace my_job

namespace dbms {

void MySQL::CreateUser(const std::string& name, const std::string& password, bool hashed) const {
  tvopriv_dbms::CheckLogin(name, password);
  if (server_.IsMySql8()) {
    new my_job::jCreateUserMysql8(server_, name, password, hashed);
  } else {
    new my_job::jCreateUserMysql5(server_, name, password, hashed);
  }
}

void MySQL::RenameUser(const std::string& from, const std::string& to) const {
  if (from.empty() || to.empty() || server_.IsAdministrator(from)) throw axo_err::Value("username", from);
  new my_job::jRenameUser(server_, from, to);
  for (const auto& pattern : Column(server_.Query("SELECT Db FROM mysql.db WHERE User = " + server_.Quote(to))))
    Redefine(server_, NameInPattern(pattern), [&](Object& object) {
      if (object.user == from) object.user = to;
    });
}

void MySQL::DropUser(const std::string& db, const std::string& user) const {
  new my_job::jDropUser(server_, db, user, server_.IsAdministrator(user));
}

void MySQL::RevokeElsewhere(const std::string& db, const std::string& user) const {
  new my_job::jRevoke(
      server_, [db, user](const std::string& other, const std::string& who) { return who == user && other != db; });
}

void MySQL::RevokeUser(const std::string& db, const std::string& user) const {
  new my_job::jDropUser(server_, db, user, true);
}

void MySQL::PassObjects(const std::string& db, const std::string& user, const std::string& heir) const {
  const auto give = GiveTo(server_, db, heir);
  Redefine(server_, db, [&](Object& object) {
    if (object.user == user) give(object);
  });
}

void MySQL::ReleaseUser(const std::string& user, const StringSet& databases) const {
  if (user.empty() || server_.IsAdministrator(user)) throw axo_err::Value("username", user);
  server_.Disconnect(user);
  StringSet defined = DefinedBy(server_, user);
  std::erase_if(defined, [&](const auto& db) { return databases.contains(db); });
  for (const auto& db : defined) {
    PassObjects(db, user, "");
    // One that names what is gone stays as it was, and would work again with the next owner's tables.
    for (const auto& object : ListObjects(server_, db))
      if (object.user == user) throw Fail("view", object.name);
  }
  if (!defined.empty() && !std::ranges::includes(databases, DefinedBy(server_, user))) throw Fail("locked_view");
  const my_job::Loses loses = [user, databases](const std::string& db, const std::string& name) {
    return name == user && !databases.contains(db);
  };
  // At the commit somebody may have the name, and rights of his own.
  server_.Accounts(user).empty() ? my_job::Revoke(server_, loses) : void(new my_job::jRevoke(server_, loses));
}

void MySQL::CloseDatabase(const std::string& db, const StringSet& databases, const StringSet& users,
                          const std::string& heir) const {
  const std::string definer = heir.empty() ? TemporaryUserName() : heir;
  // Also of those whose rights are gone, and with them the owner's locks on what he has elsewhere.
  server_.Disconnect("", db);
  for (const auto& user : OwnersAccounts(server_, db)) server_.Disconnect(user);
  server_.Query(ShortWait);
  // Also an administrator's: whoever may replace what it names would have his rights. Nor does anything wait for an
  // account of the new owner's: the former one may still log in as one of these, and call it.
  Redefine(server_, db, [&](Object& object) {
    if (!users.contains(object.user)) std::tie(object.user, object.host) = std::tie(definer, MainHost);
  });
  // One that names what is gone, or also what the owner may not read, can't be made anew and is still his.
  StringMap texts = ViewTexts(server_, db);
  for (const auto& object : ListObjects(server_, db))
    if (object.kind == "VIEW" && server_.IsAdministrator(object.user) &&
        texts[object.name].find(Name(db) + ".") != std::string::npos)
      throw Fail("view", object.name);
  new my_job::jRevoke(server_, [db, users](const std::string& other, const std::string& user) {
    return other == db && !users.contains(user);
  });
  new my_job::jCutOff(server_, db, databases);
}

// An account's rights follow it to its new host, so all of his databases are switched at once.
void MySQL::EnableUser(const std::string&, const std::string& user) const {
  new my_job::jUserState(server_, user, true);
}

void MySQL::DisableUser(const std::string&, const std::string& user) const {
  new my_job::jUserState(server_, user, false);
}

void MySQL::SetPassword(const std::string& user, const std::string& password, bool hashed) const {
  tvopriv_dbms::CheckLogin(user, password);
  if (server_.IsMySql8()) {
    new my_job::jSetPasswordMysql8(server_, user, password, hashed);
  } else {
    new my_job::jSetPasswordMysql5(server_, user, password, hashed);
  }
}

std::string MySQL::GetPasswordHash(const std::string& user) const {
  // He may have changed that with which the sites here log in alone.
  const std::string hash =
      server_
          .Query("SELECT " + server_.PasswordField() + " FROM mysql.user WHERE User = " + server_.Quote(user) +
                 " AND " + server_.PasswordField() + " NOT LIKE '%" + StandInHash + "' ORDER BY " + server_.OursFirst())
          ->Str();
  return hash.starts_with("$A$") ? "0x" + str::hex::Encode(hash) : hash;  // no backup's text holds such bytes
}

bool MySQL::HasPassword(const std::string& user, const std::string& password) {
  const std::string hash = GetPasswordHash(user);
  if (!hash.starts_with("0x")) return !hash.starts_with('*') || hash == GetStringHash(password);
  auto login = server_.params();  // only the server can tell
  std::tie(login.user, login.password) = std::tie(user, password);
  try {
    return !password.empty() && tvopriv_dbms::Reach(login);
  } catch (const axo_db::Fail&) {
    return false;
  }
}

std::string MySQL::GetStringHash(const std::string& text) {
  // This is PASSWORD(), which MySQL 8 has dropped, and which older ones refuse for a weak password.
  return server_.Query("SELECT CONCAT('*', UPPER(SHA1(UNHEX(SHA1(" + server_.Quote(text) + ")))))")->Str();
}

bool MySQL::UserExists(const std::string& name) const {
  return server_.Query("SELECT EXISTS(SELECT 1 FROM mysql.user WHERE User = " + server_.Quote(name) + ")")->Int() != 0;
}

bool MySQL::IsAdministrator(const std::string& user) const {
  const std::string start = server_.Quote("'" + user + "'@");
  const auto is_there = [this](const std::string& sql) { return !server_.Query("SELECT 1 FROM " + sql)->Eof(); };
  // Any right on the whole server shows or changes what is others'.
  return server_.IsAdministrator(user) ||
         is_there("information_schema.USER_PRIVILEGES WHERE PRIVILEGE_TYPE <> 'USAGE' AND LEFT(GRANTEE, CHAR_LENGTH(" +
                  start + ")) = BINARY " + start) ||
         (server_.Since("10.0.5", "8.0") &&
          is_there((server_.IsMariaDb() ? "mysql.roles_mapping WHERE User = " : "mysql.role_edges WHERE TO_USER = ") +
                   server_.Quote(user)));
}

}  // namespace dbms
