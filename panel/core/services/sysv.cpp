/*
 * Lists and drives services through the scripts in /etc/init.d. The list joins each executable
 * script with its start links and hands the rows to Reconcile; orders go to `service`, boot
 * settings to `update-rc.d` on the Debian family and to `chkconfig` elsewhere. Listing holds one
 * lock as a whole, while Start, Stop and Restart hold one per service name.
 */
#include <core/services/log.h>
#include <core/services/managers.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>

namespace tvopriv_services_linux {
namespace {

using services::logger;
using services::Outcome;

bool IsDebian() {
  return axo_env::IsDebianFamily(axo_env::GetOsType());
}

class UnixServiceList : public services::ServiceList {
 public:
  // Both paths are set by their initializers before this body runs, so a missing tool is told here
  // and no list is made that would run an empty command.
  UnixServiceList() {
    if (m_service.empty()) throw axo_err::Error("srv_not_existst");
    if (m_autostart.empty()) throw axo_err::Error("autostart_not_existst");
  }

  void GetServiceList(services::ServiceMap& map, bool all) override {
    const axo_thread::SafeSection section(lock_);
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const StringSet linked = StartLinks(0);
    services::ServiceMap found;
    for (axo_file::Dir dir("/etc/init.d"); dir.Read();) {
      // A script may vanish between the reading of the directory and this look at it; then it is
      // skipped.
      const axo_file::Info script(dir.FullName(), axo_file::IgnoreMissed);
      if (script.IsMissed() || !script.IsExecutable()) continue;
      auto& service = found[dir.name()];
      service.name = dir.name();
      service.autostart = linked.contains(service.name);
    }
    Reconcile(found, services::StateUnknown, map, all);
  }

  Outcome Start(const std::string& name) const override {
    const axo_thread::MultiSafeSection section(scripts_, name);
    return RunTool({m_service, name, "start"}, "Failed to start service!");
  }

  Outcome Stop(const std::string& name) const override {
    const axo_thread::MultiSafeSection section(scripts_, name);
    return RunTool({m_service, name, "stop"}, "Failed to stop service!");
  }

  Outcome Restart(const std::string& name) const override {
    StringVector argv = RestartWords(name);
    const axo_thread::MultiSafeSection section(scripts_, name);
    if (argv.empty()) {
      // Stop's outcome is dropped, so a service that wasn't running is still started. Both calls
      // lock the name again under the section above, which therefore has to let its own thread in
      // twice.
      Stop(name);
      return Start(name);
    }
    argv.insert(argv.begin(), {m_service, name});
    return RunTool(argv);
  }

  Outcome Enable(const std::string& name) override {
    const Outcome added = IsDebian() ? RunTool({m_autostart, name, "defaults"})
                                     : RunTool({m_autostart, "--add", name}, "Failed add service");
    return added ? RunTool({m_autostart, name, IsDebian() ? "enable" : "on"}, "Failed to Enable service") : added;
  }

  Outcome Disable(const std::string& name) override {
    const char* warning = "Failed disable service";
    if (IsDebian()) {
      // Links are made in a disabled state first, since "disable" changes links that exist.
      const Outcome added = RunTool({m_autostart, name, "defaults-disabled"});
      return added ? RunTool({m_autostart, name, "disable"}, warning) : added;
    }
    // Enable's steps in reverse: after --del chkconfig no longer manages the service, so "off"
    // must come before.
    const Outcome off = RunTool({m_autostart, name, "off"}, warning);
    return off ? RunTool({m_autostart, "--del", name}, warning) : off;
  }

 private:
  const std::string m_service = axo_file::GetFullPath("service");
  const std::string m_autostart = axo_file::GetFullPath(IsDebian() ? "update-rc.d" : "chkconfig");
  mutable axo_thread::MultiSafeLock scripts_;  // a script isn't made to run twice at a time
};

}  // namespace

std::unique_ptr<services::ServiceList> MakeSysV() {
  return std::make_unique<UnixServiceList>();
}

}  // namespace tvopriv_services_linux
