#include "accounting.h"

#include <backup_common/kit/side_files.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <storage/names.h>

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "deletion.h"
#include "frame.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

constexpr std::int64_t NoSizeLimit = std::numeric_limits<std::int64_t>::max();
constexpr long NoCountLimit = std::numeric_limits<std::int32_t>::max();

/// For how long we try to delete from a storage that doesn't answer, while others wait.
constexpr std::chrono::minutes MostWaste{2};

template <class Number>
Number Limit(Number given, Number none) {
  return given ? given : none;
}

}  // namespace

GlobalSizeControl::GlobalSizeControl(const axo_args::Result& args, backup2::StoragePtr storage)
    : path_(args["path"]), storage_(std::move(storage)) {
  std::string counts = args["count-limit"];
  const long full = str::Int(str::GetWord(counts, ':')), daily = str::Int(counts);
  limit_full_ = Limit(full, NoCountLimit);
  // A number of full ones alone leaves none between them but the newest. Without any number all stay.
  limit_daily_ = full ? daily : Limit(daily, NoCountLimit);
  size_limit_ = Limit<std::int64_t>(str::Int64(args["size-limit"]), NoSizeLimit);
  available_size_ = free_size_ = size_limit_;
  AXO_LOG(logger, INFO, "Global size control. Size limit: %lld, limit full: %ld, limit daily: %ld",
          static_cast<long long>(size_limit_), limit_full_, limit_daily_);
}

void GlobalSizeControl::Init(const std::string& date) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  Scan(date);
  DropByCount();
  while (free_size_ < 0) DropOldest(keep_count_ - 1);
}

void GlobalSizeControl::DropByCount() {
  AXO_LOG(logger, TRACE, "%s count_to_leave_full = %ld, count_to_leave_daily = %ld", __func__, limit_full_,
          limit_daily_);
  wasted_ = {};
  for (const auto& [user, backups] : users_) {
    Thin(user, true, limit_daily_);
    Thin(user, false, limit_full_);
  }
}

std::string GlobalSizeControl::Answer(std::string line) {
  const std::string command = str::GetWord(line);
  wasted_ = {};
  try {
    if (command == "RESERVE") {
      Reserve(str::Int64(line));
      return "OK " + str::Str(keep_count_);
    }
    if (command == "COMPLETE") {
      Complete(line);
      return "OK " + str::Str(keep_count_);
    }
    if (command == "DROPONE") {
      // The storage is full, though we thought that there was room: other files lie there too.
      if (size_limit_ != NoSizeLimit) throw std::runtime_error("Upload failed and limit is set");
      DropOldest(str::Int(line));
      return "OK";
    }
    if (command == "RELEASE") {
      incomplete_size_ -= str::Int64(line);
      return "OK";
    }
    return {};
  } catch (...) {
    return "ERR " + Reason();
  }
}

/// The full backup without which an incremental one can't be restored.
GlobalSizeControl::Backups::const_iterator GlobalSizeControl::Base(const Backups& backups,
                                                                   Backups::const_iterator backup) {
  const auto named = backups.find(backup->second.base);
  if (named != backups.end() && !named->second.incremental) return named;
  while (backup != backups.begin())
    if (!(--backup)->second.incremental) return backup;
  return backups.end();
}

bool GlobalSizeControl::MayGo(const Backups& backups, Backups::const_iterator backup) {
  const auto next = std::next(backup);
  if (next == backups.end()) return false;
  if (backup->second.incremental) return true;
  // Usually those that follow build on it; after a change of the password an older one can be named as well.
  return !next->second.incremental &&
         std::none_of(next, backups.end(), [&](const auto& later) { return later.second.base == backup->first; });
}

/// What a user's newest backup needs to stay restorable.
std::int64_t GlobalSizeControl::LockedSize(const Backups& backups) {
  if (backups.empty()) return 0;
  const auto newest = std::prev(backups.end());
  const auto base = newest->second.incremental ? Base(backups, newest) : backups.end();
  return newest->second.size + (base == backups.end() ? 0 : base->second.size);
}

void GlobalSizeControl::Scan(const std::string& date) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  users_.clear();
  available_size_ = free_size_ = size_limit_;
  incomplete_size_ = 0;
  StringVector files;
  backup2::GetInfoFiles(files, path_, true, "", "");
  for (const auto& file : files) Add(file, date);
  for (const auto& [user, backups] : users_) {
    keep_count_ = std::max(keep_count_, static_cast<long>(backups.size()));
    available_size_ -= LockedSize(backups);
    for (const auto& [day, backup] : backups) free_size_ -= backup.size;
  }
}

