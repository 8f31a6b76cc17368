#include <database/driver_tools.h>
#include <database/impostor.h>
#include <database/postgresql/hba.h>
#include <database/postgresql/postgresql.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/db/driver.h>

#include <algorithm>
#include <functional>

using namespace tvopriv_dbms_postgresql;
using tvopriv_dbms::Column;

namespace {

// Not pg_user: it leaves out a role that may not log in, as that of a suspended customer.
const std::string Owners = "SELECT datname, rolname FROM pg_database JOIN pg_roles ON pg_roles.oid = datdba";

/// An identifier. The server would cut a longer one, and so take it for another.
std::string Name(const std::string& name) {
  if (name.empty() || name.size() > 63) throw axo_err::Value("name", name);
  return axo_db::QuoteName(name);
}

/// What an owner has set for all who enter his database must not hold for us. Before version 15 all customers may make
/// functions in the database "postgres" too: one that fits our question better than the server's own would answer it,
/// with our rights. And his open transaction would keep us waiting for as long as he likes.
void GuardAgainstCustomers(axo_db::Connection& connection) {
  for (const std::string setting :
       {"statement_timeout = 0", "search_path = ''", "ROLE NONE", "default_transaction_read_only = off"})
    connection.Query("SET " + setting);
  // Older servers don't have these.
  connection.Query(
      "SELECT set_config(name, CASE name WHEN 'lock_timeout' THEN '10s' ELSE '0' END, false) FROM pg_settings"
      " WHERE name IN ('lock_timeout', 'idle_session_timeout', 'idle_in_transaction_session_timeout')");
}

void CheckPassword(const std::string& user, const std::string& password) {
  tvopriv_dbms::CheckLogin(user, password);
  if (password.size() == 35 && password.starts_with("md5") &&
      password.find_first_not_of("0123456789abcdef", 3) == std::string::npos)
    AXO_LOG(tvopriv_dbms::logger, WARNING,
            "The password of '%s' is an md5 hash: he can't log in where pg_hba.conf asks for scram-sha-256",
            user.c_str());
}

/// Whether it is the hash, as of RFC 5803, of that password.
bool IsScramOf(const std::string& password, std::string hash) {
  using axo_hash::Hmac, axo_hash::htSha256;
  str::GetWord(hash, '$');
  const auto rounds = str::Int64(str::GetWord(hash, ':'));
  if (rounds > 100'000) return true;  // a customer may have chosen them, to keep us busy
  const std::string salt = str::base64::Decode(str::GetWord(hash, '$'));
  std::string last = Hmac(htSha256, password, salt + std::string("\0\0\0\1", 4)), salted = last;
  for (auto round = rounds; round > 1; --round) {
    last = Hmac(htSha256, password, last);
    std::ranges::transform(salted, last, salted.begin(), std::bit_xor<char>());
  }
  const std::string key = axo_hash::Hash(htSha256).Update(Hmac(htSha256, salted, "Client Key"));
  return str::GetWord(hash, ':') == str::base64::Encode(key);
}

}  // namespace

class dbms::PostgreSQL::Server {
 public:
  Server(std::shared_ptr<axo_db::Connection> connection, axo_db::ConnectionParams params, bool local)
      : connection_(std::move(connection)), params_(std::move(params)), local_(local) {}

  axo_db::QueryPtr Query(const std::string& sql) const { return connection_->Query(sql); }
  std::string Quote(const std::string& value) const { return connection_->EscapeValue(value); }
  /// For work at the end of a request, in which the server may have been restarted.
  void Revive() {
    if (connection_->IsAlive()) return;
    connection_ = tvopriv_dbms::Reach(params_);
    GuardAgainstCustomers(*connection_);
  }
  /// A second connection, for what can only be done inside a database.
  std::shared_ptr<axo_db::Connection> Enter(const std::string& db) const {
    auto params = params_;
    params.db = db;
    const auto connection = tvopriv_dbms::Reach(params);
    GuardAgainstCustomers(*connection);
    return connection;
  }

