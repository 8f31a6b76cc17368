// A server that is off at the hour of its backups, or restarts then, has none, like one whose administrator hasn't come
// to their settings yet. Nothing fails, so nobody would be told.
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/autotask.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/cached.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

#include "form.h"

namespace backup2 {
namespace {

constexpr char Missed[] = "backup2_missed", None[] = "backup2_none", Period[] = "BackupNightsPeriod";
constexpr long Enough = 3 * 24;  // hours in which the server was on, whatever its clock says

/// When the last night came to its end, with the server's own files. Where backups have a window, all of them may take
/// several nights, and any will do.
std::string LastEnd() {
  const std::string whose = axo_cf::GetParam("BackupTimeInterval").empty() ? " WHERE name = 'root'" : "";
  return tvo_db::GetCache()->Query("SELECT MAX(ended) FROM backup_queue" + whose)->Str();
}

struct CheckNights : tvo_api::Action {
  CheckNights() : Action("backup2.nights", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    if (IsNight()) return;  // the first one can take days
    const std::string schedule = tvo_api::task::GetSchedule(BackupCommand());
    // An administrator may have chosen one night a week, or none.
    std::string end = HasBackup() && schedule.ends_with(" * * *") ? "on " + LastEnd() : "off";
    const bool has_plans = axo_file::Dir("etc/.panvera-backup/plans", axo_file::IgnoreMissed).Read();  // older backups
    if (!HasBackup() && !has_plans) end = "none";
    cached::MemFileCache known("var/.tvocache/backup2.nights");
    std::string before, hours;
    known.GetData("end", before);
    known.GetData("hours", hours);
    const long passed = end == before ? str::Int(hours) + 1 : 0;
    known.SetData("end", end);
    known.SetData("hours", str::Str(passed));
    if (!passed)
      for (const char* problem : {Missed, None}) tvo_api::DeleteProblem(problem, "");
    // Once: whoever deletes the problem knows.
    if (passed != Enough || end == "off") return;
    const bool none = end == "none";
    tvo_api::RegisterProblem(none ? None : Missed, "", none ? tvo_api::ProblemWarning : tvo_api::ProblemError, 0)
        .add_param("schedule", schedule)
        .Post();
  }
};

TVO_MODULE(backup2_nights, "backup2 backup2_settings problems periodic") {
  axo_cf::AddParam(Period, "60");
  new CheckNights;
  periodic::RegisterAction("backup2.nights", "", Period);
}

}  // namespace
}  // namespace backup2
