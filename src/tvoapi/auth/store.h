#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <tvoapi/auth.h>
#include <tvoapi/session.h>

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace tvo_api {

namespace security {

extern axo_log::Module logger;

/// The fact that a session is good only at its address.
inline constexpr char KeepsAddress[] = "keeps_address";

/// An error of type "auth".
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object) : Error("auth", object, "") {}
};

using Data = Authen::Data;
using Sessions = std::map<std::string, std::shared_ptr<Data>>;

/// Where login sessions outlive the process. It is used under the store's lock.
class Storage {
 public:
  virtual ~Storage() = default;
  /// Calls `add` for each session that was kept.
  virtual void Load(const std::function<void(std::shared_ptr<Data>)>& add) = 0;
  virtual void Added(const Sessions& all, const Data& session) = 0;
  virtual void Touched(const Sessions& all, const std::vector<std::shared_ptr<Data>>& touched) = 0;
  virtual void Removed(const Sessions& all, const StringVector& ids) = 0;
};

/// In one file that is written anew each time.
std::unique_ptr<Storage> FileStorage();
/// In two tables of a database server.
std::unique_ptr<Storage> TableStorage();

/// The event entry that login methods and checks hang on.
const Action& AuthenticateEntry();

/// For the log: enough to tell sessions apart, too little to use one.
inline std::string Shown(const std::string& id) {
  return id.substr(0, 4) + "*";
}

void SetAllowedRanges(Data& session, const std::string& lines);

}  // namespace security

/// All login sessions of the process. Its lock guards them with all that their identities hold, and the access rights.
/// Nothing slow is done under it, least of all other functions called: those who hear of the end of a session are told
/// afterwards.
class AuthenPrivate {
 public:
  static AuthenPrivate& Get();

  axo_thread::RwLock lock;
  security::Sessions sessions;
  std::map<std::string, std::chrono::steady_clock::time_point> ended;  // by user: when all of his were ended last
  Authen internal;
  const std::string default_admin;
  std::atomic<int> life_time;
  const int long_life_time;
  const bool secure_ip;

  /// These four expect the lock to be held.
  void Load();
  bool IsExpired(const security::Data& session, std::int64_t now) const;
  void Add(const std::shared_ptr<security::Data>& session);
  bool HasEnded(const security::Data& who) const;

  /// Stores what the sessions have learnt since they were made, to be called at the end of the process. A database
  /// server keeps only what they began with.
  void Store();
  /// Stores a new time of access, and drops sessions that nobody uses any more.
  void Touch(const std::shared_ptr<security::Data>& session);
  /// Ends the sessions for which the condition holds, with those in which their users act as others, and tells modules;
  /// returns how many there were.
  size_t Drop(const std::function<bool(const std::string& id, const security::Data& session)>& condition);

  /// Runs the login methods until one knows the user.
  static Authen Authenticate(Session& ses);
  /// Runs the hooks that may still refuse him.
  static void PostAuthenticate(const BaseConnection& connection, Authen& who);

 private:
  AuthenPrivate();
  void RestoreParents(StringVector& gone);

  std::unique_ptr<security::Storage> storage_;
  bool need_load_ = true;
  std::int64_t next_cleanup_ = 0;
};

/// Schedules the removal of what modules keep for a session.
void DeleteAuthenPrivate(const std::string& id);
/// Tells other modules that a session has ended.
void OnDropSession(const std::string& id);

}  // namespace tvo_api
