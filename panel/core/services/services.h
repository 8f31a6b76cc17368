#pragma once
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>
#include <libaxo/db/cache.h>

#include <map>
#include <memory>
#include <optional>
#include <string>

/// The server's services: units of systemd without their ".service", or scripts of /etc/init.d.
namespace services {

/// The protocol in which a service is asked whether it still answers.
enum ServicesType : int { Unknown = 0, Ftp = 1, Http = 2, Pop3 = 3, Imap = 4, Smtp = 5, Dns = 6 };

/// Whatever names no type is Unknown, and "unknown".
ServicesType fromString(const std::string& text);
std::string toString(ServicesType type);

enum State : int { Running = 0, Stopped = 1, StateUnknown = 2, NotResponding = 3 };

struct Service {
  int state = StateUnknown;
  ServicesType type = Unknown;
  std::string name;
  std::string process_name;  // with commas between several
  std::string ip;
  std::string pid_file;
  int port = -1;
  bool enable = true;  // of a monitored one: it isn't paused
  bool autostart = false;
};
using ServiceMap = std::map<std::string, Service>;

/// Whether the service manager did what it was told, and if not, its words.
struct Outcome {
  explicit operator bool() const { return ok; }

  bool ok = false;
  std::string words;
};

/// What the service manager itself knows of a service at this moment.
enum class Condition {
  Untold,  // only the service's processes can tell
  Active,
  Inactive,
  Failed,
  Changing,  // it is starting or stopping
  Gone,      // removed or masked
};

/// A service manager. Names must have been checked: they become arguments of its programs.
class ServiceList {
 public:
  virtual ~ServiceList() = default;

  /// Adds the services that the panel knows, or all; entries that are there already stay. It also brings the table and
  /// the monitored services in line with what it finds.
  virtual void GetServiceList(ServiceMap& map, bool all) = 0;

  // These can take minutes, and keep nobody from listing. They don't throw when the manager refuses.
  virtual Outcome Start(const std::string& name) const = 0;
  virtual Outcome Stop(const std::string& name) const = 0;
  /// With the restart word of the service's row, if it has one.
  virtual Outcome Restart(const std::string& name) const = 0;
  /// The start at boot.
  virtual Outcome Enable(const std::string& name) = 0;
  virtual Outcome Disable(const std::string& name) = 0;

  /// Forgets the services that a complete listing lacks, and stops monitoring them and the hidden ones.
  virtual void AutoDisableDelSrv(ServiceMap& services, const StringSet& excluded);

  virtual Condition ConditionOf(const std::string& /*name*/) const { return Condition::Untold; }
  virtual bool StartsAtBoot(const std::string& /*name*/) const { return true; }
  /// Seconds since somebody has stopped it. None when it runs, has crashed, or hasn't run since the boot.
  virtual std::optional<long> StoppedFor(const std::string& /*name*/) const { return {}; }
  /// A word that changes with each start; empty where the manager has none.
  virtual std::string RunOf(const std::string& /*name*/) const { return {}; }

 protected:
  /// The second half of every listing. `found` is all that the manager has; where it can't tell the state, that is
  /// StateUnknown, and `fallback` if the service's processes can't either.
  void Reconcile(const ServiceMap& found, State fallback, ServiceMap& map, bool all);

  axo_thread::SafeLock lock_;  // of listings
};

/// Null on a system whose service manager we don't know.
ServiceList* interface();
/// Takes the object over.
void RegisterInterface(ServiceList* list);

/// What the panel knows of a service.
class ServicesTable : public axo_db::Table {
 public:
  ServicesTable();

  axo_db::StringField Bin;  // names of its processes
  axo_db::StringField Pid;
  axo_db::StringField Restart;  // a word for the manager in place of "restart"
  axo_db::StringField Type;
  axo_db::StringField ExcludeList;  // services that are hidden while this one runs
  axo_db::BoolField IsCustom;
  axo_db::BoolField IsMon;  // its monitoring is paused, for an administrator has stopped it
  axo_db::BoolField IsExclude;
};

extern std::shared_ptr<axo_db::JobCache> services_db;

/// Null when the service has none.
std::shared_ptr<ServicesTable> FindRow(const std::string& name);

}  // namespace services
