/*
 * Turns the services that a service manager reports into the list that the panel shows, and keeps
 * the table and the monitoring in step with it. Reconcile leads: for each service with a row or a
 * catalogue entry it calls CheckXmlAndDb, which takes the row or lets AddRow make one, and has
 * Processes judge the state where the manager gave none. AutoDisableDelSrv then clears up after
 * services that are gone. One Processes object serves the whole pass, so /proc is read at most
 * once.
 */
#include <core/services/catalogue.h>
#include <core/services/discovery.h>
#include <core/services/log.h>
#include <core/services/monitored.h>
#include <fcntl.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>

namespace services {
namespace {

namespace raw = axo_file::raw;

// Longer names are cut to this length before they are compared, as /proc holds no more:
// "NetworkManager-dispatcher" is looked up as "NetworkManager-".
constexpr size_t KernelNameLength = 15;

StringSet ProcessNames() {
  StringSet names;
  for (axo_file::Dir dir("/proc"); dir.Read();) {
    // Processes are the folders with a number for a name; entries such as "meminfo" are passed
    // over.
    if (str::Int(dir.name()) <= 0) continue;
    // "PID (NAME) STATE ...", where the name can hold anything.
    const std::string stat = axo_file::ReadE(dir.FullName() + "/stat");
    // Takes the first "(" and the last ") ", as the name may hold both. In "7 (a) b) S 1" they are
    // at 2 and 7, which gives the name "a) b" and the state "S".
    const size_t open = stat.find('('), close = stat.rfind(") ");
    // A zombie has ended and waits to be collected, so it must not make its service count as
    // running.
    if (close != std::string::npos && stat[close + 2] != 'Z') names.insert(stat.substr(open + 1, close - open - 1));
  }
  return names;
}

StringSet RowNames() {
  StringSet names;
  for (auto rows = services_db->Query("SELECT name FROM services"); !rows->Eof(); rows->Next())
    names.insert(rows->AsString(0));
  return names;
}

// The service manager's word goes first; processes are looked at only when it can't tell.
bool Runs(const ServicesTable& row, const Processes& processes) {
  const Condition condition = interface()->ConditionOf(row.Name);
  return condition == Condition::Untold ? processes.StateOf(row.Bin, row.Pid) == Running
                                        : condition == Condition::Active;
}

void Monitor(const std::string& name) {
  // With no period set monitoring is off as a whole, so it is switched on first, at 15 minutes.
  if (axo_cf::GetParam("SrvMonitoringPeriod").empty())
    tvo_api::Submit("monitoring.settings", {{"mon", "on"}, {"period", "min_15"}});
  tvo_api::Submit("monitoring.add", {{"elid", name}});
}

/// Null when the catalogue doesn't tell how to find the service's processes.
std::shared_ptr<ServicesTable> AddRow(const std::string& name, StringMap& params, const Processes& processes) {
  if (params["binpath"].empty() && params["pid"].empty()) return nullptr;
  auto row = services_db->Get<ServicesTable>();
  // The request that listed before this one may not have committed yet.
  if (row->DbFindForUpdate("name=?", name)) return row;
  AXO_DEBUG(logger, "Service '%s' add bin '%s'", name.c_str(), params["binpath"].c_str());
  row->New();
  row->Name = name;
  row->Bin = params["binpath"];
  row->Type = params["type"];
  row->Pid = params["pid"];
  row->ExcludeList = params["exclude"];
  const bool is_watched = params["ismon"] == "yes";
  // The monitor would start one that doesn't run, as while its package is being set up: it waits until that is done.
  row->IsMon = is_watched && !Runs(*row, processes);
  row->Post();
  // Follows Post, so the row is written before the service is handed to the monitoring.
  if (is_watched) Monitor(row->Name);
  return row;
}

}  // namespace

State Processes::StateOf(const std::string& names, const std::string& pid_file) const {
  const auto wanted = str::Split<StringVector>(names, ",");
  // Read on the first question that has names and kept from then on. An object therefore shows one
  // moment and should not outlive the pass it was made for.
  if (!wanted.empty() && !names_) names_ = ProcessNames();
  for (const auto& name : wanted)
    if (!name.empty() && names_->contains(name.substr(0, KernelNameLength))) return Running;

  // A killed daemon leaves its file behind. And the path is an administrator's: it may lead to anything, and in a
  // customer's folder to a pipe a moment later. So what is read is what was looked at.
  const raw::Descriptor place(open(pid_file.c_str(), O_PATH | O_CLOEXEC));
  // Without a file the names decide: if some were given and none was found, the service is
  // stopped; if there were none, nothing is known.
  if (!place) return wanted.empty() ? StateUnknown : Stopped;
  const axo_file::Info file(place.get());
  constexpr int longest = 4096;
  if (!file.IsFile() || file.Size() == 0 || file.Size() > longest) return Stopped;
  // Opening through the descriptor reaches the very file examined above, even if the path leads
  // elsewhere by now. O_PATH did not open the content, so a pipe could not block there.
  const raw::Descriptor content(open(("/proc/self/fd/" + str::Str(place.get())).c_str(), O_RDONLY | O_CLOEXEC));
  std::string text;
  if (!content || !raw::ReadAll(content.get(), text, longest)) return Stopped;
  const auto pid = static_cast<axo_proc::Pid_t>(str::Int(text));
  return pid > 0 && axo_proc::Exists(pid) ? Running : Stopped;
}

int CheckStateByBinList(const std::string& binpath) {
  // No pid file is given, so an empty list yields StateUnknown, which is reported here as Stopped.
  return Processes().StateOf(binpath, "") == Running ? Running : Stopped;
}

int CheckXmlAndDb(const std::string& name, axo_xml::Xml& catalogue, StringSet& excluded, axo_thread::SafeLock& lock,
                  bool check, const Processes& processes) {
  // Held to the end, so that looking for a row and adding it are one step; otherwise two threads
  // could both miss it and both add it.
  const axo_thread::SafeSection section(lock);
  AXO_DEBUG(logger, "Service status find DB");
  auto row = FindRow(name);
  if (row) {
    AXO_DEBUG(logger, "Service '%s' is custom '%s'", name.c_str(), row->IsCustom ? "yes" : "no");
    str::Split(row->ExcludeList.AsString(), " ", excluded);
  } else {
    AXO_DEBUG(logger, "Service status update XML");
    // The keys tell GetXmlParam what to fetch; one left out here would reach AddRow as an empty
    // text.
    StringMap params = {{"binpath", ""}, {"type", ""}, {"pid", ""}, {"ismon", ""}, {"exclude", ""}};
    if (!GetXmlParam(catalogue, name, params)) return StateUnknown;
    if (!params["exclude"].empty())
      AXO_DEBUG(logger, "Name: '%s' Exclude List: '%s'", name.c_str(), params["exclude"].c_str());
    str::Split(params["exclude"], " ", excluded);
    row = AddRow(name, params, processes);
  }
  if (!row || (row->Bin == "" && row->Pid == "")) return StateUnknown;
  return check ? processes.StateOf(row->Bin, row->Pid) : Running;
}

void ServiceList::Reconcile(const ServiceMap& found, State fallback, ServiceMap& map, bool all) {
  axo_xml::Xml catalogue;
  LoadCommonXML(catalogue);
  // Read once before the loop, so that a service found in neither set costs no query of its own.
  const StringSet described = CatalogueNames(catalogue), stored = RowNames();
  const Processes processes;
  StringSet excluded;
  for (auto [name, service] : found) {
    // A state that the manager did tell is kept. CheckXmlAndDb is still called then, for the row
    // and the hidden names.
    const bool check = service.state == StateUnknown;
    bool known = stored.contains(name);
    if (known || described.contains(name)) {
      StringSet hidden;
      const int code = CheckXmlAndDb(name, catalogue, hidden, lock_, check, processes);
      if (check) service.state = code;
      // Only a running service hides others: if "a" runs and its list is "b c", both leave the
      // page; if "a" is stopped, they stay.
      if (service.state == Running && code != StateUnknown) excluded.merge(hidden);
      // Asked again because CheckXmlAndDb may just have made the row.
      known = known || FindRow(name);
    }
    if (service.state == StateUnknown) service.state = fallback;
    if (known || all) map.emplace(name, service);
  }
  // Has to come before the hidden names are erased. It deletes the rows of services that the map
  // lacks, and hidden ones should lose their monitoring but keep their rows.
  AutoDisableDelSrv(map, excluded);
  for (const auto& name : excluded) map.erase(name);
}

void ServiceList::AutoDisableDelSrv(ServiceMap& services, const StringSet& excluded) {
  StringSet unwatched = excluded;
  // RowNames has collected the names before the loop starts, so deleting rows does not disturb a
  // running query.
  for (const auto& name : RowNames()) {
    if (services.contains(name)) continue;
    unwatched.insert(name);
    if (const auto row = FindRow(name)) row->Delete();
  }
  monitoring::ServMonitor monitored;
  for (const auto& name : unwatched) monitored.Remove(name);
}

}  // namespace services
