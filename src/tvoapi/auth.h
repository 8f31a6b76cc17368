#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axonet.h>
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <string>
#include <vector>

namespace tvo_api {

class BaseConnection;
class Session;

/// Texts by name. Requests of one login session read and change them at the same time.
class Facts {
 public:
  Facts() = default;
  Facts(const Facts&) = delete;
  Facts& operator=(const Facts& other);

  /// Empty when there is none.
  std::string Get(const std::string& name) const;
  bool Has(const std::string& name) const;
  void Set(const std::string& name, const std::string& value);
  void Erase(const std::string& name);
  StringMap All() const;

 private:
  mutable std::shared_mutex lock_;
  StringMap all_;
};

/// Who calls: a name, a level from 0 (nobody) to 31 (the panel itself), and what the login method told about him.
/// Copies share all of it. Pass it by reference: letting go of a copy may store the time of access.
///
/// An identity becomes a login session when its id is first asked for.
class Authen {
 public:
  struct Data {
    int level = 0;
    std::atomic<std::int64_t> atime{0};      // last access, as it was stored
    std::atomic<std::int64_t> last_used{0};  // made, loaded or last accepted by cookie
    std::string id;
    std::string method;
    std::string ip;
    std::string name;
    bool short_ses = true;
    Facts ext;
    std::vector<axo_net::IpRange> allowed_ranges;
    std::shared_ptr<Data> parent;  // who switched to this user
    /// When he was recognised, or spared while his other sessions ended.
    std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();

    /// Makes a login session of it, under the lock of the store.
    void generate_id(const std::shared_ptr<Data>& self);
    std::string real(const std::string& name) const;
  };

  Authen();
  explicit Authen(const std::shared_ptr<Data>& data);
  Authen(const Authen&) = default;
  Authen& operator=(const Authen& other);
  ~Authen();

  int level() const { return data_->level; }
  std::string name() const { return data_->name; }
  std::string method() const { return data_->method; }
  std::string ip() const { return data_->ip; }
  bool has_id() const { return !data_->id.empty(); }
  /// Empty for an identity that no login method knows: it can have no session.
  std::string id() const;

  /// Other facts, by name.
  std::string ext(const std::string& name) const;
  /// The same of the one who logged in, also while he acts as another user: real("name"), real("level").
  std::string real(const std::string& name) const;
  std::string displayname() const;

  void set_name(const std::string& name);
  void set_level(int level);
  void set_ip(const std::string& ip) { data_->ip = ip; }
  void set_method(const std::string& method) { data_->method = method; }
  void set_short(bool value) { data_->short_ses = value; }
  /// "prev_id" is the session id of the one who switched to this user. A session holds 16 KiB: a long value that
  /// doesn't fit is stored as an empty one.
  void set_ext(const std::string& name, const std::string& value);
  void set_parent(const Authen& parent);

  bool has_allowed_ip_ranges() const;
  bool is_allowed_ip_range(const std::string& ip) const;

  /// An identity of its own with the same facts, and without a session.
  Authen Clone() const;
  /// Ends the login session.
  void Drop();

  const std::shared_ptr<Data>& data() const { return data_; }

 private:
  std::shared_ptr<Data> data_;
};

/// The fact that names who has let a user in with a key. The session ends with those of its maker.
inline constexpr char LetInBy[] = "let_in_by";

/// The identity of somebody who isn't logged in.
Authen Nobody();

/// Who sends this request: by the credentials in "authinfo", by his session, or as a login method recognises him. Level
/// 0 or 1 means nobody. Throws an error of type "auth" for wrong credentials.
Authen Authenticate(const BaseConnection& connection);
/// The panel itself.
const Authen& Authenticate();
Authen AuthenByName(const BaseConnection& connection, const std::string& name);
Authen AuthenByPassword(const BaseConnection& connection, const std::string& name, const std::string& password);
bool UserExists(const std::string& name);
/// Whether the identity may act for that user.
bool IsOwner(const Authen& who, const std::string& name);
/// Whether somebody may also work as that user himself: no rule forbids him to log in as others.
bool MayWorkAs(const Authen& who, const std::string& name);

/// The identity of a login session. Throws an error of type "auth".
Authen AuthenById(const std::string& id);

/// The session that "who" gets, and those in which he acts as others, will be good only at his address. Not when he
/// brings one of his from another address: his changes, and he would have to log in again and again.
void KeepToAddress(const BaseConnection& connection, Authen who);

// End login sessions: all of them, those of a user, and those of the identity's user but this one.
void DropAuthen();
void DropAuthen(const std::string& user);
void LeaveMeAlone(const Authen& who);
/// Whether they have been ended since the identity was recognised, or those of somebody who acts as him or has let him
/// in. What a request that still runs leaves behind must let nobody in again.
bool HasEnded(const Authen& who);

/// Tell the browsers of a user, or of everybody for an empty name, that his menu or his notices have changed.
void RefreshDesktop(const std::string& user);
void RefreshNotify(const std::string& user);

/// Sets after how many idle seconds a session ends, and returns the former number.
int SetAuthenLifeTime(int seconds);

/// Guards login sessions and access rights, which change together.
axo_thread::RwLock& GetLock();

}  // namespace tvo_api
