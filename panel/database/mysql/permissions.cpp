#include <arpa/inet.h>
#include <database/driver_tools.h>
#include <database/mysql/mysql.h>

#include <algorithm>

using tvopriv_dbms::Column;
using tvopriv_dbms::logger;

namespace tvopriv_dbms_mysql {
namespace {

/// The panel gives it to nobody: see EndGranting.
constexpr char GrantOption[] = "GRANT OPTION";

const struct Privilege {
  const char *name, *column, *keywords;
  bool shown = true;  // else it only comes with the other one of its name
} Privileges[] = {{"select", "Select_priv", "SELECT"},
                  {"insert", "Insert_priv", "INSERT"},
                  {"update", "Update_priv", "UPDATE"},
                  {"delete", "Delete_priv", "DELETE"},
                  {"create", "Create_priv", "CREATE"},
                  {"create", "Create_tmp_table_priv", "CREATE TEMPORARY TABLES", false},
                  {"drop", "Drop_priv", "DROP"},
                  {"alter", "Alter_priv", "ALTER"},
                  {"index", "Index_priv", "INDEX"},
                  {"references", "References_priv", "REFERENCES"},
                  {"lock", "Lock_tables_priv", "LOCK TABLES"},
                  {"trigger", "Trigger_priv", "TRIGGER"},
                  {"create_view", "Create_view_priv", "CREATE VIEW"},
                  {"show_view", "Show_view_priv", "SHOW VIEW"},
                  {"alter_routine", "Alter_routine_priv", "ALTER ROUTINE"},
                  {"create_routine", "Create_routine_priv", "CREATE ROUTINE"},
                  {"execute", "Execute_priv", "EXECUTE"},
                  {"event", "Event_priv", "EVENT"}};

/// Rows of mysql.db for one user and database: the keywords of a GRANT, by host and pattern.
using Grants = std::map<std::pair<std::string, std::string>, StringSet>;

Grants ReadGrants(const Server& server, const std::string& db, const std::string& user) {
  std::string columns = "Host, Db, Grant_priv";
  for (const auto& privilege : Privileges) columns += std::string(", ") + privilege.column;
  Grants grants;
  for (auto row = server.Query("SELECT " + columns + " FROM mysql.db WHERE " + server.IsDb(db) +
                               " AND User = " + server.Quote(user));
       !row->Eof(); row->Next()) {
    auto& keywords = grants[{row->AsString(0), row->AsString(1)}];
    for (const auto& privilege : Privileges)
      if (row->AsString(privilege.column) == "Y") keywords.insert(privilege.keywords);
    if (row->AsString("Grant_priv") == "Y") keywords.insert(GrantOption);
  }
  return grants;
}

StringSet HostsOf(const std::vector<Account>& accounts) {
  StringSet hosts;
  for (const auto& account : accounts) hosts.insert(account.host);
  return hosts;
}

/// Makes the user's rows for the database exactly these. Rows that are right already aren't touched, so a site goes on
/// working meanwhile.
void WriteGrants(const Server& server, const std::string& db, const std::string& user, Grants wanted) {
  const Grants now = ReadGrants(server, db, user);
  const StringSet accounts = now.empty() ? StringSet() : HostsOf(server.Accounts(user));
  bool direct = false;
  for (const auto& [key, keywords] : now) {
    if (const auto same = wanted.find(key); same != wanted.end() && same->second == keywords) {
      wanted.erase(same);
      continue;
    }
    const auto& [host, pattern] = key;
    if (keywords.empty() || !accounts.contains(host)) {
      server.Query("DELETE FROM mysql.db WHERE Host = " + server.Quote(host) + " AND Db = " + server.Quote(pattern) +
                   " AND User = " + server.Quote(user));
      direct = true;
      continue;
    }
    // The row goes with its last privilege, and a REVOKE without a row is an error.
    const std::string from = " ON " + Name(pattern) + ".* FROM " + server.Who(user, host);
    try {
      server.Query("REVOKE ALL PRIVILEGES" + from);
      if (keywords.contains(GrantOption)) server.Query("REVOKE GRANT OPTION" + from);
    } catch (const axo_db::Fail&) {  // an account that looks at a database may just have been dropped
      if (ReadGrants(server, db, user).contains(key)) throw;
    }
  }
  if (direct) server.Flush();

  for (const auto& [key, keywords] : wanted) {
    const auto& [host, pattern] = key;
    // A row that allows nothing keeps him among the database's users. No GRANT makes one.
    server.Query(keywords.empty() ? "INSERT INTO mysql.db (Host, Db, User) VALUES (" + server.Quote(host) + ", " +
                                        server.Quote(pattern) + ", " + server.Quote(user) + ")"
                                  : "GRANT " + str::Join(keywords, ", ") + " ON " + Name(pattern) + ".* TO " +
                                        server.Who(user, host));
  }
}

std::map<std::string, dbms::DbLimits> ReadLimits(const Server& server, const std::string& user) {
  std::map<std::string, dbms::DbLimits> limits;
  for (auto row = server.Query("SELECT Host, max_connections, max_user_connections, max_questions, max_updates"
                               " FROM mysql.user WHERE Host <> '' AND User = " +
                               server.Quote(user));
       !row->Eof(); row->Next())
    limits[row->AsString(0)] = {row->AsInt(1), row->AsInt(2), row->AsInt(3), row->AsInt(4)};
  return limits;
}

void WriteLimits(const Server& server, const std::string& user, const std::string& host, const dbms::DbLimits& limits) {
  server.Query((server.Since("10.2", "5.7.6") ? "ALTER USER " : "GRANT USAGE ON *.* TO ") + server.Who(user, host) +
               str::Format(" WITH MAX_CONNECTIONS_PER_HOUR %d MAX_USER_CONNECTIONS %d MAX_QUERIES_PER_HOUR %d"
                           " MAX_UPDATES_PER_HOUR %d",
                           limits.max_connections, limits.max_user_connections, limits.max_questions,
                           limits.max_updates));
}

/// The server knows a network only by its mask: "192.0.2.7/24" is 192.0.2.0/255.255.255.0 there.
std::string WithMask(const std::string& host) {
  const auto slash = host.find('/');
  const std::string bits = slash == std::string::npos ? "" : host.substr(slash + 1);
  in_addr network;
  if (bits.empty() || bits.size() > 2 || bits.find_first_not_of("0123456789") != std::string::npos ||
      str::Int(bits) > 32 || inet_pton(AF_INET, host.substr(0, slash).c_str(), &network) != 1)
    return host;
  const in_addr mask{htonl(static_cast<std::uint32_t>(~std::uint64_t{0} << (32 - str::Int(bits))))};
  network.s_addr &= mask.s_addr;
  const auto text = [](const in_addr& address) {
    char buffer[INET_ADDRSTRLEN];
    return std::string(inet_ntop(AF_INET, &address, buffer, sizeof buffer));
  };
  return text(network) + "/" + text(mask);
}

/// The hosts from which a user is to come, as the server writes them. `own` are ours.
StringSet Targets(const StringSet& own, bool remote, const StringSet& hosts) {
  StringSet targets = own;
  targets.insert(MainHost);
  if (!remote) return targets;
  for (const auto& host : hosts.empty() ? StringSet{"%"} : hosts) {
    const std::string lower = str::Lower(host);
    if (lower.empty() || lower.starts_with(DisabledPrefix)) throw axo_err::Value("addr_list", host);
    targets.insert(WithMask(lower));
  }
  return targets;
}

}  // namespace

std::function<void(Object&)> GiveTo(const Server& server, const std::string& db, const std::string& user) {
  StringSet rights;
  for (const auto& [place, keywords] : ReadGrants(server, db, user)) rights.insert(keywords.begin(), keywords.end());
  const bool writes = rights.contains("UPDATE") && rights.contains("EXECUTE");
  StringMap readable = !writes && rights.contains("SELECT") ? ViewTexts(server, db) : StringMap();
  std::erase_if(readable, [](const auto& view) { return view.second.find("`(") != std::string::npos; });  // a function
  return [=, nobody = dbms::TemporaryUserName()](Object& object) {
    const std::string& kind = object.kind;
    if (kind == "TRIGGER" || kind == "EVENT" ? rights.contains(kind)
                                             : writes || (kind == "VIEW" && readable.contains(object.name)))
      object.user = user;
    else if (!dbms::IsTemporaryUser(object.user))
      object.user = nobody;
    object.host = MainHost;
  };
}

StringSet UsersOf(const Server& server, const std::string& db) {
  StringSet users = Column(server.Query("SELECT User FROM mysql.db WHERE " + server.IsDb(db)));
  for (const auto& table : GrantTables)
    users.merge(Column(server.Query("SELECT User FROM mysql." + table + " WHERE Db = " + server.Quote(db))));
  std::erase_if(users, [](const auto& user) { return user.empty() || dbms::IsTemporaryUser(user); });
  return users;
}

void RevokeAll(const Server& server, const std::string& db, const std::string& user) {
  const StringSet losers = user.empty() ? UsersOf(server, db) : StringSet{user};
  const StringSet users =
      user.empty() ? Column(server.Query("SELECT User FROM mysql.db WHERE " + server.IsDb(db))) : StringSet{user};
  for (const auto& name : users) WriteGrants(server, db, name, {});

  // What a customer has granted on single tables and routines.
  const std::string rows =
      " WHERE Db = " + server.Quote(db) + (user.empty() ? "" : " AND User = " + server.Quote(user));
  bool direct = false;
  for (const auto& table : GrantTables) direct |= server.Query("DELETE FROM mysql." + table + rows)->Affected() != 0;
  if (direct) server.Flush();
  for (const auto& name : losers) server.Disconnect(name);
  server.Disconnect(user, db);
}

}  // namespace tvopriv_dbms_mysql

