#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <libaxo/db/connection.h>

#include <map>
#include <memory>
#include <string>

/// How the database pages reach a database server, whatever its kind.
namespace dbms {

/// Of the databases and accounts of Debian's webmail and phpMyAdmin: see spare_databases in etc/features/common.sh.
bool IsForPackages(const std::string& name);
/// Such a name, "test", "mysql", "postgres", "test_..." and names of the server's own files, in any case.
bool DbNameInvalid(const std::string& name);
/// Whether a server's host, with or without a port, is this machine. The name localhost with a port is not.
bool IsLocalHost(const std::string& host);

/// A failure of type "dbms" that is marked to be reported.
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object);
  Fail(const std::string& object, const std::string& value);
};

/// What one account may use; 0 is no limit.
struct DbLimits {
  int max_connections = 0;       // in an hour
  int max_user_connections = 0;  // at the same time
  int max_questions = 0;         // in an hour
  int max_updates = 0;           // in an hour
};

struct SrvParamDesc {
  std::string value;
  std::string default_value;
  std::string description;
};
using SrvParams = std::map<std::string, SrvParamDesc>;

struct RestoreParams {
  /// Opens the dump: a regular file with one name, in the owner's home. Throws Missed("restore_FIELD") for an empty
  /// field, Value("restore_filename") and "bad_path_link".
  void Validate();

  std::string dbuser;  // the dump runs with this account's rights: see TemporaryUserName
  std::string dbpass;
  std::string dbname;
  std::string filename;
  std::string owner;  // of the database; the client program runs as him
  axo_file::safe::File file;
};

/// A name for the account that makes or loads a dump and is dropped afterwards. What the dump made in that account's
/// name goes over to the next user who gets rights on the database.
std::string TemporaryUserName();
bool IsTemporaryUser(const std::string& name);
/// For such an account. Servers that check passwords want signs of every kind.
std::string TemporaryPassword();

/// One server, over one connection, for one thread.
///
/// Who loses an account, a password or a right loses the connections that could still use it.
///
/// Changes are jobs of the thread's transaction, which keep the connection open after the driver has gone. Most are
/// made at once and undone by a rollback; one that fails leaves nothing behind. Those marked "at commit" are only
/// recorded, and their failure is only logged.
///
/// A driver doesn't know whose an account is. On MySQL somebody may have given a stranger rights in SQL, so being among
/// GetDatabaseUsers proves nothing: with the account of a stranger call nothing but RevokeUser.
///
/// Sets and maps that are filled are not cleared first.
class Interface {
 public:
  /// Connects, or throws what the database layer throws.
  explicit Interface(const axo_db::ConnectionParams& params);
  virtual ~Interface();
  Interface(const Interface&) = delete;
  Interface& operator=(const Interface&) = delete;

  /// As they were given, but with "127.0.0.1:PORT" for "0.0.0.0:PORT".
  virtual axo_db::ConnectionParams ConnParams() const { return params_; }

  /// Without the server's own and the reserved ones.
  virtual void GetDatabases(StringSet& names) const = 0;
  /// An empty character set is the server's default.
  virtual void CreateDatabase(const std::string& name, const std::string& charset) const = 0;
  /// With all that is in it, and its users' rights.
  virtual void RenameDatabase(const std::string& from, const std::string& to) const = 0;
  /// For one that was killed when the tables had moved: these and the rights go back. The triggers are yet to be added,
  /// and the new database to be dropped.
  virtual void TakeBackRenaming(const std::string& /*from*/, const std::string& /*to*/) const {}
  /// What a kill in the middle of that would lose: on MySQL the triggers, as texts for AddTriggers.
  virtual StringVector GetTriggers(const std::string&) const { return {}; }
  /// Those that the database has stay as they are.
  virtual void AddTriggers(const std::string&, const StringVector&) const {}
  /// At commit: what RenameDatabase has taken along, and no dump holds, goes to the one in its place. On MySQL that is
  /// the collation, rights on single tables and routines, and those of all but its `own` users on the whole; on
  /// PostgreSQL the settings.
  virtual void PassGrants(const std::string& from, const std::string& to, const StringSet& own) const = 0;
  /// At commit, before a DropUser that is to find no rights on other databases. PostgreSQL's does it by itself.
  virtual void RevokeElsewhere(const std::string&, const std::string&) const {}
  /// At commit, with DropUser for each of its users but administrators.
  virtual void DropDatabase(const std::string& name) const;
  /// At commit, with DropUser for those of its users who are in `own`, and RevokeUser for the others.
  virtual void DropDatabaseAndUsers(const std::string& name, const StringSet& own) const = 0;

