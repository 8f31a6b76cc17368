/*
 * Lists, adds, changes, stops and deletes the jobs of a cron table, and edits the variables that
 * stand in it. A request's login decides whose table is opened, and a request about one job moves
 * to it by its key before it reads or changes it. On the way out a job's time is matched to one of
 * a few simple repetitions, or shown as its raw fields; on the way in the form's fields are joined
 * to a time again. Doubtful commands and times are stored all the same, with a banner that tells
 * what may go wrong.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <scheduler/scheduler.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/unsent.h>
#include <tvoapi/xmlcache.h>

#include <string>

namespace core {
namespace {

using axo_scheduler::Scheduler;
using tvo_api::Session;

// Hosting users and super administrators, who have accounts on the system. Resellers and other administrators have
// none, and commands in root's table would let them do everything.
constexpr axo_access::AccessMask WithAccount = 0xC0010000;

// Super administrators care for the server's own jobs.
std::string AccountOf(const Session& ses) {
  return ses.auth.level() < 30 ? ses.auth.name() : "root";
}

Scheduler Table(const Session& ses) {
  return Scheduler(AccountOf(ses));
}

/// cron takes this as it stands. Whoever writes it as in a shell would have no job find its program.
std::string SearchPath(const std::string& folders, const std::string& home) {
  // The colon in front lets a "~/" at the very start match like one after a colon, and substr(1)
  // takes it off again. With the home "/home/ann", "~/bin:/opt/bin" becomes
  // "/home/ann/bin:/opt/bin".
  std::string path = str::Replace(":" + folders, ":~/", ":" + home + "/").substr(1);
  for (const char* name : {"$HOME", "${HOME}"}) path = str::Replace(path, name, home);
  for (const char* name : {"$PATH", "${PATH}"}) path = str::Replace(path, name, "/usr/bin:/bin");
  return path;
}

// An element's id is its key, written for an address. Callers pass it on decoded, too.
void Find(Scheduler& jobs, const std::string& elid) {
  // On success the object stands on the job, and callers go on with it. The second attempt is for
  // a key that came decoded already and holds a percent sign, which decoding once more would
  // change.
  if (!jobs.Find(str::url::Decode(elid)) && !jobs.Find(elid)) throw axo_err::Missed("elid", elid);
}

// ---- Times, as people give them

long Number(const Session& ses, const std::string& field, long low, long high) {
  // An empty or missing field counts as the lowest value, so a time without a minute means minute
  // 0 and a month's day means the 1st.
  const std::string text = ses.Param(field);
  if (text.empty()) return low;
  const long number = str::Int(text);
  // The digits are checked in the text itself, so "+5", "1.5" and "5x" are refused whatever number
  // str::Int makes of them.
  if (text.find_first_not_of("0123456789") != std::string::npos || number < low || number > high)
    throw axo_err::Value(field, text);
  return number;
}

// Joins the checked boxes wday0 to wday6 in cron's numbers, where 0 is Sunday: wday1 and wday3
// give "1,3".
std::string WeekDays(const Session& ses) {
  std::string days;
  for (int day = 0; day < 7; ++day)
    if (ses.Checked("wday" + str::Str(day))) days += (days.empty() ? "" : ",") + str::Str(day);
  // With no box checked it is Sunday. An empty text would leave the line one field short, and cron
  // would take the command's first word for the week day.
  return days.empty() ? "0" : days;
}

/// Whether a text can be that one of a time's five fields.
bool FitsAt(size_t place, const std::string& field) {
  // A blank inside would make two fields of one and push all later ones a place on.
  if (field.empty() || field.size() > 200 || field.find_first_of(" \t\r\n") != std::string::npos) return false;
  // The other four fields are "*", so a refusal can only be due to this one: place 1 with "25"
  // tests "* 25 * * *". The place must be below 5.
  StringVector alone(5, "*");
  alone[place] = field;
  return Scheduler::IsTime(str::Join(alone, " "));
}

// Gives either five fields or "@reboot", and throws with the name of the field that doesn't fit.
std::string ReadTime(const Session& ses) {
  if (ses.Param("schedule_type") == "type_expert") {
    StringVector fields;
    for (const std::string name : {"input_min", "input_hour", "input_dmonth", "input_month", "input_dweek"}) {
      const std::string field = str::Trim(ses.Param(name));
      // The number of fields read so far is the place of the next, so the names above must stay in
      // cron's order: minute, hour, day, month, week day.
      if (!FitsAt(fields.size(), field)) throw axo_err::Value(name, field);
      fields.push_back(field);
    }
    return str::Join(fields, " ");
  }
  const std::string every = ses.Param("run_every");
  if (every == "key_reboot") return "@reboot";
  const std::string minute = str::Str(Number(ses, "time_min", 0, 59));
  if (every == "every_hour") return minute + " * * * *";
  // Each kind reads only the fields it needs, so a wrong month_day left in the form doesn't stop a
  // daily job. Minute 30, hour 4 and day 15 give "30 4 15 * *" for every_month.
  const std::string time = minute + " " + str::Str(Number(ses, "time_hour", 0, 23));
  if (every == "every_day" || every.empty()) return time + " * * *";
  if (every == "every_week") return time + " * * " + WeekDays(ses);
  const std::string day = " " + str::Str(Number(ses, "month_day", 1, 31)) + " ";
  if (every == "every_month") return time + day + "* *";
  if (every == "every_year") return time + day + str::Str(Number(ses, "month", 1, 12)) + " *";
  throw axo_err::Value("run_every", every);
}

/// Cuts off the time with which a whole line of a cron table begins: guides of programs show such lines, and people
/// paste them. No command begins so.
std::string CutTime(std::string& command) {
  std::string rest = command;
  StringVector fields;
  // A time such as "@daily" is one word, others are five. The loop counts what it has stored, so
  // it ends even when the command has fewer words.
  for (size_t most = command.starts_with('@') ? 1 : 5; fields.size() < most;) fields.push_back(str::GetWord(rest));
  const std::string time = str::Join(fields, " ");
  if (rest.empty() || !Scheduler::IsTime(time)) return {};
  command = rest;
  return Scheduler::InFields(time);
}

/// Nobody sees what most jobs print, so one that can't run isn't missed. People paste the address of a page, and paths as
/// the file manager and FTP show them.
void WarnOfNoProgram(Session& ses, const std::string& command) {
  const auto is_address = [](const std::string& text) {
    return text.starts_with("http://") || text.starts_with("https://");
  };
  if (is_address(command))
    ses.NewBanner("job_is_address", Session::Banner::Warning).SetParam("command", "curl -sS '" + command + "'");
  for (std::string rest = command; !rest.empty();) {
    const std::string word = str::GetWord(rest);
    const std::string bare = str::Replace(word, "\\&", "");  // which the shell takes for a letter
    // An ampersand ends the command for the shell, so of "?x=1&y=2" the program gets only "?x=1".
    // One at the very end merely sends the job to the background and is no reason to warn. A
    // command that is itself an address has its banner already.
    if (is_address(word) && !is_address(command) && bare.find('&') < bare.size() - 1)
      ses.NewBanner("job_cuts_address", Session::Banner::Warning).SetParam("address", word);
    // Only the first folder is looked for: of "/www/site/cron.php" that is "/www". If the server
    // has none, the path was probably meant from the home, and the banner offers
    // "~/www/site/cron.php". A file directly below "/" has no second slash and is passed over.
    const size_t end = word.find('/', 1);
    if (word.starts_with('/') && word.ends_with(".php") && end != word.npos && !axo_file::Exists(word.substr(0, end)))
      ses.NewBanner("job_without_file", Session::Banner::Warning).SetParam("path", word).SetParam("own", "~" + word);
  }
}

/// What a time says, and hardly anybody means: a newsletter that is to go out at three would do so sixty times.
void WarnOfTime(Session& ses, std::string time) {
  // Each call cuts the next word off the time, so the order of these three matters. The time is a
  // copy, and the caller's stays whole.
  const std::string minute = str::GetWord(time), hour = str::GetWord(time), day = str::GetWord(time);
  if (minute == "*" && hour != "*") ses.NewBanner("job_each_minute", Session::Banner::Warning);
  // The word cut off here is the month. With "*" there, day 31 falls out in every shorter month; a
  // job for one named month gets no warning.
  if (str::Int(day) > 28 && str::GetWord(time) == "*")
    ses.NewBanner("job_skips_months", Session::Banner::Warning).SetParam("day", day);
}

/// Among root's jobs are the panel's own, and nothing else tells that there are no backups any more.
void WarnOfPanelsJob(Session& ses, const Scheduler& job) {
  // The slash after the folder keeps a neighbour whose name merely begins alike from counting as
  // the panel's own.
  const std::string command = job.GetCommand(), name = job.GetDescription();
  if (ses.auth.level() >= axo_access::Super && command.starts_with(axo_file::GetCurrentDir() + "/"))
    ses.NewBanner("job_of_panel", Session::Banner::Warning).SetParam("name", name.empty() ? command : name);
}

/// A time taken apart: what repeats it, if one of the simple ways does.
struct Plan {
  // Sorts the fields from the simplest case to the rarest. Wherever it returns early, "every"
  // stays empty, and the form shows the job as an expert's time.
  explicit Plan(const Scheduler& job)
      : minute(job.GetMinute()),
        hour(job.GetHour()),
        day(job.GetDayOfMonth()),
        month(job.GetMonth()),
        week_days(job.GetDayOfWeek()) {
    const auto number = [](const std::string& text) {
      return !text.empty() && text.find_first_not_of("0123456789") == std::string::npos;
    };
    // Only single days from 0 to 6 have a box in the form. "1-5", "7" or "mon" can't be shown
    // there and so count as none of the simple ways.
    const bool days = week_days.find_first_not_of("0123456,") == std::string::npos;
    const bool any_day = day == "*" && month == "*";
    // No minute means a job that runs at the start of the system, as that has no five fields.
    if (minute.empty()) {
      every = "key_reboot";
    } else if (!number(minute)) {
      return;
    } else if (hour == "*" && any_day && week_days == "*") {
      every = "every_hour";
    } else if (!number(hour)) {
      return;
    } else if (any_day && (week_days == "*" || days)) {
      // "0 4 * * *" is every_day, and "0 4 * * 1,3" is every_week.
      every = week_days == "*" ? "every_day" : "every_week";
    } else if (number(day) && week_days == "*" && (month == "*" || number(month))) {
      // A day of the month together with week days isn't simple: cron runs such a job when either
      // of them fits, which the form has no way to say.
      every = month == "*" ? "every_month" : "every_year";
    }
  }

  std::string Words(const tvo_api::Messages& words, const std::string& time) const {
    if (time == "* * * * *") return words.Msg("text_every_minute");
    if (str::StartsWith(minute, "*/") && time == minute + " * * * *")
      return str::Replace(words.Msg("text_every_minutes"), StringMap{{"__minute__", minute.substr(2)}});
    if (every.empty()) return time;
    StringMap places = {{"__day__", day}, {"__month__", words.Msg("month_" + month)}, {"__minute__", minute}};
    // Hour 4 and minute 5 are shown as "04:05".
    const auto two = [](const std::string& text) { return text.size() < 2 ? "0" + text : text; };
    places["__time__"] = two(hour) + ":" + two(minute);
    std::string days = week_days;
    // Cuts off one day at a time: "1,3" becomes the names of Monday and Wednesday with a comma
    // between them.
    while (!days.empty()) {
      std::string& names = places["__days__"];
      names += (names.empty() ? "" : ", ") + words.Msg("wday" + str::GetWord(days, ','));
    }
    return str::Replace(words.Msg("text_" + every), places);
  }

  std::string every;  // empty: none of them
  std::string minute, hour, day, month, week_days;
};

