#pragma once
#include <string>

namespace tvo_api {

/// A repair that each installation needs once:
///
///   if (tvo_api::Fix fix("move_old_keys", true); fix) MoveOldKeys();
///
/// With `autocommit` it counts as done at the end of the scope, unless an exception leaves it. One with a version is
/// needed whenever that is another one than the last time, also an earlier one.
class Fix {
 public:
  Fix(const std::string& name, bool autocommit, const std::string& version = {});
  Fix(Fix&& other) noexcept;
  Fix& operator=(Fix&&) = delete;
  ~Fix();

  /// Whether it is still to be made.
  operator bool() const { return !key_.empty(); }
  /// Counts as done from now on. These three are assertions for one that was done before.
  void Done();
  /// Is to be tried again at the next start.
  void Fail();
  void Commit();

 private:
  std::string key_;
  bool autocommit_;
  int exceptions_;
};

/// For a repair that each version needs which sets up software or sites otherwise than the last.
std::string SetUpVersion();

}  // namespace tvo_api
