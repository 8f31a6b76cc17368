// The pages that say which services are watched, and how often.
#include <core/firewall/netstat.h>
#include <core/services/actions.h>
#include <core/services/log.h>
#include <core/services/monitored.h>
#include <core/services/probes.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unsent.h>

#include <algorithm>

namespace tvopriv_action_services {
namespace {

using axo_access::AccessAdmin;
using services::FindRow;
using services::logger;
using services::Service;
using services::monitoring::ServMonitor;
using tvo_api::Session;

// The minutes to choose from. They are strings because the form and the stored setting use them as
// text.
const StringVector Periods = {"1", "5", "15", "60"};

/// The ports on which processes of these names listen, by the address under which a probe reaches them.
using Endpoints = std::map<std::string, std::set<long>>;

// Process names are separated by commas. The sockets of them all are gathered in one list, so
// processes that share an address have their ports in one set. A name that listens nowhere adds
// nothing.
Endpoints EndpointsOf(const std::string& process_names) {
  tvo_netstat::NetSrv sockets;
  sockets.GetSrv();
  auto table = sockets.GetParam();
  StringVector names, items;
  str::Split(process_names, ",", names);
  for (const auto& name : names) str::Split(table[name]["ip"], " ", items);
  Endpoints endpoints;
  for (auto& address : items) {
    // Cuts the port off at the last colon, since an IPv6 address has colons of its own. ":::22"
    // gives port 22 and leaves "::".
    const long port = str::Int(str::RGetWord(address, ':'));
    endpoints[address == "::" ? "::1" : address == "0.0.0.0" ? "127.0.0.1" : address].insert(port);
  }
  return endpoints;
}

// Removes an earlier list first, so that a second call replaces the ports and doesn't add to them.
void OfferPorts(Session& ses, const std::set<long>& ports) {
  ses.xml.RemoveNodes("/doc/slist[@name='service_select_port']");
  ses.NewSelect("service_select_port");
  for (const long port : ports) ses.AddChildNode("val", str::Str(port));
}

// Does nothing if the form has no such input.
void SetReadOnly(Session& ses, const std::string& field) {
  if (const auto input = ses.xml.GetNode("/doc/metadata/form/field[@name='" + field + "']/input"))
    input.SetProp("readonly", "yes");
}

// The form that puts a service under watch or changes how it is watched. An address and port are
// either picked from those the processes listen on or, with "custom" on, typed in.
class AddMonitoringAction : public tvo_api::FormAction {
 public:
  AddMonitoringAction() : FormAction("monitoring.add", AccessAdmin) {}

  void Get(Session& ses, const std::string& name) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    ValidateSrvElid(ses, name);
    const services::ServiceMap monitored = ServMonitor().entries();
    const auto row = FindRow(name);
    ses.NewNode("service_name", name);
    // What is stored for a watched service comes before the defaults of its row.
    if (const auto entry = monitored.find(name); entry != monitored.end()) {
      AXO_DEBUG(logger, "%s:%d Service '%s' find!", "action_services", __LINE__, name.c_str());
      ShowEntry(ses, entry->second);
    } else if (row) {
      if (row->Bin != "") {
        // The row knows the process names, so they are shown but can't be edited.
        ses.NewNode("service_process_name", row->Bin);
        SetReadOnly(ses, "service_process_name");
      }
      // The type is proposed to people only. A call from inside the panel gets none, and with an
      // unknown type Set makes no probe.
      if (row->Type != "" && !ses.conn.isInternal()) ses.NewNode("service_type", row->Type);
    }
    if (row) OfferChoices(ses, row->Bin);
  }

  // Renews the ports after another address was picked. For an address on which nothing listens the
  // map yields an empty set, and so an empty list.
  void SetValues(Session& ses, const std::string&, const std::string& address) const override {
    OfferPorts(ses, EndpointsOf(ses.Param("service_process_name"))[address]);
  }