using namespace tvopriv_dbms_mysql;

namespace my_job {
namespace {

class jSetPermissions : public Job {
 public:
  jSetPermissions(const Server& server, std::string db, std::string user, const StringSet& keywords,
                  const StringSet& targets)
      : Job(server), db_(std::move(db)), user_(std::move(user)), before_(ReadGrants(server, db_, user_)) {
    for (const auto& [key, had] : before_) {
      if (!targets.contains(EnabledHost(key.first))) leaving_.insert(EnabledHost(key.first));
      loses_ |= !std::ranges::includes(keywords, had);
    }
    AllOrNothing([&] { Execute(keywords, targets); });
  }

  /// The hosts that no longer reach the database.
  const StringSet& leaving() const { return leaving_; }

 private:
  void Execute(const StringSet& keywords, const StringSet& targets) {
    AXO_DEBUG(logger, "Enter jSetPermissions::Excute ");
    const auto accounts = server_.Accounts(user_);
    const StringSet existing = HostsOf(accounts);
    const bool suspended = existing.contains(DisabledPrefix + MainHost) && !existing.contains(MainHost);
    const std::string prefix = suspended ? DisabledPrefix : "";

    Grants wanted;
    for (const auto& target : targets) {
      const std::string host = prefix + target;
      wanted[{host, Pattern(db_)}] = keywords;
      if (existing.contains(host)) continue;
      if (accounts.empty() || accounts[0].hash.empty()) throw axo_err::Error("dbms", "no_password", user_);
      AddAccount(host, accounts[0], suspended);
    }
    WriteGrants(server_, db_, user_, std::move(wanted));
  }

