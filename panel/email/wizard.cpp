// The wizard for a new user makes his first mail domain too.
#include <email/claims.h>
#include <email/private.h>
#include <tvoapi/connection.h>
#include <tvoapi/wizard.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/user_add_event.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

// Adds a mail domain step to the wizard for a new user. It is offered only where the session has a
// limit on mail domains other than "0". The step suggests the site's domain as the name, checks
// the name that was sent, and submits "emaildomain.edit" for the new user; an event then shows the
// name on the last page. The parameters `emaildomain` and `emaildomain_name` carry the choice from
// one part to the next, and without the tick nothing is checked or made.
bool MayHaveDomains(const Session& ses) {
  return ses.Has("limit_emaildomains") && ses.Param("limit_emaildomains") != "0";
}

/// After the site, with whose block it shares the parameters `domain` and `ip`.
struct EventUserAdd : tvo_api::UserAddEvent {
  EventUserAdd() : UserAddEvent("email", "#200") {}

  int WizState(Session& ses) const override {
    return MayHaveDomains(ses) ? tvo_api::Wizard::Normal : tvo_api::Wizard::Unavailable;
  }

  void WizGet(Session& ses, const std::string&) const override {
    ses.NewNode("emaildomain", "on");
    if (!ses.Has("emaildomain_name") && !ses.Param("domain").empty())
      ses.NewNode("emaildomain_name", ses.Param("domain"));
  }

  void WizSet(Session& ses) const override {
    if (!ses.Checked("emaildomain")) return;
    std::string name = ses.Param("emaildomain_name");
    if (!IsDomain(name)) throw axo_err::Value("emaildomain_name", name, "mail_domain", "");
    RefuseMailOfOthers(ses, name);
  }

  void WizDone(Session& ses) const override {
    if (!ses.Checked("emaildomain")) return;
    StringVector addresses;
    tvo_api::GetIpAddrList(addresses);
    StringMap params = Usual;
    params["owner"] = ses.Param("name");
    params["name"] = ses.Param("emaildomain_name");
    // Only an address found in the list just fetched is passed on. Any other `ip`, an empty one
    // too unless the list holds it, gives an empty `ipsrc`.
    params["ipsrc"] = std::ranges::count(addresses, ses.Param("ip")) ? ses.Param("ip") : "";
    Make(ses, "emaildomain.edit", params);
  }
};

/// Names the domain on the last page.
struct EventFinish : tvo_api::Event {
  EventFinish() : Event("user.add.finish", "email", After, "#200") {}

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet() || ses.Param("sback") == "ok" || !ses.conn.isInternal()) return;
    if (!MayHaveDomains(ses) || !ses.Checked("emaildomain")) return;
    ses.NewField("text", "emaildomain_name").SetReadOnly().SetConvert("punycode");
    ses.NewNode("emaildomain_name", ses.Param("emaildomain_name"));
  }
};

}  // namespace

void MakeWizardStep() {
  new EventUserAdd;
  new EventFinish;
}

}  // namespace tvopriv_email