  void Set(Session& ses, const std::string& name) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (name.empty()) return;
    ValidateSrvElid(ses, name);
    // Who chooses a port from the list means another one than a port of his own.
    if (ServMonitor().Find(name) && !ses.Has("service_select_ip") && !ses.Has("service_select_port"))
      tvo_api::KeepUnsent(ses, [&](Session& form) { Get(form, name); });
    // Has to come after KeepUnsent, which fills in the parameters that are read here.
    Service entry = FromRequest(ses, name);
    // For an unknown type there is no question to put to the service, so address and port aren't
    // checked either.
    if (entry.type != services::Unknown) CheckProbe(entry);

    ServMonitor monitored;
    if (ServMonitor::iterator old; monitored.Find(name, old)) {
      // Saving the form changes how a service is watched, not whether it is. So the switch is
      // taken from the old entry and not from FromRequest.
      entry.enable = old->second.enable;
      old->second = entry;
      monitored.Save();
    } else if (monitored.Add(entry)) {
      ses.NewBanner("monitoring.add", Session::Banner::Info).SetParam("value", name);
    } else {
      ses.NewBanner("monitoring.add.fail", Session::Banner::Error).SetParam("value", name);
    }
  }

 private:
  // Shows a stored entry as typed in by hand, whether or not its address was once picked from the
  // list. A negative port means none and is shown as an empty field.
  static void ShowEntry(Session& ses, const Service& entry) {
    ses.NewNode("service_process_name", entry.process_name);
    ses.NewNode("service_port", entry.port < 0 ? "" : str::Str(entry.port));
    ses.NewNode("service_ip", entry.ip);
    ses.NewNode("service_type", toString(entry.type));
    ses.NewNode("custom", "on");
  }

  static void OfferChoices(Session& ses, const std::string& bin) {
    ses.NewSelect("service_type");
    for (const char* type : {"unknown", "http", "ftp", "pop3", "imap", "smtp", "dns"}) ses.AddChildNode("msg", type);
    const Endpoints endpoints = EndpointsOf(bin);
    // The processes listen nowhere at the moment, so there is nothing to pick from. The form is
    // fixed to typing in.
    if (endpoints.empty()) {
      ses.GetNode("custom").SetContent("on");
      SetReadOnly(ses, "custom");
      return;
    }
    ses.NewSelect("service_select_ip");
    for (const auto& [address, ports] : endpoints) ses.AddChildNode("val", address);
    // SetValues looks the ports up by this parameter, so it has to hold the same names as were
    // used here.
    ses.SetParam("service_process_name", bin);
    // Without a valid choice the first address counts. There is one, because an empty map has
    // returned above.
    const auto chosen = endpoints.find(ses.Param("service_select_ip"));
    OfferPorts(ses, (chosen == endpoints.end() ? endpoints.begin() : chosen)->second);
  }

  // Builds an entry from the request and completes it from the service's row. A service without a
  // row keeps what was sent.
  static Service FromRequest(const Session& ses, const std::string& name) {
    // Decides which pair of fields is read. The other pair may be sent too and is ignored.
    const bool custom = ses.Checked("custom");
    Service entry;
    entry.name = name;
    entry.process_name = str::Trim(ses.Param("service_process_name"));
    entry.type = services::fromString(ses.Param("service_type"));
    entry.ip = str::Trim(ses.Param(custom ? "service_ip" : "service_select_ip"));
    const std::string digits = str::Trim(ses.Param(custom ? "service_port" : "service_select_port"));
    const long port = str::Int(digits);
    // A number with something else in it, such as "80x", is refused and not cut down to 80.
    if (port > 0 && digits.find_first_not_of("0123456789") != std::string::npos)
      throw axo_err::Value("service_port", digits);
    // Keeps the value within what an int can hold: -5 becomes -1, and 5000000 becomes 1000000.
    // Whether it is a real port is left to CheckProbe.
    entry.port = static_cast<int>(std::clamp(port, -1L, 1000000L));
    if (const auto row = FindRow(name)) {
      entry.pid_file = row->Pid;
      // Without names the monitor would take a healthy service for dead.
      if (entry.process_name.empty()) entry.process_name = row->Bin;
      // An administrator has stopped it, and it stays so until he starts it.
      entry.enable = !row->IsMon;
    }
    return entry;
  }

