#include "wait.h"

#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotask/state.h>
#include <sys/stat.h>

#include <chrono>
#include <optional>

namespace {

/// Changes whenever the state is written anew. Nothing when there is no such file.
struct Mark {
  ino_t inode;
  off_t size;
  time_t seconds;
  long nanoseconds;
  bool operator==(const Mark&) const = default;
};

std::optional<Mark> Look(const std::string& path) {
  struct stat info;
  if (lstat(path.c_str(), &info)) return {};
  return Mark{info.st_ino, info.st_size, info.st_mtim.tv_sec, info.st_mtim.tv_nsec};
}

}  // namespace

int WaitForComplete(const std::string& task, int seconds, bool limited) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + std::chrono::seconds(seconds);
  const std::string path = axo_file::ConcatPath("var/run", task);
  if (!axo_file::Exists(path)) {
    // Holds the place of a task that is queued later: a success shows only by a file that goes away.
    const axo_file::Attrs folder(0755);
    axo_file::MkDir(axo_file::SplitPath(path).first, &folder);
    axo_file::Write(path, "");
  }
  for (auto seen = Look(path);;) {
    if (limited && Clock::now() >= end) {
      if (seen && !seen->size) axo_file::RemoveFile(path);
      return 1;
    }
    axo_proc::Sleep(100);
    const auto now = Look(path);
    if (!now) return 0;
    if (now == seen) continue;
    seen = now;
    const std::string status = axo_task::StateText(axo_task::ReadHead(path)).Get("status");
    if (status == "ERR" || status == "SKIP") return 1;
  }
}
