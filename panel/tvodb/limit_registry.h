#pragma once
#include <libaxo/axolog.h>
#include <tvodb/limit.h>
#include <tvodb/private.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace tvopriv_tvolimit {

extern axo_log::Module logger;

using tvo_db::PropKey;  // there is no such row when nothing is granted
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

/// A user's value as the database has it now, "0" without a row.
std::string StoredValue(int user, const std::string& key);

inline bool IsNothing(const std::string& value) {
  return value == "0" || value == "off";
}

}  // namespace tvopriv_tvolimit
