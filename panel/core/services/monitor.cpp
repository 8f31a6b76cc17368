// The monitor, which cron calls through addon/srvmon, and the solvers of the services' problems.
#include <core/services/actions.h>
#include <core/services/log.h>
#include <core/services/monitored.h>
#include <libaxo/axoproc.h>
#include <tvoapi/autotask.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>

#include <optional>

namespace tvopriv_action_services {
namespace {

using axo_access::AccessAdmin;
using services::Condition;
using services::interface;
using services::logger;
using services::monitoring::Examine;
using services::monitoring::ServMonitor;
using tvo_api::ProblemParams;
using tvo_api::Session;

constexpr char NotResponding[] = "services.notresponse.problem", StandsStill[] = "services.stopped.problem";
constexpr int PatienceSeconds = 5;
constexpr long UpgradeSeconds = 900;  // a package's upgrade stops its daemon too

/// None for a service that isn't monitored, or is paused.
std::optional<services::Service> WatchedEntry(const std::string& name) {
  ServMonitor monitored;
  ServMonitor::iterator entry;
  if (!monitored.Find(name, entry) || !entry->second.enable) return {};
  return entry->second;
}

struct Verdict {
  enum State { Well, Undecided, Down, Left } state;
  std::string words = {};
};

/// Restarts a watched service if it fails now, once.
Verdict Revive(const std::string& name) {
  const auto entry = WatchedEntry(name);
  if (!entry || Examine(*entry) == services::Running) return {Verdict::Well};
  const Condition condition = interface()->ConditionOf(name);
  if (condition == Condition::Changing) return {Verdict::Undecided};
  // An administrator has stopped it by other means, also for the next boot.
  if (condition == Condition::Inactive && !interface()->StartsAtBoot(name)) return {Verdict::Well};
  // Or only for now: a database server that starts while he copies or repairs its files ruins them.
  if (const auto stopped = interface()->StoppedFor(name)) {
    // The panel itself stops PHP-FPM when no site needs it.
    if (name.find("fpm") != name.npos) return {Verdict::Well};
    return {*stopped < UpgradeSeconds ? Verdict::Undecided : Verdict::Left};
  }
  // A probe takes seconds, in which an administrator may have stopped it.
  if (condition == Condition::Gone || !WatchedEntry(name)) return {Verdict::Well};

  AXO_LOG(logger, WARNING, "Service '%s' is down or doesn't answer, and is restarted", name.c_str());
  const auto outcome = interface()->Restart(name);
  // Some daemons open their ports a moment after they count as started.
  const auto end = std::time(nullptr) + PatienceSeconds;
  while (Examine(*entry) != services::Running) {
    if (!outcome || std::time(nullptr) >= end) return {Verdict::Down, outcome.words};
    axo_proc::Sleep(500);
  }
  return {Verdict::Well};
}

class ActionMonitor : public tvo_api::Action {
 public:
  ActionMonitor() : Action("services.monitor", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    if (!ses.conn.isAdmin()) throw axo_err::Access("function", name());
    axo_file::Lock running;
    if (!running.TryLock("var/srvmon.lock", true)) return;

    services::ServiceMap failed;
    if (!MonitoringPeriod().empty()) ServMonitor().Update(failed);
    std::erase_if(failed, [](const auto& entry) { return !entry.second.enable; });
    // One look can fall into somebody's restart.
    if (!failed.empty()) axo_proc::Sleep(PatienceSeconds * 1000);
    std::map<std::string, Verdict> verdicts;
    for (const auto& [service, entry] : failed) verdicts.emplace(service, Revive(service));
    // Only now: the database has one writer, and a restart can take minutes.
    Report(verdicts);
    WatchAgain();
    if (!MonitoringPeriod().empty()) Discover();
  }

 private:
  /// A listing puts newly installed daemons under monitoring, and nobody may ever open the page.
  static void Discover() {
    try {
      services::ServiceMap known;
      interface()->GetServiceList(known, false);
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "The monitor can't look for new services: %s", error.what());
    }
  }