  /// `hashed`: the password is what GetPasswordHash or GetStringHash gave. An empty name or password is a bad value.
  virtual void CreateUser(const std::string& name, const std::string& password, bool hashed) const = 0;
  virtual void RenameUser(const std::string& from, const std::string& to) const = 0;
  /// At commit: takes his rights on the database, and deletes him if it was his last. The administrator stays.
  virtual void DropUser(const std::string& db, const std::string& user) const = 0;
  /// At commit: takes his rights on the database, and leaves the account as it is.
  virtual void RevokeUser(const std::string& db, const std::string& user) const = 0;
  /// For a user who is to leave a database: what runs there with his rights gets those of the heir, or without one
  /// those of the next user who gets any. Else it would fail, and later run as whoever takes his name.
  virtual void PassObjects(const std::string& /*db*/, const std::string& /*user*/, const std::string& /*heir*/) const {}
  /// For a name that somebody gets, or an account with its databases: nothing else answers to it any more. What runs
  /// elsewhere in its name gets a definer who doesn't exist. Its connections end, and at commit its rights elsewhere.
  virtual void ReleaseUser(const std::string& user, const StringSet& databases) const = 0;
  /// For a database that somebody gets with these of its users: at commit all others lose their rights and connections.
  /// What runs there in their name gets the heir's rights. `databases` are all that he has or gets.
  virtual void CloseDatabase(const std::string& db, const StringSet& databases, const StringSet& users,
                             const std::string& heir) const = 0;
  /// At commit. They also switch the account's log-in as a whole; the administrator is never switched.
  virtual void EnableUser(const std::string& db, const std::string& user) const = 0;
  virtual void DisableUser(const std::string& db, const std::string& user) const = 0;
  /// On PostgreSQL at commit.
  virtual void SetPassword(const std::string& user, const std::string& password, bool hashed) const = 0;
  /// Makes his rights on the database exactly these. `remote` without hosts means from anywhere. On PostgreSQL he
  /// becomes the owner, and an earlier owner who then owns nothing is dropped at commit.
  virtual void SetPermissions(const std::string& db, const std::string& user, const StringSet& privileges, bool remote,
                              const StringSet& hosts) const = 0;
  /// At commit, for accounts that a customer gets or has had: on MySQL he lets nobody in by GRANT any more, for what
  /// such a one has opened there he reads also when his right is gone, and nobody would know of him.
  virtual void EndGranting(const StringSet& /*users*/) const {}
  /// Leaves the record alone for an unknown user, and on PostgreSQL.
  virtual void GetLimits(const std::string& user, DbLimits& limits) const = 0;
  virtual void SetLimits(const std::string& user, const DbLimits& limits) const = 0;
  /// Empty when there is none.
  virtual std::string GetPasswordHash(const std::string& user) const = 0;
  /// Whether he still has this password, as far as his hash tells. He may have changed it himself.
  virtual bool HasPassword(const std::string& user, const std::string& password) = 0;
  /// Empty when the server doesn't answer.
  virtual std::string GetServerVer() const = 0;
  virtual void GetPermissions(const std::string& db, const std::string& user, StringSet& privileges, bool& remote,
                              StringSet& hosts) const = 0;