  /// With the password and the limits of the other one.
  void AddAccount(const std::string& host, const Account& other, bool suspended) {
    server_.Query("CREATE USER " + server_.Who(user_, host) + server_.IdentifiedAs(other) +
                  (suspended && server_.CanLock() ? " ACCOUNT LOCK" : ""));
    added_.push_back(host);
    const auto limits = ReadLimits(server_, user_)[other.host];
    if (limits.max_connections || limits.max_user_connections || limits.max_questions || limits.max_updates)
      WriteLimits(server_, user_, host, limits);
  }

  // Only now: a dropped account could not be brought back as it was.
  void onCommit() override {
    if ((leaving_.empty() && !loses_) || server_.IsAdministrator(user_)) return;
    server_.Disconnect(user_);
    const StringSet used = Column(server_.Query("SELECT Host FROM mysql.db WHERE User = " + server_.Quote(user_)));
    for (const auto& host : HostsOf(server_.Accounts(user_)))
      if (leaving_.contains(EnabledHost(host)) && !used.contains(host))
        server_.Query("DROP USER " + server_.Who(user_, host));
  }

  void onRollback() override {
    WriteGrants(server_, db_, user_, before_);
    for (const auto& host : added_) server_.Query("DROP USER " + server_.Who(user_, host));
  }

  std::string db_, user_;
  Grants before_;
  StringVector added_;
  StringSet leaving_;
  bool loses_ = false;  // a privilege that he had
};

class jEndGranting : public Job {
 public:
  jEndGranting(const Server& server, const StringSet& users) : Job(server) {
    for (const auto& user : users)
      if (!server_.IsAdministrator(user)) users_.insert(user);
  }

 private:
  void onCommit() override {
    StringSet losers;
    for (const auto& user : users_) {
      const std::string his = " AND User = " + server_.Quote(user);
      auto changed = server_.Query("UPDATE mysql.db SET Grant_priv = 'N' WHERE Grant_priv = 'Y'" + his)->Affected();
      for (const auto& [table, rights] : StringMap{{"tables_priv", "Table_priv"}, {"procs_priv", "Proc_priv"}})
        changed +=
            server_
                .Query("UPDATE mysql." + table + " SET " + rights + " = TRIM(BOTH ',' FROM REPLACE(CONCAT(',', " +
                       rights + ", ','), ',Grant,', ',')) WHERE FIND_IN_SET('Grant', " + rights + ")" + his)
                ->Affected();
      if (changed) losers.insert(user);
    }
    if (!losers.empty()) server_.Flush();
    for (const auto& user : losers) server_.Disconnect(user);
  }

