#include <arpa/inet.h>
#include <libaxo/axoerr.h>
#include <tvoapi/auth/guessers.h>

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <set>

namespace tvo_api::security {
namespace {

using Clock = std::chrono::steady_clock;

constexpr auto Pause = std::chrono::seconds(2);
// Who waits holds one of the threads that serve requests: by default there are 100.
constexpr size_t MostThreads = 60;  // so hundreds of guessing hosts don't keep those out who are logged in
constexpr size_t MostWaiting = 40;  // behind a wrong password
constexpr long MostOfOneAddress = 16;  // wrong passwords within a pause, and guessers who wait

std::mutex mutex;
std::condition_variable changed;
// By address and name: nothing while a password is checked, then the end of the pause after a wrong one.
std::map<std::pair<std::string, size_t>, std::optional<Clock::time_point>> tries;
std::multiset<std::string> waiting;  // their addresses
size_t threads = 0;

// One machine can have all addresses of an IPv6 network, and each program on this server all that begin with 127.
std::string Origin(const std::string& address) {
  if (address.starts_with("127.")) return "127.";
  in6_addr ip{};
  if (inet_pton(AF_INET6, address.c_str(), &ip) != 1 || IN6_IS_ADDR_V4MAPPED(&ip)) return address;
  return {reinterpret_cast<const char*>(ip.s6_addr), 8};
}

long PausesOf(const std::string& origin) {
  return std::count_if(tries.lower_bound({origin, 0}), tries.upper_bound({origin, SIZE_MAX}),
                       [](const auto& entry) { return entry.second.has_value(); });
}

// False, at once, when too many wait.
bool WaitAsGuesser(std::unique_lock<std::mutex>& lock, const std::string& origin, Clock::time_point until) {
  if (waiting.size() >= MostWaiting || static_cast<long>(waiting.count(origin)) >= MostOfOneAddress) return false;
  const auto place = waiting.insert(origin);
  changed.wait_until(lock, until, [] { return false; });
  waiting.erase(place);
  return true;
}

}  // namespace

PasswordTurn::Thread::Thread() {
  const std::lock_guard lock(mutex);
  if (threads >= MostThreads) throw axo_err::Error("auth", "busy", "");
  ++threads;
}

PasswordTurn::Thread::~Thread() {
  const std::lock_guard lock(mutex);
  --threads;
}

PasswordTurn::PasswordTurn(const std::string& address, const std::string& name)
    : key_(Origin(address), std::hash<std::string>()(name)) {
  std::unique_lock lock(mutex);
  while (true) {
    began_ = Clock::now();
    std::erase_if(tries, [this](const auto& entry) { return entry.second && *entry.second <= began_; });
    const auto before = tries.find(key_);
    const bool first = before == tries.end();
    if (first && PausesOf(key_.first) < MostOfOneAddress) break;
    if (!first && !before->second) {
      changed.wait(lock);  // a program that sends many requests at once gives the right password with each
    } else if (!WaitAsGuesser(lock, key_.first, first ? began_ + Pause : *before->second)) {
      throw axo_err::Error("auth", "busy", "");
    }
  }
  tries[key_];
}

PasswordTurn::~PasswordTurn() {
  if (wrong_) return;
  const std::lock_guard lock(mutex);
  tries.erase(key_);
  changed.notify_all();
}

void PasswordTurn::WasWrong() {
  std::unique_lock lock(mutex);
  wrong_ = true;
  tries[key_] = began_ + Pause;
  changed.notify_all();
  WaitAsGuesser(lock, key_.first, began_ + Pause);
}

}  // namespace tvo_api::security
