#include <libaxo/axostr.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/auth_method.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>

namespace tvo_api {

using security::logger;

/// Does the method know this user?
class AuthMethod::AuthFind : public Action {
 public:
  explicit AuthFind(const AuthMethod* method)
      : Action("authenticate." + method->name(), axo_access::AccessSystem), method_(method) {}
  bool IsModify(const Session&) const override { return false; }
  void Execute(Session& ses) const override {
    if (method_->Find(ses, ses.Param("username"))) ses.NewNode("ok");
  }

 private:
  const AuthMethod* method_;
};

/// May the caller act for this user?
class AuthMethod::AuthIsOwner : public Action {
 public:
  explicit AuthIsOwner(const AuthMethod* method)
      : Action("authenticate." + method->name() + ".isowner", axo_access::AccessPublic), method_(method) {}
  bool IsModify(const Session&) const override { return false; }
  void Execute(Session& ses) const override {
    constexpr int admin = axo_access::Admin;
    const std::string name = ses.Param("username");
    if (!method_->IsOwner(ses.auth, name)) return;
    AXO_DEBUG(logger, "%s", "IsOwner - true. We should do additional checks");
    if (ses.auth.level() == admin) {
      const int level = tvo_api::AuthenByName(ses.conn, name).level();
      AXO_DEBUG(logger, "user '%s' has level %d <= %d", name.c_str(), level, admin);
      // The server's other accounts are none of his either: one of them may become a super administrator's.
      if (level > admin || level < axo_access::User) return;
      const std::string self = ses.auth.name();
      // What he may not do himself he could do as his equal.
      if (level == admin && name != self && userrights::IsLimited(self, admin)) return;
      if (HiddenUsers(ses).Has(name, level)) return;
    } else {
      AXO_DEBUG(logger, "%s", "This is not admin - good");
    }
    ses.NewNode("ok");
  }

 private:
  const AuthMethod* method_;
};

/// Changes the caller's own password. The present one is in his request, or the page that calls this has asked for it:
/// a session alone proves too little, and so does one as another user.
class AuthMethod::AuthSetPass : public Action {
 public:
  explicit AuthSetPass(const AuthMethod* method)
      : Action("authenticate." + method->name() + ".setpass", axo_access::AccessPublic), method_(method) {}
  void Execute(Session& ses) const override {
    const bool proven = ses.conn.has_param("authinfo") && !ses.auth.data()->parent;
    if (!proven && !ses.conn.isInternal() && !ses.conn.isAdmin()) throw axo_err::Access("function", name());
    method_->SetPassword(ses.auth.name(), ses.Param("password"));
    LeaveMeAlone(ses.auth);
  }

 private:
  const AuthMethod* method_;
};

AuthMethod::AuthMethod(const std::string& name, Priority priority, const std::string& relative)
    : Event("authenticate", name, priority, relative), name_(name) {
  new AuthFind(this);
  new AuthIsOwner(this);
  new AuthSetPass(this);
}

void AuthMethod::BeforeExecute(Session& ses) const {
  const std::string type = ses.Param("type");
  if (type == "authinfo") {
    AuthenByPassword(ses, ses.Param("username"), ses.Param("password"));
  } else if (type == "internal") {
    AuthenByName(ses, ses.Param("username"));
  } else {
    Authenticate(ses);
  }
}

void AuthMethod::Authenticate(Session&) const {}
void AuthMethod::AuthenByName(Session& ses, const std::string& name) const {
  AuthenByName(ses.xml, name);
}
void AuthMethod::AuthenByPassword(Session& ses, const std::string& name, const std::string& password) const {
  AuthenByPassword(ses.xml, name, password);
}
bool AuthMethod::Find(Session& ses, const std::string& name) const {
  AuthenByName(ses, name);
  return static_cast<bool>(ses.xml.GetNode("//ok"));
}
bool AuthMethod::IsOwner(const Authen& who, const std::string&) const {
  return who.level() > 28;
}
void AuthMethod::SetPassword(const std::string&, const std::string&) const {}
void AuthMethod::AuthenByName(axo_xml::Xml&, const std::string&) const {}
void AuthMethod::AuthenByPassword(axo_xml::Xml&, const std::string&, const std::string&) const {}
bool AuthMethod::Find(const std::string& name) const {
  axo_xml::Xml reply;
  AuthenByName(reply, name);
  return static_cast<bool>(reply.GetNode("//ok"));
}

}  // namespace tvo_api
