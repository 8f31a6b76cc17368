#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/filter.h>
#include <tvoapi/stddb.h>
#include <tvoapi/update.h>
#include <tvoapi/userrights/store.h>

#include <algorithm>
#include <ctime>
#include <vector>

namespace tvo_api {
namespace {

using security::Data;
using security::logger;

const Action* entry = nullptr;

/// What the list names a session by. Whoever knows its id can use it, and behind a user's session may stand an
/// administrator who acts for him.
std::string Key(const std::string& id) {
  return str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(id).Str().substr(0, 16));
}

/// The session that the list names so, or that has this id.
std::shared_ptr<Data> Find(const std::string& elid) {
  auto& store = AuthenPrivate::Get();
  axo_thread::LockWrite guard(store.lock);
  store.Load();
  auto found = store.sessions.find(elid);
  if (found == store.sessions.end())
    found = std::ranges::find_if(store.sessions, [&](const auto& entry) { return Key(entry.first) == elid; });
  return found == store.sessions.end() ? nullptr : found->second;
}

/// Who is logged in: everybody sees himself and those for whom he may act. Within limits nobody sees another one's
/// sessions.
class ActionSession : public StdListAction {
 public:
  ActionSession() : StdListAction("session", axo_access::AccessAdmin), su_(this), filter_(this) {}

  void List(Session& ses) const override {
    // Others are asked whom the caller owns, so the store isn't kept locked.
    std::vector<std::shared_ptr<Data>> all;
    {
      auto& store = AuthenPrivate::Get();
      axo_thread::LockWrite guard(store.lock);
      store.Load();
      for (const auto& [id, session] : store.sessions) all.push_back(session);
    }
    const std::int64_t now = time(nullptr);
    const bool filtered = FilterAction::IsSet(ses);
    bool others = false;
    for (const auto& session : all) {
      const std::string shown = DisplayName(*session);
      if (!MaySee(ses.auth, *session) || (filtered && !Matches(ses, *session, shown))) continue;
      ses.NewElem();
      ses.AddChildNode("id", Key(session->id));
      ses.AddChildNode("name", shown);
      ses.AddChildNode("realname", session->name);
      ses.AddChildNode("ip", session->ip);
      const long idle = std::max<long>(0, now - session->last_used);
      ses.AddChildNode("idle", str::Format("%02ld:%02ld", idle / 60, idle % 60));
      ses.AddChildNode("level", str::Str(session->level));
      others |= session->name != ses.auth.name();
    }
    TuneButton(ses, others);
  }

  /// For the panel's own programs: who answers for what is done there. He has logged in, or let somebody in.
  void Get(Session& ses, const std::string& elid) const override {
    const auto session = Find(elid);
    if (!session || ses.auth.level() < axo_access::Super) return;
    const Authen who(session);
    const std::string let_in_by = who.real(LetInBy);
    ses.NewNode("answerable", let_in_by.empty() ? who.real("name") : let_in_by);
  }

  void Del(Session& ses, const std::string& elid) const override {
    const auto session = Find(elid);
    const bool own = session == ses.auth.data();
    if (!session || (!own && !MaySee(ses.auth, *session))) return;
    AuthenPrivate::Get().Drop([&](const std::string& id, const Data&) { return id == session->id; });
    if (own) ses.Ok(Session::OkTop);
  }

 private:
  static std::string DisplayName(const Data& session) {
    const std::string shown = session.ext.Get("displayname");
    return shown == session.name ? shown : shown + "(" + session.name + ")";
  }

  static bool MaySee(const Authen& who, const Data& session) {
    if (session.name == who.name()) return true;
    const int highest = who.level() >= axo_access::Admin ? who.level() : who.level() - 1;
    if (session.level > highest) return false;
    if (who.level() >= axo_access::Admin) return !userrights::IsLimited(who.name(), who.level());
    return !who.method().empty() && IsOwner(who, session.name);
  }

  static bool Matches(const Session& ses, const Data& session, const std::string& shown) {
    return FilterAction::CheckValue(ses, "level", str::Str(session.level)) &&
           FilterAction::FindValue(ses, "name", shown) && FilterAction::FindValue(ses, "ip", session.ip) &&
           FilterAction::FindValue(ses, "id", Key(session.id));
  }

  // The button that switches to another user is offered only where there is one to switch to.
  static void TuneButton(Session& ses, bool others) {
    const auto button = ses.xml.GetNode("/doc/metadata/toolbar//toolbtn[@name='su']");
    if (!button) return;
    if (!others) {
      button.Unlink();
      return;
    }
    const auto hide = [&](const char* field, const std::string& value) {
      button.AppendChild("hide").SetProp("name", field).SetProp("value", value);
    };
    hide("name", ses.auth.name());
    for (int level = 30; level > ses.auth.level(); --level) hide("level", str::Str(level));
  }

  /// Goes on as the user of another session.
  class ActionSu : public Action {
   public:
    explicit ActionSu(const Action* parent) : Action("su", parent) {}

    void Execute(Session& ses) const override {
      const auto session = Find(ses.Param("elid"));
      if (!session) throw security::Fail("badid");
      const Authen target(session);
      const auto& who = ses.auth;
      if (!(who.level() >= axo_access::Admin && target.level() < who.level()) && !IsOwner(who, target.name())) return;
      ses.xml = Submit(ses, "su", {{"elid", target.name()}, {"out", "devel"}});
    }
  };

  class Filter : public FilterAction {
   public:
    using FilterAction::FilterAction;
    void FormTune(Session& ses) const override {
      ses.NewSelect("level");
      for (const char* level : {"*", "16", "24", "29", "30"}) ses.AddChildNode("msg", level);
    }
  };

  ActionSu su_;
  Filter filter_;
};

TVO_MODULE(session, "") {
  entry = new EventEntry("authenticate");
  new ActionSession;
  new EventEntry("session.ondrop");
  _RegisterComponent(std::shared_ptr<void>(nullptr, [](void*) { AuthenPrivate::Get().Store(); }));
  // On a database server the long sessions of an old version never ended.
  if (GetDb()->params().type == "sqlite") return;
  if (const Fix fix("fix_31630_long_ses", true); fix) DropAuthen();
}

}  // namespace

const Action& security::AuthenticateEntry() {
  axo_err::Assert(entry, "nobody can log in before the module 'session' is made");
  return *entry;
}

}  // namespace tvo_api
