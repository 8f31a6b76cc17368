/*
 * Manages services through systemd. A listing joins two sources by name: systemctl's list of unit
 * files tells what exists and starts at boot, and systemd's socket tells what is loaded and in
 * which state; Reconcile then finishes the work. Orders go to systemctl through Order, and those
 * that start something through Launch, which refuses dangerous services and looks afterwards
 * whether the start held. Questions about a single service run systemctl afresh each time, so
 * their answers are never older than the call.
 */
#include <core/services/loaded_units.h>
#include <core/services/log.h>
#include <core/services/managers.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_kept.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include <ctime>

namespace tvopriv_services_linux {
namespace {

using axo_proc::Execute;
using services::Condition;
using services::logger;
using services::Outcome;

/// Where units and their start at boot are written.
const StringVector UnitFolders = {
    "/etc/systemd/system",         "/run/systemd/system",           "/run/systemd/system.control",
    "/run/systemd/transient",      "/run/systemd/generator",        "/run/systemd/generator.early",
    "/run/systemd/generator.late", "/usr/local/lib/systemd/system", "/usr/lib/systemd/system"};

/// Why neither the panel nor its monitor ever starts a service; null for all others.
const char* Danger(const std::string& name) {
  if (name == "debug-shell") return "It gives a root shell to everybody at the console, without a password.";
  if (name == "named-resolvconf" || name == "bind9-resolvconf")
    return "This server would look up names at its own name server, and so believe each customer's domains.";
  static const StringSet ends = {"systemd-exit",     "systemd-halt",   "systemd-kexec",
                                 "systemd-poweroff", "systemd-reboot", "systemd-soft-reboot"};
  if (ends.contains(name)) return "It switches the server off, or starts it anew.";
  static const StringSet sleeps = {"systemd-hibernate", "systemd-hybrid-sleep", "systemd-suspend",
                                   "systemd-suspend-then-hibernate"};
  if (sleeps.contains(name)) return "The server would sleep until somebody wakes it where it stands.";
  return nullptr;
}

std::string Unit(const std::string& name) {
  return name + ".service";
}

/// Postfix and PostgreSQL are units that only stand for their instances, such as "postfix@-".
std::string Instances(const std::string& name) {
  return name + "@*.service";
}

// Takes a copy, because RGetWord shortens its argument: "postfix@-.service" leaves "postfix@-".
std::string NameOf(std::string unit) {
  str::RGetWord(unit, '.');
  return unit;
}

Condition ToCondition(const std::string& load, const std::string& active, const std::string& sub) {
  // Asked before the load state, since a unit whose file has been removed or masked can still be
  // running. "active" with "exited" becomes Untold, for no process of its own is left to vouch for
  // it.
  if (active == "active") return sub == "running" ? Condition::Active : Condition::Untold;
  if (load == "not-found" || load == "masked") return Condition::Gone;
  if (active == "failed") return Condition::Failed;
  // What remains, such as "activating", "deactivating" or "reloading", is on its way to another
  // state.
  return active == "inactive" ? Condition::Inactive : Condition::Changing;
}

using Conditions = std::map<std::string, Condition>;

/// A unit that has "exited" is as well as the best of its instances.
Condition Resolve(const Conditions& units, const std::string& name) {
  const auto unit = units.find(name);
  // The map holds what systemd has loaded, and a unit that isn't loaded isn't running.
  if (unit == units.end()) return Condition::Inactive;
  if (unit->second != Condition::Untold) return unit->second;
  std::set<Condition> instances;
  // The map is sorted, so all instances stand together from the first key not below "postfix@":
  // "postfix@-" is taken, and "postfixadmin" is not.
  for (auto it = units.lower_bound(name + "@"); it != units.end() && it->first.starts_with(name + "@"); ++it)
    instances.insert(it->second);
  // The order is the ranking: with one instance Active and another Failed, the service is Active.
  for (const auto best : {Condition::Active, Condition::Changing, Condition::Failed, Condition::Inactive})
    if (instances.contains(best)) return best;
  // Without instances, or with none in a ranked state, it stays Untold, and the service's
  // processes have to decide.
  return Condition::Untold;
}

/// The end of what a service has logged since that moment: a daemon names the reason last.
std::string LastWords(const std::string& name, std::time_t since) {
  constexpr size_t Most = 12;
  RunTool({"journalctl", "--sync"});  // on a busy server the journal lags behind
  // Together with --since, --lines would give the first ones.
  Execute journal({"journalctl", "-q", "-o", "cat", "--since=@" + str::Str(static_cast<long>(since)),
                   "--unit=" + Unit(name), "--unit=" + Instances(name)},
                  Execute::OutPipe);
  auto lines = str::Split<StringVector>(journal.Str(), "\n");
  // Of 30 lines the first 18 go and the last 12 stay.
  if (lines.size() > Most) lines.erase(lines.begin(), lines.end() - Most);
  return str::Join(lines, "\n");
}

class SystemdServiceList : public services::ServiceList {
 public:
  explicit SystemdServiceList(std::string systemctl) : systemctl_(std::move(systemctl)) {}

