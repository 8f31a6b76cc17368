#include <libaxo/axoemail.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>
#include <openssl/crypto.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/send_email.h>
#include <tvoapi/xmlcache.h>

// What a user sets for himself: his password, and his notices.
namespace core {
namespace {

using tvo_api::Session;

std::string Message(const Session& ses, const std::string& name) {
  return tvo_api::Messages(ses.conn.lang(), "usrparam", true).Msg(name);
}

class ActionUserParams : public tvo_api::FormAction {
 public:
  ActionUserParams() : FormAction("usrparam", axo_access::AccessRegistered) {}

  void Get(Session& ses, const std::string&) const override {
    const std::string user = ses.auth.name();
    ses.NewNode("email", tvo_api::email_notify::GetEmail(user));
    ses.NewNode("lang", tvo_api::GetNotifyLang(user, ses.conn.lang()));
    ses.NewSelect("lang");
    StringSet langs;
    tvo_api::GetLangs(langs);
    for (const auto& lang : langs) ses.AddChildNode("msg", lang);
    if (!tvo_api::email_notify::GetConfirmKey(user).empty()) ses.NewBanner("email_confirm", 3);
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string user = ses.auth.name();
    const std::string password = ses.Param("passwd");
    if (!password.empty()) {
      if (ses.Has("confirm") && ses.Param("confirm") != password) throw axo_err::Value("confirm", "");
      if (!ses.conn.isInternal()) CheckPresentPassword(ses);
    }
    // First, for it may wait for the mail server, and from the first change on others wait for us.
    if (ses.Has("email") && ses.Param("email") != tvo_api::email_notify::GetEmail(user)) SetEmail(ses, user);
    if (ses.Has("lang")) tvo_api::email_notify::SetLang(user, ses.Param("lang"));
    // Last, for it ends his other logins, and those can't be taken back.
    if (!password.empty()) {
      tvo_api::Submit(ses, "authenticate." + ses.auth.method() + ".setpass", {{"password", password}});
      tvo_api::LeaveMeAlone(ses.auth);
    }
    ses.Ok();
  }

 private:
  static void CheckPresentPassword(const Session& ses) {
    try {
      if (tvo_api::AuthenByPassword(ses.conn, ses.auth.name(), ses.Param("old_passwd")).name() == ses.auth.name())
        return;
    } catch (const axo_err::Error&) {
    }
    throw axo_err::Value("old_passwd", "");
  }

  // An address that a user types gets a mail first: notices go there once he has followed its link. A module whose own
  // form has a field for it says so with "typed".
  static void SetEmail(Session& ses, const std::string& user) {
    std::string email = str::Trim(ses.Param("email"));
    std::string host = email;
    const std::string box = str::GetWord(host, '@');
    if (!email.empty() && (box.empty() || box.find_first_of(" \t\r\n<>,;\"") != std::string::npos ||
                           !(test::HostName(host) || test::Domain(host))))
      throw axo_err::Value("email", email);
    if (!email.empty()) email = box + "@" + host;  // mail servers take "müller.example" only in its other form
    const bool typed = !ses.conn.isInternal() || ses.Checked("typed");
    std::string key;
    if (typed && !email.empty() && tvo_api::CanSendEmail()) {
      key = str::hex::Encode(str::Random(16));
      axo_email::Message letter;
      letter.SetTo(email).SetSubject(Message(ses, "mail_subject"));
      letter.AddTextMsg(str::Replace(Message(ses, "mail_text"), "__url__",
                                     tvo_api::GetNotifyAxoUrl(ses) + "?func=usrparam.confirm&key=" + key),
                        "text/plain");
      constexpr int patience = 20;  // else a restore, which changes the mail server's settings, would lose all of these
      tvo_api::SendEmail(letter, patience);
    }
    tvo_api::email_notify::SetEmail(user, email);
    tvo_api::email_notify::SetConfirmKey(user, key);
  }
};

// Opened from a mail, perhaps on another site's page: the key says that the user means it.
class ActionConfirmEmail : public tvo_api::ConstAction {
 public:
  explicit ActionConfirmEmail(const Action* parent) : ConstAction("confirm", axo_access::AccessRegistered, parent) {}

  void Execute(Session& ses) const override {
    const std::string user = ses.auth.name(), wanted = tvo_api::email_notify::GetConfirmKey(user);
    const std::string key = ses.Param("key");
    if (wanted.empty() || key.size() != wanted.size() || CRYPTO_memcmp(key.data(), wanted.data(), key.size()))
      throw axo_err::Value("key", "");
    tvo_api::email_notify::SetConfirmKey(user, "");
    ses.Ok(Session::OkForm, "func=usrparam");
  }
};

// Modules that add to a user's own settings depend on this name.
TVO_MODULE(usrparam, "") {
  new ActionConfirmEmail(new ActionUserParams);
}

}  // namespace
}  // namespace core
