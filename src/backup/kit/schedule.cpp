/*
 * Ties a backup plan to its entries in the scheduler of root or of the caller, and puts their
 * times into words. An entry belongs to a plan by its command alone: Call writes that and
 * IsSchedPlan recognises it, so the two must change together. The functions that find, suspend,
 * resume and delete go through EachEntry. CreateScheduller replaces a plan's entries by a new one
 * made from the request. DateStr passes an entry's times to CronStr, which returns them unchanged
 * when it has no words for them.
 */
#include <backup/engine/plan.h>
#include <backup/engine/relative_date.h>
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <backup/kit/schedule.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

namespace backup_pages {

using axo_scheduler::Scheduler;
using backup_engine::GetMsg;
using tvo_api::Session;

namespace {

// cron gives the line to a shell.
std::string Call(const std::string& plan) {
  // The leading space parts this from the program's path, and IsSchedPlan looks for it too.
  return " -m " + tvo_api::GetAxoName() + " backup.plan.run elid=" + axo_proc::Escape(plan);
}

// The visitor reads the entry at which the loop stands, through the same object, and returns false
// to stop there.
void EachEntry(Scheduler& entries, const std::string& plan, const std::function<bool()>& visit) {
  for (entries.First(); !entries.Eof(); entries.Next())
    if (IsSchedPlan(entries, plan) && !visit()) return;
}

std::string TwoDigits(const std::string& number) {
  return number.size() == 1 ? "0" + number : number;
}

}  // namespace

Scheduler GetScheduler(const Session& ses) {
  return Scheduler(ses.auth.level() >= axo_access::Admin ? "root" : ses.auth.name());
}

bool IsSchedPlan(const Scheduler& entries, const std::string& plan) {
  const std::string command = entries.GetCommand(), id = "elid=" + axo_proc::Escape(plan);
  if (command.find("backup.plan.run") == std::string::npos ||
      command.find(" -m " + tvo_api::GetAxoName()) == std::string::npos)
    return false;
  const std::size_t at = command.find(id);
  if (at == std::string::npos) return false;
  // The id must end the command or be followed by a space, or the plan "web" would claim the entry
  // of "web2".
  const std::size_t end = at + id.size();
  return end == command.size() || command[end] == ' ';
}

// Empty when the plan has no entry, which CreateScheduller uses as its test for one.
std::string FindFirstSchedullerId(const Session& ses, const std::string& plan) {
  Scheduler entries = GetScheduler(ses);
  std::string key;
  EachEntry(entries, plan, [&] {
    key = entries.GetKey();
    return false;
  });
  return key;
}

void DeleteScheduller(const Session& ses, const std::string& plan) {
  Scheduler entries = GetScheduler(ses);
  EachEntry(entries, plan, [&] {
    entries.Delete();
    return true;
  });
}

void SuspendScheduller(const Session& ses, const std::string& plan) {
  Scheduler entries = GetScheduler(ses);
  EachEntry(entries, plan, [&] {
    entries.Suspend().Post();
    return true;
  });
}

// Existing entries keep their times. A new one, with the times of the request, is made when there
// is none.
void ResumeScheduller(const Session& ses, const std::string& plan) {
  Scheduler entries = GetScheduler(ses);
  bool any = false;
  EachEntry(entries, plan, [&] {
    entries.Resume().Post();
    return any = true;
  });
  if (!any) CreateScheduller(ses, plan);
}

// False for a suspended entry and for a missing one alike; whoever must tell them apart asks
// FindFirstSchedullerId too.
bool IsEnabled(const Session& ses, const std::string& plan) {
  Scheduler entries = GetScheduler(ses);
  bool enabled = false;
  EachEntry(entries, plan, [&] {
    enabled = entries.Enabled();
    return false;
  });
  return enabled;
}

StringMap SchedulerParams(const Session& ses) {
  StringMap all, params;
  ParamsFromSes(ses, all);
  // Anything else of the request, above all whom it acts for, must not get into a call of the panel itself.
  for (const auto& field : tvo_api::GetMetadata("scheduler.edit").GetNodes("/metadata/form//field/*[@name]"))
    if (const auto param = all.find(field.GetProp("name")); param != all.end()) params.insert(*param);
  // The request must not choose what cron runs. CreateScheduller sets both itself.
  for (const char* own : {"command", "description"}) params.erase(own);
  params["active"] = params["hideout"] = "on";
  return params;
}

// One of these fields is enough; a day or month alone doesn't count as a time.
bool HasSchedulerTime(const Session& ses) {
  return ses.Has("run_every") || ses.Has("schedule_type") || ses.Has("time_hour") || ses.Has("time_min");
}

void CreateScheduller(const Session& ses, const std::string& id) {
  const backup_engine::Plan plan(id);
  StringMap params = SchedulerParams(ses);
  params["func"] = "scheduler.edit";
  params["sok"] = "ok";
  params["command"] = axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/axoctl") + Call(id);
  params["description"] = "Backup plan '" + plan.name() + "' task";
  // The machines' list switches a plan off and on, and not its form.
  if (GetBuild().machines && !FindFirstSchedullerId(ses, id).empty()) params["active"] = str::OnOff(IsEnabled(ses, id));
  // The old state has to be read before this, as it goes with the entries. The new entry has to
  // come after, since its command names the same plan and it would be deleted as well.
  DeleteScheduller(ses, id);
  CoreCall(params);
}

std::string DateStr(const Session& ses, const std::string& plan) {
  Scheduler entries = GetScheduler(ses);
  std::string text;
  EachEntry(entries, plan, [&] {
    // A suspended entry gives an empty text, except in the machines' build, which shows its time
    // all the same.
    if (entries.Enabled() || GetBuild().machines) text = CronStr()(ses, entries.GetTime());
    return false;
  });
  return text;
}

bool CronStr::is_number(const std::string& text) {
  return text.find_first_not_of("0123456789") == std::string::npos;
}

// Puts Sunday, "0", last: "0,3,1" becomes 1, 3, 0. Comparing as text is enough for single digits.
bool CronStr::weeksort(const std::string& a, const std::string& b) {
  return a != "0" && (b == "0" || a < b);
}

std::string CronStr::operator()(const Session& ses, const std::string& times) const {
  std::string rest = times;
  const std::string minute = str::GetWord(rest), hour = str::GetWord(rest), day = str::GetWord(rest),
                    month = str::GetWord(rest), weekday = str::GetWord(rest);
  const auto any_or_number = [](const std::string& text) { return text == "*" || is_number(text); };
  if (!any_or_number(day) || !any_or_number(month)) return times;
  // "15 * * * *" ends here. It has to come before the next check, which turns away an hour that is
  // no number.
  if (is_number(minute) && hour == "*" && day == "*" && month == "*" && weekday == "*")
    return GetMsg(ses, "every_hour");
  if (!is_number(minute) || !is_number(hour)) return times;

  std::string text;
  if (month != "*") {
    // A month without a day would mean daily runs within that month, for which there are no words.
    if (day == "*") return times;
    text = GetMsg(ses, "every_year");
  } else if (day != "*") {
    if (weekday != "*") return times;
    text = GetMsg(ses, "every_month");
  }
  if (weekday != "*") {
    // "30 4 * * 1,0" gives the short names of Monday and Sunday, then 04:30. A range such as "1-5"
    // comes back as it was.
    auto days = str::Split<StringList>(weekday, ",");
    for (const auto& each : days)
      if (!is_number(each)) return times;
    days.sort(weeksort);
    for (const auto& each : days) str::inpl::Append(text, GetMsg(ses, "short_desc_wday" + each), ", ");
  }
  // A daily time has nothing before it: "5 4 * * *" gives just 04:05.
  return str::Append(text, TwoDigits(hour) + ":" + TwoDigits(minute), " ");
}

}  // namespace backup_pages