  /// A question that the service can't answer, such as IMAP on a TLS port, would have it restarted at every run.
  static void CheckProbe(const Service& entry) {
    std::string host = entry.ip;
    // "*" is allowed besides an address or a host name.
    if (host != "*" && !test::Ip(host) && !test::HostName(host) && !test::Domain(host))
      throw axo_err::Value("service_ip", entry.ip);
    if (!services::check::IsPort(entry.port)) throw axo_err::Value("service_port", str::Str(entry.port));
    // Puts the question to the running service before anything is saved. So a service that is down
    // can't be entered with a type, only as unknown.
    if (services::monitoring::Examine(entry) == services::NotResponding)
      throw axo_err::Error("monitoring", "noanswer", entry.name)
          .add_param("ip", entry.ip)
          .add_param("port", entry.port);
  }
};

struct RemoveMonitoringAction : tvo_api::GroupAction {
  RemoveMonitoringAction() : GroupAction("monitoring.remove", AccessAdmin) {}
  void ProcessOne(Session& ses, const std::string& name) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    ValidateSrvElid(ses, name);
    ServMonitor().Remove(name);
  }
};

struct MonitoringSettingsAction : tvo_api::FormAction {
  MonitoringSettingsAction() : FormAction("monitoring.settings", AccessAdmin) {}

  // The choices are message names, "min_5" for 5 minutes. Without a stored period "mon" stays
  // unset.
  void Get(Session& ses, const std::string&) const override {
    ses.NewSelect("period");
    for (const auto& period : Periods) ses.AddChildNode("msg", "min_" + period);
    if (const std::string period = MonitoringPeriod(); !period.empty()) {
      ses.NewNode("period", "min_" + period);
      ses.NewNode("mon", "on");
    }
  }

  void Set(Session& ses, const std::string&) const override {
    // Fills in what the request leaves out from the present settings, so that sending a new period
    // alone doesn't switch the monitoring off.
    tvo_api::KeepUnsent(ses, [this](Session& form) { Get(form, ""); });
    // "0" is stored when the monitoring is off.
    std::string period = "0";
    if (ses.Checked("mon")) {
      // Takes what follows the underscore, "15" of "min_15". Anything not on the list is refused
      // before the task or the setting changes.
      period = str::CRGetWord(ses.Param("period"), '_');
      if (std::ranges::find(Periods, period) == Periods.end()) throw axo_err::Value("period", period);
    }
    // Comes before the setting is stored: if the task can't be set up, the error leaves the old
    // period in place.
    InitAutosolveTask(period);
    axo_cf::SetParam("SrvMonitoringPeriod", period);
  }
};

struct ActionAddMon : tvo_api::Action {
  ActionAddMon() : Action("services.addmon", AccessAdmin) {}
  void Execute(Session& ses) const override {
    std::string name = ses.Param("name");
    if (!test::NotEmpty(name)) throw axo_err::Value("name", name);
    tvo_api::InternalCall(ses, "services");  // makes the row of a service that is new
    CheckDbAndAddToMon(name);
  }
};

struct ActionDeleteMon : tvo_api::Action {
  // Unlike monitoring.remove, it doesn't check the name against the services, only that one was
  // sent.
  ActionDeleteMon() : Action("services.deletemon", AccessAdmin) {}
  void Execute(Session& ses) const override {
    if (!ses.Has("name")) throw axo_err::Value("name", "");
    ServMonitor().Remove(ses.Param("name"));
  }
};

}  // namespace

// Does nothing for a service without a row or for one already watched, so a repeated call doesn't
// overwrite an administrator's settings. Otherwise it submits the form with the name alone, and
// the form's defaults fill in the rest.
void CheckDbAndAddToMon(const std::string& name) {
  if (!FindRow(name) || ServMonitor().Find(name)) return;
  tvo_api::Submit("monitoring.add", {{"elid", name}});
}

// The actions are made for what their constructors do, so no pointer is kept here.
void RegisterMonitoringPages() {
  new ActionAddMon;
  new ActionDeleteMon;
  new MonitoringSettingsAction;
  new AddMonitoringAction;
  new RemoveMonitoringAction;
}

}  // namespace tvopriv_action_services
