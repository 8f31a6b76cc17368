#include <libaxo/axoaccess_site.h>
#include <libaxo/axoprofiler.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/auth/guessers.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/connection.h>
#include <tvoapi/gdpr.h>
#include <tvoapi/stddb.h>
#include <tvoapi/totp.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>

#include <ctime>

#include <optional>

namespace tvo_api {

using security::Fail;
using security::logger;

Authen AuthenPrivate::Authenticate(Session& ses) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  Authen who;
  axo_xml::XmlNode ok;
  std::optional<security::PasswordTurn> turn;
  if (ses.Param("type") == "authinfo") turn.emplace(ses.conn.env("REMOTE_ADDR"), ses.Param("username"));
  for (const Event* method : security::AuthenticateEntry().events()) {
    method->BeforeExecute(ses);
    if ((ok = ses.xml.GetNode("//ok"))) break;
  }
  if (!ok && turn) turn->WasWrong();
  if (!ok) return who;
  who.set_method(ok.GetProp("method"));
  who.set_level(static_cast<int>(str::Int(ok.GetProp("level"))));
  who.set_name(ok.GetProp("name"));
  who.set_short(ses.Has("forget") == ses.Checked("forget"));
  who.set_ext("username", ses.Param("username"));
  for (const auto& fact : ses.xml.GetNodes("//ok/ext[@name]")) who.set_ext(fact.GetProp("name"), fact.Str());
  if (who.ext("displayname").empty()) who.set_ext("displayname", who.name());
  return who;
}

void AuthenPrivate::PostAuthenticate(const BaseConnection& connection, Authen& who) {
  Session ses(connection, who, security::AuthenticateEntry());
  try {
    for (const Event* check : security::AuthenticateEntry().events()) check->AfterExecute(ses);
  } catch (const std::exception&) {
    who.Drop();
    who.set_level(0);
    throw;
  }
}

const Authen& Authenticate() {
  auto& store = AuthenPrivate::Get();
  static std::atomic<bool> ready{false};
  if (ready) return store.internal;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  axo_thread::LockWrite guard(store.lock);
  if (store.internal.level() == 0) {
    store.internal.set_level(31);
    AuthenPrivate::PostAuthenticate(*InternalConnection("authenticate", ""), store.internal);
    ready = true;
  }
  return store.internal;
}

namespace {

// Asks the methods for a user, with a query of our own in place of the request's parameters.
Authen Ask(const BaseConnection& connection, const std::string& query, const char* failure) {
  const auto inherited = InheritedConnection(connection, "authenticate", query);
  Session ses(*inherited, Authenticate(), security::AuthenticateEntry());
  Authen who = AuthenPrivate::Authenticate(ses);
  if (who.level() < 2) throw Fail(failure);
  who.set_ip(connection.env("REMOTE_ADDR"));
  return who;
}

// The identity can do nothing until its user has also given the code of his device.
void AskForCode(const BaseConnection& connection, Authen& who) {
  if (!connection.isAdmin() && GetDb()->Get<totp::TotpTable>()->FindByUser(who.name()))
    who.set_ext("totp_status", "on");
}

void Finish(const BaseConnection& connection, const std::string& query, Authen& who) {
  AuthenPrivate::PostAuthenticate(*InheritedConnection(connection, "authenticate", query), who);
}

}  // namespace

Authen AuthenByName(const BaseConnection& connection, const std::string& name) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string query = "type=internal&username=" + str::url::Encode(name);
  Authen who = Ask(connection, query, "usernotfound");
  if (!connection.param("key").empty()) AskForCode(connection, who);
  Finish(connection, query, who);
  return who;
}

Authen AuthenByPassword(const BaseConnection& connection, const std::string& name, const std::string& password) {
  AXO_LOG(logger, TRACE, "%s", "AuthenByPassword");
  const std::string query =
      "type=authinfo&username=" + str::url::Encode(name) + "&password=" + str::url::Encode(password);
  Authen who = Ask(connection, query, "badpassword");
  AskForCode(connection, who);
  if (!gdpr::GetNewGdprDocs(name)->Eof()) who.set_ext("core_termsofuse", "on");
  Finish(connection, query, who);
  return who;
}