  bool IsAdministrator(const std::string& user) const {
    return user == "postgres" || user == params_.user ||
           Query("SELECT rolsuper FROM pg_roles WHERE rolname = " + Quote(user))->Int();
  }
  /// Empty for an unknown database.
  std::string OwnerOf(const std::string& db) const {
    const auto row = Query(Owners + " WHERE datname = " + Quote(db));
    return row->Eof() ? "" : row->AsString(1);
  }
  StringSet DatabasesOf(const std::string& user) const {
    return Column(Query(Owners + " WHERE rolname = " + Quote(user)));
  }

  /// Ends all connections to a database ("datname") or of a user ("usename").
  void Disconnect(const std::string& column, const std::string& name) const {
    const std::string pid = Query(
                                "SELECT attname FROM pg_attribute WHERE attrelid = 'pg_stat_activity'::regclass"
                                " AND attname IN ('pid', 'procpid')")
                                ->Str();
    if (!pid.empty())
      Query("SELECT pg_terminate_backend(" + pid + ") FROM pg_stat_activity WHERE " + column + " = " + Quote(name));
  }
  /// For a change of databases and accounts themselves. A customer's open transaction that has changed his own would
  /// hold it up, and he would stay.
  void Insist(const std::string& sql) const {
    try {
      Query(sql);
    } catch (const axo_db::Fail&) {
      Query(
          "SELECT pg_terminate_backend(pid) FROM pg_locks WHERE mode = 'RowExclusiveLock' AND relation IN"
          " ('pg_database'::regclass, 'pg_authid'::regclass, 'pg_auth_members'::regclass) AND pid IN"
          " (SELECT a.pid FROM pg_stat_activity a JOIN pg_roles ON rolname = usename WHERE NOT rolsuper)");
      Query(sql);
    }
  }
  /// Ends log-ins that have begun: a password counts that was right then, and they can last a minute. Nobody is named
  /// in them yet.
  void EndLogins() const {
    if (Query("SHOW server_version_num")->Int() < 90200) return;  // those don't tell
    Query(
        "SELECT pg_terminate_backend(pid) FROM pg_locks WHERE locktype = 'virtualxid' AND pid NOT IN"
        " (SELECT pid FROM pg_stat_activity WHERE state IS DISTINCT FROM 'starting')");
  }
  void DropDatabase(const std::string& db) const {
    // An owner can declare his database a template, which can't be dropped.
    Insist("UPDATE pg_database SET datallowconn = 'false', datistemplate = 'false' WHERE datname = " + Quote(db));
    Disconnect("datname", db);
    Query("DROP DATABASE IF EXISTS " + Name(db));
  }

  /// Takes from others than their owners what they may do with databases, where `goes` says so; without CONNECT no
  /// right in there is of use. Also ends that one user acts as the other, which both could arrange before version 15.
  void Revoke(const std::function<bool(const std::string& db, const std::string& user)>& goes) const {
    for (auto row =
             Query("SELECT datname, COALESCE(rolname, '') FROM pg_database CROSS JOIN"
                   " aclexplode(COALESCE(datacl, acldefault('d', datdba))) LEFT JOIN pg_roles ON pg_roles.oid = grantee"
                   " WHERE grantee <> datdba GROUP BY 1, 2");
         !row->Eof(); row->Next()) {
      const std::string db = row->AsString(0), user = row->AsString(1);
      if (goes(db, user))
        Insist("REVOKE ALL ON DATABASE " + Name(db) + " FROM " + (user.empty() ? "PUBLIC" : Name(user)) + " CASCADE");
    }
  }
  void EndMemberships(const std::string& user) const {
    for (auto row = Query("SELECT a.rolname, b.rolname FROM pg_auth_members JOIN pg_roles a ON a.oid = roleid"
                          " JOIN pg_roles b ON b.oid = member WHERE " +
                          Quote(user) + " IN (a.rolname, b.rolname)");
         !row->Eof(); row->Next())
      Insist("REVOKE " + Name(row->AsString(0)) + " FROM " + Name(row->AsString(1)));
  }