// ---- The pages

class ActionScheduler : public tvo_api::ExtListAction {
 public:
  ActionScheduler() : ExtListAction("scheduler", WithAccount) {}

  void List(Session& ses) const override {
    const tvo_api::Messages words(ses.conn.lang(), "scheduler", true);
    Scheduler jobs = Table(ses);
    for (jobs.First(); !jobs.Eof(); jobs.Next()) {
      ses.NewElem();
      ses.AddChildNode("key", str::url::Encode(jobs.GetKey()));
      ses.AddChildNode("command", jobs.GetCommand());
      ses.AddChildNode("description", jobs.GetDescription());
      ses.AddChildNode("schedule", Plan(jobs).Words(words, jobs.GetTime()));
      ses.AddChildNode("active", str::OnOff(jobs.Enabled()));
    }
  }

  // Fills the form, for a new job with defaults and otherwise from the table. Set calls it too,
  // for the values that a caller didn't send, so a field added here also takes part in saving.
  void Get(Session& ses, const std::string& elid) const override {
    ses.NewSelect("run_every");
    for (const char* every : {"every_hour", "every_day", "every_week", "every_month", "every_year", "key_reboot"})
      ses.AddChildNode("msg", every);
    ses.NewSelect("schedule_type");
    for (const char* type : {"type_basic", "type_expert"}) ses.AddChildNode("msg", type);
    ses.NewSelect("month");
    for (int month = 1; month <= 12; ++month)
      ses.AddChildNode("msg", "month_" + str::Str(month)).SetProp("key", str::Str(month));
    if (elid.empty()) {
      for (const auto& [field, value] : StringMap{{"active", "on"},
                                                  {"hideout", "on"},
                                                  {"schedule_type", "type_basic"},
                                                  {"run_every", "every_day"},
                                                  {"time_hour", "0"},
                                                  {"time_min", "0"},
                                                  {"month_day", "1"},
                                                  {"wday1", "on"}})
        ses.NewNode(field, value);
      return;
    }
    Scheduler jobs = Table(ses);
    Find(jobs, elid);
    const std::string command = axo_scheduler::WithoutSilence(jobs.GetCommand());
    ses.NewNode("command", command);
    ses.NewNode("description", jobs.GetDescription());
    ses.NewNode("active", str::OnOff(jobs.Enabled()));
    ses.NewNode("stays_off", str::OnOff(jobs.StaysOff()));
    // The command is shown without its silencing, and the box is on if taking that off changed
    // anything.
    ses.NewNode("hideout", str::OnOff(command != jobs.GetCommand()));
    const Plan plan(jobs);
    ses.NewNode("schedule_type", plan.every.empty() ? "type_expert" : "type_basic");
    ses.NewNode("run_every", plan.every.empty() ? "every_day" : plan.every);
    if (!plan.every.empty() && plan.minute.empty()) return;
    // The expert's fields are filled for a simple time as well, so switching the form over shows
    // the same time.
    ses.NewNode("input_min", plan.minute);
    ses.NewNode("input_hour", plan.hour);
    ses.NewNode("input_dmonth", plan.day);
    ses.NewNode("input_month", plan.month);
    ses.NewNode("input_dweek", plan.week_days);
    if (plan.every.empty()) return;
    ses.NewNode("time_min", plan.minute);
    // A "*" is no number, and ReadTime would refuse it once the job changes from every_hour to
    // every_day. Left out, the field counts as its lowest value.
    if (plan.hour != "*") ses.NewNode("time_hour", plan.hour);
    if (plan.day != "*") ses.NewNode("month_day", plan.day);
    if (plan.month != "*") ses.NewNode("month", plan.month);
    for (const char day : plan.week_days)
      if (day >= '0' && day <= '6') ses.NewNode(std::string("wday") + day, "on");
  }