  StringSet users_;
};

class jSetLimits : public Job {
 public:
  jSetLimits(const Server& server, std::string user, const dbms::DbLimits& limits)
      : Job(server), user_(std::move(user)), before_(ReadLimits(server, user_)) {
    AllOrNothing([&] {
      for (const auto& [host, unused] : before_) WriteLimits(server_, user_, host, limits);
    });
  }

 private:
  void onRollback() override {
    for (const auto& [host, limits] : before_) WriteLimits(server_, user_, host, limits);
  }

  std::string user_;
  std::map<std::string, dbms::DbLimits> before_;
};

}  // namespace
}  // namespace my_job

namespace dbms {

void MySQL::GetAllPermissions(StringSet& privileges) {
  for (const auto& privilege : Privileges) privileges.insert(privilege.name);
}

void MySQL::SetPermissions(const std::string& db, const std::string& user, const StringSet& privileges, bool remote,
                           const StringSet& hosts) const {
  if (user.empty()) throw axo_err::Value("username", "");
  StringSet keywords;
  for (const auto& privilege : Privileges)
    if (privileges.contains(privilege.name)) keywords.insert(privilege.keywords);
  // The panel comes by the socket, and a server that checks passwords refuses further accounts, which have but a hash.
  const bool by_socket = IsTemporaryUser(user) && params_.host == "localhost";
  const auto job = new my_job::jSetPermissions(server_, db, user, keywords,
                                               Targets(server_.OurHosts(), remote && !by_socket, hosts));
  // A customer's code must never come to run with the administrator's rights.
  if (!server_.IsAdministrator(user) && !IsTemporaryUser(user)) Adopt(db, user, job->leaving());
}

// An object whose definer is gone or about to go doesn't work.
void MySQL::Adopt(const std::string& db, const std::string& user, const StringSet& leaving) const {
  std::map<std::string, StringSet> hosts;  // of the definers
  const auto exists = [&](const Object& object) {
    if (!hosts.contains(object.user)) hosts[object.user] = HostsOf(server_.Accounts(object.user));
    const StringSet& his = hosts[object.user];
    return object.host.empty() || his.contains(object.host) || his.contains(DisabledPrefix + object.host);
  };
  server_.Query(ShortWait);
  const auto give = GiveTo(server_, db, user);
  Redefine(server_, db, [&](Object& object) {
    if (object.user == user && leaving.contains(object.host))
      object.host = MainHost;
    else if (IsTemporaryUser(object.user) || !exists(object))
      give(object);
  });
}

void MySQL::EndGranting(const StringSet& users) const {
  new my_job::jEndGranting(server_, users);
}

void MySQL::GetPermissions(const std::string& db, const std::string& user, StringSet& privileges, bool& remote,
                           StringSet& hosts) const {
  const Grants grants = ReadGrants(server_, db, user);
  remote = false;
  if (grants.empty()) return;
  for (const auto& privilege : Privileges)
    if (privilege.shown && grants.begin()->second.contains(privilege.keywords)) privileges.insert(privilege.name);
  for (const auto& [key, unused] : grants) {
    const std::string host = EnabledHost(key.first);
    if (host == MainHost || server_.OurHosts().contains(host)) continue;
    remote = true;
    if (host == "%") continue;
    if (host != key.first) AXO_DEBUG(logger, "Show disabled host '%s' as not disabled", key.first.c_str());
    hosts.insert(host);
  }
}

void MySQL::GetDatabaseUsers(const std::string& db, StringSet& users) const {
  StringSet all = Column(server_.Query("SELECT User FROM mysql.db WHERE " + server_.IsDb(db) + " AND User <> ''"));
  std::erase_if(all, IsTemporaryUser);  // one that makes or loads a dump
  users.merge(all);
}

void MySQL::GetAllDatabaseUsers(std::map<std::string, StringSet>& users) const {
  for (auto row = server_.Query("SELECT Db, User FROM mysql.db WHERE User <> ''"); !row->Eof(); row->Next())
    if (!IsTemporaryUser(row->AsString(1))) users[NameInPattern(row->AsString(0))].insert(row->AsString(1));
}

int MySQL::GetDbUsersCount(const std::string& user) {
  return server_.Query("SELECT COUNT(*) FROM mysql.db WHERE User = " + server_.Quote(user))->Int();
}

void MySQL::GetLimits(const std::string& user, DbLimits& limits) const {
  if (const auto all = ReadLimits(server_, user); !all.empty()) limits = all.begin()->second;
}

void MySQL::SetLimits(const std::string& user, const DbLimits& limits) const {
  new my_job::jSetLimits(server_, user, limits);
}

}  // namespace dbms