  bool local() const { return local_; }
  std::string HbaFile() const { return GetHbaConfFile(Query("SHOW hba_file")->Str()); }
  /// At once: the next step of the request may need to log in.
  void Reload() const { Query("SELECT pg_reload_conf()"); }

 private:
  std::shared_ptr<axo_db::Connection> connection_;
  axo_db::ConnectionParams params_;
  bool local_;
};

namespace pg_job {
namespace {

using Server = dbms::PostgreSQL::Server;

class Job : public tvopriv_dbms::ServerJob {
 protected:
  explicit Job(Server server) : server_(std::move(server)) {}
  Server server_;
};

/// A change of pg_hba.conf, if the server is on this machine. `edit` answers whether it made one.
class jEditHba : public Job {
 public:
  jEditHba(Server server, const std::function<bool(const std::string& file)>& edit) : Job(std::move(server)) {
    changed_ = server_.local() && edit(server_.HbaFile());
    if (changed_) server_.Reload();
  }

 private:
  // The edit is a newer job than this one, so the old lines are back by now.
  void onRollback() override {
    if (!changed_) return;
    server_.Revive();
    server_.Reload();
  }

  bool changed_ = false;
};

void SetRemoteAccess(const Server& server, const std::string& db, const std::string& user, bool remote,
                     const StringSet& addresses) {
  new jEditHba(server, [&](const std::string& file) { return SetHbaRemoteAccess(file, db, user, remote, addresses); });
}

class jCreateDatabase : public Job {
 public:
  /// It sorts as the `former` one did, if there is any.
  jCreateDatabase(Server server, std::string name, const std::string& encoding, const std::string& former)
      : Job(std::move(server)), name_(std::move(name)) {
    std::string sql = "CREATE DATABASE " + Name(name_);
    if (!encoding.empty()) sql += " WITH ENCODING = " + server_.Quote(encoding) + " TEMPLATE = template0";
    const auto locale = server_.Query("SELECT datcollate, datctype FROM pg_database WHERE datname = " +
                                      server_.Quote(encoding.empty() ? "" : former));
    // The server's own goes with no other encoding.
    const auto upper = str::Upper(encoding);
    if (!locale->Eof())
      sql += " LC_COLLATE " + server_.Quote(locale->AsString(0)) + " LC_CTYPE " + server_.Quote(locale->AsString(1));
    else if (!upper.empty() && upper != "UTF8" && upper != "SQL_ASCII")
      sql += " LC_COLLATE 'C' LC_CTYPE 'C'";
    server_.Query(sql);
    // Otherwise every other customer can connect, read the code of functions, and run them with their owner's rights.
    server_.Query("REVOKE CONNECT ON DATABASE " + Name(name_) + " FROM PUBLIC");
  }

 private:
  void onRollback() override { server_.DropDatabase(name_); }

  std::string name_;
};

/// Those that only an administrator may install, such as PostGIS: a dump counts on them.
void CopyExtensions(const Server& server, const std::string& from, const std::string& to) {
  const auto inside = server.Enter(to);
  for (const auto& name : Column(server.Enter(from)->Query(
           "SELECT extname FROM pg_extension JOIN pg_roles r ON r.oid = extowner JOIN pg_namespace n ON n.oid ="
           " extnamespace WHERE rolsuper AND nspname = 'public'"))) {
    try {
      inside->Query("CREATE EXTENSION IF NOT EXISTS " + Name(name) + " SCHEMA public CASCADE");
    } catch (const axo_db::Fail& error) {  // its package may be gone, and the dump do without it
      AXO_LOG(tvopriv_dbms::logger, WARNING, "'%s' gets no extension '%s': %s", to.c_str(), name.c_str(), error.what());
    }
  }
  // Dumps add their own rows to this one.
  if (!inside->Query("SELECT 1 FROM pg_class WHERE relname = 'spatial_ref_sys'")->Eof())
    inside->Query("GRANT INSERT ON public.spatial_ref_sys TO PUBLIC");
}

class jRenameDatabase : public Job {
 public:
  jRenameDatabase(Server server, std::string from, std::string to)
      : Job(std::move(server)), from_(std::move(from)), to_(std::move(to)) {
    Execute(from_, to_);
  }

