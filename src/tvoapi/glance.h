#pragma once
#include <cstdint>

namespace tvo_api {

/// While one lives, its thread looks once at a settings file whether another program has changed it. What this process
/// changes holds at once. Every call of a function has one.
class Glance {
 public:
  Glance();
  ~Glance();
  Glance(const Glance&) = delete;

  /// What was looked at still holds as long as this thread gets the same number; 0 tells to look each time.
  static std::uint64_t Now();
};

}  // namespace tvo_api
