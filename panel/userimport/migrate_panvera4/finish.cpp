#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <scheduler/scheduler.h>

#include <algorithm>
#include <sstream>

#include "messages.h"
#include "oldpanel.h"
#include "phases.h"
#include "wholecopy.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

bool IsOldTask(const std::string& command) {
  static constexpr const char* words[] = {"-m panvera", "eximquota.check", "acctstat", "update.sh panvera", "dbquota",
                                          "rotate",     "traffic.pl",      "dbcache",  "webgated.check.sh", "pbackup"};
  return Holds(command, "/usr/local/panvera/") &&
         std::any_of(std::begin(words), std::end(words), [&](const char* word) { return Holds(command, word); });
}

void RemoveTasks() {
  axo_scheduler::Scheduler tasks("root", false);
  for (tasks.First(); !tasks.Eof(); tasks.Next()) {
    if (!IsOldTask(tasks.GetCommand())) continue;
    AXO_LOG(logger, INFO, "Removing Panvera 4 cron task '%s'", tasks.GetKey().c_str());
    tasks.Delete();
  }
  axo_job::Commit();
}

void RemoveStartLines() {
  const std::string file = "/etc/rc.local", backup = "/etc/rc.local.tvo5backup";
  if (!axo_file::Exists(file)) return;
  AXO_LOG(logger, INFO, "checking /etc/rc.local");
  if (!axo_file::Exists(backup)) CopyWhole(file, backup);
  std::string text = axo_file::Read(file), kept;
  while (!text.empty()) {
    const std::string line = str::GetWord(text, '\n');
    if (line.starts_with("/usr/local/panvera/sbin/"))
      AXO_LOG(logger, INFO, "removing '%s' from /etc/rc.local", line.c_str());
    else
      kept += line + "\n";
  }
  const auto attrs = axo_file::Info(file).GetAttrs();
  axo_file::Replace(axo_file::RealPath(file), kept, &attrs);  // on some systems it is a link
}

/// In clock ticks after the machine's own start.
unsigned long long StartTime(axo_proc::Pid_t pid) {
  const std::string status = axo_file::ReadE("/proc/" + axo_proc::ToString(pid) + "/stat");
  std::istringstream fields(status.substr(std::min(status.size(), status.rfind(')') + 1)));
  std::string field;
  for (int number = 3; number <= 22; ++number) fields >> field;
  return std::strtoull(field.c_str(), nullptr, 10);
}

/// Ends the oldest: the others are its children, which it would start again.
void StopFrontServer() {
  std::vector<axo_proc::Pid_t> pids;
  if (!axo_proc::List("webgated", pids, true)) return;
  AXO_LOG(logger, INFO, "checking webgated processes");
  std::erase_if(pids, [](axo_proc::Pid_t pid) {
    return !axo_file::ReadE("/proc/" + axo_proc::ToString(pid) + "/cmdline")
                .starts_with("/usr/local/panvera/sbin/webgated");
  });
  const auto oldest = std::ranges::min_element(pids, {}, StartTime);
  if (oldest == pids.end()) return;
  AXO_LOG(logger, INFO, "killing old webgated process %d", *oldest);
  axo_proc::Kill(*oldest, 3);
}

}  // namespace

void FinishAxo4() {
  OutMsg("Stopping Panvera 4");
  CallFunc("exit");
  RemoveTasks();
  RemoveStartLines();
  StopFrontServer();
  // The last step: without its program no command of the migration runs any more, and what failed couldn't be repeated.
  axo_file::Attrs(0600).Set(OldPanelProgram);
}

}  // namespace migrate
