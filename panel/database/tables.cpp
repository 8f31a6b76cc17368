/*
 * Defines the columns, indexes and access levels of the tables for database servers, databases,
 * accounts and phpMyAdmin entries, and the queries on measured sizes. RegisterTables puts the
 * first four into the panel's own cache and opens a second SQLite store for the sizes. It has to
 * run before GetSizeDb, GetDbSizes and GetDbCheckState, which depend on the pointer it sets.
 * Databases, accounts and entries hang on a server by cascading references, while sizes refer to a
 * database by its bare id.
 */
#include "tables.h"

#include <tvoapi/module.h>
#include <tvodb/tvodb.h>

namespace tvopriv_action_database {
namespace {

constexpr auto Cascade = axo_db::ReferenceType::Cascade;
constexpr std::size_t CachedSizes = 256;

// Null until RegisterTables has run. It doesn't own the store: the shared pointer goes to the
// component registry.
axo_db::JobCache* dbsize_store = nullptr;

void KeepFromForms(std::initializer_list<axo_db::Field*> fields) {
  for (const auto field : fields) field->info().access_write = axo_access::AccessNone;
}

std::string OnServer(const std::string& name, const std::string& server_id) {
  return tvo_db::Sql("name = ? AND db_server = ?", name, server_id);
}

}  // namespace

DbServer::DbServer()
    : Table("db_server", 32),
      Type(this, "type", 16),
      Host(this, "host", 253),
      UserName(this, "username", 16),
      Password(this, "password", tvo_db::GetPrivateKey()),
      DeprPassword(this, "depr_password", 64),
      SavedVer(this, "savedver", 253),
      DefaultAps(this, "default_aps"),
      RemoteAccess(this, "remote_access") {
  KeepFromForms({&Id, &DeprPassword, &SavedVer});
  Password.info().access_read = axo_access::AccessSystem;
  DeprPassword.info().access_read = axo_access::AccessNone;
}

DbAssign::DbAssign()
    : IdTable("db_assign"),
      Name(this, "name", 63),
      Unaccounted(this, "unaccounted"),
      Owner(this, "users", "users", Cascade),
      Server(this, "db_server", "db_server", Cascade) {
  // Two servers may each have a database of the same name, so lookups need the server's id as
  // well.
  AddIndex(axo_db::IndexType::Unique, Name, Server);
  KeepFromForms({&Id, &Unaccounted, &Owner, &Server});
}

bool DbAssign::FindByName(const std::string& name, const std::string& server_id, bool for_update) {
  return DbFind(OnServer(name, server_id), for_update);
}

void DbAssign::AssertByName(const std::string& name, const std::string& server_id) {
  if (!FindByName(name, server_id)) throw axo_err::Missed(this->name(), name);
}

bool DbAssign::CheckAccess(int level, const std::string& caller) {
  // Without a current row there is no owner to compare, so access is granted. User is matched by
  // equality: a level between User and Admin is refused even if the caller owns the row.
  return Eof() || level >= axo_access::Admin || (level == axo_access::User && Owner.AsString() == caller);
}

DbUsersPasswords::DbUsersPasswords()
    : IdTable("db_users_password"),
      Name(this, "name", 63),
      Password(this, "password", tvo_db::GetPrivateKey()),
      Server(this, "db_server", "db_server", Cascade),
      Owner(this, "users"),
      Passed(this, "passed") {
  AddIndex(axo_db::IndexType::Unique, Name, Server);
}

bool DbUsersPasswords::FindByName(const std::string& name, const std::string& server_id, bool for_update) {
  return DbFind(OnServer(name, server_id), for_update);
}

DbConfigLink::DbConfigLink()
    : CustomTable("db_configassign"), Server(this, "db_server", "db_server", Cascade), ConfigId(this, "configid") {
  ConfigId.info().primary = true;
  ConfigId.info().nullable = false;
}

// Database is a plain number, because db_assign lives in another store and no cascade can reach
// across. The cacher's ListDue deletes the rows whose database has gone.
DbCache::DbCache()
    : IdTable("db_cache"),
      Database(this, "db_assign"),
      NextCheck(this, "next_check"),
      Size(this, "size", 16),
      Impact(this, "impact", 16) {
  AddIndex(axo_db::IndexType::Plain, Database);
}

void RegisterTables() {
  const auto cache = tvo_db::GetCache();
  cache->Register<DbServer>();
  // Has to follow the registration of DbServer, which declares both columns.
  tvo_db::UpdateToCryptoField("db_server", "password", "depr_password");
  cache->Register<DbAssign>();
  cache->Register<DbUsersPasswords>();
  cache->Register<DbConfigLink>();

  axo_db::ConnectionParams params;
  params.type = "sqlite";
  params.db = "etc/panvera_dbsize.db";
  const auto store = std::make_shared<axo_db::JobCache>(params, CachedSizes);
  dbsize_store = store.get();
  tvo_api::_RegisterComponent(store);
  store->Register<DbCache>();
}

axo_db::JobCache* GetSizeDb() {
  axo_err::Assert(dbsize_store, "Try to get dbsize storage before it was initialized");
  return dbsize_store;
}

void GetDbSizes(StringMap& sizes) {
  // Adds to what the map already holds, whereas GetDbCheckState clears its map first.
  for (auto rows = GetSizeDb()->Query("SELECT db_assign, size FROM db_cache"); !rows->Eof(); rows->Next())
    sizes[rows->AsString(0)] = rows->AsString(1);
}

void GetDbCheckState(std::map<std::string, DbSizeState>& states) {
  states.clear();
  // A row with next_check at 12:00 is current at 12:00 and due from 12:01. A database without a
  // row is not in the result, and ListDue takes that as due too.
  const auto rows = GetSizeDb()->Query(
      "SELECT db_assign, CASE WHEN (next_check IS NULL OR next_check < ?) THEN '1' ELSE '0' END AS exprd FROM db_cache",
      axo_date::DateTime());
  for (; !rows->Eof(); rows->Next()) states[rows->AsString(0)] = rows->AsString(1) == "1" ? SizeDue : SizeCurrent;
}

}  // namespace tvopriv_action_database
