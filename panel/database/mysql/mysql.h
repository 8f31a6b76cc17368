/*
 * Declares the driver through which the panel works with a MySQL or MariaDB server, and a helper
 * that submits a server's reinstallation as a panel action. The module's start code registers the
 * class under the name "mysql". Its methods answer the calls of the general interface, and their
 * bodies are spread over the source files named above each group. They share one Server object,
 * which is built on the connection of the base class, so session settings made by one call remain
 * for the next unless they are put back.
 */
#pragma once
#include <database/interface.h>
#include <database/mysql/objects.h>
#include <database/mysql/server.h>

namespace dbms {

/// MySQL and MariaDB, on this machine, in a container or elsewhere.
class MySQL : public Interface {
 public:
  // The base class comes first, since server_ is built on its connection_. On servers too old for
  // the version test nothing is set. On others a failure to set the session's lock timeout leaves
  // the constructor as an exception, while a refused global connection limit is ignored.
  explicit MySQL(const axo_db::ConnectionParams& params);

  // module.cpp
  std::string GetServerVer() const override;
  // Compares the version up to its first hyphen. MariaDB gets 32 only above 5.5.31; everything
  // else gets 32 from 5.7.8 on and 16 below. So MySQL "5.7.7-log" is cut to 5.7.7 and gives 16,
  // and MariaDB 5.5.31 itself also falls through to 16.
  int GetMaxUsernameLen() override;
  std::string GetDefaultBind() override { return server_.IsMariaDb() ? "::" : "127.0.0.1"; }

  // databases.cpp
  void GetDatabases(StringSet& names) const override;
  void CreateDatabase(const std::string& name, const std::string& charset) const override;
  void RenameDatabase(const std::string& from, const std::string& to) const override;
  void TakeBackRenaming(const std::string& from, const std::string& to) const override;
  StringVector GetTriggers(const std::string& db) const override;
  // The function of this name in objects.cpp takes texts whose first line holds session settings
  // and whose rest is the CREATE statement. Their order counts: triggers of the same table, event
  // and timing fire in the order in which they were created.
  void AddTriggers(const std::string& db, const StringVector& triggers) const override;
  void PassGrants(const std::string& from, const std::string& to, const StringSet& own) const override;
  void DropDatabaseAndUsers(const std::string& name, const StringSet& own) const override;
  void GetCharsets(StringSet& names) const override;
  std::string GetCharset(const std::string& db) const override;
  double GetDatabaseSize(const std::string& db) const override;
  int CountTables(const std::string& db) const override;
  bool DatabaseExists(const std::string& name) const override;

  // users.cpp
  void CreateUser(const std::string& name, const std::string& password, bool hashed) const override;
  void RenameUser(const std::string& from, const std::string& to) const override;
  void DropUser(const std::string& db, const std::string& user) const override;
  void RevokeElsewhere(const std::string& db, const std::string& user) const override;
  void RevokeUser(const std::string& db, const std::string& user) const override;
  void PassObjects(const std::string& db, const std::string& user, const std::string& heir) const override;
  void ReleaseUser(const std::string& user, const StringSet& databases) const override;
  void CloseDatabase(const std::string& db, const StringSet& databases, const StringSet& users,
                     const std::string& heir) const override;
  void EnableUser(const std::string& db, const std::string& user) const override;
  void DisableUser(const std::string& db, const std::string& user) const override;
  void SetPassword(const std::string& user, const std::string& password, bool hashed) const override;
  std::string GetPasswordHash(const std::string& user) const override;
  bool HasPassword(const std::string& user, const std::string& password) override;
  std::string GetStringHash(const std::string& text) override;
  bool UserExists(const std::string& name) const override;
  bool IsAdministrator(const std::string& user) const override;

  // permissions.cpp
  bool HasUserPermissions() const override { return true; }
  void GetAllPermissions(StringSet& privileges) override;
  void SetPermissions(const std::string& db, const std::string& user, const StringSet& privileges, bool remote,
                      const StringSet& hosts) const override;
  void EndGranting(const StringSet& users) const override;
  void GetPermissions(const std::string& db, const std::string& user, StringSet& privileges, bool& remote,
                      StringSet& hosts) const override;
  void GetDatabaseUsers(const std::string& db, StringSet& users) const override;
  void GetAllDatabaseUsers(std::map<std::string, StringSet>& users) const override;
  int GetDbUsersCount(const std::string& user) override;
  void GetLimits(const std::string& user, DbLimits& limits) const override;
  void SetLimits(const std::string& user, const DbLimits& limits) const override;

  // settings.cpp
  void GetServerParams(SrvParams& params, const std::string& container) override;
  void SetServerParam(const std::string& name, const std::string& value, const std::string& container) override;
  void DropServerParam(const std::string& name, const std::string& container) override;
  void GetCustomConfigParams(StringMap& options, const std::string& container) override;

  // dump.cpp
  void DumpTo(const std::string& owner, const std::string& db, const ResHandle& file,
              const std::string& reader) const override;
  void Restore(RestoreParams& params) const override;
  void GiveBack(const RestoreParams& dump, const StringSet& users) const override;

 private:
  void Adopt(const std::string& db, const std::string& user, const StringSet& leaving) const;

  // Being const, it lets const methods send statements, even ones that change data: const here
  // promises nothing about the database. It also rules out assigning one driver object to another.
  const tvopriv_dbms_mysql::Server server_;
};

}  // namespace dbms

namespace my_job {

// For modules outside: nothing in this repository calls these.

/// Has the server of that name set up again, as its form's check box does.
void Reinstall(const std::string& server);

}  // namespace my_job
