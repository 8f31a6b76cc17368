#include <libaxo/axoclient.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axothread.h>
#include "../gate.h"
#include <openssl/crypto.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/connection.h>
#include <tvoapi/stddb.h>
#include <tvoapi/totp.h>
#include <tvoapi/tvoapi.h>

#include <ctime>
#include <map>

namespace core {
namespace {

using tvo_api::Authen;
using tvo_api::Session;

constexpr axo_access::AccessMask Everybody = axo_access::AccessAll;
constexpr axo_access::AccessMask LoggedIn = 0xFFFFFFFC;

/// Keys that open a session once, given out to programs that send a user to the panel. Only their digests are kept.
class OneTimeKeys {
 public:
  void Add(const std::string& key, const std::string& user) {
    axo_thread::SafeSection section(lock_);
    std::erase_if(keys_, [](const auto& entry) { return entry.second.until < time(nullptr); });
    keys_[Digest(key)] = {user, time(nullptr) + Seconds};
  }
  /// The user for whom the key was made; it is void from now on.
  std::string Take(const std::string& key) {
    axo_thread::SafeSection section(lock_);
    const auto found = keys_.find(Digest(key));
    if (found == keys_.end()) return {};
    const Entry entry = found->second;
    keys_.erase(found);
    return entry.until < time(nullptr) ? std::string() : entry.user;
  }

 private:
  static constexpr int Seconds = 300;
  struct Entry {
    std::string user;
    time_t until;
  };
  static std::string Digest(const std::string& key) { return axo_hash::Hash(axo_hash::htSha256).Update(key).Str(); }

  axo_thread::SafeLock lock_;
  std::map<std::string, Entry> keys_;
} keys;

/// Wrong codes of the second factor, by user: who has his password could log in anew for each few of the million codes.
class CodeTries {
 public:
  /// To be called before a code is looked at, as others may try at the same time.
  void Count(const std::string& user) {
    axo_thread::SafeSection section(lock_);
    std::erase_if(tries_, [](const auto& entry) { return entry.second.until < time(nullptr); });
    Entry& entry = tries_.try_emplace(user, 0, time(nullptr) + Seconds).first->second;
    if (++entry.count > Allowed) throw axo_err::Error("auth", "manycodes", "");
  }
  void Forget(const std::string& user) {
    axo_thread::SafeSection section(lock_);
    tries_.erase(user);
  }

 private:
  static constexpr int Allowed = 5;
  static constexpr int Seconds = 300;
  struct Entry {
    int count;
    time_t until;
  };

  axo_thread::SafeLock lock_;
  std::map<std::string, Entry> tries_;
} code_tries;

// From here on the caller is logged in as this user.
void Enter(Session& ses, const Authen& who) {
  const std::string id = who.id();
  ses.NewNode("auth", id).SetProp("level", str::Str(who.level())).SetProp("user", who.name());
  const auto cookie = ses.SetCookie(tvo_api::GetSessionCookieName(), id);
  if (!who.data()->short_ses) cookie.SetProp("max-age", "604800");
  ses.Ok(Session::OkTop);
}

/// Logs a user in: by name and password, or by a one-time key. Without either it is the page that asks for them.
class ActionAuth : public tvo_api::ConstAction {
 public:
  ActionAuth() : ConstAction("auth", Everybody) {}

