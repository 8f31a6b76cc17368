#pragma once
#include <chrono>
#include <cstdint>
#include <ctime>
#include <string>

namespace php {

/// How soon a service of PHP-FPM may be reloaded again. It serves nobody while a reload waits for running scripts, and
/// a customer with a slow one could save his settings without pause. A few such waits are free; then they get about a
/// sixth of the time. Reloads that find nothing to wait for are never put off.
class ReloadPace {
 public:
  /// `pid_file` is written anew at each start of the service, also at that which ends a reload.
  explicit ReloadPace(const std::string& pid_file) : pid_file_(pid_file) {}

  /// For how long the next reload is to be put off; at most a minute.
  std::chrono::seconds Rest();
  /// To be called when the service has been told to reload.
  void Begun();

 private:
  std::string pid_file_;
  std::uint64_t last_start_ = 0;  // the file's inode
  std::time_t begun_ = 0;         // of a reload that wasn't yet seen to end
  std::time_t paid_until_ = 0;
};

}  // namespace php