  void GetServiceList(services::ServiceMap& map, bool all) override {
    // Guards files_ too, which only listings use.
    const axo_thread::SafeSection section(lock_);
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    std::map<std::string, bool> files;
    Conditions units;
    GetServiceFilesList(files);
    GetSrvList(units);
    services::ServiceMap found;
    // The unit files decide what is listed. A loaded unit without an entry there, such as an
    // instance, only lends its state to Resolve.
    for (const auto& [name, autostart] : files) {
      auto& service = found[name];
      service.name = name;
      service.autostart = autostart;
      const Condition condition = Resolve(units, name);
      // An Untold service keeps the default StateUnknown, which tells Reconcile to ask the
      // processes.
      if (condition != Condition::Untold)
        service.state = condition == Condition::Active ? services::Running : services::Stopped;
    }
    Reconcile(found, services::Stopped, map, all);
  }

  Outcome Start(const std::string& name) const override { return Launch({"start"}, name, "Failed to start service!"); }
  // Goes past Launch: Danger is about starting, and there is no start to check afterwards.
  Outcome Stop(const std::string& name) const override { return Order({"stop"}, name, "Failed to stop service!"); }

  Outcome Restart(const std::string& name) const override {
    const StringVector words = RestartWords(name);
    // The row's own words take the place of "restart". A failure is then returned without a
    // warning in the log.
    return words.empty() ? Launch({"restart"}, name, "Failed to restart service!") : Launch(words, name, nullptr);
  }

  Outcome Enable(const std::string& name) override {
    // Enabling is a start too, only put off until the next boot.
    if (const char* danger = Danger(name)) return {false, danger};
    return Order({"enable"}, name, "Failed to enable service");
  }
  Outcome Disable(const std::string& name) override { return Order({"disable"}, name, "Failed to disable service"); }

  Condition ConditionOf(const std::string& name) const override {
    const std::string text =
        Execute({systemctl_, "show", "-p", "Id,LoadState,ActiveState,SubState", "--", Unit(name), Instances(name)},
                Execute::OutPipe)
            .Str();
    // systemctl prints one block of properties for each unit, with an empty line between them. The
    // pattern for instances matches only units that systemd has in memory.
    const auto blocks = str::Split<StringVector>(text, "\n\n");
    Conditions units;
    for (const auto& block : blocks) {
      auto facts = str::Split<StringMap>(block, "\n");
      // Asked for an alias, systemd answers with the unit's own name.
      const std::string id = NameOf(facts["Id"]);
      // Resolve looks under the name that was asked for. If "mysql" is answered with the Id
      // "mariadb.service", that doesn't begin with "mysql@" and is stored as "mysql"; an instance
      // keeps its own name.
      units[id.starts_with(name + "@") ? id : name] =
          ToCondition(facts["LoadState"], facts["ActiveState"], facts["SubState"]);
    }
    // No block means that systemctl gave no answer. Resolve would find no unit and say Inactive,
    // as if somebody had stopped the service.
    return units.empty() ? Condition::Untold : Resolve(units, name);
  }

  bool StartsAtBoot(const std::string& name) const override {
    // The exit code is 0 for static and generated units too, not only for enabled ones.
    return Execute({systemctl_, "-q", "is-enabled", "--", Unit(name)}, 0).Result() == 0;
  }

  /// A crash makes a unit "failed"; what ends well has been told to.
  std::optional<long> StoppedFor(const std::string& name) const override {
    if (ConditionOf(name) != Condition::Inactive) return {};
    const std::string ends =
        Execute({systemctl_, "show", "-p", "ActiveExitTimestampMonotonic", "--value", "--", Unit(name), Instances(name)},
                Execute::OutPipe)
            .Str();
    std::int64_t last = 0;  // microseconds
    // The unit and its instances each give a time, and the latest exit counts.
    for (const auto& end : str::Split<StringVector>(ends, "\n")) last = std::max<std::int64_t>(last, str::Int64(end));
    // Zero means that nothing has left the active state since the boot.
    if (!last) return {};
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    // Both times come from the monotonic clock, so setting the server's date doesn't shift the
    // result. With the clock at 5000 seconds and an exit at 4,100,000,000 microseconds, the answer
    // is 900.
    return now.tv_sec - last / 1'000'000;
  }

