#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotypes.h>
#include <storage/patience.h>

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

constexpr std::int64_t Small = 1 << 20;    // bytes, for which there is room on a full disk too
constexpr std::int64_t LeastSpeed = 1000;  // bytes a second: a server can also take one now and then

/// How many bytes a process has read and written. An ssh that shares a connection leaves its input to the one that
/// holds it: then only the place in the file tells.
std::int64_t Moved(axo_proc::Pid_t pid) {
  const std::string process = "/proc/" + axo_proc::ToString(pid);
  const std::string told = axo_file::ReadE(process + "/io") + axo_file::ReadE(process + "/fdinfo/0");
  StringMap counters;
  str::Split(str::Replace(told, {{": ", "="}, {":\t", "="}}), "\n", counters);
  return str::Int64(counters["rchar"]) + str::Int64(counters["wchar"]) + str::Int64(counters["pos"]);
}

bool IsLarge(const std::string& path) {
  const axo_file::Info file(path, axo_file::IgnoreMissed);
  return !file.IsMissed() && file.Size() > Small;
}

}  // namespace

int Patience() {
  const std::string test = axo_env::GetEnv("BACKUP2_TEST_PATIENCE");  // tests have no ten minutes to wait
  return test.empty() ? 600 : static_cast<int>(str::Int(test));
}

int RunPatiently(axo_proc::Execute& program, const std::string& target) {
  using Clock = std::chrono::steady_clock;
  const std::chrono::seconds patience(Patience());
  const axo_proc::Pid_t pid = program.Run().Pid();
  std::int64_t moved = 0;
  auto last = Clock::now();
  for (unsigned long pause = 5; program.IsAlive(); pause = std::min(pause + pause / 4 + 1, 500UL)) {
    axo_proc::Sleep(pause);
    if (!target.empty() && IsLarge(target) && axo_file::IsFull(target)) {
      AXO_LOG(logger, WARNING, "Process %d is killed: it leaves no room on this server", pid);
      program.Terminate();
    } else if (const std::int64_t now = Moved(pid); now >= moved + LeastSpeed * patience.count()) {
      moved = now;
      last = Clock::now();
    } else if (Clock::now() - last > patience) {
      AXO_LOG(logger, WARNING, "Process %d is killed: it is stuck", pid);
      program.Terminate();
    }
  }
  return program.Result();
}

}  // namespace backup2
