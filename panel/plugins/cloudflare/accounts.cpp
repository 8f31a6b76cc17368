// The partner key, and the accounts at Cloudflare that users link to theirs.
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace tvopriv_cloudflare {
namespace {

using cloudflare_db::CFUserCur;
using cloudflare_db::GetSettingsValue;
using cloudflare_db::SetSettingsValue;
using tvo_api::Session;

/// Shown in place of a secret. When it comes back, the secret is unchanged.
const std::string SecretMask = "**********";

CFUserCur Account() {
  return tvo_db::GetCache()->Get<cloudflare_db::CFUser>();
}

/// Has the gateway make the account, or find it, and stores it in place of the `former` one.
void Link(const Session& ses, const std::string& email, const std::string& password, const CFUserCur& former) {
  const auto user = Account();
  if (user->DbFind("email=?", email)) throw axo_err::Exists("cloudflare_email", email);
  user->New();
  user->Email = email;
  user->Passwd = password;
  user->User.Set(ses.auth.ext("id"));
  std::stringstream reply;
  cloudflare_common::CreateCFUser(user, reply);
  if (former) former->Delete();
  cloudflare_common::GetCFUserData(user, reply);
  tvo_api::RefreshDesktop("");  // the menu has other items now
}

class ActionCloudFlareSettings : public tvo_api::FormAction {
 public:
  ActionCloudFlareSettings() : FormAction("cloudflare.settings", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    ses.NewNode("partner_name", GetSettingsValue("partner_name"));
    ses.NewNode("host_api_key", cloudflare_common::HasHostApiKey() ? SecretMask : "");
    ses.NewNode("partners_cf", axo_cf::GetParam(PartnersPageParam));
  }

  void Set(Session& ses, const std::string&) const override {
    if (ses.Has("partner_name")) SetSettingsValue("partner_name", ses.Param("partner_name"));
    if (const std::string key = ses.Param("host_api_key"); ses.Has("host_api_key") && key != SecretMask)
      SetSettingsValue("host_api_key", key);
    tvo_api::RefreshDesktop("");
    ses.Ok(Session::OkForm, "cloudflare.settings");  // the list above it is for users
  }
};

class CFUserSettings : public tvo_api::FormAction {
 public:
  CFUserSettings() : FormAction("cloudflare.usersettings", OnlyUsers) {}

  bool CheckAccess(const tvo_api::Authen& who) const override {
    return cloudflare_common::HasHostApiKey() && !HasCFUser(who.ext("id"));
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string password = ses.Param("password");
    // A backup has kept the form of an account, which doesn't tell its password.
    if (password == SecretMask) throw axo_err::Value("password", password);
    Link(ses, ses.Param("email"), password, nullptr);
  }
};

class CFUserData : public Child<tvo_api::FormAction> {
 public:
  explicit CFUserData(const CloudFlare& list) : Child("userdata", list) {}

  void Get(Session& ses, const std::string&) const override {
    const auto user = Account();
    if (!user->FindByOwner(ses.auth.ext("id"))) return;
    ses.NewNode("cf_user_login", axo_cf::GetParam(LoginPageParam));
    ses.NewNode("email", user->Email);
    ses.NewNode("password", SecretMask);
  }

  void Set(Session& ses, const std::string&) const override {
    const auto user = Account();
    if (!user->FindByOwner(ses.auth.ext("id"))) return;
    const std::string email = ses.Param("email"), password = ses.Param("password");
    const bool new_password = !password.empty() && password != SecretMask && password != ses.OldValue("password");
    // Another address is another account: the domains of this one are forgotten with its row.
    if (ses.Has("email") && email != ses.OldValue("email") && email != user->Email)
      return Link(ses, email, new_password ? password : user->Passwd.AsString(), user);
    if (!new_password) return;
    user->Passwd = password;
    std::stringstream reply;
    cloudflare_common::AuthCFUser(user, reply);
  }
};

}  // namespace

void MakeAccounts(const CloudFlare& list) {
  new ActionCloudFlareSettings;
  new CFUserSettings;
  new CFUserData(list);
}

}  // namespace tvopriv_cloudflare