void GlobalSizeControl::Add(const std::string& file, const std::string& date) {
  const std::string name = axo_file::Name(file);
  StringMap info = backup2::GetInfo(file);
  if (!info.contains("finished")) {
    AXO_LOG(logger, EXT, "Skip incomplete backup %s", name.c_str());
    return;
  }
  const std::int64_t size = str::Int64(info["size"]);
  const std::string day = backup2::GetDate(name);
  const bool custom = str::StartsWith(name, "custom.");
  if (custom || day > date) {  // these take room, and never go by themselves
    available_size_ -= size;
    free_size_ -= size;
    if (custom)
      AXO_LOG(logger, EXT, "Custom backup %s size %lld", name.c_str(), static_cast<long long>(size));
    else
      AXO_LOG(logger, WARNING, "Skip backup. Backup date '%s' in future. Current date '%s'. new free = %lld",
              day.c_str(), date.c_str(), static_cast<long long>(free_size_));
  }
  if (custom) return;

  Backups& backups = users_[backup2::GetUserName(name)];
  if (day <= date) {
    const std::string type = info["type"];
    backups[day] = {size, type != "full", backup2::GetDate(axo_file::Name(info["base"]))};
    AXO_LOG(logger, EXT, "Add %s backup %s", type.c_str(), name.c_str());
  }
  // The backups of a deleted user grow old as if he still had a new one every night. The weeks before don't count, when
  // he was suspended and had none: he would lose all at once. A customer's own storage has no deleted users, but could
  // name thousands.
  if (!info.contains("deleted") || !backup2::IsAdminData(path_)) return;
  const std::string gone = info["deleted"].substr(0, day.size());
  for (axo_date::Date next(day); next.AsDate() < date; next += 1)
    if (next.AsDate() >= gone) backups.try_emplace(next.AsDate(), BackupInfo{0, next.weekday() != 0, ""});
}

/// False when it stays, because somebody needs it or the storage doesn't let it go.
bool GlobalSizeControl::Drop(const std::string& user, Backups::iterator backup) {
  // Who waits behind others to be restored holds no backup yet, and his can be the oldest. One whose restore was killed
  // needs it again, and each night saves only what had come: its state stays for a month, or until he is restored.
  if (wasted_ > MostWaste || axo_task::GetInfo("sbin/restore2", user, "restore2")["status"] != "OK") return false;
  const std::string info_file = backup2::GetInfoFile(path_, user, backup->first);
  const auto begin = std::chrono::steady_clock::now();
  try {
    if (!Delete(*storage_, info_file, false)) return false;
  } catch (...) {
    wasted_ += std::chrono::steady_clock::now() - begin;
    AXO_LOG(logger, WARNING, "Backup '%s' can't be deleted: %s", info_file.c_str(), Reason().c_str());
    // One that is half gone is no backup any more, and the rest of it goes later: no newer one goes in its place.
    if (backup2::GetInfo(info_file).contains("finished")) return false;
  }
  free_size_ += backup->second.size;
  users_[user].erase(backup);
  return true;
}

/// Takes one backup from each user who has more than that.
void GlobalSizeControl::DropOldest(long count) {
  if (count < 0) {
    // What stays now can go when the next one needs room.
    for (const auto& [user, backups] : users_) keep_count_ = std::max(keep_count_, static_cast<long>(backups.size()));
    throw std::runtime_error(wasted_.count() ? "No space left, and the storage deletes no older backup. It may be away"
                                             : "No space left. But all backups are locked");
  }
  if (count >= keep_count_) return;
  for (auto& [user, backups] : users_) {
    if (static_cast<long>(backups.size()) <= count) continue;
    for (auto backup = backups.begin(); backup != backups.end(); ++backup)
      if (MayGo(backups, backup) && Drop(user, backup)) break;
  }
  --keep_count_;
}

/// Leaves so many backups of one kind, the newest ones.
void GlobalSizeControl::Thin(const std::string& user, bool incremental, long leave) {
  Backups& backups = users_[user];
  const auto is_kind = [&](const auto& backup) { return backup.second.incremental == incremental; };
  long count = std::count_if(backups.begin(), backups.end(), is_kind);
  for (auto next = backups.begin(); count > leave && next != backups.end();) {
    const auto backup = next++;
    if (!is_kind(*backup) || !MayGo(backups, backup)) continue;
    Drop(user, backup);
    --count;  // no newer one goes in the place of one that stays
  }
}

void GlobalSizeControl::Reserve(std::int64_t size) {
  if (size > available_size_ - incomplete_size_)
    throw std::runtime_error("No disk space left on storage. Size limit: " + std::to_string(size_limit_));
  while (size > free_size_ - incomplete_size_) DropOldest(keep_count_ - 1);
  incomplete_size_ += size;
}

void GlobalSizeControl::Complete(std::string words) {
  const std::string user = str::GetWord(words, ' ');
  const std::string day = str::GetWord(words, ' ');
  const std::string type = str::GetWord(words, ' ');
  const std::int64_t size = str::Int64(str::GetWord(words, ' '));
  Backups& backups = users_[user];
  const std::int64_t locked_before = LockedSize(backups);
  if (type == "full" || type == "incremental") backups[day] = {size, type != "full", words};
  keep_count_ = std::max(keep_count_, static_cast<long>(backups.size()));  // a backup that hangs keeps us for days
  available_size_ += locked_before - LockedSize(backups);
  free_size_ -= size;
}

}  // namespace backup2_copy
