#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <tvoapi/action.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/stddb.h>
#include <tvoapi/tvoapi.h>

#include <ctime>
#include <set>
#include <utility>

namespace tvo_api {

namespace security {
axo_log::Module logger("core_security", "core");
}

using security::Data;
using security::logger;

namespace {

constexpr int TouchSeconds = 60;
constexpr int CleanupSeconds = 60;

int Seconds(const char* param, int least, int otherwise) {
  const long value = str::Int(axo_cf::GetParam(param));
  return static_cast<int>(value < least ? otherwise : value);
}

/// Asks login methods whether a user is still there, once for each.
class KnownUsers {
 public:
  bool Has(const Data& session) {
    if (known_.contains({session.method, session.name})) return true;
    const std::string query = "username=" + str::url::Encode(session.name);
    try {
      if (!InternalCall("authenticate." + session.method, query).GetNode("//ok")) return false;
    } catch (const axo_err::Error& e) {  // no answer: he is asked for again when the session is used
      AXO_LOG(logger, WARNING, "Method '%s' can't tell who is there: %s", session.method.c_str(), e.what());
      return true;
    }
    known_.insert({session.method, session.name});
    return true;
  }

 private:
  std::set<std::pair<std::string, std::string>> known_;
};

}  // namespace

AuthenPrivate& AuthenPrivate::Get() {
  static auto instance = new AuthenPrivate;
  return *instance;
}

AuthenPrivate::AuthenPrivate()
    : default_admin(axo_user::GetDefaultAdministrator()),
      life_time(Seconds("AuthenLifeTime", 60, 3600)),
      long_life_time(Seconds("AuthenLongLifeTime", 3600, 604800)),
      secure_ip(axo_cf::FindOption("SecureSessionIp")),
      storage_(GetDb()->params().type == "sqlite" ? security::FileStorage() : security::TableStorage()) {}

bool AuthenPrivate::IsExpired(const Data& session, std::int64_t now) const {
  if (session.atime >= now - life_time) return false;
  return session.short_ses || session.atime < now - long_life_time;
}

void AuthenPrivate::Load() {
  if (!need_load_) return;
  need_load_ = false;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::int64_t now = time(nullptr);
  KnownUsers users;
  StringVector gone;
  storage_->Load([&](std::shared_ptr<Data> session) {
    if (IsExpired(*session, now)) {
      AXO_DEBUG(logger, "Skip old session '%s' for user '%s'", security::Shown(session->id).c_str(),
                session->name.c_str());
    } else if (!users.Has(*session)) {
      AXO_DEBUG(logger, "Skip session '%s' for user '%s'. User not found", security::Shown(session->id).c_str(),
                session->name.c_str());
    } else {
      sessions.try_emplace(session->id, session);
      return;
    }
    gone.push_back(session->id);
  });
  RestoreParents(gone);
  for (const auto& id : gone) DeleteAuthenPrivate(id);
  if (!gone.empty()) storage_->Removed(sessions, gone);
  AXO_LOG(logger, EXTINFO, "%d sessions loaded", static_cast<int>(sessions.size()));
}

void AuthenPrivate::RestoreParents(StringVector& gone) {
  AXO_LOG(logger, TRACE, "%s Restore session parents", "Load");
  // What somebody may not do he may not do as another user either. When it isn't known any more who acts, he can't go
  // on.
  const auto is_orphan = [&](const auto& entry) {
    const std::string previous = entry.second->ext.Get("prev_id");
    if (previous.empty() || (previous != entry.first && sessions.contains(previous))) return false;
    AXO_LOG(logger, WARNING, "Parent session for '%s' not found", security::Shown(entry.first).c_str());
    gone.push_back(entry.first);
    return true;
  };
  while (std::erase_if(sessions, is_orphan)) {
  }
  for (const auto& [id, session] : sessions) {
    const auto parent = sessions.find(session->ext.Get("prev_id"));
    if (parent == sessions.end()) continue;
    AXO_DEBUG(logger, "Restore parent for session '%s'", security::Shown(id).c_str());
    session->parent = parent->second;
  }
}

void AuthenPrivate::Add(const std::shared_ptr<Data>& session) {
  storage_->Added(sessions, *session);
}

bool AuthenPrivate::HasEnded(const Data& who) const {
  for (const Data* user = &who; user; user = user->parent.get())
    for (const auto& name : {user->name, user->ext.Get(LetInBy)})
      if (const auto end = ended.find(name); end != ended.end() && end->second > user->since) return true;
  return false;
}

void AuthenPrivate::Store() {
  axo_thread::LockWrite guard(lock);
  if (!need_load_) storage_->Touched(sessions, {});
}

void AuthenPrivate::Touch(const std::shared_ptr<Data>& session) {
  const std::int64_t now = time(nullptr);
  if (now - session->atime <= TouchSeconds) return;
  StringVector expired;
  {
    axo_thread::LockWrite guard(lock);
    if (now - session->atime <= TouchSeconds) return;
    session->atime = now;
    std::vector<std::shared_ptr<Data>> touched = {session};
    const bool cleanup = now > next_cleanup_;
    // Who acts as another user keeps his own session alive.
    for (const auto& [id, child] : sessions) {
      if (!cleanup || !child->parent || child->parent->atime >= child->atime) continue;
      child->parent->atime = child->atime.load();
      touched.push_back(child->parent);
    }
    storage_->Touched(sessions, touched);
    if (!cleanup) return;
    next_cleanup_ = now + CleanupSeconds;
    std::erase_if(sessions, [&](const auto& entry) {
      if (entry.second.use_count() != 1 || !IsExpired(*entry.second, now)) return false;
      expired.push_back(entry.first);
      return true;
    });
    if (!expired.empty()) storage_->Removed(sessions, expired);
  }
  for (const auto& id : expired) {
    DeleteAuthenPrivate(id);
    OnDropSession(id);
  }
}

size_t AuthenPrivate::Drop(const std::function<bool(const std::string&, const Data&)>& condition) {
  StringVector dropped;
  {
    axo_thread::LockWrite guard(lock);
    Load();
    std::erase_if(sessions, [&](const auto& entry) {
      const Data* session = entry.second.get();
      while (session && !condition(session->id, *session)) session = session->parent.get();
      if (!session) return false;
      dropped.push_back(entry.first);
      return true;
    });
    if (!dropped.empty()) storage_->Removed(sessions, dropped);
  }
  for (const auto& id : dropped) {
    DeleteAuthenPrivate(id);
    OnDropSession(id);
  }
  return dropped.size();
}

void DeleteAuthenPrivate(const std::string& id) {
  const std::string path = axo_file::ConcatPath("var/.auth", GetAxoName(), id);
  AXO_DEBUG(logger, "Delete session directory '%s'", security::Shown(id).c_str());
  new axo_job::RemoveFile(path);
}

void OnDropSession(const std::string& id) {
  InternalCall("session.ondrop", "elid=" + str::url::Encode(id));
}

axo_thread::RwLock& GetLock() {
  return AuthenPrivate::Get().lock;
}

int SetAuthenLifeTime(int seconds) {
  auto& life_time = AuthenPrivate::Get().life_time;
  return seconds > 0 ? life_time.exchange(seconds) : life_time.load();
}

Authen AuthenById(const std::string& id) {
  auto& store = AuthenPrivate::Get();
  std::shared_ptr<Data> session;
  {
    axo_thread::LockWrite guard(store.lock);
    store.Load();
    const auto found = store.sessions.find(id);
    if (found != store.sessions.end()) session = found->second;
  }
  if (!session) throw security::Fail("badid");
  return Authen(session);
}

void KeepToAddress(const BaseConnection& connection, Authen who) {
  auto& store = AuthenPrivate::Get();
  {
    axo_thread::LockWrite guard(store.lock);
    store.Load();
    const auto last = store.sessions.find(connection.authId());
    if (last != store.sessions.end() && last->second->name == who.name() && last->second->ip != who.ip()) return;
  }
  who.set_ext(security::KeepsAddress, "yes");
}

void DropAuthen() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  AuthenPrivate::Get().Drop([](auto&, auto&) { return true; });
}

