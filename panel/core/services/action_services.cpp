// The page "Services".
#include <core/services/actions.h>
#include <core/services/log.h>
#include <core/services/monitored.h>
#include <libaxo/axostr.h>
#include <tvoapi/filter.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>

#include <algorithm>
#include <cctype>
#include <cstring>

namespace tvopriv_action_services {
namespace {

using axo_access::AccessAdmin;
using services::FindRow;
using services::interface;
using services::logger;
using services::monitoring::ServMonitor;
using tvo_api::Session;

// The check for an empty name has to stand here: ValidateSrvElid lets one through, since an empty
// text has no character that could offend.
void RequireName(const Session& ses, const std::string& name) {
  if (name.empty()) throw axo_err::Value("elid", "");
  ValidateSrvElid(ses, name);
}

// Registering, finding and deleting a problem go by this one key, "services.stop.problem" for
// "stop", so all three have to build it here.
std::string ProblemOf(const std::string& order) {
  return "services." + order + ".problem";
}

/// A refused order fails no request: the other services of the group are still to get theirs.
void Tell(Session& ses, const std::string& order, const std::string& name, const services::Outcome& outcome,
          const std::string& run = {}) {
  // A refusal is told twice: as a problem that outlasts the request, and as a banner in the answer
  // to this one. The function then returns normally, so callers go on to their next step either
  // way.
  if (!outcome) {
    tvo_api::RegisterProblem(ProblemOf(order), name, tvo_api::ProblemWarning, 60)
        .add_param("service", name)
        .add_param("run", run)
        .add_info(outcome.words)
        .set_manual(order == "restart")  // by itself its solver does nothing
        .Post();
    ses.NewBanner("services_" + order + "_fail", Session::Banner::Error)
        .SetParam("service", name)
        .SetParam("words", outcome.words);
    // Older problems stay registered after a refusal, for the order that would have outdated them
    // did not go through.
    return;
  }
  // The last order holds: the solver of an older one would undo it.
  for (const char* older : {"start", "stop", "restart", "notresponse", "stopped"})
    if (tvo_api::HasProblem(ProblemOf(older), name)) tvo_api::DeleteProblem(ProblemOf(older), name);
}

// Whatever is not Running counts as "stopped", an unknown state included. The filter offers these
// same two words and Matches compares with them, so a change here has to be made there too.
std::string StateWord(const services::Service& service) {
  return service.state == services::Running ? "started" : "stopped";
}

const char* YesNo(bool yes) {
  return yes ? "yes" : "no";
}

// One list in two views: the plain one, and the one with the parameter "unknown", where services
// are excluded and their processes set. List reads the parameter and TunePage fits the buttons to
// it. Suspend and Resume pair the order to the service manager with the monitor's entry and the
// row's flag, which have to change together.
class ActionServices : public tvo_api::ExtListAction {
 public:
  ActionServices() : ExtListAction("services", AccessAdmin) {
    new ActionSrvRedirect("unknown", AccessAdmin, this);
    new ActionSrvExclude("exclude", AccessAdmin, this);
    new ActionSetBin("setbin", AccessAdmin, this);
    new Filter(this);
  }

  // Joins three sources by the service's name: the service manager's list, the table's rows and
  // the monitor's entries. The first decides which services can appear; the other two only add to
  // the columns or, through IsExclude, hide a line.
  void List(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const bool unknown = ses.Has("unknown");
    TunePage(ses, unknown);
    services::ServiceMap all;
    interface()->GetServiceList(all, unknown);
    // Kept as a copy, because the ServMonitor it comes from is a temporary and gone after this
    // statement.
    const services::ServiceMap monitored = ServMonitor().entries();
    const bool monitoring = !MonitoringPeriod().empty(), filtered = Filter::IsSet(ses);
    for (const auto& [name, service] : all) {
      if (filtered && !Matches(ses, service)) continue;
      // Null for a service without a row, which is why each use of the row below asks for it
      // first.
      const auto row = FindRow(name);
      const bool excluded = row && row->IsExclude;
      // The view with "unknown" still shows excluded services, or nobody could pick one there to
      // bring it back.
      if (excluded && !unknown) continue;
      ses.NewElem();
      ses.AddChildNode("state", StateWord(service));
      ses.AddChildNode("name", name);
      ses.AddChildNode("autostart", YesNo(service.autostart));
      // IsMon reads the other way round: true means that monitoring is paused, as MarkPaused sets
      // it. A monitored service with IsMon false gives "mon" on and "mon_disable" off; after
      // Suspend has set the flag, "mon" is off and "mon_disable" on. With no period set both are
      // off and "disable" is on.
      ses.AddChildNode("mon", str::OnOff(monitoring && monitored.contains(name) && row && !row->IsMon));
      ses.AddChildNode("unknown", YesNo(unknown));
      ses.AddChildNode("edit", YesNo(row && unknown));
      ses.AddChildNode("disable", str::OnOff(!monitoring));
      ses.AddChildNode("mon_disable", str::OnOff(monitoring && row && row->IsMon));
      ses.AddChildNode("exclude", YesNo(excluded));
    }
  }