  void Set(Session& ses, const std::string& elid) const override {
    Scheduler jobs = Table(ses);
    // Noted before Get's values come in, as afterwards a box that the caller sent couldn't be told
    // from a stored one.
    const bool box_sent = ses.Has("hideout");
    if (!elid.empty()) {
      Find(jobs, elid);
      // Without this, a job with an expert's time would keep that type, and ReadTime would never
      // look at the run_every that was sent.
      if (ses.Has("run_every") && !ses.Has("schedule_type")) ses.SetParam("schedule_type", "type_basic");
      // Week days are one choice.
      const auto day = [](int number) { return "wday" + std::to_string(number); };
      int sent = 0;
      for (int number = 0; number < 7; ++number) sent += ses.Has(day(number));
      // If the job runs on "1,3" and only wday5 is sent, the others are switched off here, and the
      // result is "5" instead of "1,3,5". With no day sent, the stored ones stay.
      for (int number = 0; sent && number < 7; ++number)
        if (!ses.Has(day(number))) ses.SetParam(day(number), "off");
      tvo_api::KeepUnsent(ses, [&](Session& form) { Get(form, elid); });
    }
    const bool active = ses.Has("active") ? ses.Checked("active") : elid.empty() || jobs.Enabled();
    elid.empty() ? jobs.New(active) : active ? jobs.Resume() : jobs.Suspend();
    std::string given = str::Trim(ses.Param("command"));
    // The order counts: CutTime shortens the given text first, and the silencing is then taken off
    // what is left.
    const std::string pasted = CutTime(given), command = axo_scheduler::WithoutSilence(given);
    // If the box wasn't sent, a command that came with its own silencing keeps it. A box that was
    // sent and is off wins over the command.
    const bool silent = ses.Checked("hideout") || (!box_sent && command != given);
    // A pasted time wins over the form's fields, which then aren't even checked.
    const std::string time = pasted.empty() ? ReadTime(ses) : pasted;
    jobs.Set(time, silent ? axo_scheduler::Silenced(command) : command, ses.Param("description")).Post();
    WarnOfNoProgram(ses, command);
    WarnOfTime(ses, time);
    ses.Ok();
  }

