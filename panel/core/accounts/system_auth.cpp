#include <core/accounts/internal_auth.h>
#include <libaxo/axothread.h>
#include <libaxo/axouser.h>
#include <security/pam_appl.h>
#include <tvoapi/action.h>

#include <cstdlib>
#include <cstring>

namespace tvopriv_auth_pam {
namespace {

using account::auth_log;

// After a wrong password the system would sleep in the middle of the conversation, and nobody else could log in
// meanwhile. The panel makes guessers wait itself, for every name alike.
void NoDelay(int, unsigned, void*) {}

// Every question that the system asks gets the password for an answer.
int myconv(int count, const pam_message**, pam_response** responses, void* password) {
  if (!password || count < 1) return PAM_CONV_ERR;
  *responses = static_cast<pam_response*>(calloc(static_cast<size_t>(count), sizeof(pam_response)));
  if (!*responses) return PAM_BUF_ERR;
  for (int i = 0; i < count; ++i) (*responses)[i].resp = strdup(static_cast<const char*>(password));
  return PAM_SUCCESS;
}

/// Checks hosting users and super administrators as the server itself does.
class SystemAuth : public InternalAuth {
 public:
  SystemAuth() : InternalAuth("system", Before, "#130") {}
  using InternalAuth::AuthenByPassword;

  bool Lookup(const Cursor& user, const std::string& name) const override {
    AXO_LOG(auth_log, TRACE, "%s name = %s", "Lookup", name.c_str());
    return user->Name.Lookup(name) && (user->Level == account::Super || user->Level == account::User);
  }

  void AuthenByPassword(axo_xml::Xml& reply, const std::string& name, const std::string& password) const override {
    const auto user = GetCursor();
    // Whether root and his equals have a password the panel has read at its start. One may have been set since.
    if (!Lookup(user, name) || (!user->Active && int(user->Uid) != 0)) return;
    if (Validate(name, password)) Fillup(reply, user);
  }

  void SetPassword(const std::string& name, const std::string& password) const override {
    AXO_LOG(auth_log, TRACE, "%s user = '%s'", "SetPassword", name.c_str());
    const auto user = GetCursor();
    if (!user->Name.Lookup(name)) return;
    tvo_api::Submit(user->Level == account::User ? "user.edit" : "admin.edit", {{"elid", name}, {"passwd", password}});
  }

 private:
  bool Validate(const std::string& name, const std::string& password) const {
    axo_thread::SafeSection section(lock_);
    std::string answer = password;
    const pam_conv conversation = {myconv, answer.data()};
    AXO_DEBUG(auth_log, "ValidateAuth('%s', '*')", name.c_str());
    pam_handle_t* pam = nullptr;
    if (pam_start("panvera", name.c_str(), &conversation, &pam) != PAM_SUCCESS) return false;
    AXO_DEBUG(auth_log, "%s", "Pam start done");
    pam_set_item(pam, PAM_FAIL_DELAY, reinterpret_cast<const void*>(&NoDelay));
    const int result = pam_authenticate(pam, PAM_SILENT | PAM_DISALLOW_NULL_AUTHTOK);
    AXO_DEBUG(auth_log, "result = %s, err(%d)", result == PAM_SUCCESS ? "true" : "false", result);
    pam_end(pam, result);
    return result == PAM_SUCCESS;
  }

  mutable axo_thread::SafeLock lock_;
};

/// Knows the server's other accounts by name, so that nobody takes their names. It lets nobody in.
class SysUserAuth : public tvo_api::AuthMethod {
 public:
  SysUserAuth() : AuthMethod("unixsysuser", Before, "#50") {}
  using AuthMethod::AuthenByName;
  using AuthMethod::AuthenByPassword;

  void AuthenByName(axo_xml::Xml& reply, const std::string& name) const override {
    AXO_LOG(auth_log, TRACE, "%s", __PRETTY_FUNCTION__);
    if (!axo_user::Exists(name) || axo_user::Uid(name) == 0) return;
    reply.GetRoot().AppendChild("ok").SetProp("level", "2").SetProp("name", name).SetProp("method", this->name());
  }
  void AuthenByPassword(axo_xml::Xml&, const std::string&, const std::string&) const override {}
};

TVO_MODULE(authpam, "sysuser") {
  new SystemAuth;
  new InternalAuth("internal", tvo_api::Event::Before, "#150");
}

TVO_MODULE(authunixsys, "pam") {
  new SysUserAuth;
}

}  // namespace
}  // namespace tvopriv_auth_pam