namespace {

// Whether it goes on past the limits that an administrator has got meanwhile: he acts as somebody as whom he may no
// longer work; or he has let somebody in, who may be himself, and in this name they wouldn't hold.
bool EvadesLimits(const Authen::Data& session) {
  constexpr int admin = axo_access::Admin;
  for (const Authen::Data* who = &session; who; who = who->parent.get()) {
    const auto& acting = who->parent;
    if (acting && acting->level == admin && userrights::IsLimited(acting->name, admin) &&
        !MayWorkAs(Authen(acting), who->name))
      return true;
    if (const std::string maker = who->ext.Get(LetInBy); !maker.empty())
      if (userrights::IsLimited(maker, userrights::GetLevel(maker))) return true;
  }
  return false;
}

// Whether a session that keeps to its address comes from elsewhere. A customer's program that has been shown it can
// also have its user open a page that names it.
bool IsElsewhere(const BaseConnection& connection, const Authen::Data& session) {
  if (session.ext.Has("insecure_ip")) return false;
  if (connection.env("REMOTE_ADDR") != session.ip) return true;
  const auto header = [&](const char* name) { return connection.env(name); };
  const bool program = header("HTTP_SEC_FETCH_SITE").empty();  // these name sessions, too
  return connection.has_param("auth") && axo_access::IsForeignSite(header, program);
}

// The identity of a live session. The store is locked only for the look-ups, so that a slow method keeps nobody
// waiting.
bool ByCookie(const BaseConnection& connection, std::shared_ptr<Authen::Data>& session) {
  auto& store = AuthenPrivate::Get();
  const std::string id = connection.authId();
  AXO_DEBUG(logger, "Authenticate by cookie '%s'", security::Shown(id).c_str());
  bool expired = false;
  {
    axo_thread::LockWrite guard(store.lock);
    store.Load();
    const auto found = store.sessions.find(id);
    if (found != store.sessions.end()) {
      session = found->second;
      expired = store.IsExpired(*session, time(nullptr));
    }
  }
  const auto drop = [&] { store.Drop([&](const std::string& other, const auto&) { return other == id; }); };
  if (expired) {
    AXO_DEBUG(logger, "Session '%s' too old", security::Shown(id).c_str());
    session.reset();
    drop();
  }
  if (!session) {
    AXO_LOG(logger, WARNING, "%s", "Session id was not found");
    return false;
  }
  if (IsElsewhere(connection, *session)) {
    if (connection.param("func") == "auth") return false;  // or nobody could log in anew whose address has changed
    throw Fail("badip");
  }
  if (const std::string known = "authenticate." + session->method; HasAction(known)) {
    if (!InternalCall(known, "username=" + str::url::Encode(session->name)).GetNode("//ok")) {
      drop();
      throw Fail("usernotfound");
    }
  }
  if (EvadesLimits(*session)) {
    drop();
    throw Fail("badid");
  }
  session->last_used = time(nullptr);
  return true;
}

}  // namespace

Authen Authenticate(const BaseConnection& connection) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  axo_profiler::Task task("auth");
  task.Resume();
  Authen who;
  if (connection.has_param("authinfo")) {
    AXO_DEBUG(logger, "%s", "Authenticate by authinfo");
    std::string password = connection.param("authinfo");
    const std::string user = str::GetWord(password, ':');
    if (user.empty()) throw Fail("badpassword");
    who = AuthenByPassword(connection, user, password);
  } else {
    std::shared_ptr<Authen::Data> session;
    if (!connection.authId().empty() && ByCookie(connection, session)) return Authen(session);
    Session ses(connection, Authenticate(), security::AuthenticateEntry());
    // A name alone proves something only when a function of this process gives it.
    const std::string type = ses.Param("type");
    if (!connection.isInternal() && type == "internal") ses.DelParam("type");
    who = AuthenPrivate::Authenticate(ses);
    who.set_ip(connection.env("REMOTE_ADDR"));
    if (who.level() > 1 && type == "authinfo") AskForCode(connection, who);
    if (who.level() < 2 && connection.isAdmin()) who = AuthenByName(connection, AuthenPrivate::Get().default_admin);
  }
  AuthenPrivate::PostAuthenticate(connection, who);
  return who;
}

bool UserExists(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto connection = InternalConnection("authenticate", "type=internal&username=" + str::url::Encode(name));
  Session ses(*connection, Authenticate(), security::AuthenticateEntry());
  return AuthenPrivate::Authenticate(ses).level() > 1;
}

bool IsOwner(const Authen& who, const std::string& name) {
  if (who.level() == 31) return true;  // the panel itself, which no method knows
  const std::string func = "authenticate." + who.method() + ".isowner";
  const auto connection = InternalConnection(func, "username=" + str::url::Encode(name));
  return static_cast<bool>(InternalCall(*connection, who, GetAction(func)).GetNode("//ok"));
}

bool MayWorkAs(const Authen& who, const std::string& name) {
  // Whom only his policy denies it may go on: as another user too he has just the functions that he was given.
  return GetFuncAccess(who.name(), who.level(), "su") & (userrights::All | AccessDefault) && IsOwner(who, name);
}

}  // namespace tvo_api