namespace {

/// Ends a user's sessions but for one, now and with the commit: until then his old password may still let him in, or he
/// doesn't count as suspended.
class EndSessions : public axo_job::SafeJob {
 public:
  EndSessions(std::string user, std::string spared) : user_(std::move(user)), spared_(std::move(spared)) {
    Drop();
    ++pending;  // last: after a failure nothing would count down
  }
  ~EndSessions() override { --pending; }

  static inline thread_local int pending = 0;  // of this request: what it has ended itself was its caller's own wish

 private:
  void onCommit() override { Drop(); }
  void Drop() const {
    auto& store = AuthenPrivate::Get();
    {
      axo_thread::LockWrite guard(store.lock);
      const auto now = std::chrono::steady_clock::now();
      store.ended[user_] = now;
      if (const auto spared = store.sessions.find(spared_); spared != store.sessions.end()) spared->second->since = now;
    }
    store.Drop([this](const std::string& id, const Data& session) {
      return (session.name == user_ || session.ext.Get(LetInBy) == user_) && id != spared_;
    });
    InternalCall("user.ondropauthen", "user=" + str::url::Encode(user_));
  }

  const std::string user_, spared_;
};

}  // namespace

void DropAuthen(const std::string& user) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  new EndSessions(user, "");
}

void LeaveMeAlone(const Authen& who) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  new EndSessions(who.name(), who.has_id() ? who.id() : std::string());
}

bool HasEnded(const Authen& who) {
  if (EndSessions::pending) return false;
  auto& store = AuthenPrivate::Get();
  axo_thread::LockRead guard(store.lock);
  return store.HasEnded(*who.data());
}

namespace {

void CountUp(const std::string& user, const char* counter) {
  auto& store = AuthenPrivate::Get();
  axo_thread::LockWrite guard(store.lock);
  store.Load();
  for (const auto& [id, session] : store.sessions) {
    if (!user.empty() && session->name != user) continue;
    session->ext.Set(counter, str::Str(str::Int(session->ext.Get(counter)) + 1));
  }
}

}  // namespace

void RefreshDesktop(const std::string& user) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  CountUp(user, "revision");
}

void RefreshNotify(const std::string& user) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  CountUp(user, "notify_revision");
}

}  // namespace tvo_api
