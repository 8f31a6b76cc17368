// sbin/backup2: makes the backups of the night, whose users the panel names one after another. With --user and --date
// it makes a single one. ../README.md tells the steps.
#include <backup_common/kit/journal.h>
#include <libaxo/axoargs.h>
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <ctime>
#include <future>
#include <iostream>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "one.h"

namespace backup2 {
namespace {

axo_log::Module logger("main", "panvera");

constexpr std::time_t LongAgo = 2 * 24 * 60 * 60;

bool IsRunning(const std::string& user) {
  const std::string path = StateFile(user);
  axo_file::Lock lock;
  return axo_file::Exists(path) && !lock.TryLock(path, true);
}

/// Removes what killed runs have left in the local folder of a storage.
void ClearUp(const std::string& local) {
  for (axo_file::Dir dir(axo_file::ConcatPath(local, ".run"), axo_file::IgnoreMissed); dir.Read();)
    if (!IsRunning(dir.name())) axo_file::Remove(dir.FullName());
  for (axo_file::Dir dir(local, axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasPrefix(".backup2_") && dir.Info(axo_file::NoFollow).Time() < std::time(nullptr) - LongAgo)
      axo_file::Remove(dir.FullName());
}

axo_client::Result Ask(const std::string& query, const StringList& args = {}) {
  axo_client::Local panel("panvera", "backup2");
  panel.WaitLocked(true);
  return panel.Query("func=backup2.item" + query, args);
}

/// Makes one backup after another until none is left. Answers whether some were of another day.
bool Work(const std::string& today) {
  bool others = false;
  for (;;) {
    const axo_client::Result next = Ask("");
    const std::string user = next.value("item"), date = next.value("date");
    if (user.empty()) return others;
    others = others || date != today;
    // Its state file tells the reason of a failure.
    const int status = axo_proc::Execute({"sbin/backup2", "--user", user, "--date", date}, 0).Run().Result();
    AXO_LOG(logger, INFO, "Backup of '%s' for %s: %s", user.c_str(), date.c_str(), status ? "failed" : "done");
    Ask("&user=?&finish=?", {user, status ? "3" : "1"});
  }
}

/// Makes all backups that are due, several at once, and leaves half of the processors to the sites. False when another
/// run is at that. Its lock goes as soon as nothing is left to begin: a backup that hangs must not hold up a later
/// night. `others` tells whether some were of another day.
bool WorkSideBySide(const std::string& today, bool& others) {
  axo_file::Lock lock;
  if (!lock.TryLock("var/backup2.pid", true)) return false;
  lock.Write(axo_proc::ToString(axo_proc::Id()));
  Ask("&start=on&date=?", {today});
  std::once_flag all_begun;
  const auto work = [&] {
    const bool result = Work(today);
    std::call_once(all_begun, [&] { lock.Release(); });
    return result;
  };
  std::vector<std::future<bool>> workers;
  for (unsigned count = std::max(1U, std::thread::hardware_concurrency() / 2); count > 0; --count)
    workers.push_back(std::async(std::launch::async, work));
  others = false;
  for (auto& worker : workers) others |= worker.get();
  return true;
}

void Night() {
  ClearUp("var/backup/panvera");
  for (axo_file::Dir dir("var/backup/panvera.private", axo_file::IgnoreMissed); dir.Read();) ClearUp(dir.FullName());
  const std::string today = axo_date::Date().AsDate();
  bool others;
  if (!WorkSideBySide(today, others)) throw std::runtime_error("The nightly run is still at work");
  if (others) WorkSideBySide(today, others);  // those were left from an earlier night
}

void One(const std::string& user, std::string date) {
  if (!CheckDate(date) || date == "custom") throw std::runtime_error("No date: " + date);
  const std::string path = StateFile(user);
  axo_file::MkDir(axo_file::SplitPath(path).first);
  axo_file::Lock state;
  if (!state.TryLock(path, true)) throw std::runtime_error("A backup of '" + user + "' is running");
  state.Write("status=RUN\npid=" + axo_proc::ToString(axo_proc::Id()) + "\n");
  try {
    BackupOne(user, date);
  } catch (const std::exception& error) {
    state.Write(std::string("status=ERR\n[result]\n") + error.what());
    throw;
  }
  axo_file::RemoveFile(path);
}

}  // namespace
}  // namespace backup2

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("backup2", axo_log::INFO);
  try {
    axo_args::Args args("Makes backups: all that are due, or one");
    args.AddOption("user", ' ', "whose backup").SetParam();
    args.AddOption("date", ' ', "of which day").SetParam();
    args.Parse(argc, argv);
    if (args->Has("user"))
      backup2::One(args["user"], args["date"]);
    else
      backup2::Night();
    return 0;
  } catch (const std::exception& error) {
    AXO_LOG(backup2::logger, ERROR, "%s", error.what());
    std::cerr << "backup2: " << error.what() << std::endl;
    return 1;
  }
}
