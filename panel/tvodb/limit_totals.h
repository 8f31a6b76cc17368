#pragma once
#include <tvodb/limit.h>

#include <cstdint>
#include <map>
#include <set>
#include <string>

/// What many users have together, without a question for each of them.
namespace tvo_limit {

/// By the users' ids. Who is missing has nothing.
using UsedByUser = std::map<int, std::int64_t>;

/// A second base for a Limit that can tell at once what GetUsed would for every hosting user.
class CountsAll {
 public:
  virtual UsedByUser GetUsedByAll() const = 0;

 protected:
  ~CountsAll() = default;
  /// The rows of a query: a user's id, and a number.
  static UsedByUser ByUser(const std::string& query);
};

/// The sums of what GetLimits tells of these hosting users.
UserUsages GetTotals(const std::set<int>& users);

}  // namespace tvo_limit
