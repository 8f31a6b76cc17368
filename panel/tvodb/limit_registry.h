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

/// Finds the row of a limit's value among a user's or a preset's. There is none when nothing is granted.
inline std::string PropKey(int owner, const std::string& key) {
  return std::to_string(owner) + "," + key;
}
/// A user's value as the database has it now, "0" without a row.
std::string StoredValue(int user, const std::string& key);

inline bool IsNothing(const std::string& value) {
  return value == "0" || value == "off";
}

}  // namespace tvopriv_tvolimit
