/*
 * Sets up service management when the module starts: it picks the manager for this system,
 * registers it as the one that interface() returns, and then opens the SQLite cache with the
 * services table. It also holds helpers for the managers, which run a tool, read a row's restart
 * words and collect start links. The manager comes first: if choosing it throws, the database
 * isn't opened at all.
 */
#include <core/services/log.h>
#include <core/services/managers.h>
#include <fcntl.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/module.h>
#include <tvocommonbase/apistat.h>

namespace services {
namespace {

// Indexed by ServicesType, so the order must follow that enum: Smtp is 5 and gives "smtp".
constexpr const char* TypeNames[] = {"unknown", "ftp", "http", "pop3", "imap", "smtp", "dns"};

ServiceList* registered = nullptr;

}  // namespace

axo_log::Module logger("services", "panvera");
std::shared_ptr<axo_db::JobCache> services_db;

ServicesType fromString(const std::string& text) {
  // "unknown" isn't looked for, as it ends in the same result as a text that matches nothing.
  for (int type = Ftp; type <= Dns; ++type)
    if (text == TypeNames[type]) return static_cast<ServicesType>(type);
  return Unknown;
}

std::string toString(ServicesType type) {
  return TypeNames[type >= Ftp && type <= Dns ? type : Unknown];
}

ServiceList* interface() {
  return registered;
}

void RegisterInterface(ServiceList* list) {
  // The shared pointer owns the object; `registered` is a bare copy that frees nothing.
  tvo_api::_RegisterComponent(std::shared_ptr<ServiceList>(list));
  registered = list;
}

ServicesTable::ServicesTable()
    : Table("services", 255),
      Bin(this, "bin", 255),
      Pid(this, "pid", 255),
      Restart(this, "restart", 128),
      Type(this, "type", 64),
      ExcludeList(this, "exclude_list", 255),
      IsCustom(this, "is_custom"),
      IsMon(this, "is_mon"),
      IsExclude(this, "is_exclude") {}

std::shared_ptr<ServicesTable> FindRow(const std::string& name) {
  auto row = services_db->Get<ServicesTable>();
  return row->Name.Lookup(name) ? row : nullptr;
}

}  // namespace services

namespace tvopriv_services_linux {

using services::logger;

services::Outcome RunTool(const StringVector& argv, const char* warning) {
  // Not a pipe: a daemon that an init script leaves behind would keep it open, and us waiting.
  const axo_file::Tmp output("tmp/service");
  const ResHandle file(open(output.path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
  // Both streams end in one file, which is read back only after a failure; success returns no
  // words.
  if (axo_proc::Execute(argv, 0).RedirectOutTo(file).RedirectErrTo(file).Result() == 0) return {true, {}};
  if (warning) AXO_LOG(logger, WARNING, "%s", warning);
  return {false, str::Trim(axo_file::ReadE(output.path))};
}

StringVector RestartWords(const std::string& name) {
  StringVector words;
  if (const auto row = services::FindRow(name)) str::Split(row->Restart.AsString(), " ", words);
  return words;
}

StringSet StartLinks(int flags) {
  StringSet names;
  // A link such as "S20nginx" is an "S", two digits and the name, so cutting three characters
  // leaves "nginx". "K20nginx" is a stop link and is passed over. The set merges a script that
  // starts in several levels.
  for (long level = 1; level <= 5; ++level)
    for (axo_file::Dir dir("/etc/rc" + str::Str(level) + ".d", flags); dir.Read();)
      if (dir.HasPrefix("S") && dir.name().size() > 3) names.insert(dir.name().substr(3));
  return names;
}

namespace {

void ChooseManager() {
  const auto os = axo_env::GetOsType();
  // On other systems nothing is registered, and interface() stays null.
  if (!axo_env::IsDebianFamily(os) && !axo_env::IsRedHatFamily(os)) return;
  // The folder exists where systemd runs as init. The Red Hat family from version 7 on counts as
  // systemd even without it.
  const bool systemd = axo_file::Exists("/run/systemd/system") ||
                       (axo_env::IsRedHatFamily(os) && str::Int(axo_env::GetOsVersion()) >= 7);
  services::RegisterInterface((systemd ? MakeSystemd() : MakeSysV()).release());
  apistat::ModuleInterface("services", systemd ? "systemdsrv" : "systemvsrv");
}

TVO_MODULE(srvcs, "") {
  try {
    ChooseManager();
  } catch (const axo_err::Error& error) {
    // The rest of the panel works without these pages.
    AXO_LOG(logger, ERROR, "Services can't be managed: %s", error.what());
    return;
  }
  axo_db::ConnectionParams connection;
  connection.type = "sqlite";
  connection.db = "var/services.db";
  // The component registered next holds a null pointer, but a shared_ptr built with a deleter runs
  // it all the same, and that resets this global.
  services::services_db = std::make_shared<axo_db::JobCache>(connection, 256);
  // It must close while its driver is still loaded.
  tvo_api::_RegisterComponent(std::shared_ptr<void>(nullptr, [](void*) { services::services_db.reset(); }));
  services::services_db->Register<services::ServicesTable>();
}

}  // namespace
}  // namespace tvopriv_services_linux
