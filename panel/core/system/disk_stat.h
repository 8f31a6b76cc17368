#pragma once
#include <tvoapi/session.h>

#include <cstdint>
#include <map>
#include <string>

namespace disk_stat {

/// What a hosting user's disk space is spent on, in MiB: "db", "email", "log", "tmp", "web" and what is "free". Finding
/// it out takes a walk through his files, so the answer is kept for a quarter of an hour, or until his account changes.
class StatDisk {
 public:
  using Usage = std::map<std::string, std::int64_t>;

  /// The request's caller. Throws axo_err::Missed when he has no row among the panel's users.
  void GetStatDisk(Usage& usage, tvo_api::Session& ses);
  /// The same, measured now.
  void GetStat(Usage& usage, tvo_api::Session& ses);

  // Snapshots: the time in a line of its own, then the entries. A reader never sees half of one. What the map holds
  // already stays.
  void PushData(const Usage& usage, const std::string& path);
  void GetData(Usage& usage, const std::string& path);

  // All in KiB, and 0 for what can't be measured.

  /// The folder may be a link. Links inside it count nothing and lead nowhere.
  std::int64_t GetFolderSize(const std::string& path);

  // For modules outside: nothing in this repository calls these.

  std::int64_t GetRealFileSize(const std::string& path);
  /// Of the file system on which the path lies.
  std::int64_t GetDiskFreeSize(const std::string& path);
  std::int64_t GetDiskSize(const std::string& path);
};

}  // namespace disk_stat
