/*
 * Answers what other modules may show of the backups, from the storage token, the lock NightLock,
 * the task list and a user's queue row. Status falls back on IsNight once a job is no longer
 * running, and GetLocalDir asks HasBackup before it names the common folder. No state is kept here
 * between calls.
 */
#include <backup_common/kit/run.h>
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <storage/token.h>
#include <tvoapi/auth.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace backup2 {
namespace {

/// Since midnight.
long GetSeconds(std::string text) {
  // GetWord cuts the word it returns off the text, so hours must be read before minutes: "22:30"
  // gives 79200 + 1800 = 81000.
  const long hours = str::Int(str::GetWord(text, ':')), minutes = str::Int(str::GetWord(text, ':'));
  return hours * 3600 + minutes * 60 + str::Int(text);
}

}  // namespace

bool HasBackup() {
  return bool(BackupToken(axo_cf::GetParam("BackupToken")));
}

bool IsNight() {
  axo_file::Lock lock;
  return axo_file::Exists(NightLock) && !lock.TryLock(NightLock, true);
}

std::string Status(const std::string& name, const std::string& in_queue, const std::string& ended, int status) {
  const std::string program = "sbin/backup2", queue = "backup2";
  if (in_queue == "on") return "pre";
  if (status == 3) return "err";
  if (status == 1) return ended;
  if (status != 2) return {};
  if (axo_task::IsRuning(program, name, queue)) return "run";
  const bool failed = str::Lower(axo_task::GetInfo(program, name, queue)["status"]) == "err";
  // A job that neither runs nor has failed counts as "run" while the night goes on, and as "err"
  // after it.
  return failed || !IsNight() ? "err" : "run";
}

std::string GetLocalDir(const tvo_api::Authen& caller) {
  const std::string panels = "var/backup/panvera";
  if (caller.level() > axo_access::User) return panels;
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>(caller.ext("id"));
  if (BackupToken(user->BackupToken)) return axo_file::ConcatPath(panels + ".private", user->Name);
  return user->Backup && HasBackup() ? panels : "";
}

bool IsOpen(std::string window, long second) {
  if (window.empty()) return true;
  constexpr long day = 86400;
  const long from = GetSeconds(str::GetWord(window, '-'));
  long to = GetSeconds(window);
  // For "22:00-05:00" at 03:00, 10800 becomes 97200 and the end 18000 becomes 104400, so 79200 <=
  // 97200 <= 104400 holds.
  if (from > second) second += day;
  if (from > to) to += day;
  return from <= second && second <= to;
}

}  // namespace backup2