  void Execute(Session& ses) const override {
    if (ses.Has("key")) {
      const std::string user = keys.Take(ses.Param("key"));
      const std::string named = ses.Param("username");
      if (user.empty() || (!named.empty() && named != user)) throw axo_err::Error("auth", "badkey", "");
      const Authen who = tvo_api::AuthenByName(ses.conn, user);
      CheckAddress(ses.conn, who);
      return Enter(ses, who);
    }
    if (!ses.Has("username")) return;
    Authen who = tvo_api::AuthenByPassword(ses.conn, ses.Param("username"), ses.Param("password"));
    CheckAddress(ses.conn, who);
    if (ses.Checked("remember")) who.set_short(false);
    Enter(ses, who);
  }
};

class ActionLogout : public tvo_api::Action {
 public:
  ActionLogout() : Action("logout", Everybody) {}
  void Execute(Session& ses) const override {
    Authen(ses.auth).Drop();
    ses.SetCookie(tvo_api::GetSessionCookieName(), "").SetProp("max-age", "0");
    ses.Ok(Session::OkTop);
  }
};

/// Makes a one-time key valid. Whoever may act for a user may send him in.
class ActionNewKey : public tvo_api::Action {
 public:
  ActionNewKey() : Action("session.newkey", LoggedIn) {}
  void Execute(Session& ses) const override {
    const std::string key = ses.Param("key");
    std::string user = ses.Param("username");
    if (key.size() < 16) throw axo_err::Value("key", "");
    if (user.empty()) user = ses.auth.name();
    if (user != ses.auth.name() && !(ses.auth.level() > 29) && !tvo_api::IsOwner(ses.auth, user))
      throw axo_err::Access("user", user);
    if (tvo_api::AuthenByName(ses.conn, user).level() > ses.auth.level()) throw axo_err::Access("level", "");
    keys.Add(key, user);
    ses.Ok();
  }
};

/// Goes on as another user. The own session waits for the return.
class ActionSu : public tvo_api::Action {
 public:
  ActionSu() : Action("su", LoggedIn) {}
  void Execute(Session& ses) const override {
    const std::string user = ses.Param("elid");
    if (!(ses.auth.level() > 29) && !tvo_api::IsOwner(ses.auth, user)) throw axo_err::Access("user", user);
    Authen who = tvo_api::AuthenByName(ses.conn, user);
    if (who.level() > ses.auth.level()) throw axo_err::Access("level", "");
    who.set_ip(ses.auth.ip());
    who.set_parent(ses.auth);
    if (ses.auth.has_id()) who.set_ext("prev_id", ses.auth.id());
    Enter(ses, who);
  }
};

/// Returns from another user: "lp" levels up, one by default.
class ActionChLevel : public tvo_api::Action {
 public:
  ActionChLevel() : Action("chlevel", LoggedIn) {}
  void Execute(Session& ses) const override {
    auto who = ses.auth.data();
    for (long steps = std::max(1l, str::Int(ses.Param("lp"))); steps > 0 && who->parent; --steps) who = who->parent;
    ses.NewNode("tparams").AppendChild("lp", ses.Param("lp"));
    if (who == ses.auth.data()) return;
    Authen(ses.auth).Drop();
    Enter(ses, Authen(who));
  }
};

// ---- The second factor

void CheckCode(const std::string& user, const std::string& secret, const std::string& code) {
  code_tries.Count(user);
  const std::string good = tvo_api::totp::GetHashPassword(user, secret);
  if (good.empty() || code.size() != good.size() || CRYPTO_memcmp(good.data(), code.data(), good.size()))
    throw axo_err::Value("code", "");
  code_tries.Forget(user);
}

/// Asks for the code that completes a login.
class ActionTotpConfirm : public tvo_api::FormAction {
 public:
  ActionTotpConfirm() : FormAction("totp.confirm", LoggedIn) {}
  bool IsModify(const Session&) const override { return false; }
  void Set(Session& ses, const std::string&) const override {
    Authen who(ses.auth);
    CheckCode(who.name(), "", str::Trim(ses.Param("code")));
    who.set_ext("totp_status", "off");
    ses.Ok(Session::OkTop);
  }
};

/// Switches the caller's own second factor on, once a code of his device is right, or off.
class ActionTotp : public tvo_api::FormAction {
 public:
  ActionTotp() : FormAction("totp", LoggedIn) {}

  void Get(Session& ses, const std::string&) const override {
    const bool on = tvo_api::GetDb()->Get<tvo_api::totp::TotpTable>()->FindByUser(ses.auth.name());
    ses.NewNode("enabled", on ? "on" : "off");
    ses.xml.RemoveNodes(on ? "/doc/metadata/form//field[@name='secret']" : "/doc/metadata/form//field[@name='off']");
    if (on) return;
    const std::string secret = tvo_api::totp::Encode(str::Random(40));
    ses.NewNode("secret", secret);
    ses.NewNode("otpauth", "otpauth://totp/Panvera:" + ses.auth.name() + "?issuer=Panvera&secret=" + secret);
  }

  void Set(Session& ses, const std::string&) const override {
    const std::string user = ses.auth.name();
    const auto table = tvo_api::GetDb()->Get<tvo_api::totp::TotpTable>();
    const bool on = table->FindByUser(user);
    const std::string secret = on ? std::string() : ses.Param("secret");
    CheckCode(user, secret, str::Trim(ses.Param("code")));
    if (on) {
      table->Delete();
      return;
    }
    table->New();
    table->User = user;
    table->Login = user;
    table->Secret = secret;
    table->Post();
  }
};

TVO_MODULE(core_login, "session") {
  for (const char* secret : {"key", "code", "secret", "otpauth"}) axo_client::ParamHide(secret);
  new ActionAuth;
  new ActionLogout;
  new ActionNewKey;
  new ActionSu;
  new ActionChLevel;
  new ActionTotpConfirm;
  new ActionTotp;
}

}  // namespace
}  // namespace core
