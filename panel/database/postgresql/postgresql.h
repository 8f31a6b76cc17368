#pragma once
#include <database/interface.h>

namespace dbms {

/// PostgreSQL. A database has one user, its owner, who may do everything in it; from where, says pg_hba.conf.
class PostgreSQL : public Interface {
 public:
  explicit PostgreSQL(const axo_db::ConnectionParams& params);

  // postgresql.cpp
  void GetDatabases(StringSet& names) const override;
  void CreateDatabase(const std::string& name, const std::string& charset) const override;
  void RenameDatabase(const std::string& from, const std::string& to) const override;
  void PassGrants(const std::string& from, const std::string& to, const StringSet& own) const override;
  void DropDatabaseAndUsers(const std::string& name, const StringSet& own) const override;
  void CreateUser(const std::string& name, const std::string& password, bool hashed) const override;
  void RenameUser(const std::string& from, const std::string& to) const override;
  void DropUser(const std::string& db, const std::string& user) const override;
  void RevokeUser(const std::string& db, const std::string& user) const override;
  void ReleaseUser(const std::string& user, const StringSet& databases) const override;
  void CloseDatabase(const std::string& db, const StringSet& databases, const StringSet& users,
                     const std::string& heir) const override;
  void EnableUser(const std::string& db, const std::string& user) const override;
  void DisableUser(const std::string& db, const std::string& user) const override;
  void SetPassword(const std::string& user, const std::string& password, bool hashed) const override;
  void SetPermissions(const std::string& db, const std::string& user, const StringSet& privileges, bool remote,
                      const StringSet& hosts) const override;
  void GetPermissions(const std::string& db, const std::string& user, StringSet& privileges, bool& remote,
                      StringSet& hosts) const override;
  std::string GetPasswordHash(const std::string& user) const override;
  bool HasPassword(const std::string& user, const std::string& password) override;
  std::string GetServerVer() const override;
  void GetCharsets(StringSet& names) const override;
  std::string GetCharset(const std::string& db) const override;
  double GetDatabaseSize(const std::string& db) const override;
  int CountTables(const std::string& db) const override;
  void GetDatabaseUsers(const std::string& db, StringSet& users) const override;
  void GetAllDatabaseUsers(std::map<std::string, StringSet>& users) const override;
  bool DatabaseExists(const std::string& name) const override;
  bool UserExists(const std::string& name) const override;
  bool IsAdministrator(const std::string& user) const override;

  void GetLimits(const std::string&, DbLimits&) const override {}
  void SetLimits(const std::string&, const DbLimits&) const override {}
  int GetDbUsersCount(const std::string&) override { return 0; }
  bool HasMultiuserAccess() const override { return false; }
  bool UserRenameRequirePasswd() const override { return true; }
  int GetMaxUsernameLen() override { return 63; }
  std::string GetDefaultBind() override { return ""; }
  std::string GetStringHash(const std::string&) override { return ""; }

  // module.cpp
  void GetServerParams(SrvParams& params, const std::string& container) override;
  void SetServerParam(const std::string& name, const std::string& value, const std::string& container) override;
  void DropServerParam(const std::string& name, const std::string& container) override;

  // dump.cpp
  void DumpTo(const std::string& owner, const std::string& db, const ResHandle& file,
              const std::string& reader) const override;
  void Restore(RestoreParams& params) const override;

  /// What its jobs keep of it.
  class Server;

 private:
  Server server() const;
  void FindSettings() const;
  void AwaitTables(const std::string& db, const std::string& owner) const;

  mutable StringMap renamed_;  // the new names of databases, by their old ones
};

}  // namespace dbms
