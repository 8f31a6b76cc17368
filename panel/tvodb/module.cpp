/*
 * Starts the panel's database layer and offers a restart of the MySQL server. The tvodb module
 * sets defaults, sees to the private key, builds the record cache on an SQLite file, registers the
 * tables and then sets up the search. GetCache and GetConfParams hand out pointers which that
 * start has filled in, so they assert when called earlier. The restart is split in two: a request
 * sets a flag, and the event's destructor acts on it.
 */
#include <fcntl.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/stddb.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/private.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>
#include <unistd.h>

#include <stdexcept>

namespace tvopriv_tvodb {
axo_log::Module logger("auxiliary", "panvera");
}

namespace tvo_db {
namespace {

constexpr size_t CachedRecords = 256;

axo_db::JobCache* cache = nullptr;
ConfParams* conf_params = nullptr;

// The key comes before the database, whose secrets only that key can read.
void ProvideKey(const std::string& key, const std::string& database) {
  if (axo_file::Exists(key)) return;
  // A database without a key isn't a first start. A new key would hide the loss and still open
  // nothing that is stored, so the start ends here.
  if (axo_file::Exists(database))
    throw std::runtime_error("The key " + key + " is missing. It opens the passwords in " + database +
                             ": bring it back from a backup");
  axo_file::Replace(key, axo_crypto::pem_private::Encode(axo_crypto::RsaPrivateKey(2048)));
  // Asks for the key to be on the disk before the database is used: after a power cut that kept
  // the database and lost the key, the next start would throw above.
  fdatasync(ResHandle(open(key.c_str(), O_RDONLY | O_CLOEXEC)));
}

TVO_MODULE(tvodb, "tvodb_restart") {
  const auto params = std::make_shared<ConfParams>();
  // The local share ends with this function, so the plain pointer is good for as long as the
  // registered component lives.
  conf_params = params.get();
  tvo_api::_RegisterComponent(params);

  str::SetCryptFormat(str::CryptSha256);  // of all new passwords
  axo_cf::SetPathDefault("secure-private-key", "etc/panvera.pem");
  auto connection = GetConnParams();
  // Props decodes this key file in its constructor, so the file must exist before a Props is made.
  ProvideKey(axo_cf::GetPath("secure-private-key"), connection.db);
  connection.label = "panvera";
  const auto database = std::make_shared<axo_db::JobCache>(connection, CachedRecords);
  cache = database.get();
  tvo_api::_RegisterComponent(database);
  tvo_api::SetDb(cache);
  cache->Register<Props>();
  cache->Register<Source>();
  cache->Register<User>();
  cache->Register<UserProps>();
  cache->Register<Preset>();
  cache->Register<PresetProps>();

  tvopriv_tvodb::MakeInjection();
  axo_cf::AddParam("MAX_RECORD_LIST", "20");
  tvopriv_tvodb::MakeGlobalSearch();
  new tvo_api::EventEntry("cagefs_user_add_dir");
  tvo_api::AddFeature(axo_env::IsOpenVZChild() ? "is_openvz_child" : "is_not_openvz_child");
}

}  // namespace

axo_db::JobCache* GetCache() {
  axo_err::Assert(cache,
                  "Try to use tvo_db::GetCache before 'tvodb' module is initialized. Add 'tvodb' module to "
                  "dependencies");
  return cache;
}

ConfParams* GetConfParams() {
  axo_err::Assert(conf_params,
                  "Try to use tvo_db::ConfParams before 'tvodb' module is initialized. Add 'tvodb' module "
                  "to dependencies");
  return conf_params;
}

axo_db::ConnectionParams GetConnParams() {
  axo_db::ConnectionParams params;
  params.type = "sqlite";
  params.db = "etc/panvera.db";
  return params;
}

std::string Escape(const std::string& value) {
  return GetCache()->EscapeValue(value);
}

}  // namespace tvo_db

namespace tvopriv_tvodb_restart {
namespace {

using tvopriv_tvodb::logger;

std::string DefaultCommand() {
  if (!axo_env::IsRedHatFamily(axo_env::GetOsType())) return "service mysql restart";
  // Version 7 of the system gives 7 > 6 and systemctl; version 6 gives the mysqld service.
  return str::Int(axo_env::GetOsVersion()) > 6 ? "/usr/bin/systemctl restart mariadb" : "service mysqld restart";
}

/// Restarts the database server when the panel has ended, if it was asked to when it was told to end.
class EventMySQLRestart : public tvo_api::Event {
 public:
  EventMySQLRestart() : Event("exit", "exit.mysql_restart", After, "") {}
  ~EventMySQLRestart() override {
    if (!wanted_) return;
    AXO_LOG(logger, INFO, "%s", "MySQL server restart requested");
    // A destructor is noexcept by default, so an exception that left it would end the process with
    // std::terminate; here it becomes a line in the log.
    try {
      axo_proc::Execute restart(axo_cf::GetPath("mysql_restart"), axo_proc::Execute::OutAndErr);
      const std::string output = restart.Str();
      if (const int code = restart.Result(); code == 0) {
        AXO_LOG(logger, INFO, "%s", "MySQL server restart completed");
      } else {
        AXO_LOG(logger, ERROR, "Failed to restart MySQL server (exit code %d): '%s'", code, output.c_str());
      }
    } catch (const std::exception& e) {
      AXO_LOG(logger, ERROR, "Failed to restart MySQL server: %s", e.what());
    }
  }

  void AfterExecute(tvo_api::Session& ses) const override {
    if (ses.Checked("mysql_restart")) wanted_ = true;
  }

 private:
  // Mutable since AfterExecute is const, atomic so that requests on several threads can set it
  // without a lock.
  mutable std::atomic<bool> wanted_{false};
};

TVO_MODULE(tvodb_restart, "") {
  axo_cf::SetPathDefault("mysql_restart", DefaultCommand());
  new EventMySQLRestart;
}

}  // namespace
}  // namespace tvopriv_tvodb_restart
