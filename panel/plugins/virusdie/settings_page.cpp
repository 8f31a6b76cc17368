// The administrator's page: it installs the scanner, and then has the settings for all users.
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/scanner.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/tables.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/error.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

namespace plugin_virusdie {
namespace {

using tvo_api::Session;
using tvo_db::GetCache;

const char Period[] = "email_report_period", PeriodParam[] = "VirusdieAdminReportsPeriod";

/// A field of the form and its setting. An empty value goes back to the default.
struct Setting {
  const char *field, *name, *otherwise;
  enum { Text, Box, Number } kind;
};
const Setting Settings[] = {{"user_chunk", "virusdie_user_chunk", "5", Setting::Number},
                            {"priority", "virusdie_scan_priority", "0", Setting::Text},
                            {"scan_archive", "scan_archive", "off", Setting::Box},
                            {"threads_count", "threads_count", "0", Setting::Number},
                            {"scan_all_files", "scan_all_files", "on", Setting::Box},
                            {"no_bin", "no_bin", "on", Setting::Box},
                            {"auto_update", "auto_update", "on", Setting::Box},
                            {"sendvdemail", "sendvdemail", "", Setting::Box},
                            {"send_admin_reports", "send_admin_reports", "", Setting::Box},
                            {"email", "email", "", Setting::Text},
                            {"report_maxsize", "report_maxsize", "536870912", Setting::Number}};

using Choices = std::vector<std::pair<const char*, const char*>>;  // values and their messages
const Choices Priorities = {{"-20", "very_high"}, {"-10", "high"}, {"0", "medium"}, {"10", "low"}, {"19", "very_low"}};
const Choices Periods = {{"15", "15min"}, {"30", "30min"}, {"60", "1hr"},   {"180", "3hr"},
                         {"360", "6hr"},  {"720", "12hr"}, {"1440", "24hr"}};

void FillSelect(Session& ses, const char* name, const Choices& choices) {
  ses.NewSelect(name);
  for (const auto& [key, message] : choices) ses.AddChildNode("msg", message).SetProp("key", key);
}

void RequireChoice(const Session& ses, const char* field, const Choices& choices) {
  const std::string value = ses.Param(field);
  if (value.empty()) return;
  for (const auto& choice : choices)
    if (value == choice.first) return;
  throw axo_err::Value(field, value);
}

void Check(const Session& ses) {
  for (const auto& setting : Settings)
    if (setting.kind == Setting::Number &&
        ses.Param(setting.field).find_first_not_of("0123456789") != std::string::npos)
      throw axo_err::Value(setting.field, ses.Param(setting.field));
  RequireChoice(ses, "priority", Priorities);
  RequireChoice(ses, Period, Periods);
  if (ses.Checked("sendvdemail") && !tvo_api::CanSendEmail()) tvo_api::NotConfigured("nosendemail", "srvparam", "");
}

void FillPrioritySelect(Session& ses) {
  FillSelect(ses, "priority", Priorities);
}

void FillReportPeriod(Session& ses) {
  FillSelect(ses, Period, Periods);
}

void UnlinkButton(Session& ses, const std::string& name) {
  ses.xml.RemoveNodes("/doc/metadata/form/buttons/button[@name=" + axo_xml::EscapePropValue(name) + "]");
}

class VirusdieSettings : public tvo_api::FormAction {
 public:
  VirusdieSettings() : FormAction("virusdie.settings", axo_access::AccessAdmin) { new VirusdieUninstall(this); }

  void Get(Session& ses, const std::string&) const override {
    if (ses.Param("clicked_button") == "back") return ses.Ok();
    if (VirusdieInstalled()) {
      ses.NewNode("installed", "on");
      ShowInstalled(ses);
      return;
    }
    ses.NewNode("not_installed", "on");
    for (const char* button : {"update", "uninstall"}) UnlinkButton(ses, button);
    const auto& size = std::end(Settings)[-1];
    ses.NewNode(size.field, GetPropValue(size.name, size.otherwise));
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string button = ses.Param("clicked_button");
    if (button == "uninstall") return ses.Ok(Session::OkForm, "virusdie.settings.uninstall");
    if (button == "update") {
      tvo_api::Submit(ses, "virusdie.update");
      return;
    }
    Check(ses);
    if (!VirusdieInstalled()) {
      ses.ProgressSetComment("virusdie_install");
      InstallLocal({axo_cf::GetParam("VirusdieApiKey"), axo_cf::GetParam("VirusdieInjectKey")}, false);
      // The form of a first installation has no boxes: it gets what the page will show.
      for (const char* box : {"auto_update", "scan_all_files", "no_bin"}) SetPropValue(box, "on");
      ses.Ok(Session::OkTop);
    }
    Store(ses);
  }

