#pragma once
#include <libaxo/db/cache.h>
#include <libaxo/db/crypted.h>

#include <map>
#include <memory>
#include <string>

/// What the panel knows of database servers, and whose their databases and accounts are.
namespace tvopriv_action_database {

class DbServer : public axo_db::Table {
 public:
  DbServer();

  axo_db::StringField Type;  // the driver: "mysql" or "postgresql"
  axo_db::StringField Host;  // may have a port
  axo_db::StringField UserName;
  axo_db::CryptedField Password;
  axo_db::StringField DeprPassword;
  axo_db::StringField SavedVer;
  axo_db::BoolField DefaultAps;  // web applications get their databases here
  axo_db::BoolField RemoteAccess;
};

/// A row for each database. A form fills only its name.
class DbAssign : public axo_db::IdTable {
 public:
  DbAssign();

  bool FindByName(const std::string& name, const std::string& server_id, bool for_update = false);
  /// Throws Missed("db_assign", name).
  void AssertByName(const std::string& name, const std::string& server_id);
  /// Its owner and administrators; no reseller.
  bool CheckAccess(int level, const std::string& caller) override;

  axo_db::StringField Name;
  axo_db::BoolField Unaccounted;  // counts for no limit
  axo_db::ReferenceField Owner;
  axo_db::ReferenceField Server;
};

/// A row for each account that the panel has made on a server: see accounts.h.
class DbUsersPasswords : public axo_db::IdTable {
 public:
  DbUsersPasswords();

  bool FindByName(const std::string& name, const std::string& server_id, bool for_update = false);

  axo_db::StringField Name;
  axo_db::CryptedField Password;  // empty when only its hash was given
  axo_db::ReferenceField Server;
  axo_db::ReferenceField Owner;  // NULL: nobody's
  axo_db::BoolField Passed;      // an earlier owner may still know the password
};

/// Which entry of phpMyAdmin's list a server is.
class DbConfigLink : public axo_db::CustomTable {
 public:
  DbConfigLink();

  axo_db::ReferenceField Server;
  axo_db::IntField ConfigId;
};

/// The measured sizes. They have a file of their own, so that measuring never keeps a request waiting.
class DbCache : public axo_db::IdTable {
 public:
  DbCache();

  axo_db::IntField Database;        // the id in db_assign
  axo_db::DateTimeField NextCheck;  // NULL: due
  axo_db::StringField Size;         // MiB
  axo_db::StringField Impact;       // how steady the size has been
};

using ServerCursor = std::shared_ptr<DbServer>;
using DatabaseCursor = std::shared_ptr<DbAssign>;

/// For the module's constructor: makes the tables, and opens the store of sizes.
void RegisterTables();

/// Where DbCache is.
axo_db::JobCache* GetSizeDb();
/// Both by the id in db_assign; a database that was never measured is missing.
void GetDbSizes(StringMap& sizes);
enum DbSizeState { SizeDue = 0, SizeCurrent = 1 };
void GetDbCheckState(std::map<std::string, DbSizeState>& states);

}  // namespace tvopriv_action_database