 private:
  void onRollback() override { Execute(to_, from_); }

  void Execute(const std::string& from, const std::string& to) const {
    // A site may connect again just before the statement locks the database.
    for (int attempts = 3;;) {
      server_.Disconnect("datname", from);
      try {
        server_.Query("ALTER DATABASE " + Name(from) + " RENAME TO " + Name(to));
        return;
      } catch (const axo_db::Fail&) {
        if (--attempts == 0 ||
            server_.Query("SELECT 1 FROM pg_stat_activity WHERE datname = " + server_.Quote(from))->Eof())
          throw;
      }
    }
  }

  std::string from_, to_;
};

/// What ALTER DATABASE has set, as the search_path without which a site may not find its tables, and who was let in. No
/// dump holds it.
class jPassSettings : public Job {
 public:
  jPassSettings(Server server, std::string from, std::string to)
      : Job(std::move(server)), from_(std::move(from)), to_(std::move(to)) {}

 private:
  void onCommit() override {
    const auto oid = [this](const std::string& db) {
      return "(SELECT oid FROM pg_database WHERE datname = " + server_.Quote(db) + ")";
    };
    server_.Query("UPDATE pg_db_role_setting SET setdatabase = " + oid(to_) + " WHERE setdatabase = " + oid(from_) +
                  " AND setrole NOT IN (SELECT setrole FROM pg_db_role_setting WHERE setdatabase = " + oid(to_) + ")");
    for (auto row = server_.Query("SELECT privilege_type, rolname FROM pg_database CROSS JOIN aclexplode(datacl)"
                                  " JOIN pg_roles ON pg_roles.oid = grantee WHERE grantee <> datdba AND datname = " +
                                  server_.Quote(from_));
         !row->Eof(); row->Next())
      server_.Query("GRANT " + row->AsString(0) + " ON DATABASE " + Name(to_) + " TO " + Name(row->AsString(1)));
  }

  std::string from_, to_;
};

class jDropDatabase : public Job {
 public:
  jDropDatabase(Server server, std::string name) : Job(std::move(server)), name_(std::move(name)) {}

 private:
  void onCommit() override { server_.DropDatabase(name_); }

  std::string name_;
};

class jCreateUser : public Job {
 public:
  jCreateUser(Server server, const std::string& name, const std::string& password)
      : Job(std::move(server)), name_(Name(name)) {
    // All customers share the server's connections, and a program that forgets to close them would take every one.
    const std::string most = str::Str(server_.Query("SHOW max_connections")->Int() * 3 / 5);
    server_.Query("CREATE USER " + name_ + " WITH CONNECTION LIMIT " + most + " PASSWORD " + server_.Quote(password));
  }

 private:
  void onRollback() override { server_.Query("DROP USER " + name_); }

  std::string name_;
};

class jRenameUser : public Job {
 public:
  jRenameUser(Server server, const std::string& from, const std::string& to, std::string hash)
      : Job(std::move(server)), from_(Name(from)), to_(Name(to)), hash_(std::move(hash)) {
    server_.Query("ALTER USER " + from_ + " RENAME TO " + to_);
  }

 private:
  void onRollback() override {
    server_.Query("ALTER USER " + to_ + " RENAME TO " + from_);
    // Such a hash holds the name, so the server has cleared it.
    if (hash_.starts_with("md5")) server_.Query("ALTER USER " + from_ + " WITH PASSWORD " + server_.Quote(hash_));
  }

  std::string from_, to_, hash_;
};

class jDropUser : public Job {
 public:
  jDropUser(Server server, std::string db, std::string user, bool keep_role)
      : Job(std::move(server)), db_(std::move(db)), user_(std::move(user)), keep_role_(keep_role) {}