  virtual void GetCharsets(StringSet& names) const = 0;
  /// Empty for an unknown database.
  virtual std::string GetCharset(const std::string& db) const = 0;
  /// In MiB.
  virtual double GetDatabaseSize(const std::string& db) const = 0;
  /// With its views.
  virtual int CountTables(const std::string& db) const = 0;
  bool IsEmpty(const std::string& db) const { return CountTables(db) == 0; }
  virtual void GetDatabaseUsers(const std::string& db, StringSet& users) const = 0;
  /// The same for all databases with one question; those without users may be missing.
  virtual void GetAllDatabaseUsers(std::map<std::string, StringSet>& users) const = 0;
  /// How many grants on databases he holds, one for each host; 0 on PostgreSQL.
  virtual int GetDbUsersCount(const std::string& user) = 0;

  /// Whether a database can have several users.
  virtual bool HasMultiuserAccess() const { return true; }
  /// Whether a renamed account may have lost its password.
  virtual bool UserRenameRequirePasswd() const { return false; }
  /// Whether privileges can be given one by one.
  virtual bool HasUserPermissions() const { return false; }

  /// Writes the database as SQL. The folder must be one that only root writes to: for any other use DumpTo.
  virtual void Dump(const std::string& owner, const std::string& db, const std::string& path) const;
  /// The same into an open file. Throws Fail("dump_error") or Fail("check_error"); the file then holds a part. `reader`
  /// is a name of TemporaryUserName, for an account that lives as long as this takes.
  virtual void DumpTo(const std::string& owner, const std::string& db, const ResHandle& file,
                      const std::string& reader) const = 0;
  /// Runs a dump in a database that exists. Throws Fail("restore_error"); what ran until then stays.
  virtual void Restore(RestoreParams& params) const = 0;
  /// For a dump that was restored: what ran with the rights of one of these users does so again. He may get them later.
  virtual void GiveBack(const RestoreParams& /*dump*/, const StringSet& /*users*/) const {}

  virtual bool DatabaseExists(const std::string& name) const = 0;
  virtual bool UserExists(const std::string& name) const = 0;
  /// Whether he reaches what nobody has given him, as no customer may.
  virtual bool IsAdministrator(const std::string& user) const = 0;
  virtual bool IsLocal() const { return IsLocalHost(params_.host); }

  // The server's settings. `container` is empty for the server of this machine. A change restarts the server, which
  // ends this driver's connection. A value that the server refuses throws "dbms" with "restart_settings", and leaves
  // the old file and a running server.

  virtual void GetServerParams(SrvParams& /*params*/, const std::string& /*container*/) {}
  virtual void SetServerParam(const std::string& /*name*/, const std::string& /*value*/,
                              const std::string& /*container*/) {}
  virtual void DropServerParam(const std::string& /*name*/, const std::string& /*container*/) {}
  /// What the option file sets, under the names of GetServerParams. It runs no program.
  virtual void GetCustomConfigParams(StringMap& /*options*/, const std::string& /*container*/) {}

  virtual void GetAllPermissions(StringSet& /*privileges*/) {}
  virtual int GetMaxUsernameLen() = 0;
  virtual std::string GetDefaultBind() = 0;
  /// The server's hash of a password; empty on PostgreSQL.
  virtual std::string GetStringHash(const std::string& text) = 0;

 protected:
  axo_db::ConnectionParams params_;
  std::shared_ptr<axo_db::Connection> connection_;
};

/// The drivers, by the server's type. Their modules enter them at the start; after that it is only read.
class Provider {
 public:
  class Base {
   public:
    virtual ~Base() = default;
    virtual std::shared_ptr<Interface> Create(const axo_db::ConnectionParams& params) const = 0;
  };
  template <class T>
  class Derived : public Base {
   public:
    std::shared_ptr<Interface> Create(const axo_db::ConnectionParams& params) const override {
      return std::make_shared<T>(params);
    }
  };

  virtual ~Provider() = default;
  /// A connected driver of `params.type`. Throws Missed("dbm", type) when there is none.
  std::shared_ptr<Interface> Create(const axo_db::ConnectionParams& params) const;

  std::map<std::string, std::shared_ptr<Base>> drivers;
};

extern const std::shared_ptr<Provider> ProviderPtr;

}  // namespace dbms
