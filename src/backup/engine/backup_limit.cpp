/*
 * Marks the backups of a plan to stay or go. Process gathers pointers to the full ones and lets
 * the month, week and day limits mark them, each sparing what an earlier one keeps. The steps
 * after that may overwrite a mark either way, so their order matters: those that protect the
 * newest backups and the last whole one come at the end.
 */
#include <backup/engine/backup_limit.h>
#include <backup/engine/error.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <vector>

namespace backup_engine::backup_limit {

namespace {

const axo_log::Module logger("backup", "backup");

using Group = std::vector<Backup*>;

// Overwrites any earlier mark; sparing a Keep is up to the caller.
void Mark(Backup& backup, Action action, const char* reason) {
  const char* text = action == Keep            ? "mark as keep"
                     : backup.action == Delete ? "already marked as delete"
                                               : "mark as delete";
  AXO_DEBUG(logger, "'%s' %s (%s)", ts2dt(backup.timestamp).c_str(), text, reason);
  backup.action = action;
}

// The backups of each month, week or day, oldest first; the newest period comes first. Empty periods don't count.
std::vector<Group> Groups(Period period, const Group& fulls) {
  std::vector<Group> groups;
  // Going from the newest back and putting each one in front leaves a group oldest first. Only the
  // last group is compared, so unsorted input would split a period.
  for (auto full = fulls.rbegin(); full != fulls.rend(); ++full) {
    const int begin = DropToPeriod(period, (*full)->timestamp);
    if (groups.empty() || DropToPeriod(period, groups.back().front()->timestamp) != begin) groups.emplace_back();
    groups.back().insert(groups.back().begin(), *full);
  }
  return groups;
}

void ProcessLimit(int now, Period kind, bool rewrite_today, const std::string& limit, const Group& fulls) {
  if (limit.empty()) return;
  AXO_DEBUG(logger, "processlimit Period: '%s', limit: '%s', before: '%s'", period(kind), limit.c_str(),
            ts2dt(now).c_str());
  long left = str::Int(limit);
  for (Group& group : Groups(kind, fulls)) {
    // A limit of 2 counts 2, 1, 0, so the third period is the first exceeded; with 0 the first one
    // is. Today uses up one as well, even where all its copies are kept below.
    const bool exceeded = left-- < 1;
    AXO_DEBUG(logger, "Period: '%s', limit_exceed: '%s'", period(kind), exceeded ? "true" : "false");
    if (kind == Day && !rewrite_today && DropToPeriod(Day, now) == DropToPeriod(Day, group.front()->timestamp)) {
      for (Backup* backup : group) Mark(*backup, Keep, "all today copies");
      continue;
    }
    // Puts the newest in front, where months and weeks have their oldest.
    if (kind == Day) std::reverse(group.begin(), group.end());
    if (!exceeded) Mark(*group.front(), Keep, "MarkBackups begin");
    for (Backup* backup : group)
      if (backup->action != Keep) Mark(*backup, Delete, "MarkBackups");
  }
}

void KeepLastOfDay(const Group& fulls) {
  AXO_DEBUG(logger, "KeepLastOfDay");
  for (const Group& day : Groups(Day, fulls)) {
    // A day that the limits gave up entirely stays so. In others the newest takes over: if the
    // month kept the copy of 02:00, that one goes and the one of 14:00 stays.
    if (std::all_of(day.begin(), day.end(), [](const Backup* backup) { return backup->action == Delete; })) continue;
    for (Backup* backup : day) Mark(*backup, Delete, "not last of day");
    Mark(*day.back(), Keep, "last of day");
  }
}

}  // namespace

void LimitProcessor::Process(int now, const std::string& dlimit, const std::string& wlimit, const std::string& mlimit,
                             bool rewrite_today, std::list<Backup>& backups) const {
  Group fulls;
  for (Backup& backup : backups)
    if (backup.type == "full") fulls.push_back(&backup);
  ProcessLimit(now, Month, rewrite_today, mlimit, fulls);
  ProcessLimit(now, Week, rewrite_today, wlimit, fulls);
  ProcessLimit(now, Day, rewrite_today, dlimit, fulls);
  if (rewrite_today) KeepLastOfDay(fulls);

  // From the newest back: of full A, incremental b, full C and incremental d, both d and C stay, b
  // goes, and A keeps the mark it has. Without a full one all stay.
  bool newer = true;
  for (auto backup = backups.rbegin(); backup != backups.rend(); ++backup) {
    if (newer) {
      Mark(*backup, Keep, "last full");
      newer = backup->type != "full";
    } else if (backup->type != "full") {
      Mark(*backup, Delete, "incdiff before last full");
    }
  }
  // Where one database fails every night, its last good copy is in here.
  const auto whole = std::find_if(fulls.rbegin(), fulls.rend(), [](const Backup* full) { return !full->has_failed; });
  if (whole != fulls.rend()) Mark(**whole, Keep, "last without failed items");
}

int DropToPeriod(Period period, int time) {
  axo_date::Date day{time_t(time)};
  if (period == Month) {
    day -= day.day() - 1;
  } else if (period == Week) {
    // With Sunday as 0, Monday goes back (1 + 6) % 7 = 0 days and Sunday 6.
    day -= (day.weekday() + 6) % 7;
  } else if (period != Day) {
    throw EBackup("bad_period");
  }
  return dt2ts(day.AsDate() + " 00:00:00");
}

const char* action(Action action) {
  return action == Keep ? "Keep" : action == Delete ? "Delete" : "None";
}

const char* period(Period period) {
  return period == Month ? "Month" : period == Week ? "Week" : "Day";
}

int dt2ts(const std::string& text) {
  return int(long(axo_date::DateTime(text)));
}

std::string ts2dt(int time) {
  return axo_date::DateTime(time_t(time)).AsDateTime();
}

}  // namespace backup_engine::backup_limit
