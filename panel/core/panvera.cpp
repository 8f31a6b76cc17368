#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <libaxo/axouser.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/update.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/notloaded.h>
#include <tvocommonbase/redirect_actions.h>
#include <tvodb/tvodb.h>

namespace tvopriv_panvera {
namespace {

axo_log::Module logger("auxiliary", "panvera");

using tvo_api::Session;

/// Leads people whose language has no news pages to the English ones.
struct DashboardNewFeatEvent : tvo_api::Event {
  DashboardNewFeatEvent() : Event("dashboard", "new_features_event", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet()) return;
    if (ses.auth.level() == axo_access::User && axo_cf::FindOption("HideBanner")) {
      ses.xml.RemoveNodes("/doc/block[@name='new_features']");
      return;
    }
    const std::string lang = ses.conn.lang();
    if (lang == "ru" || lang == "en") return;
    if (const auto url = ses.xml.GetNode("/doc/block[@name='new_features']/url"))
      url.SetContent(str::Replace(url.Str(), "/" + lang + "/", "/en/"));
  }
};

struct HideKernelcareOn32OSEvent : tvo_api::Event {
  HideKernelcareOn32OSEvent() : Event("plugin", "plugin.hide_kernelcare", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (axo_env::GetOSArchitecture() != 4) return;
    AXO_DEBUG(logger, "Module kernelecare is not supported for 32-bit architecture");
    ses.xml.RemoveNodes("/doc/list/elem[license='KernelCare']");
  }
};

struct EventDefaultAdmin : tvo_api::Event {
  EventDefaultAdmin() : Event("defaultadmin", "event_defaultadmin", After, "") {}
  void BeforeExecute(Session& ses) const override { ses.NewNode("defaultadmin", axo_user::GetDefaultAdministrator()); }
};

/// A name of English letters, digits, "-", "_", "." and spaces that begins with none of the digits or "-".
class CheckAlphanumSpace : public tvo_api::CheckValue {
 public:
  CheckAlphanumSpace() : CheckValue("alphanumspace", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override {
    static const std::string digits = "0123456789";
    static const std::string all = digits + "-_. abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    value = str::Trim(value);
    if (value.empty()) return true;
    return value[0] != '-' && digits.find(value[0]) == std::string::npos &&
           value.find_first_not_of(all) == std::string::npos;
  }
};

TVO_MODULE(panvera_seturl, "tvolimit axo:last") {
  axo_cf::AddParam("ChangelogUrl", "");
  if (const std::string url = axo_cf::GetParam("ChangelogUrl"); !url.empty())
    tvo_api::InternalCall("changelog.seturl", "url=" + str::url::Encode(url));
  apistat::Info("ver=Mintu");
  new EventDefaultAdmin;
}

TVO_MODULE(panvera, "tvodb") {
  const std::string home = "/var/www";
  axo_cf::SetPathDefault("DefaultHomeDir", home);
  if (axo_cf::GetPath("DefaultHomeDir") != home) apistat::ConfParamUse("DefaultHomeDir");
  // What can't be loaded is in the log already. The panel works without it, but touches nobody's things meanwhile.
  const auto fails = [](const std::string& module) {
    return !tvo_api::LoadModule(module) && axo_file::Exists("lib/" + module + ".so");
  };
  if (fails("database")) tvo_api::AddNotLoaded("db", "start", "");
  if (fails("web") && !axo_cf::GetParam("WebModules").empty() &&
      !tvo_api::GetNotLoadedMap().contains("webdomain"))
    tvo_api::AddNotLoaded("webdomain", "start", "");
  if (fails("email")) tvo_api::AddNotLoaded("emaildomain", "start", "");
  tvo_api::LoadModule("letsencrypt");
  // Few hosting servers set up other machines. The rest has no pages, nightly jobs and downloads for it.
  if (!axo_cf::GetPath("ostemplatedir").empty() || !axo_cf::GetPath("recipedir").empty())
    tvo_api::LoadModule("libsysimage-api");
  new DashboardNewFeatEvent;
  new HideKernelcareOn32OSEvent;
  new common_redirect_actions::VideoTutorials("video_tutorials", axo_access::AccessAdmin);
  new CheckAlphanumSpace;
}

/// Calls a function of the panel in the background, once all modules stand.
void RunFixTask(const std::string& func) {
  if (!tvo_api::HasAction(func)) {
    AXO_LOG(logger, INFO, "There is no '%s' to run", func.c_str());
    return;
  }
  axo_task::LongTask task("sbin/axoctl", func, "globalindex");
  task.SetParams({"-m", "panvera", func}).Start(axo_task::AtCommit | axo_task::Reenter);
}

// Counts as done whatever comes of it: each step can also be run by hand.
void FixEmailAndWebData() {
  const std::string name = "fix_TVO-1485_restore_email_and_web_data";
  tvo_api::Fix fix(axo_env::IsDebianFamily(axo_env::GetOsType()) ? name + "_debian" : name, true);
  if (!fix) return;
  try {
    tvo_db::GetCache()->RebuildGlobalIndex();
    for (const char* func : {"recache.email", "recache.email.alias", "recache.email.filter", "recache.email.dmarc",
                             "recache.email.dkim", "recache.webdomain"})
      RunFixTask(func);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, ERROR, "The records of mail and sites were not read anew: %s", error.what());
  }
}

TVO_MODULE(common_fix, "axo:services") {
  FixEmailAndWebData();
  // In the scripts of an earlier version, a sorting rule's pattern such as "?iagra*" fits every letter.
  if (const tvo_api::Fix fix("sorting_patterns", true); fix) RunFixTask("recache.email.filter");
}

}  // namespace
}  // namespace tvopriv_panvera
