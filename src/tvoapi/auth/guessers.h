#pragma once
#include <chrono>
#include <string>
#include <utility>

namespace tvo_api::security {

/// The turn to try one password. Tries from one address at one name come one by one, and after a wrong one the next
/// waits two seconds, whether the name exists or not. Other addresses never wait for them.
class PasswordTurn {
 public:
  /// Waits for the turn. Throws an error of type "auth" when too many wait already.
  PasswordTurn(const std::string& address, const std::string& name);
  ~PasswordTurn();
  PasswordTurn(const PasswordTurn&) = delete;

  /// Returns when the two seconds are over, or at once when no more threads can be spared for waiting.
  void WasWrong();

 private:
  /// Takes one of the threads that can be spared for passwords. They are looked at one by one, which takes a while.
  struct Thread {
    Thread();
    ~Thread();
  };

  const Thread thread_;
  const std::pair<std::string, size_t> key_;
  std::chrono::steady_clock::time_point began_;
  bool wrong_ = false;
};

}  // namespace tvo_api::security
