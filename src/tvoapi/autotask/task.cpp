/*
 * Changes the crontab of the process's own user as part of a transaction. Schedule and Remove only
 * put a Change into the thread's list, and the first one makes a JobCronEdit. Its commit takes the
 * list, locks, reads the table, runs the changes on the text in their order and writes it back if
 * it differs; a rollback drops the list. Exists and GetSchedule read the table itself, so they
 * don't see what still waits.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotask.h>
#include <libaxo/axothread.h>
#include <tvoapi/autotask.h>
#include <tvoapi/autotask/command.h>
#include <tvoapi/autotask/crontab.h>
#include <tvoapi/stdconfig.h>

#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace tvo_api::task {
namespace {

axo_log::Module logger("core_module", "core");

// Starts the installation and doesn't keep the changes that led to it: onCommit has already taken
// them off the list.
void InstallCron() {
  const auto os = axo_env::GetOsType();
  const char* package = axo_env::IsRedHatFamily(os) ? "cronie-anacron" : axo_env::IsDebianFamily(os) ? "cron" : nullptr;
  if (!package) {
    AXO_LOG(logger, WARNING, "%s", "No cron found");
    return;
  }
  axo_task::LongTask("sbin/pkginstall.sh", "", "")
      .SetParam(package)
      .SetParam("restart")
      .Start(axo_task::Now | axo_task::Reenter);
}

// ---- Changes that wait for the commit

struct Change {
  std::string command;
  std::optional<std::string> time;  // none: remove the entry
  // Becomes the comment of a new entry; a removal leaves it empty.
  std::string name;

  void Run(std::string& crontab) const { time ? Add(crontab) : Drop(crontab); }

 private:
  void Add(std::string& crontab) const;
  void Drop(std::string& crontab) const;
};

// An entry with the same command, even one that is switched off, counts as present: its time and
// state stay, and at most the wrapper is put before its command. Only when the loop finds none is
// the same object filled anew and inserted.
void Change::Add(std::string& crontab) const {
  CronCommand entry(crontab);
  while (entry.Next()) {
    if (Normalize(entry.command) != command) continue;
    const std::string wrapped = Wrap(entry.command);
    // An entry that is wrapped already isn't saved, so the text stays equal and onCommit has
    // nothing to write.
    if (wrapped != entry.command) {
      entry.command = wrapped;
      // Only the line itself: variables may stand between it and its comment.
      entry.DropBegin();
      entry.comment.clear();
      entry.Save();
    }
    return;
  }
  // A bad time loses only this change; the others of the commit still run.
  if (!entry.SetTime(*time)) {
    AXO_LOG(logger, WARNING, "Bad time '%s' for cron task '%s'", time->c_str(), command.c_str());
    return;
  }
  // Normalize takes off both the redirection and the wrapper, so the next Schedule of this command
  // finds the entry and adds no second one.
  entry.command = Wrap(command + " >/dev/null 2>&1");
  entry.disabled = false;
  entry.comment = name;
  AXO_LOG(logger, EXT, "New cron task: %s", entry.Str().c_str());
  entry.Insert();
}

// Goes on behind the first match, so that duplicates disappear too. Without a match the text stays
// as it is.
void Change::Drop(std::string& crontab) const {
  for (CronCommand entry(crontab); entry.Next();) {
    if (Normalize(entry.command) != command) continue;
    AXO_LOG(logger, EXT, "Remove cron task: %s", entry.Str().c_str());
    entry.Delete();
  }
}

using Changes = std::vector<Change>;

// It stays until the process ends: threads may end after everything else.
Changes& Waiting() {
  static auto key = new axo_thread::AutoKey<Changes>;
  return key->Get();
}

// Holds no changes itself. They are in the list of the thread that queued them, so it has to run
// on that thread.
class JobCronEdit : public axo_job::SafeJob {
 protected:
  void onCommit() override {
    // Emptied before anything can return early: Add takes an empty list as the sign that a new job
    // is needed.
    const Changes changes = std::exchange(Waiting(), {});
    axo_file::Lock lock;
    // Held from the reading to the writing, or two processes could each write back a table without
    // the other's change.
    lock.DoLock("tmp/cron", true);
    const Crontab crontab = ReadCrontab();
    if (crontab.status == Crontab::NoProgram) {
      InstallCron();
      return;
    }
    // The text may be only a part of the table here, and writing it back would delete the rest.
    if (crontab.status) {
      AXO_LOG(logger, WARNING, "The crontab can't be read and stays as it is. crontab result: %d, output: %s",
              crontab.status, crontab.errors.c_str());
      return;
    }
    std::string text = crontab.text;
    for (const auto& change : changes) change.Run(text);
    if (text == crontab.text) return;
    if (const Crontab failed = WriteCrontab({}, text); failed.status)
      AXO_LOG(logger, WARNING, "The crontab stays as it was. crontab result: %d, output: %s", failed.status,
              failed.errors.c_str());
  }

  void onRollback() override { Waiting().clear(); }
};

void Add(const Change& change) {
  // Of three changes in a row the first makes the job and the others only join the list. The job
  // comes first, so a failure to make it leaves no change without one.
  if (Waiting().empty()) new JobCronEdit;
  Waiting().push_back(change);
}

// ---- What stands there

std::optional<std::string> FindTime(const std::string& command) {
  // Normalized like the entries, so the caller may give the command with or without redirection
  // and wrapper. The first match counts.
  const std::string wanted = Normalize(command);
  std::string text = ReadCrontab().text;
  for (CronCommand entry(text); entry.Next();)
    if (Normalize(entry.command) == wanted) return entry.Time();
  return {};
}

// Gives 0 to limit - 1: a random 200 with a limit of 60 becomes "20". The limit must not be 0, and
// above 256 the upper values would never come.
std::string RandomBelow(unsigned limit) {
  return str::Str(str::Random<unsigned char>() % limit);
}

}  // namespace

void Schedule(const std::string& command, const std::string& time, const std::string& name) {
  if (axo_cf::FindOption("DoNotRestoreTasks")) {
    AXO_LOG(logger, NOTE, "task '%s' did not scheduled because of Option DoNotRestoreTasks is present", name.c_str());
    return;
  }
  // A line end would begin another entry, and that runs as root.
  if ((command + name).find_first_of("\r\n") != std::string::npos) {
    AXO_LOG(logger, WARNING, "Cron task '%s' has several lines and is not scheduled", name.c_str());
    return;
  }
  Add({Normalize(command), time, name});
}

void Remove(const std::string& command) {
  Add({command, {}, {}});
}

bool Exists(const std::string& command) {
  return FindTime(command).has_value();
}

std::string GetSchedule(const std::string& command) {
  return FindTime(command).value_or("");
}

// Each call picks another minute, such as "20 3 * * *". Scheduling a task again doesn't move it,
// as Change::Add keeps the time of an entry that exists.
std::string Daily() {
  return RandomBelow(60) + " 3 * * *";
}

// The hour is from 0 to 22.
std::string DailyAdvanced() {
  return RandomBelow(60) + " " + RandomBelow(23) + " * * *";
}

}  // namespace tvo_api::task
