#include <fcntl.h>
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <sys/file.h>
#include <unistd.h>

#include "state.h"

namespace axo_task {

namespace {

axo_log::Module logger("longtask", "core");

/// Waits until nobody runs the task.
void WaitForEnd(const std::string& path) {
  if (FindOwner(path) == Owner::Orphan) return axo_proc::Sleep(500);
  const ResHandle file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file) flock(file, LOCK_SH);
}

/// Waits for the tasks that run in a queue. The queue's lock is let go meanwhile: their runners need it.
void WaitForTurn(axo_file::Lock& lock, const std::string& queue) {
  for (const std::string& name : str::Split<StringVector>(lock.Read(), "\n")) {
    const std::string path = axo_file::ConcatPath(QueueDir(queue), name);
    if (!axo_file::Exists(path)) continue;
    if (FindOwner(path) == Owner::None) {
      MarkFailed(path, Died);
      continue;
    }
    AXO_LOG(logger, EXT, "Waiting for '%s'", name.c_str());
    lock.Release();
    WaitForEnd(path);
    lock.DoLock(QueueFile(queue), true);
    return WaitForTurn(lock, queue);
  }
}

/// Makes this process the task's runner. What the runner finds: the state file, locked, as descriptor 3, the program's
/// output as 4, nothing else.
[[noreturn]] void BecomeRunner(const std::string& path, int state, int output, int failed) {
  constexpr int kAside = 10;
  state = fcntl(state, F_DUPFD, kAside);
  output = fcntl(output, F_DUPFD, kAside);
  failed = fcntl(failed, F_DUPFD_CLOEXEC, kAside);
  axo_proc::CloseFiles({state, output, failed});
  open("/dev/null", O_RDONLY);
  open("/dev/null", O_WRONLY);
  open("/dev/null", O_WRONLY);
  dup2(state, 3);
  dup2(output, 4);
  close(state);
  close(output);
  execl("sbin/jobrunner", "sbin/jobrunner", path.c_str(), nullptr);
  [[maybe_unused]] const auto told = write(failed, "x", 1);
  _exit(1);
}

}  // namespace

void Emulate(int argc, char** argv, const std::string& id, const std::string& queue, const std::string& manager) {
  if (!axo_env::GetEnv("AXO_LT_PID").empty()) {
    axo_env::DropEnv("AXO_LT_PID");
    return;
  }
  const std::string path = TaskInfoFile(argv[0], id, queue);
  const axo_file::Attrs folder(0755);
  axo_file::MkDir(QueueDir(queue), &folder);
  axo_file::Lock queue_lock, lock;
  queue_lock.DoLock(QueueFile(queue), true);
  if (!queue.empty()) WaitForTurn(queue_lock, queue);

  // A task of that name that waits for its runner is somebody's work too.
  if (!lock.TryLock(path, true) || StateText(ReadHead(path)).Get("status") == "PRE") {
    axo_err::Exists error("longtask", argv[0]);
    error.add_param("id", id).add_param("queue", queue);
    throw error;
  }
  if (!manager.empty()) axo_env::SetEnv("AXO_NAME", manager);

  // The child begins when this process has become its runner, which closes `failed`; a byte in it calls it off.
  int output[2], failed[2];
  if (pipe2(output, O_CLOEXEC)) throw axo_err::Error("pipe");
  const ResHandle output_read(output[0]), output_write(output[1]);
  if (pipe2(failed, O_CLOEXEC)) throw axo_err::Error("pipe");
  const ResHandle failed_read(failed[0]);
  ResHandle failed_write(failed[1]);
  const pid_t pid = fork();
  if (pid < 0) throw axo_err::Error("fork");
  if (!pid) {
    queue_lock.Release();
    lock.Release();
    failed_write.Close();
    char byte;
    if (read(failed_read, &byte, 1)) _exit(1);
    dup2(output_write, 1);
    dup2(output_write, 2);
    return;
  }

  try {
    const std::string now = axo_date::AccurateDateTime().AsDateTime();
    StateText state("status=RUN\ncreated=" + now + "\nrealname=" + argv[0] + "\nstartdate=" + now);
    state.Set("pid", axo_proc::ToString(pid));
    if (const std::string name = axo_env::GetEnv("AXO_NAME"); !name.empty()) state.Set("manager", name);
    const std::string params = str::Join(StringVector(argv + 1, argv + argc), "\n");
    lock.Write(str::Append(state.Str(), params, "\n[params]\n"));
    const std::string others = queue.empty() ? queue_lock.Read() : std::string();
    queue_lock.Write(str::Append(others, axo_file::Name(path), "\n"));
    axo_env::SetEnv("AXO_LT_PID", axo_proc::ToString(pid));
  } catch (...) {
    [[maybe_unused]] const auto told = write(failed_write, "x", 1);
    throw;
  }
  BecomeRunner(path, lock.GetResHandle(), output_read, failed_write);
}

}  // namespace axo_task
