/*
 * Hands out one shared database object, made for an SQLite file on first use unless SetDb has
 * installed another before.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axothread.h>
#include <tvoapi/stddb.h>
#include <tvoapi/tvoapi.h>

#include <atomic>

namespace tvo_api {
namespace {

constexpr size_t CachedRecords = 256;

std::atomic<axo_db::JobCache*> database{nullptr};
axo_thread::SafeLock lock;

}  // namespace

axo_db::JobCache* GetDb() {
  if (const auto known = database.load()) return known;
  axo_thread::SafeSection section(lock);
  // Another thread may have made it while this one waited for the lock, so the pointer is tested
  // again.
  if (!database) {
    axo_db::ConnectionParams params;
    params.type = "sqlite";
    params.db = "etc/" + GetAxoName() + "_core.db";
    params.label = GetAxoName();
    database = new axo_db::JobCache(params, CachedRecords);
  }
  return database;
}

void SetDb(axo_db::JobCache* db) {
  axo_thread::SafeSection section(lock);
  axo_err::Assert(!database, "Try to set tvo_api::db after it was used");
  database = db;
}

}  // namespace tvo_api
