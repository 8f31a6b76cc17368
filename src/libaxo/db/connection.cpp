/*
 * Opens database connections through drivers that are loaded as shared libraries on first use, and
 * counts transaction levels around the drivers' own calls. Connect looks the type up in a
 * process-wide registry; on a miss it loads the library, whose Register function is to enter a
 * factory through RegisterDriver, and looks again. Begin, Commit and Rollback change the count so
 * that a driver's method sees the levels around its own.
 */
#include "libaxo/db/connection.h"

#include <dlfcn.h>

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include "libaxo/axoclient.h"
#include "libaxo/axolog.h"
#include "libaxo/axoprofiler.h"

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

// Never destroyed: threads may still connect while the process ends.
struct Drivers {
  std::shared_mutex lock;
  std::map<std::string, DriverFactory> factories;
  // Held during a whole load, while RegisterDriver takes `lock` to enter the factory. With one
  // mutex for both, the loading thread would wait for itself.
  std::mutex loading;

  DriverFactory Find(const std::string& type) {
    const std::shared_lock reading(lock);
    const auto found = factories.find(type);
    return found == factories.end() ? nullptr : found->second;
  }
};

Drivers& GetDrivers() {
  static auto* drivers = new Drivers;
  return *drivers;
}

// The type is part of a file name, and may come from a stored record.
bool GoodType(const std::string& type) {
  return !type.empty() && std::all_of(type.begin(), type.end(), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
  });
}

void LoadDriver(const std::string& type) {
  const std::string file = "lib" + type + ".so.5.275.0";
  const auto fail = [&](const char* step) {
    const char* why = dlerror();
    AXO_LOG(logger, ERROR, "Failed to load database driver library '%s'%s %s%s", file.c_str(), step,
            why ? "Error: " : "Unknown error.", why ? why : "");
    throw axo_err::Missed("db_driver", type);
  };
  if (!GoodType(type)) throw axo_err::Missed("db_driver", type);
  AXO_LOG(logger, EXTINFO, "Loading database library file '%s'", file.c_str());
  // RTLD_NOW makes an unresolved function fail here and not in a later call. The handle stays open
  // because the registered factory is code inside the library.
  void* library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) fail(".");
  const auto enter = reinterpret_cast<void (*)()>(dlsym(library, "Register"));
  if (!enter) fail(", failed to find registering function.");
  enter();
}

}  // namespace

Fail::Fail(const std::string& object, const std::string& value, const std::string& report)
    : Error("db", object, value) {
  add_param("dbms_report", report);
}

std::size_t Connection::FieldValueSize(const TableDesc::Field&, const std::string& value) const {
  return value.size();
}

std::string Connection::ForUpdate(const std::string& select) {
  return select;
}

void Connection::Begin() {
  const axo_profiler::Task task("db");
  DoBegin();
  // Counted only after DoBegin, which thus sees 0 for the outermost level; if it throws, no level
  // is added.
  ++transactions_;
}

void Connection::Commit() {
  const axo_profiler::Task task("db");
  // Lowered first: of two open levels, the inner commit runs with a count of 1. The level is gone
  // even if DoCommit throws, and the test keeps the unsigned count from wrapping below 0.
  if (transactions_ > 0) --transactions_;
  DoCommit();
}

void Connection::Rollback() {
  const axo_profiler::Task task("db");
  if (transactions_ > 0) --transactions_;
  DoRollback();
}

void RegisterDriver(const std::string& type, DriverFactory factory) {
  auto& drivers = GetDrivers();
  const std::unique_lock writing(drivers.lock);
  if (!drivers.factories.emplace(type, factory).second)
    AXO_LOG(logger, WARNING, "Database driver with name '%s' already registered", type.c_str());
}

std::shared_ptr<Connection> Connect(const ConnectionParams& params) {
  const axo_profiler::Task task("db");
  auto& drivers = GetDrivers();
  auto factory = drivers.Find(params.type);
  if (!factory) {
    const std::lock_guard loading(drivers.loading);
    // Another thread may have loaded the driver while this one waited.
    factory = drivers.Find(params.type);
    if (!factory) {
      LoadDriver(params.type);
      factory = drivers.Find(params.type);
    }
  }
  if (!factory) throw axo_err::Missed("db_driver", params.type);
  return factory(params);
}

std::shared_ptr<Connection> Connect(axo_client::Local& panel) {
  const auto answer = panel.Query("func=db.params");
  ConnectionParams params;
  params.type = answer.value("type");
  params.db = answer.value("db");
  params.host = answer.value("host");
  params.user = answer.value("user");
  params.password = answer.value("password");
  params.socket = answer.value("socket");
  return Connect(params);
}

}  // namespace axo_db
