#pragma once
#include <list>
#include <string>

/// Which old backups of a plan may go.
namespace backup_engine::backup_limit {

enum Action { None, Delete, Keep };
enum Period { Month, Week, Day };

struct Backup {
  std::string id;
  std::string type;
  int timestamp;
  Action action = None;
  bool has_failed = false;  // an item is missing in it
};

class LimitProcessor {
 public:
  /// Marks the backups, which are given oldest first. Of the full ones, each limit keeps the oldest of that many months
  /// or weeks, and the newest of that many days; an empty limit counts for nothing. With `rewrite_today` only the
  /// newest of a day stays, today too. The newest full backup and all after it always stay, and so does the newest one
  /// that lacks nothing; incremental ones before them go.
  void Process(int now, const std::string& dlimit, const std::string& wlimit, const std::string& mlimit,
               bool rewrite_today, std::list<Backup>& backups) const;
};

/// When the month, the week (on Monday) or the day of a time began. Throws EBackup("bad_period").
int DropToPeriod(Period period, int time);

const char* period(Period period);
int dt2ts(const std::string& text);
std::string ts2dt(int time);

// For modules outside: nothing in this repository calls these.

const char* action(Action action);

}  // namespace backup_engine::backup_limit