  void Del(Session& ses, const std::string& elid) const override {
    Scheduler jobs = Table(ses);
    Find(jobs, elid);
    // Before the job is gone, as the banner needs its command and name.
    WarnOfPanelsJob(ses, jobs);
    jobs.Delete();
  }

  void Suspend(Session& ses, const std::string& elid) const override {
    Scheduler jobs = Table(ses);
    Find(jobs, elid);
    WarnOfPanelsJob(ses, jobs);
    jobs.Suspend().Post();
  }

  void Resume(Session& ses, const std::string& elid) const override {
    Scheduler jobs = Table(ses);
    Find(jobs, elid);
    jobs.Resume().Post();
  }
};

/// What holds for all of a user's jobs: who gets their output, and where they find programs.
class ActionProperties : public tvo_api::FormAction {
 public:
  explicit ActionProperties(const Action* parent) : FormAction("prop", WithAccount, parent) {}

  void Get(Session& ses, const std::string&) const override {
    Scheduler jobs = Table(ses);
    ses.NewNode("mailto", jobs.GetVariable("MAILTO"));
    ses.NewNode("path", jobs.GetVariable("PATH"));
    ses.NewNode("variables", str::Trim(jobs.GetOtherVariables()));
  }

  void Set(Session& ses, const std::string&) const override {
    Scheduler jobs = Table(ses);
    if (ses.Has("mailto")) {
      // cron writes to nobody whose address has a blank before it or a letter such as "ü".
      std::string people;
      for (std::string address : str::Split<StringVector>(ses.Param("mailto"), ",")) {
        test::Email(address);
        str::inpl::Append(people, address, ",");
      }
      jobs.SetVariable("MAILTO", people);
    }
    // The expanded path is what gets stored, so the form later shows "/home/ann/bin" where "~/bin"
    // was typed.
    if (ses.Has("path")) jobs.SetVariable("PATH", SearchPath(ses.Param("path"), axo_user::GetHome(AccountOf(ses))));
    if (ses.Has("variables")) jobs.SetOtherVariables(ses.Param("variables"));
    ses.Ok();
  }
};

TVO_MODULE(core_scheduler, "") {
  new ActionProperties(new ActionScheduler);
}

}  // namespace
}  // namespace core
