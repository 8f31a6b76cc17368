#include <libaxo/axoclient.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights/store.h>

#include "../gate.h"
#include "passing.h"

#include <chrono>

namespace core {
namespace {

using tvo_api::Authen;
using tvo_api::Session;

// Keys that open a session once, given out to programs that send a user to the panel: by their digests.
struct Key {
  std::string user, maker;
  bool by_root = false;  // on the command line: who could make it needs no second factor
  std::chrono::steady_clock::time_point since;
};
Passing<Key> keys(300);

std::string Digest(const std::string& key) {
  return axo_hash::Hash(axo_hash::htSha256).Update(key).Str();
}

// Browsers show a session to each port of this host, also where a customer's program answers. So an administrator's is
// of no use to that.
void KeepToAddress(const Session& ses, const Authen& who) {
  if (who.level() >= axo_access::Admin && ses.conn.format().IsHtml()) tvo_api::KeepToAddress(ses.conn, who);
}

// From here on the caller is logged in as this user.
void Enter(Session& ses, const Authen& who) {
  const std::string id = who.id();
  ses.NewNode("auth", id).SetProp("id", id).SetProp("level", str::Str(who.level())).SetProp("user", who.name());
  const auto cookie = ses.SetCookie(tvo_api::GetSessionCookieName(), id);
  if (!who.data()->short_ses) cookie.SetProp("max-age", "604800");
  ses.Ok(Session::OkTop);
}

// A user for whom the caller may act: one of his own people, for a super administrator anybody; never one above him.
Authen Ward(const Session& ses, const std::string& user) {
  if (user != ses.auth.name() && ses.auth.level() <= axo_access::Admin && !tvo_api::IsOwner(ses.auth, user))
    throw axo_err::Access("user", user);
  const Authen ward = tvo_api::AuthenByName(ses.conn, user);
  if (ward.level() > ses.auth.level()) throw axo_err::Access("level", "");
  return ward;
}

/// Logs a user in: by name and password, or by a one-time key. Without either it is the page that asks for them.
class ActionAuth : public tvo_api::ConstAction {
 public:
  ActionAuth() : ConstAction("auth", axo_access::AccessAll) {}

  void Execute(Session& ses) const override {
    if (ses.Has("key")) {
      const auto [user, maker, by_root, since] = keys.Take(Digest(ses.Param("key")));
      const std::string named = ses.Param("username");
      if (user.empty() || (!named.empty() && named != user)) throw axo_err::Error("auth", "badkey", "");
      Authen who = tvo_api::AuthenByName(ses.conn, user);
      if (by_root && who.ext("totp_status") == "on") who.set_ext("totp_status", "off");
      if (!by_root && maker != user) who.set_ext(tvo_api::LetInBy, maker);
      who.data()->since = since;
      // A suspended user's password doesn't help either. One who makes a key himself is none: root without a password.
      if (tvo_api::HasEnded(who) || (who.ext("active") == "off" && maker != user))
        throw axo_err::Error("auth", "badkey", "");
      CheckAddress(ses.conn, who);
      KeepToAddress(ses, who);
      return Enter(ses, who);
    }
    if (!ses.Has("username")) return;
    // "Amy" was made as "amy", and phones begin with a capital by themselves. They also put a blank behind a word.
    std::string name = str::Trim(ses.Param("username"));
    if (!tvo_api::UserExists(name)) name = str::Lower(name);
    Authen who = tvo_api::AuthenByPassword(ses.conn, name, ses.Param("password"));
    CheckAddress(ses.conn, who);
    KeepToAddress(ses, who);
    if (ses.Checked("remember")) who.set_short(false);
    Enter(ses, who);
  }
};

class ActionLogout : public tvo_api::Action {
 public:
  ActionLogout() : Action("logout", axo_access::AccessAll) {}
  void Execute(Session& ses) const override {
    Authen(ses.auth).Drop();
    ses.SetCookie(tvo_api::GetSessionCookieName(), "").SetProp("max-age", "0");
    ses.Ok(Session::OkTop);
  }
};

// A key opens a login of the user's own, which knows nothing of the one who has made it, nor of his limits.
void RequireNoLimits(const Session& ses, const std::string& user) {
  for (auto maker = ses.auth.data().get(); maker; maker = maker->parent.get())
    if (maker->name != user && tvo_api::userrights::IsLimited(maker->name, maker->level))
      throw axo_err::Access("user", user);
}

/// Makes a one-time key valid, with which a user can be sent in.
class ActionNewKey : public tvo_api::Action {
 public:
  ActionNewKey() : Action("session.newkey", axo_access::AccessRegistered) {}
  void Execute(Session& ses) const override {
    const std::string key = ses.Param("key");
    std::string user = ses.Param("username");
    if (key.size() < 16) throw axo_err::Value("key", "");
    // Whoever a program has no name for would come in as the program. Only on the command line may it be left out.
    if (user.empty() && (ses.Has("username") || !ses.conn.isAdmin())) throw axo_err::Error("required", "username", "");
    if (user.empty()) user = ses.auth.name();
    Ward(ses, user);
    RequireNoLimits(ses, user);
    const bool by_root = ses.conn.isAdmin() && !ses.auth.data()->parent;
    // Whoever has come in with a key answers for those that are made there: else he could come back as somebody else.
    const std::string let_in_by = ses.auth.real(tvo_api::LetInBy);
    const std::string maker = let_in_by.empty() ? ses.auth.real("name") : let_in_by;
    const auto now = std::chrono::steady_clock::now();
    if (tvo_api::HasEnded(ses.auth)) throw axo_err::Error("auth", "badid", "");
    keys.With(Digest(key), [&](Key& made) { made = {user, maker, by_root, now}; });
    ses.Ok();
  }
};

/// Goes on as another user. The own session waits for the return.
class ActionSu : public tvo_api::Action {
 public:
  ActionSu() : Action("su", axo_access::AccessRegistered) {}
  void Execute(Session& ses) const override {
    Authen who = Ward(ses, ses.Param("elid"));
    who.set_ip(ses.auth.ip());
    who.set_parent(ses.auth);
    Enter(ses, who);
  }
};

/// Returns from another user: "lp" levels up, one by default.
class ActionChLevel : public tvo_api::Action {
 public:
  ActionChLevel() : Action("chlevel", axo_access::AccessRegistered) {}
  void Execute(Session& ses) const override {
    ses.NewNode("tparams").AppendChild("lp", ses.Param("lp"));
    auto who = ses.auth.data();
    for (long steps = std::max(1l, str::Int(ses.Param("lp"))); steps > 0 && who->parent; --steps) {
      Authen(who).Drop();
      who = who->parent;
    }
    if (who != ses.auth.data()) Enter(ses, Authen(who));
  }
};

TVO_MODULE(core_login, "session") {
  axo_client::ParamHide("key");
  new ActionAuth;
  new ActionLogout;
  new ActionNewKey;
  new ActionSu;
  new ActionChLevel;
}

}  // namespace
}  // namespace core