  /// What was stopped on the page, and runs again, as after a boot, is to come back from its next crash.
  static void WatchAgain() {
    const services::ServiceMap monitored = ServMonitor().entries();
    for (const auto& [name, entry] : monitored) {
      const auto row = entry.enable ? nullptr : services::FindRow(name);
      if (!row || !row->IsMon || interface()->ConditionOf(name) != Condition::Active) continue;
      SetWatched(name, true);
      MarkPaused(name, false);
    }
  }

  static void Report(const std::map<std::string, Verdict>& verdicts) {
    Report(verdicts, Verdict::Down, NotResponding);
    Report(verdicts, Verdict::Left, StandsStill);
  }

  static void Report(const std::map<std::string, Verdict>& verdicts, Verdict::State state, const char* problem) {
    StringSet cured;
    tvo_api::GetProblems(problem, cured);
    for (const auto& [service, verdict] : verdicts) {
      if (verdict.state == state || verdict.state == Verdict::Undecided) cured.erase(service);
      if (verdict.state != state) continue;
      tvo_api::RegisterProblem(problem, service, tvo_api::ProblemWarning, 60)
          .add_param("service", service)
          .add_info(verdict.words)
          .Post();
    }
    for (const auto& service : cured) tvo_api::DeleteProblem(problem, service);
  }
};

struct RestartServicesProblem : tvo_api::Problem {
  RestartServicesProblem() : Problem("services.restart.problem", AccessAdmin) {}
};

struct StopServicesProblem : tvo_api::Problem {
  StopServicesProblem() : Problem("services.stop.problem", AccessAdmin) {}
  bool Solve(Session& ses, const std::string&, const ProblemParams& params) const override {
    const std::string name = params["service"];
    ValidateSrvElid(ses, name);
    if (name.empty()) return false;
    const std::string run = params["run"];
    if (run.empty() || run == interface()->RunOf(name) || interface()->ConditionOf(name) == Condition::Inactive)
      return bool(interface()->Stop(name));
    // Somebody has started it since, as by installing its package, and wants it to run.
    SetWatched(name, true);
    MarkPaused(name, false);
    return true;
  }
};

struct NoResponseServicesProblem : tvo_api::Problem {
  NoResponseServicesProblem() : Problem(NotResponding, AccessAdmin) {}
  bool Solve(Session&, const std::string&, const ProblemParams& params) const override {
    return Revive(params["service"]).state == Verdict::Well;
  }
};

/// Behind nginx, Apache no longer listens where its probe asks.
struct EventServiceReconfigureFinalize : tvo_api::Event {
  EventServiceReconfigureFinalize()
      : Event("webreconfigure.webserver", "services.webreconfigure.restore", After, "#10") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!tvo_api::HasFeature("nginx") || !tvo_api::HasFeature("apache")) return;
    try {
      const auto list = tvo_api::InternalCall(ses, "services");
      const auto name = list.GetNode("(/doc/elem[name='apache2' or name='httpd'])[1][mon='on']/name");
      if (!name) return;
      tvo_api::Submit(ses, "monitoring.add", {{"elid", name.Str()}, {"service_type", "unknown"}});
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Failed to configure web services: %s", error.what());
    }
  }
};

}  // namespace

std::string MonitoringPeriod() {
  const std::string period = axo_cf::GetParam("SrvMonitoringPeriod");
  return period == "0" ? "" : period;
}

void InitAutosolveTask(const std::string& period) {
  const bool on = !period.empty() && period != "0";
  // With this option the line would go and not come back.
  if (on && axo_cf::FindOption("DoNotRestoreTasks")) return;
  try {
    const std::string command = axo_file::ConcatPath(axo_file::GetCurrentDir(), "addon/srvmon");
    tvo_api::task::Remove(command);
    if (!on) return;
    tvo_api::task::Schedule(command, period == "60" ? "0 * * * *" : "*/" + period + " * * * *",
                            "Veltrano services monitoring task (srvmon)");
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to create monitoring task schedule, reason: %s", error.value().c_str());
  }
}

void RegisterMonitor() {
  new ActionMonitor;
  new RestartServicesProblem;
  new StopServicesProblem;
  new NoResponseServicesProblem;
  new EventServiceReconfigureFinalize;
}

}  // namespace tvopriv_action_services
