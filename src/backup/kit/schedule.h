#pragma once
#include <scheduler/scheduler.h>
#include <tvoapi/session.h>

#include <string>

/// A plan runs by itself by an entry in a system user's cron table, which calls "backup.plan.run".
namespace backup_pages {

/// The table of root for administrators, else the caller's own. There is no current entry yet.
axo_scheduler::Scheduler GetScheduler(const tvo_api::Session& ses);
/// Whether the current entry is that plan's.
bool IsSchedPlan(const axo_scheduler::Scheduler& entries, const std::string& plan);

/// The key of the plan's first entry; empty when there is none.
std::string FindFirstSchedullerId(const tvo_api::Session& ses, const std::string& plan);
void DeleteScheduller(const tvo_api::Session& ses, const std::string& plan);
void SuspendScheduller(const tvo_api::Session& ses, const std::string& plan);
/// Makes one when there is none.
void ResumeScheduller(const tvo_api::Session& ses, const std::string& plan);
/// Whether the first one is active.
bool IsEnabled(const tvo_api::Session& ses, const std::string& plan);
/// Replaces the plan's entries by one at the time that the request's fields say: those of the page "scheduler.edit".
void CreateScheduller(const tvo_api::Session& ses, const std::string& plan);
/// Whether the request says when. The fields of a time belong together: one alone makes a whole new time.
bool HasSchedulerTime(const tvo_api::Session& ses);
/// The request's values of these fields, but for what an entry of a plan has anyway.
StringMap SchedulerParams(const tvo_api::Session& ses);

/// When the plan runs, in words; empty when it doesn't.
std::string DateStr(const tvo_api::Session& ses, const std::string& plan);

/// The five times of a cron entry in words: "Mon, Sun 03:00". Times that the forms can't make stay as they are.
struct CronStr {
  std::string operator()(const tvo_api::Session& ses, const std::string& times) const;
  /// An empty text is one too.
  static bool is_number(const std::string& text);
  /// Sunday comes last.
  static bool weeksort(const std::string& a, const std::string& b);
};

}  // namespace backup_pages
