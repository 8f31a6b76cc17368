#pragma once
#include <libaxo/axolog.h>
#include <tvodb/limit.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace tvopriv_tvolimit {

extern axo_log::Module logger;

using tvo_limit::Limit;
using tvo_limit::UserCursor;

/// All kinds of limits, in the order in which modules made them. It changes only while modules are made or go.
struct LimitPrivate {
  using Entry = std::pair<std::string, Limit*>;  // "limit_quota" and what it is
  std::vector<Entry> limits;

  /// The first one of that name for users of that level, or null.
  const Limit* Find(const std::string& key, int level) const;
};

/// An assertion before the module "tvolimit" is made.
LimitPrivate& Registry();

/// Bounds a form by what the reseller who fills it has himself.
void ResFormTune(const UserCursor& reseller, tvo_api::Session& ses);

/// Throws when a user has more than the value allows.
void CheckAndThrow(const Limit& limit, const UserCursor& user, const std::string& key, const std::string& value);

/// The limit's stored value: its row, and none when nothing is granted.
template <class Props>
bool HasRow(Props& props, int owner, const std::string& key) {
  return props.Find(std::to_string(owner) + "," + key);
}
std::string StoredValue(int user, const std::string& key);

inline bool IsNothing(const std::string& value) {
  return value == "0" || value == "off";
}

}  // namespace tvopriv_tvolimit
