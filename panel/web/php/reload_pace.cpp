#include <libaxo/axofile.h>
#include <web/php/reload_pace.h>

#include <algorithm>

namespace php {
namespace {

constexpr std::time_t Price = 6, LongestWait = 12, Credit = 120, LongestRest = 60;

}  // namespace

std::chrono::seconds ReloadPace::Rest() {
  const axo_file::Info start(pid_file_, axo_file::IgnoreMissed);
  if (start.IsMissed()) return {};
  const std::time_t now = std::time(nullptr);
  paid_until_ = std::clamp(paid_until_, now, now + Credit + LongestRest);  // the clock may have been set
  if (begun_ && start.Inode() != last_start_) {
    // One second may be the rounding.
    paid_until_ += Price * std::clamp<std::time_t>(start.Time() - begun_ - 1, 0, LongestWait);
    begun_ = 0;
  }
  if (!begun_) last_start_ = start.Inode();
  return std::chrono::seconds(std::clamp<std::time_t>(paid_until_ - now - Credit, 0, LongestRest));
}

void ReloadPace::Begun() {
  // Until that is done, further ones are part of it.
  if (!begun_) begun_ = std::time(nullptr);
}

}  // namespace php