  void Suspend(Session& ses, const std::string& name) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    RequireName(ses, name);
    // First, for the monitor may run at this very moment.
    const bool monitored = SetWatched(name, false);
    // Asked for before the stop, while there is still a run to ask about; Tell puts it into the
    // problem if the stop is refused.
    const std::string run = interface()->RunOf(name);
    Tell(ses, "stop", name, interface()->Stop(name), run);
    // SetWatched returned false when the monitor has no entry for the service, and then there is
    // no pause to show.
    if (monitored) MarkPaused(name, true);
  }

  // Goes in the opposite order to Suspend: the start comes first and the monitor's entry is
  // switched on after it, so that a monitor running in between does not take the service for one
  // that has failed. The paused flag is cleared even without an entry, as AddRow can set it too.
  void Resume(Session& ses, const std::string& name) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    RequireName(ses, name);
    Tell(ses, "start", name, interface()->Start(name));
    SetWatched(name, true);
    MarkPaused(name, false);
  }

 private:
  // Both views share one metadata document, so each removes the buttons that belong to the other.
  // A new button shows up in both until its name is added to one of the two lists.
  static void TunePage(Session& ses, bool unknown) {
    const std::string buttons = "/doc/metadata[@name='services']//toolbtn";
    if (!unknown) {
      ses.xml.RemoveNodes(buttons + "[@name='setbin' or @name='back' or @name='exclude']");
      return;
    }
    ses.xml.RemoveNodes(buttons +
                        "[@name='unknown' or @name='start' or @name='stop' or @name='enable' or @name='disable' or "
                        "@name='restart' or @name='refresh' or @name='add' or @name='remove' or @name='settings' or "
                        "@name='edit']");
    // The title is replaced only when both the node and the message "tune" are found; otherwise
    // the usual one stays.
    const auto title = ses.xml.GetNode("/doc/messages/msg[@name='title']");
    const auto tune = tvo_api::GetMessages(ses.conn.lang(), "services").GetNode("/messages/msg[@name='tune']");
    if (title && tune) title.SetContent(tune.Str());
  }

  // All three conditions must hold. The last compares with the opposite word: for a service with
  // autostart the word is "no", so "yes", "*" and an empty parameter let it pass and "no" drops
  // it.
  static bool Matches(const Session& ses, const services::Service& service) {
    return Filter::CheckValue(ses, "name", service.name) &&
           (ses.Param("state") == "*" || Filter::CheckValue(ses, "state", StateWord(service))) &&
           ses.Param("autostart") != YesNo(!service.autostart);
  }

  // The options have to be the words that StateWord and YesNo give, since Matches compares with
  // those; "*" stands for no restriction.
  struct Filter : tvo_api::FilterAction {
    using FilterAction::FilterAction;
    void FormTune(Session& ses) const override {
      ses.NewSelect("state");
      for (const char* option : {"*", "started", "stopped"}) ses.AddChildNode("msg", option);
      ses.NewSelect("autostart");
      for (const char* option : {"*", "yes", "no"}) ses.AddChildNode("msg", option);
    }
  };

  struct ActionSrvRedirect : tvo_api::ModuleAction {
    using ModuleAction::ModuleAction;
    bool IsModify(const Session&) const override { return false; }
    // Changes nothing itself: it sends the browser back to the list with "unknown" set, which List
    // and TunePage look for.
    void ModuleExecute(Session& ses) const override { ses.Ok(Session::OkList, "func=services&unknown=yes"); }
  };