 private:
  struct VirusdieUninstall : tvo_api::FormAction {
    explicit VirusdieUninstall(const Action* parent) : FormAction("uninstall", axo_access::AccessAdmin, parent) {}

    void Set(Session& ses, const std::string&) const override {
      AXO_DEBUG(logger, "%s", "launch vd uninstall");
      UninstallLocal(false);
      ses.Ok(Session::OkTop, "func=desktop");
    }
  };

  static void ShowInstalled(Session& ses) {
    for (const auto& setting : Settings) ses.NewNode(setting.field, GetPropValue(setting.name, setting.otherwise));
    ses.NewNode(Period, axo_cf::GetParam(PeriodParam));
    FillPrioritySelect(ses);
    FillReportPeriod(ses);
    const std::string present = GetVDVersion(VDVersion::Installed), offered = GetVDVersion(VDVersion::Available);
    ses.NewNode("current_version_info", present.empty() ? "N\\A" : present);
    ses.NewNode("new_version_info", offered.empty() ? "N\\A" : offered);
    const auto cores = tvo_api::InternalCall(ses, "sysinfo").GetNode("/doc/elem[name='cpu_core']/value");
    const auto threads = ses.xml.GetNode("/doc/metadata/form//field/input[@name='threads_count']");
    if (cores && threads) threads.SetProp("checkargs", "0," + cores.Str());
    ShowUpdateBanner(ses, offered, present, false);
  }

  static void Store(const Session& ses) {
    const bool told = IsPostNotifyEnabled();
    for (const auto& setting : Settings) {
      if (!ses.Has(setting.field)) continue;
      const bool box = setting.kind == Setting::Box;
      SetPropValue(setting.name, box ? str::OnOff(ses.Checked(setting.field)) : ses.Param(setting.field));
    }
    if (ses.Checked("send_admin_reports")) tvo_api::email_notify::SetLang("root", ses.conn.lang());
    if (ses.Has(Period)) {
      AXO_DEBUG(logger, "notify period %s", ses.Param(Period).c_str());
      axo_cf::SetParam(PeriodParam, ses.Param(Period));
    }
    if (!told || IsPostNotifyEnabled()) return;
    GetCache()->Query("UPDATE virusdie_usersettings SET sendvdemail='off' WHERE sendvdemail='on'");
    GetCache()->ClearCache("virusdie_usersettings");
  }
};

/// Who removes the plug-in's package wants no scanner left behind.
struct EventPluginDelete : tvo_api::Event {
  EventPluginDelete() : Event("plugin", "plugin.delete_virusdie", After, "") {}

  void BeforeExecute(Session& ses) const override {
    if (ses.Param("name") != "panvera-plugin-virusdie" || !ses.IsSubmitted() || ses.Param("clicked_button") != "delete")
      return;
    AXO_DEBUG(logger, "%s", "delete virusdie files");
    tvo_api::Submit(ses, "virusdie.settings.uninstall");
  }
};

struct EventSysInfoCpuCoreCount : tvo_api::Event {
  EventSysInfoCpuCoreCount() : Event("sysinfo", "virusdie.cpu_count", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto cpu = ses.xml.GetNode("/doc/elem[name='cpu']/value");
    std::string cores = str::CGetWord(cpu ? cpu.Str() : "", ' ');
    if (cores.find_first_not_of("0123456789") != std::string::npos) cores = "1";
    const auto row = ses.xml.GetRoot().AppendChild("elem");
    for (const char* name : {"name", "type"}) row.AppendChild(name, "cpu_core");
    row.AppendChild("value", cores);
    row.AppendChild("detail", "no");
  }
};

/// Mails lead to the panel under the address by which their reader knows it. Whoever asks can make that up, and there
/// is a log-in behind the link: so nobody chooses the one for a higher level.
struct EventAXOUrlForVD : tvo_api::Event {
  explicit EventAXOUrlForVD(const char* page) : Event(page, "set_virusdie_axourl", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet()) return;
    const std::string url = ses.GetManagerUrl();
    AXO_DEBUG(logger, "URL : %s", url.c_str());
    if (url.empty()) return;  // a program asks
    if (ses.auth.level() >= axo_access::Super) return SetPropValue("admin_axourl", url);
    const auto settings = GetCache()->Get<VDUserSettings>();
    if (ses.auth.level() != axo_access::User || !settings->FindByUser(ses.auth.ext("id"))) return;
    settings->AxoUrl = url;
    settings->Post();
  }
};

}  // namespace

void MakeSettingsPage() {
  new VirusdieSettings;
  new EventSysInfoCpuCoreCount;
  new EventPluginDelete;
  for (const char* page : {"virusdie", "virusdie.userreports"}) new EventAXOUrlForVD(page);
}

}  // namespace plugin_virusdie
