/*
 * Keeps two tables in memory, of names held by one thread and of names shared by several, and lets
 * a hold and other threads' shares exclude each other. A claim ends by a job given to
 * AfterAllJobs, so callers release nothing themselves. Each removal wakes those who wait in
 * HoldName or AwaitName.
 */
#include "holds.h"

#include <libaxo/axojob/end.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <tuple>

namespace tvopriv_action_database {
namespace {

using Name = std::tuple<Kind, std::string, std::string>;

// An account is changed in a moment, unless a function of its customer's sleeps: the server ends that after 10 seconds.
constexpr std::chrono::seconds Patience(20);

// Guards both maps. IsSharedByOthers and IsOthers don't lock it, so their callers must.
std::mutex mutex;
std::condition_variable released;
std::map<Name, std::thread::id> held;
std::map<Name, std::set<std::thread::id>> shared;

bool IsSharedByOthers(const Name& name) {
  const auto place = shared.find(name);
  return place != shared.end() &&
         std::ranges::any_of(place->second, [](const auto& id) { return id != std::this_thread::get_id(); });
}

bool IsOthers(const Name& name) {
  const auto place = held.find(name);
  return place != held.end() && place->second != std::this_thread::get_id();
}

}  // namespace

Hold HoldName(Kind kind, const std::string& server_id, const std::string& name) {
  // Those who share it can't end while they wait for what we have locked.
  const auto patience = tvo_db::GetCache()->GetConnection()->InTransaction() ? std::chrono::seconds(0) : Patience;
  std::unique_lock lock(mutex);
  // Entered before the wait, so that ShareName refuses newcomers meanwhile; else new sharers could
  // keep the name busy for ever. If two sharers both want it, the second is refused at once and
  // the first waits for him to end.
  const auto [place, free] = held.try_emplace({kind, server_id, name}, std::this_thread::get_id());
  if (!free) return place->second == std::this_thread::get_id() ? Hold::Ours : Hold::Refused;
  // The wait unlocks the mutex, so sharers can leave. With a patience of 0 it only looks once.
  if (!released.wait_for(lock, patience, [&] { return !IsSharedByOthers(place->first); })) {
    held.erase(place);
    released.notify_all();
    return Hold::Refused;
  }
  // Only a new hold gets this job; "Ours" leaves the release to the first.
  axo_job::AfterAllJobs([key = place->first] {
    const std::lock_guard again(mutex);
    held.erase(key);
    released.notify_all();
  });
  return Hold::New;
}

bool ShareName(Kind kind, const std::string& server_id, const std::string& name) {
  const std::lock_guard lock(mutex);
  const Name key(kind, server_id, name);
  const auto self = std::this_thread::get_id();
  // Also true while another waits to hold the name: he waits for this thread anyway. No second job
  // is added.
  if (const auto place = shared.find(key); place != shared.end() && place->second.contains(self)) return true;
  if (IsOthers(key)) return false;
  shared[key].insert(self);
  axo_job::AfterAllJobs([key, self] {
    const std::lock_guard again(mutex);
    const auto place = shared.find(key);
    place->second.erase(self);
    if (place->second.empty()) shared.erase(place);
    released.notify_all();
  });
  return true;
}

bool IsHeldByAnother(Kind kind, const std::string& server_id, const std::string& name) {
  const std::lock_guard lock(mutex);
  return IsOthers({kind, server_id, name});
}

// Takes nothing: after true, somebody else may hold the name again.
bool AwaitName(Kind kind, const std::string& server_id, const std::string& name) {
  std::unique_lock lock(mutex);
  return released.wait_for(lock, Patience, [&] { return !IsOthers({kind, server_id, name}); });
}

bool IsUsedByAnother(Kind kind, const std::string& server_id, const std::string& name) {
  // This locks the mutex itself, and a thread can't lock it twice, so it must come before the lock
  // below.
  if (IsHeldByAnother(kind, server_id, name)) return true;
  const std::lock_guard lock(mutex);
  return IsSharedByOthers({kind, server_id, name});
}

}  // namespace tvopriv_action_database