  struct ActionSrvExclude : tvo_api::ModuleAction {
    using ModuleAction::ModuleAction;
    bool IsModify(const Session&) const override { return true; }
    void ModuleExecute(Session& ses) const override {
      RequireName(ses, ses.Param("elid"));
      for (const auto& name : str::Split<StringVector>(ses.Param("elid"), ",")) {
        const auto row = FindRow(name);
        // The flag lives in the row, so a service without one is passed over.
        if (!row) continue;
        // A toggle: the same button excludes a service and, pressed again, brings it back.
        row->IsExclude = !row->IsExclude;
        row->Post();
      }
      ses.Ok();
    }
  };

  // Get fills the form from the row, and Set writes it back, creates the row or deletes it. The
  // fields are what Processes::StateOf goes by: process names in Bin, a path in Pid.
  struct ActionSetBin : tvo_api::FormAction {
    using FormAction::FormAction;

    void Get(Session& ses, const std::string& elid) const override {
      AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
      // A sent form is built once more to check its fields, and needs no "elid".
      if (elid.empty() && (ses.IsSubmitted() || ses.Has("name"))) return;
      RequireName(ses, elid);
      ses.NewNode("name", elid);
      const auto row = FindRow(elid);
      // Without a row the form opens with just the name; Set creates the row when it is sent.
      if (!row) return;
      ses.NewNode("bin", row->Bin);
      ses.NewNode("pid", row->Pid);
      ses.NewNode("restart", row->Restart);
    }

    void Set(Session& ses, const std::string&) const override {
      AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
      // These parameters must be present but may be empty, for emptying the fields is how a row is
      // given up.
      for (const char* param : {"name", "bin", "pid"})
        if (!ses.Has(param)) throw axo_err::Value(param, "");
      const std::string name = ses.Param("name"), bin = ses.Param("bin"), pid = ses.Param("pid");
      // Trimmed before it is compared or stored, so that " restart " counts as the "restart" of
      // the list below.
      const std::string restart = str::Trim(ses.Param("restart"));
      if (name.empty()) throw axo_err::Value("name", "");
      ValidateSrvElid(ses, name);

      auto row = FindRow(name);
      // An unchanged word is not checked again. If a super administrator stored "kill", a lower
      // one can still edit the pid file and send "kill" back with it, but changing the word to
      // "mask" is refused.
      if (!row || row->Restart != restart) CheckRestartWord(ses, restart);
      // Emptying all the fields drops the row. CheckXmlAndDb then finds none and can build a fresh
      // one from the catalogue, which makes this the way back to the panel's own values.
      if (row && bin.empty() && pid.empty() && restart.empty()) return row->Delete();
      // Returns before IsCustom is set, so sending the form untouched does not mark a row as
      // custom.
      if (row && row->Bin == bin && row->Pid == pid && row->Restart == restart) return;
      if (!row) {
        row = services::services_db->Get<services::ServicesTable>();
        row->New();
        row->Name = name;
      }
      row->Bin = bin;
      row->Pid = pid;
      row->Restart = restart;
      row->IsCustom = true;
      row->Post();
    }

    /// The word is any command of systemctl, and with "enable --now FILE" one is root.
    static void CheckRestartWord(const Session& ses, const std::string& word) {
      // The whole text is compared, so a listed word with anything after it is refused. The empty
      // word means that none is set.
      static const StringSet harmless = {"", "restart", "reload", "force-reload", "try-restart", "reload-or-restart"};
      if (ses.auth.level() < axo_access::Super && !harmless.contains(word)) throw axo_err::Value("restart", word);
    }
  };
};

/// Keeps "Started: 1" from standing beside the reason why it didn't start.
struct EventNoFalseSuccess : tvo_api::Event {
  explicit EventNoFalseSuccess(const char* func) : Event(func, "services.outcome", After, "") {}
  // Runs when the action is done and the banners are in the document. One failure removes the
  // success banners of the whole group: with two services, one started and one refused, just the
  // refusal is reported.
  void AfterExecute(Session& ses) const override {
    if (ses.xml.GetNode("/doc/banner[@status='1']"))
      ses.xml.RemoveNodes("/doc/banner[starts-with(@id, 'groupsuccess_')]");
  }
};

