#include "holds.h"

#include <libaxo/axojob/end.h>

#include <map>
#include <mutex>
#include <thread>
#include <tuple>

namespace tvopriv_action_database {
namespace {

std::mutex mutex;
std::map<std::tuple<Kind, std::string, std::string>, std::thread::id> held;

}  // namespace

Hold HoldName(Kind kind, const std::string& server_id, const std::string& name) {
  const std::lock_guard lock(mutex);
  const auto [place, free] = held.try_emplace({kind, server_id, name}, std::this_thread::get_id());
  if (!free) return place->second == std::this_thread::get_id() ? Hold::Ours : Hold::Refused;
  axo_job::AfterAllJobs([key = place->first] {
    const std::lock_guard again(mutex);
    held.erase(key);
  });
  return Hold::New;
}

bool IsHeldByAnother(Kind kind, const std::string& server_id, const std::string& name) {
  const std::lock_guard lock(mutex);
  const auto place = held.find({kind, server_id, name});
  return place != held.end() && place->second != std::this_thread::get_id();
}

}  // namespace tvopriv_action_database
