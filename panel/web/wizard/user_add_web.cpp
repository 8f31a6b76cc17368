/*
 * Adds a block for the first site to the wizard for a new user, and makes the site through
 * webdomain.edit when the wizard is done. The user's limit decides whether the block takes part.
 * The steps keep nothing in the objects: what one page sets reaches the next and MakeSite() as
 * parameters of the session. The last page is a function of its own, so a separate event names the
 * site there.
 */
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/auth.h>
#include <tvoapi/connection.h>
#include <tvoapi/error.h>
#include <tvoapi/problems.h>
#include <tvoapi/wizard.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/user_add_event.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>

// The wizard for a new user makes his first site too.
namespace tvopriv_wizard_user_add_web {
namespace {

using tvo_api::Session;
using tvopriv_action_webdomain::logger;

// One PHP mode that the user may have is enough to switch PHP on for his site.
bool MayUsePhp(const Session& ses) {
  for (const std::string mode : {"mod", "cgi", "fcgi_apache", "fcgi_nginxfpm", "lsapi"})
    if (ses.Checked("limit_php_mode_" + mode)) return true;
  return false;
}

void MakeSite(Session& ses, const std::string& application) {
  const std::string site = ses.Param("webdomain_name");
  const StringMap fields = {{"owner", ses.Param("name")},
                            {"name", site},
                            {"aliases", tvopriv_action_webdomain::DefaultAliases(site)},
                            {"ipaddrs", ses.Param("webdomain_ip")},
                            {"email", "webmaster@" + site},
                            {"cgi", ses.Param("limit_cgi")},
                            {"secure", ses.Param("limit_ssl")},
                            {"ssl_cert", "selfsigned"},
                            {"php", str::OnOff(MayUsePhp(ses))},
                            {"srv_gzip", "on"},
                            {"script_selector", application}};
  tvo_api::UserAddEvent::Make(ses, "webdomain.edit", fields);
}

/// The parameters `domain` and `ip` are shared with the blocks of other modules.
struct ActionUserAdd : tvo_api::UserAddEvent {
  ActionUserAdd() : UserAddEvent("web", "#300") {}

  int WizState(Session& ses) const override {
    // A limit that wasn't sent counts like "0", but an empty one passes.
    const bool allowed = ses.Has("limit_webdomains") && ses.Param("limit_webdomains") != "0";
    AXO_LOG(logger, TRACE, "%s web result = %s", "WizState", allowed ? "true" : "false");
    return allowed ? tvo_api::Wizard::Normal : tvo_api::Wizard::Unavailable;
  }

  void WizGet(Session& ses, const std::string&) const override {
    ses.NewNode("webdomain", "on");
    // A name that was already sent stays; the one from another block is just a proposal.
    if (!ses.Has("webdomain_name") && !ses.Param("domain").empty()) ses.NewNode("webdomain_name", ses.Param("domain"));
    StringVector addresses;
    tvo_api::GetIpAddrList(addresses);
    ses.NewSelect("webdomain_ip");
    for (const auto& address : addresses) ses.AddChildNode("msg", address);
    // Without an address there is no front() to preselect, so the choice stays empty.
    if (addresses.empty()) return;
    // An address from another block counts if it is among the choices here; otherwise the first
    // one is taken.
    const bool shared = !ses.Has("webdomain_ip") && std::ranges::count(addresses, ses.Param("ip"));
    ses.NewNode("webdomain_ip", shared ? ses.Param("ip") : addresses.front());
  }

  void WizSet(Session& ses) const override {
    // Brings the name to the form it is compared in: " Shop.Example" is looked up as
    // "shop.example". The parameter itself stays as it was typed.
    const std::string site = str::Lower(str::puny::Encode(str::Trim(ses.Param("webdomain_name"))));
    if (ses.Checked("webdomain") &&
        !tvo_db::GetCache()->Query("SELECT id FROM webdomain_alias WHERE name=?", site)->Eof())
      throw axo_err::Exists("aliases", site);
    ses.NewNode("domain", ses.Param("webdomain_name"));
    const auto addresses = str::Split<StringVector>(ses.Param("webdomain_ip"), ",");
    ses.NewNode("ip", addresses.empty() ? "" : addresses.front());
  }

  void WizDone(Session& ses) const override {
    if (!ses.Checked("webdomain")) return;
    try {
      MakeSite(ses, ses.Param("script_selector"));
    } catch (const axo_err::Error& error) {
      // An application is installed when the new user is committed. Without it he still gets his site and the rest.
      axo_job::Rollback();
      // Asked after the rollback, this tells the two cases apart: if the user is gone with it,
      // there is nobody to own a site and the caller gets the error. If he is still there, he was
      // committed before, and the site is tried again without the application.
      if (!tvo_api::UserExists(ses.Param("name"))) throw;
      if (error.object() != "script")
        tvo_api::RegisterProblem("aps_install", ses.Param("name"), tvo_api::ProblemError, 60)
            .add_param("name", ses.Param("script_selector"))
            .add_info(tvo_api::GetErrorMessage(ses.auth.level(), error, ses.conn.lang()))
            .Post();
      MakeSite(ses, "");
    }
  }
};

/// Names the site on the last page.
struct EventFinish : tvo_api::Event {
  EventFinish() : Event("user.add.finish", "web", After, "#300") {}

  void AfterExecute(Session& ses) const override {
    aps::AddAdminPasswordToXml(ses);
    if (!ses.IsGet() || ses.Param("sback") == "ok" || !ses.conn.isInternal()) return;
    // The same two conditions as for making the site, so that the page names none that wasn't
    // asked for.
    if (ses.Param("limit_webdomains") == "0" || !ses.Checked("webdomain")) return;
    ses.NewField("text", "webdomain_name").SetReadOnly().SetConvert("punycode");
    ses.NewNode("webdomain_name", ses.Param("webdomain_name"));
  }
};

TVO_MODULE(user_add_web, "") {
  new ActionUserAdd;
  new EventFinish;
}

}  // namespace
}  // namespace tvopriv_wizard_user_add_web