 private:
  void onCommit() override {
    server_.Revive();
    SetRemoteAccess(server_, db_, user_, false, {});
    if (server_.IsAdministrator(user_)) return;
    server_.Disconnect("usename", user_);
    if (keep_role_ || !server_.DatabasesOf(user_).empty()) return;
    const std::string drop = "DROP USER IF EXISTS " + Name(user_);
    try {
      server_.Query(drop);
    } catch (const axo_db::Fail&) {
      LeaveOthersDatabases();
      server_.Query(drop);
    }
  }

  /// What he has made there stays, as theirs; what they have let him do goes.
  void LeaveOthersDatabases() const {
    for (auto row = server_.Query("SELECT datname, MAX(CASE deptype WHEN 'o' THEN 1 ELSE 0 END) FROM pg_shdepend"
                                  " JOIN pg_database d ON d.oid ="
                                  " CASE WHEN classid = 'pg_database'::regclass THEN objid ELSE dbid END"
                                  " JOIN pg_roles r ON r.oid = refobjid"
                                  " WHERE refclassid = 'pg_authid'::regclass AND rolname = " +
                                  server_.Quote(user_) + " GROUP BY datname");
         !row->Eof(); row->Next()) {
      const std::string db = row->AsString(0), owner = server_.OwnerOf(db);
      const auto inside = server_.Enter(db);
      if (row->AsInt(1) && db != "postgres" && db != "template1") {  // these used to be open to everybody
        if (server_.IsAdministrator(owner)) continue;
        // These run with their owner's rights: whoever may use them would have his.
        const std::string role = "(SELECT oid FROM pg_roles WHERE rolname = " + server_.Quote(user_) + ")";
        const auto risky = inside->Query("SELECT 1 FROM pg_proc WHERE prosecdef AND proowner = " + role +
                                         " UNION ALL SELECT 1 FROM pg_class WHERE relhasrules AND relowner = " + role);
        if (!risky->Eof()) continue;
        inside->Query("REASSIGN OWNED BY " + Name(user_) + " TO " + Name(owner));
      }
      inside->Query("DROP OWNED BY " + Name(user_));
    }
  }

  std::string db_, user_;
  bool keep_role_;
};

class jUserState : public Job {
 public:
  jUserState(Server server, const std::string& db, std::string user, bool enable)
      : Job(std::move(server)), db_(Name(db)), user_(std::move(user)), enable_(enable) {}

 private:
  void onCommit() override {
    if (server_.IsAdministrator(user_)) return;
    // An owner who can still log in elsewhere just grants himself the right to connect again.
    server_.Insist("ALTER USER " + Name(user_) + (enable_ ? " LOGIN" : " NOLOGIN"));
    if (enable_) {
      server_.Insist("GRANT CONNECT ON DATABASE " + db_ + " TO " + Name(user_));
    } else {
      server_.Insist("REVOKE CONNECT ON DATABASE " + db_ + " FROM PUBLIC, " + Name(user_));
      server_.Disconnect("usename", user_);
    }
  }

  std::string db_, user_;
  bool enable_;
};

class jSetPassword : public Job {
 public:
  jSetPassword(Server server, const std::string& user, const std::string& password)
      : Job(std::move(server)),
        user_(user),
        sql_("ALTER USER " + Name(user) + " WITH PASSWORD " + server_.Quote(password)) {}

 private:
  void onCommit() override {
    server_.Insist(sql_);
    if (server_.IsAdministrator(user_)) return;
    server_.EndLogins();
    server_.Disconnect("usename", user_);
  }

  std::string user_, sql_;
};

/// Where he may come from counts only at a log-in.
class jDisconnect : public Job {
 public:
  jDisconnect(Server server, std::string user) : Job(std::move(server)), user_(std::move(user)) {}

 private:
  void onCommit() override {
    server_.Revive();
    if (!server_.IsAdministrator(user_)) server_.Disconnect("usename", user_);
  }

  std::string user_;
};

class jReleaseUser : public Job {
 public:
  jReleaseUser(Server server, std::string user, StringSet databases)
      : Job(std::move(server)), user_(std::move(user)), databases_(std::move(databases)) {}

 private:
  void onCommit() override {
    server_.Revoke(
        [this](const std::string& db, const std::string& user) { return user == user_ && !databases_.contains(db); });
    server_.EndMemberships(user_);
    server_.Disconnect("usename", user_);
  }