  std::string RunOf(const std::string& name) const override {
    // systemd gives each start a new ID. StopServicesProblem compares it with its "run" parameter
    // to notice that the service has been started again since.
    return str::Trim(
        Execute({systemctl_, "show", "-p", "InvocationID", "--value", "--", Unit(name)}, Execute::OutPipe).Str());
  }

 private:
  /// Whether each service starts at boot.
  void GetServiceFilesList(std::map<std::string, bool>& files) {
    // Units made from init scripts are all "generated", whether they start or not, so the scripts'
    // start links have to tell.
    const StringSet linked = StartLinks(axo_file::IgnoreMissed);
    auto lines = str::Split<StringVector>(
        files_.Get("", UnitFolders, [this](std::string& text) { return ListUnitFiles(text); }), "\n");
    for (auto& line : lines) {
      // Each GetWord takes a word off the line, so the order of these declarations matters:
      // "nginx.service enabled" gives the unit first and then its state.
      const std::string unit = str::GetWord(line), state = str::GetWord(line), name = NameOf(unit);
      // An alias would list the same service twice. Names with "@" are templates or instances,
      // whose state Resolve counts for the plain name.
      if (!unit.ends_with(".service") || state == "alias" || name.find('@') != name.npos) continue;
      // A static unit has no start at boot to switch on or off, and counts as starting.
      files.emplace(name, state == "enabled" || state == "enabled-runtime" || state == "static" ||
                              (state == "generated" && linked.contains(name)));
    }
  }

  bool ListUnitFiles(std::string& text) const {
    Execute tool({systemctl_, "list-unit-files", "-t", "service", "-a", "--plain", "--no-legend"}, Execute::OutAndErr);
    // Error output is caught along with the list, so after a failure this text is the reason that
    // gets logged.
    text = tool.Str();
    if (tool.Result() == 0) return true;
    AXO_LOG(logger, ERROR, "Fail to get services list: %s", text.c_str());
    throw axo_err::Error("systemctl_call_fail");
  }

  /// Those of the services that systemd has loaded.
  static void GetSrvList(Conditions& units) {
    try {
      // Units that others merely mention appear as "not-found" and are left out. Instances stay
      // in, because Resolve needs them.
      for (const auto& unit : GetLoadedUnits())
        if (unit.load == "loaded" && unit.name.ends_with(".service"))
          units[NameOf(unit.name)] = ToCondition(unit.load, unit.active, unit.sub);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, ERROR, "Fail to get services list: %s", error.what());
      // The details stay in the log; the caller gets the same error as from a failed
      // ListUnitFiles.
      throw axo_err::Error("systemctl_call_fail");
    }
  }

  Outcome Order(StringVector words, const std::string& name, const char* warning) const {
    words.insert(words.begin(), systemctl_);
    // For "start" and nginx the command is: systemctl start -- nginx.service. The "--" keeps a
    // name with a leading dash from being read as an option.
    words.insert(words.end(), {"--", Unit(name)});
    return RunTool(words, warning);
  }

  /// An order after which the service is to run.
  Outcome Launch(const StringVector& words, const std::string& name, const char* warning) const {
    // Stands before reset-failed and the order, so that a refused service isn't touched at all.
    if (const char* danger = Danger(name)) return {false, danger};
    // systemd refuses the sixth start within ten seconds, however good the last repair was.
    RunTool({systemctl_, "reset-failed", "--", Unit(name), Instances(name)});
    // Taken before the order, or the messages of a daemon that dies at once could fall outside the
    // span that LastWords reads.
    const std::time_t began = std::time(nullptr);
    // A start fails in two ways: systemctl says so, or it reports success and ConditionOf still
    // finds Failed. Both end in the same answer, the tool's words followed by the end of the
    // journal.
    Outcome outcome = Order(words, name, warning);
    // systemctl says nothing of an instance that fails.
    if (outcome && ConditionOf(name) != Condition::Failed) return outcome;
    // Its own words only send the reader to the journal.
    return {false, str::Append(str::CGetWord(outcome.words, "\nSee "), LastWords(name, began), "\n")};
  }

  const std::string systemctl_;
  axo_file::Kept files_;  // systemd looks through all its folders for this list
};

}  // namespace

std::unique_ptr<services::ServiceList> MakeSystemd() {
  // Looked up once and kept for every later call. If it is missing, the error passes through
  // ChooseManager to the module's start, which logs it and goes without service management.
  const std::string systemctl = axo_file::GetFullPath("systemctl");
  if (systemctl.empty()) {
    AXO_LOG(logger, WARNING, "Failed to get path of systemctl");
    throw axo_err::Error("sytemctl_not_found");
  }
  return std::make_unique<SystemdServiceList>(systemctl);
}

}  // namespace tvopriv_services_linux
