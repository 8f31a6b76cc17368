#pragma once
#include <libaxo/axoaccess.h>
#include <tvoapi/module.h>
#include <tvodb/user.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace tvo_api {
class Session;
}

/// What users are allowed to have: sites, mailboxes, disk space, the right to use something. Whoever gives it out to
/// others can't give more than he has.
///
/// A value is a text: a number, "" for no limit, "on" for a right that is granted; without an entry nothing is.
namespace tvo_limit {

using UserCursor = std::shared_ptr<tvo_db::User>;
using PresetCursor = std::shared_ptr<tvo_db::Preset>;

/// One kind of limit. A module that depends on "tvolimit" makes it in its constructor.
class Limit {
 public:
  /// "quota" is the value "limit_quota" of users and presets. The mask tells the levels of users that it is for; the
  /// same name may have a class for each level.
  Limit(const std::string& name, axo_access::AccessMask access);
  virtual ~Limit();
  Limit(const Limit&) = delete;
  Limit& operator=(const Limit&) = delete;

  /// What the user has now.
  virtual std::string GetUsed(const UserCursor& user) const = 0;
  /// A new value is to hold on the server too. Called again with the old one when the request fails.
  virtual void SetLimit(const UserCursor& user, const std::string& value) const;
  /// Whether the limit is below what is used.
  virtual bool IsLess(const std::string& limit, const std::string& used) const;

  bool IsValidFor(int level) const { return access_ & 1u << (level & 31); }
  /// An owner's users share one amount: each may have as much as he has, not all together.
  bool IsResource() const { return resource_; }
  void SetIsResource() { resource_ = true; }
  bool IsOversellable() const { return oversellable_; }
  void SetNotOversellable() { oversellable_ = false; }

 private:
  tvo_api::ModuleGuard guard_;
  axo_access::AccessMask access_;
  bool resource_ = false;
  bool oversellable_ = true;
};

/// The value of a user's limit; "0" when nothing is granted.
std::string GetLimit(const UserCursor& user, const std::string& name);
std::string GetUsed(const UserCursor& user, const std::string& name);

// The limits' fields of a user's and a preset's form: shown, and stored when it is sent. With `apply_values` what the
// request holds is shown as it was typed. Storing checks the user and everybody above him, and throws errors
// "limit...".
void GetLimits(const UserCursor& user, tvo_api::Session& ses, bool apply_values);
void GetLimits(const PresetCursor& preset, tvo_api::Session& ses, bool apply_values);
/// Limits that are missing count as taken away. Who only changes a name or a password sends none, and means none.
bool SendsLimits(const tvo_api::Session& ses);
void SetLimits(const UserCursor& user, tvo_api::Session& ses);
void SetLimits(const PresetCursor& preset, tvo_api::Session& ses);
/// Stores what the request holds for programs that aren't here yet. It counts once they are.
void KeepUnknown(const UserCursor& user, const tvo_api::Session& ses);

/// To be called once a new object is stored: throws when the user, or one of his owners, has more than he may.
void CheckLimit(const UserCursor& user, const std::string& name);
/// But what an administrator brings back from a backup was the user's, as by a hand-over beyond his limit.
void CheckLimit(const tvo_api::Session& ses, const UserCursor& user, const std::string& name);

struct Usages {
  std::int64_t used = 0;
  std::int64_t limit = 0;
  bool resource = false;
};
using UserUsages = std::map<std::string, Usages>;
using UserOptions = std::map<std::string, bool>;
/// All that a user has, and all rights that are granted or not.
void GetLimits(const UserCursor& user, UserUsages& usages, UserOptions& options);

// For modules outside: nothing in this repository calls these.

/// CheckLimit for all that a user may have.
void CheckLimits(const UserCursor& user);

}  // namespace tvo_limit