  std::string user_;
  StringSet databases_;
};

class jCloseDatabase : public Job {
 public:
  jCloseDatabase(Server server, std::string name) : Job(std::move(server)), name_(std::move(name)) {}

 private:
  void onCommit() override {
    server_.Revoke([this](const std::string& db, const std::string&) { return db == name_; });
    server_.Disconnect("datname", name_);
  }

  std::string name_;
};

/// Hands a database over, with what its owner has in it.
class jSetPermissions : public Job {
 public:
  jSetPermissions(Server server, std::string db, std::string earlier, std::string user)
      : Job(std::move(server)), db_(std::move(db)), earlier_(std::move(earlier)), user_(std::move(user)) {
    Execute(earlier_, user_);
  }

 private:
  void onRollback() override {
    server_.Revive();
    Execute(user_, earlier_);
  }

  void Execute(const std::string& from, const std::string& to) const {
    const std::string hand_over = "ALTER DATABASE " + Name(db_) + " OWNER TO " + Name(to);
    // What is the administrator's stays his. Nothing becomes his: a customer's function would run with his rights.
    if (from.empty() || server_.IsAdministrator(from) || server_.IsAdministrator(to)) {
      server_.Query(hand_over);
      if (dbms::IsTemporaryUser(from)) server_.Enter(db_)->Query("DROP OWNED BY " + Name(from));
      return;
    }
    // REASSIGN also takes all his other databases along. They go back in the same transaction, so nobody sees it.
    const auto inside = server_.Enter(db_);
    inside->Begin();
    inside->Query("REASSIGN OWNED BY " + Name(from) + " TO " + Name(to));
    for (const auto& other : server_.DatabasesOf(from))
      if (other != db_) inside->Query("ALTER DATABASE " + Name(other) + " OWNER TO " + Name(from));
    inside->Query(hand_over);
    // Default privileges that a dump has set would keep the role from being dropped.
    if (dbms::IsTemporaryUser(from)) inside->Query("DROP OWNED BY " + Name(from));
    inside->Commit();
  }