struct ServicesRestartAction : tvo_api::GroupAction {
  ServicesRestartAction() : GroupAction("services.restart", AccessAdmin) {}
  // Leaves the monitor's entry and the paused flag alone, unlike Suspend and Resume, as the
  // service is meant to run before and after.
  void ProcessOne(Session& ses, const std::string& name) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    RequireName(ses, name);
    Tell(ses, "restart", name, interface()->Restart(name));
  }
};

/// Switches the start at boot on or off.
template <bool On>
struct ServicesBootAction : tvo_api::GroupAction {
  ServicesBootAction() : GroupAction(On ? "services.enable" : "services.disable", AccessAdmin) {}
  // A refusal is thrown here instead of going through Tell, so it registers no problem and clears
  // none.
  void ProcessOne(Session& ses, const std::string& name) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    if (name.empty()) throw axo_err::Error("elid");
    ValidateSrvElid(ses, name);
    const auto outcome = On ? interface()->Enable(name) : interface()->Disable(name);
    if (!outcome)
      throw axo_err::Error(On ? "enable_fail" : "disable_fail")
          .add_param("service", name)
          .add_param("words", outcome.words);
  }
};
using ServicesEnableAction = ServicesBootAction<true>;
using ServicesDisableAction = ServicesBootAction<false>;

TVO_MODULE(services, "srvcs") {
  // Without a service manager nothing is registered. The actions above rely on this and use
  // interface() without a check.
  if (!interface()) return;
  new ActionServices;
  new EventNoFalseSuccess("services.resume");
  new EventNoFalseSuccess("services.suspend");
  new ServicesRestartAction;
  new EventNoFalseSuccess("services.restart");
  new ServicesDisableAction;
  new ServicesEnableAction;
  RegisterMonitoringPages();
  RegisterMonitor();
  axo_cf::AddParam("SrvMonitoringPeriod", "15");
  // An empty period means that monitoring is off, and then neither the crontab task nor the
  // property is set up.
  if (const std::string period = MonitoringPeriod(); !period.empty()) {
    InitAutosolveTask(period);
    apistat::ModuleProperty("services", "monitoring");
  }
  apistat::ModuleUse("services");
  FixSpamassasinPostgreyBin();
}

}  // namespace

bool SetWatched(const std::string& name, bool watched) {
  ServMonitor monitored;
  ServMonitor::iterator entry;
  if (!monitored.Find(name, entry)) return false;
  // std::exchange writes the new value and returns the old one, so the file is saved only on a
  // change. The return value tells that an entry exists, not that it changed.
  if (std::exchange(entry->second.enable, watched) != watched) monitored.Save();
  return true;
}

void MarkPaused(const std::string& name, bool paused) {
  const auto row = FindRow(name);
  // No row or no change means no write, so callers need not look at the present state first.
  if (!row || row->IsMon == paused) return;
  row->IsMon = paused;
  row->Post();
}

void ValidateSrvElid(const Session& ses, const std::string& name) {
  // Whoever chose what stands behind an "@" would tell a program of root's what to do. The list has no such names, nor
  // any with blanks of one kind or another: by a sentence "Problems" would tell root himself.
  const auto is_usual = [](unsigned char c) { return std::isalnum(c) || (c && std::strchr("+-.:_", c)); };
  // A dash is fine inside a name but not in front, where a command would read an option:
  // "php8.1-fpm" passes, "-H" and "a/b" do not. The test for zero in is_usual is needed because
  // strchr also finds the zero that ends its string.
  if (name.starts_with('-') || !std::ranges::all_of(name, is_usual)) throw axo_err::Value("elid", name);
  // Each order to the first flushes all rules, and for a moment a customer's program gets what a cloud tells about the
  // server, such as root's password. Without the others, only who has root's shell or the console gets the panel back.
  static const StringSet for_super = {"nftables",         "panvera",        "networking",
                                      "systemd-networkd", "NetworkManager", "dbus-org.freedesktop.network1"};
  if (ses.auth.level() < axo_access::Super && for_super.contains(name))
    throw axo_err::Error("services", "for_super", name);
}

}  // namespace tvopriv_action_services
