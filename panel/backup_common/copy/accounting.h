#pragma once
#include <libaxo/axoargs.h>
#include <storage/storage.h>

#include <chrono>
#include <cstdint>
#include <map>
#include <string>

namespace backup2_copy {

/// What a storage holds and may still take. It deletes old backups where a limit asks for it, but never a user's newest
/// one, nor one that another needs, nor one that somebody reads.
class GlobalSizeControl {
 public:
  /// Takes the limits and the folder of side files from the command line.
  GlobalSizeControl(const axo_args::Result& args, backup2::StoragePtr storage);

  /// Reads the side files as they are on that day, and brings the storage within its limits. Throws std::runtime_error
  /// when that can't be.
  void Init(const std::string& date);
  void DropByCount();

  /// What was on its way has gone with the client.
  void ForgetReservations() { incomplete_size_ = 0; }

  /// Does what a line of the client asks for. The answer is empty for a line that nobody knows.
  std::string Answer(std::string line);

 private:
  struct BackupInfo {
    std::int64_t size = 0;
    bool incremental = false;
    std::string base;  // the day of the full backup that it names
  };
  using Backups = std::map<std::string, BackupInfo>;  // by day

  static Backups::const_iterator Base(const Backups& backups, Backups::const_iterator backup);
  static bool MayGo(const Backups& backups, Backups::const_iterator backup);
  static std::int64_t LockedSize(const Backups& backups);

  void Scan(const std::string& date);
  void Add(const std::string& file, const std::string& date);
  bool Drop(const std::string& user, Backups::iterator backup);
  void DropOldest(long count);
  void Thin(const std::string& user, bool incremental, long leave);

  void Reserve(std::int64_t size);
  void Complete(std::string words);

  const std::string path_;
  const backup2::StoragePtr storage_;
  std::chrono::steady_clock::duration wasted_{};  // on deletions that have failed
  long limit_full_;
  long limit_daily_;
  std::int64_t size_limit_;
  std::int64_t available_size_;  // what could be free at best
  std::int64_t free_size_;
  std::int64_t incomplete_size_ = 0;  // on its way
  long keep_count_ = 0;               // the most backups that a user has
  std::map<std::string, Backups> users_;
};

}  // namespace backup2_copy