  std::string db_, earlier_, user_;
};

}  // namespace
}  // namespace pg_job

namespace dbms {

PostgreSQL::PostgreSQL(const axo_db::ConnectionParams& params) : Interface(params) {
  GuardAgainstCustomers(*connection_);
}

PostgreSQL::Server PostgreSQL::server() const {
  return {connection_, params_, IsLocal()};
}

void PostgreSQL::GetDatabases(StringSet& names) const {
  for (const auto& name : Column(connection_->Query("SELECT datname FROM pg_database")))
    if (name != "template0" && name != "template1" && !DbNameInvalid(name)) names.insert(name);
}

void PostgreSQL::CreateDatabase(const std::string& name, const std::string& charset) const {
  const std::string former = renamed_[name];
  new pg_job::jCreateDatabase(server(), name, charset, former);
  if (!former.empty()) pg_job::CopyExtensions(server(), former, name);
}

void PostgreSQL::RenameDatabase(const std::string& from, const std::string& to) const {
  new pg_job::jRenameDatabase(server(), from, to);
  renamed_[from] = to;
  new pg_job::jEditHba(server(), [&](const std::string& file) { return RenameHbaDatabase(file, from, to); });
}

void PostgreSQL::PassGrants(const std::string& from, const std::string& to, const StringSet& own) const {
  new pg_job::jPassSettings(server(), from, to);
  // Also from where others come. The owner's accounts have their lines already.
  for (const auto& user : own) pg_job::SetRemoteAccess(server(), from, user, false, {});
  new pg_job::jEditHba(server(), [&](const std::string& file) { return RenameHbaDatabase(file, from, to); });
}

void PostgreSQL::DropDatabaseAndUsers(const std::string& name, const StringSet& own) const {
  const std::string owner = server().OwnerOf(name);
  // The database first: only then does its owner own nothing.
  new pg_job::jDropDatabase(server(), name);
  for (const auto& user : owner.empty() ? own : StringSet{owner})
    if (user != params_.user) new pg_job::jDropUser(server(), name, user, !own.contains(user));
}

void PostgreSQL::CreateUser(const std::string& name, const std::string& password, bool) const {
  CheckPassword(name, password);
  new pg_job::jCreateUser(server(), name, password);
}

void PostgreSQL::RenameUser(const std::string& from, const std::string& to) const {
  if (server().IsAdministrator(from)) throw axo_err::Value("username", from);
  new pg_job::jRenameUser(server(), from, to, GetPasswordHash(from));
  new pg_job::jEditHba(server(), [&](const std::string& file) { return RenameHbaRemoteAccess(file, from, to); });
}

void PostgreSQL::DropUser(const std::string& db, const std::string& user) const {
  new pg_job::jDropUser(server(), db, user, false);
}

void PostgreSQL::RevokeUser(const std::string& db, const std::string& user) const {
  new pg_job::jDropUser(server(), db, user, true);
}

void PostgreSQL::ReleaseUser(const std::string& user, const StringSet& databases) const {
  if (server().IsAdministrator(user)) throw axo_err::Value("username", user);
  // Here a role that is made anew gets nothing of an earlier one.
  if (UserExists(user)) new pg_job::jReleaseUser(server(), user, databases);
}

void PostgreSQL::CloseDatabase(const std::string& db, const StringSet&, const StringSet&, const std::string&) const {
  new pg_job::jCloseDatabase(server(), db);
}

void PostgreSQL::EnableUser(const std::string& db, const std::string& user) const {
  new pg_job::jUserState(server(), db, user, true);
}

void PostgreSQL::DisableUser(const std::string& db, const std::string& user) const {
  new pg_job::jUserState(server(), db, user, false);
}

void PostgreSQL::SetPassword(const std::string& user, const std::string& password, bool) const {
  CheckPassword(user, password);
  new pg_job::jSetPassword(server(), user, password);
}

void PostgreSQL::SetPermissions(const std::string& db, const std::string& user, const StringSet&, bool remote,
                                const StringSet& hosts) const {
  const Server link = server();
  const std::string earlier = link.OwnerOf(db);
  if (earlier != user) {
    const bool from_customer = !earlier.empty() && !link.IsAdministrator(earlier);
    if (from_customer && link.IsAdministrator(user)) {
      if (IsTemporaryUser(earlier)) return;  // restored without a user: it stays that role's
      throw axo_err::Value("username", user);
    }
    new pg_job::jSetPermissions(link, db, earlier, user);
    if (from_customer) DropUser(db, earlier);
  }
  StringSet privileges, before, now;
  bool was_remote;
  GetPermissions(db, user, privileges, was_remote, before);
  pg_job::SetRemoteAccess(link, db, user, remote, hosts);
  GetPermissions(db, user, privileges, was_remote, now);
  if (!std::ranges::includes(now, before)) new pg_job::jDisconnect(link, user);
}

void PostgreSQL::GetPermissions(const std::string& db, const std::string& user, StringSet& privileges, bool& remote,
                                StringSet& hosts) const {
  privileges.insert(
      {"select", "insert", "update", "delete", "create", "drop", "alter", "index", "grant", "references"});
  if (const Server link = server(); link.local()) GetHbaRemoteAccess(link.HbaFile(), db, user, remote, hosts);
}

std::string PostgreSQL::GetPasswordHash(const std::string& user) const {
  return connection_->Query("SELECT rolpassword FROM pg_authid WHERE rolname = ?", user)->Str();
}

bool PostgreSQL::HasPassword(const std::string& user, const std::string& password) {
  const std::string hash = GetPasswordHash(user);
  if (hash.starts_with("md5"))
    return hash == "md5" + str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(password + user));
  return !hash.starts_with("SCRAM-SHA-256$") || IsScramOf(password, hash);
}

std::string PostgreSQL::GetServerVer() const {
  try {
    return connection_->Query("SELECT version()")->Str();
  } catch (const axo_err::Error&) {
    return "";
  }
}

void PostgreSQL::GetCharsets(StringSet& names) const {
  names.insert({"EUC_CN",  "EUC_JP",  "EUC_KR", "EUC_TW",        "ISO_8859_5", "ISO_8859_6", "ISO_8859_7", "ISO_8859_8",
                "LATIN1",  "LATIN2",  "LATIN3", "LATIN4",        "LATIN5",     "LATIN6",     "LATIN7",     "LATIN8",
                "LATIN9",  "LATIN10", "WIN866", "WIN874",        "WIN1250",    "WIN1251",    "WIN1252",    "WIN1256",
                "WIN1258", "KOI8",    "UTF8",   "MULE_INTERNAL", "SQL_ASCII"});
}

std::string PostgreSQL::GetCharset(const std::string& db) const {
  return connection_->Query("SELECT pg_encoding_to_char(encoding) FROM pg_database WHERE datname = ?", db)->Str();
}

double PostgreSQL::GetDatabaseSize(const std::string& db) const {
  return connection_->Query("SELECT pg_database_size(?)", db)->AsDouble(0) / 1024 / 1024;
}

// A site that empties a table and fills it anew has it locked until that is done. To a dump that begins before, and
// waits for the lock, the table stays empty. Busy sites always have one locked or another, so each is awaited by
// itself.
void PostgreSQL::AwaitTables(const std::string& db, const std::string& owner) const {
  const auto inside = server().Enter(db);
  const tvopriv_dbms::LockPatience patience(owner);
  for (auto row = inside->Query(
           "SELECT DISTINCT c.oid, c.oid::regclass::text FROM pg_locks JOIN pg_class c ON c.oid = relation WHERE mode ="
           " 'AccessExclusiveLock' AND relkind = 'r' AND relpersistence <> 't' AND database ="
           " (SELECT oid FROM pg_database WHERE datname = current_database())");
       !row->Eof(); row->Next()) {
    inside->Query("SELECT set_config(name, '" + patience.Seconds() +
                  "s', false) FROM pg_settings WHERE name IN ('lock_timeout', 'statement_timeout')");
    inside->Begin();
    try {
      inside->Query("LOCK TABLE " + row->AsString(1) + " IN ACCESS SHARE MODE");
    } catch (const axo_db::Fail&) {  // it may be gone by now
      if (!inside->Query("SELECT 1 FROM pg_class WHERE oid = " + row->AsString(0))->Eof())
        throw tvopriv_dbms::ClientFailure("dump_error", "A table is locked");
    }
    inside->Rollback();
  }
}

int PostgreSQL::CountTables(const std::string& db) const {
  return server()
      .Enter(db)
      ->Query(
          "SELECT COUNT(*) FROM pg_class JOIN pg_namespace n ON n.oid = relnamespace WHERE relkind IN ('r', 'p', 'v',"
          " 'm', 'f') AND nspname NOT IN ('pg_catalog', 'pg_toast', 'information_schema')")
      ->AsInt(0);
}

void PostgreSQL::GetDatabaseUsers(const std::string& db, StringSet& users) const {
  if (const auto row = connection_->Query(Owners + " WHERE datname = ?", db); !row->Eof())
    users.insert(row->AsString(1));
}

void PostgreSQL::GetAllDatabaseUsers(std::map<std::string, StringSet>& users) const {
  for (auto row = connection_->Query(Owners); !row->Eof(); row->Next())
    users[row->AsString(0)].insert(row->AsString(1));
}

bool PostgreSQL::DatabaseExists(const std::string& name) const {
  return !connection_->Query("SELECT 1 FROM pg_database WHERE datname = ?", name)->Eof();
}

bool PostgreSQL::UserExists(const std::string& name) const {
  return !connection_->Query("SELECT 1 FROM pg_roles WHERE rolname = ?", name)->Eof();
}

bool PostgreSQL::IsAdministrator(const std::string& user) const {
  return server().IsAdministrator(user) ||
         !connection_->Query("SELECT 1 FROM pg_roles WHERE rolname = ? AND (rolcreaterole OR rolreplication)", user)
              ->Eof();
}

}  // namespace dbms
