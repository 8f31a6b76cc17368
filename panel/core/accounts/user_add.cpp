#include <core/accounts/forms.h>
#include <core/accounts/user_add.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {
namespace {

// A part of the second step, by the word of its module.
struct Part {
  const char *feature, *limit, *node;
};
constexpr Part Parts[] = {{"web", "limit_webdomains", "webdomain"},
                          {"email", "limit_emaildomains", "emaildomain"},
                          {"ftp", "limit_ftp_users", "ftp_user"}};

}  // namespace

bool ActionUserAddInfo::UseAdditionalInfo(Session& ses) const {
  bool used = false;
  for (const auto& part : Parts) {
    const bool applies = HasFeature(part.feature) && ses.Has(part.limit) && ses.Param(part.limit) != "0";
    if (!applies) ses.xml.RemoveNodes(std::string("/doc/") + part.node);
    used |= applies;
  }
  return used;
}

int ActionUserAddInfo::WizState(Session& ses) const {
  return UseAdditionalInfo(ses) ? Normal : Skip;
}

void ActionUserAddInfo::WizGet(Session& ses) const {
  if (UseAdditionalInfo(ses)) ses.NewNode("addinfo", "on");
  ses.SetIParam("useradd_wizget", "on");
}

void ActionUserAddInfo::WizSet(Session& ses) const {
  ses.SetIParam("useradd_action", "wizset");
}

void ActionUserAddInfo::WizDone(Session& ses) const {
  ses.SetIParam("useradd_action", "wizdone");
}

void ActionUserAddInfo::SetValues(Session& ses, const std::string& field, const std::string& value) const {
  if (field != "webdomain_name") return;
  // What was filled in here follows when the site's name is corrected.
  const std::string present = ses.Param("emaildomain_name");
  if (!present.empty() && present != ses.Param("filled_in")) return;
  const std::string domain = value.starts_with("www.") ? value.substr(4) : value;
  ses.NewNode("emaildomain_name", domain);
  ses.NewNode("filled_in", domain);
}

}  // namespace tvo_api

namespace tvopriv_wizard_user_add {
namespace {

using tvo_api::Session;
using tvo_api::Wizard;

// The form of a user, with this request.
axo_xml::Xml UserForm(const Session& ses) {
  tvo_api::SessionConnection request(ses);
  request.del_param("elid");  // the wizard makes users, and changes none
  return tvo_api::Submit(request, ses.auth, "user.edit");
}

/// The user himself: his ordinary form with all that modules add to it.
class ActionUserAdd : public Wizard {
 public:
  ActionUserAdd() : Wizard("user.add", "user.add.user", axo_access::AccessReseller, Before, "first") {}

  void WizGet(Session& ses) const override {
    ses.xml = UserForm(ses);
    ses.xml.GetRoot().SetProp("func", name());
  }
  void SetValues(Session& ses, const std::string&, const std::string&) const override { WizGet(ses); }

  // Not only at the end, with the other pages filled in.
  void WizSet(Session& ses) const override {
    const std::string name = str::Trim(ses.Param("name"));
    if (!name.empty() && tvo_api::UserExists(name)) throw axo_err::Exists("user", name);
  }

  void WizDone(Session& ses) const override {
    const auto made = UserForm(ses).GetNode("/doc/id");
    if (made) ses.NewNode("id", made.Str());
    // The next steps work as him, and that is refused.
    if (const std::string name = ses.Param("name"); tvo_api::HiddenUsers(ses).Has(name, axo_access::User))
      throw axo_err::Error("user", "out_of_sight", name);
    StringVector params;
    ses.GetParams(params);
    for (const auto& param : params)
      if (str::StartsWith(param, "limit_")) ses.NewNode(param, ses.Param(param));
  }
};

/// "Bob " is made as "bob", and the further steps have to find him.
struct EventName : tvo_api::Event {
  EventName() : Event("user.add", "name", Before, "") {}
  void BeforeExecute(Session& ses) const override {
    if (std::string name = str::Trim(ses.Param("name")); test::UnixUserName(name)) ses.SetParam("name", name);
  }
  void AfterExecute(Session& ses) const override {
    if (ses.xml.GetNode("/doc/ok")) account::WarnOfLittleSpace(ses);
  }
};

class ActionUserAddFinish : public Wizard {
 public:
  ActionUserAddFinish() : Wizard("user.add", "user.add.finish", axo_access::AccessReseller, After, "user.add.user") {}
  void WizGet(Session& ses) const override {
    if (ses.Has("name")) ses.NewNode("name", ses.Param("name"));
  }
};

TVO_MODULE(user_add, "user axo:last") {
  new ActionUserAdd;
  new EventName;
  new ActionUserAddFinish;
  new tvo_api::ActionUserAddInfo("user.add", "user.add.addinfo", axo_access::AccessReseller, Wizard::After,
                                 "user.add.user");
}

}  // namespace
}  // namespace tvopriv_wizard_user_add
