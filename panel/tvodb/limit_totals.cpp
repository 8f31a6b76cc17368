/*
 * Sums limits and usage by limit name in one pass over userprops. The wanted users are picked here
 * and not in the SQL. A limit that derives from CountsAll answers from one query for everybody,
 * the others are asked user by user.
 */
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvodb/limit_registry.h>
#include <tvodb/limit_totals.h>
#include <tvodb/tvodb.h>

namespace tvo_limit {

UsedByUser CountsAll::ByUser(const std::string& query) {
  UsedByUser used;
  for (const auto row = tvo_db::GetCache()->Query(query); !row->Eof(); row->Next())
    if (!row->IsNull(0)) used[row->AsInt(0)] = row->AsLong(1);
  return used;
}

UserUsages GetTotals(const std::set<int>& users) {
  const auto cache = tvo_db::GetCache();
  const auto hold = cache->GetConnection()->HoldReads();
  const auto user = cache->Get<tvo_db::User>();
  UserUsages totals;
  std::map<const CountsAll*, UsedByUser> counted;
  const auto row = cache->Query("SELECT users, name, value FROM userprops WHERE value NOT IN ('on', 'off')");
  for (; !row->Eof(); row->Next()) {
    const int id = row->AsInt(0);
    const std::string name = row->AsString(1);
    std::string value = row->AsString(2);
    const Limit* limit = tvopriv_tvolimit::Registry().Find(name, axo_access::User);
    if (!limit || !users.contains(id) || !test::Numeric(value)) continue;
    Usages& total = totals[name];
    total.limit += str::Int(value);
    total.resource = limit->IsResource();
    if (const auto* counter = dynamic_cast<const CountsAll*>(limit)) {
      // Filled at the counter's first row and then reused; an id that isn't in the map adds 0.
      if (!counted.contains(counter)) counted[counter] = counter->GetUsedByAll();
      total.used += counted[counter][id];
    } else if (user->Find(row->AsString(0))) {
      total.used += str::Int(limit->GetUsed(user));
    }
  }
  return totals;
}

}  // namespace tvo_limit
