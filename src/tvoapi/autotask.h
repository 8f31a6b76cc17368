#pragma once
#include <string>

/// Periodic jobs: entries of the crontab of root. A command names its entry, and is the absolute path of a program with
/// its arguments:
///
///   tvo_api::task::Schedule(axo_file::GetCurrentDir() + "/sbin/metric", "*/5 * * * *", "Panvera metrics");
///
/// Changes are made when the thread's jobs are committed, all at once. All other lines stay as they are. A failure is
/// only logged, and the crontab is then as it was.
namespace tvo_api::task {

/// Makes sure that there is an entry. One that exists keeps its time and its comment, and stays switched off if it is:
/// they are the administrator's. For a new time, Remove it first. The option DoNotRestoreTasks turns this off.
void Schedule(const std::string& command, const std::string& time, const std::string& name);
/// The command must be written as it was scheduled, with single blanks.
void Remove(const std::string& command);

// What the crontab says now, without changes that wait for the commit.

bool Exists(const std::string& command);
/// The time of the entry; empty when there is none.
std::string GetSchedule(const std::string& command);

/// Times for daily jobs: past three in the night, and at any hour. The minute is random, so that not all servers of the
/// world start at once.
std::string Daily();
std::string DailyAdvanced();

}  // namespace tvo_api::task
