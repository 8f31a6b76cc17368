#include <libaxo/axofile_kept.h>
#include <sys/stat.h>

#include <ctime>
#include <filesystem>

namespace axo_file {
namespace {

// The kernel's clock for files may take a hundredth of a second from one time to the next, and some disks keep whole
// seconds.
constexpr long Tick = 20'000'000, Second = 1'000'000'000;

long long Nanoseconds(const timespec& time) {
  return time.tv_sec * 1'000'000'000LL + time.tv_nsec;
}

}  // namespace

std::string Stamp(const StringVector& paths) {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  const long long settled = Nanoseconds(now) - Tick;
  std::string stamp;
  bool fresh = false;
  const auto add = [&](const std::string& path) {
    struct stat file {};
    if (stat(path.c_str(), &file) != 0) {
      stamp += path + "\n";
      return;
    }
    const long long changed = Nanoseconds(file.st_ctim);
    fresh |= changed + (file.st_ctim.tv_nsec ? 0 : Second) > settled;
    for (const long long fact : {static_cast<long long>(file.st_ino), static_cast<long long>(file.st_size), changed})
      stamp += std::to_string(fact) + " ";
    stamp += path + "\n";
  };
  for (const auto& path : paths) {
    add(path);
    std::error_code end;  // also for what is no folder
    std::filesystem::recursive_directory_iterator entry(path, end);
    for (; !end && entry != std::filesystem::end(entry); entry.increment(end)) add(entry->path());
  }
  return fresh ? "" : stamp;
}

std::string Kept::Get(const std::string& question, const StringVector& sources, const Ask& ask) {
  // From before the question: what changes meanwhile makes the answer old at once.
  const std::string stamp = Stamp(sources);
  if (const std::lock_guard lock(mutex_); !stamp.empty())
    if (const auto known = answers_.find(question); known != answers_.end() && known->second.stamp == stamp)
      return known->second.text;
  std::string text;
  const bool keep = ask(text) && !stamp.empty();
  if (const std::lock_guard lock(mutex_); keep) answers_[question] = {stamp, text};
  return text;
}

}  // namespace axo_file
