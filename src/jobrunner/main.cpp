#include <libaxo/axoargs.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <unistd.h>

#include <ctime>
#include <optional>

#include "log.h"
#include "taskqueue.h"
#include "wait.h"

axo_log::Module logger("main", "longtask");

namespace {

constexpr int kSignalled = 100;  // the exit status that tells of a program which a signal ended

constexpr std::time_t kKeepEmpty = 30 * 24 * 60 * 60;

/// Removes the folder when nothing has been in it for a month: most queues are those of one customer or zone.
bool IsEmpty(const std::string& folder) {
  if (axo_file::Dir(folder, axo_file::IgnoreMissed).Read()) return false;
  const axo_file::Info info(folder, axo_file::IgnoreMissed);
  if (!info.IsMissed() && std::time(nullptr) - info.Time() > kKeepEmpty) rmdir(folder.c_str());
  return true;
}

/// Looks after every queue that has tasks.
int Sweep() {
  StringVector queues{""};
  for (axo_file::Dir dir("var/run", axo_file::IgnoreMissed); dir.Read();) {
    if (dir.Info(axo_file::IgnoreMissed).IsDir() && !IsEmpty(dir.FullName())) queues.push_back(dir.name());
  }
  for (const std::string& queue : queues) {
    try {
      if (axo_file::Exists(axo_task::QueueDir(queue))) ProcessQueue(queue);
    } catch (const axo_err::Error&) {
      // It is in the log; the other queues go on.
    }
  }
  return 0;
}

/// Runs the task, and those after it, if its queue has room. With content it is placed there before.
int Start(const std::string& name, const std::string& queue_name, const std::string& content, bool restart) {
  std::optional<TaskQueue> locked;
  const auto lock = [&] {
    const axo_file::Attrs folder(0755);
    axo_file::MkDir(axo_task::QueueDir(queue_name), &folder);
    locked.emplace(queue_name).Lock();
  };
  try {
    lock();
  } catch (const axo_err::Error&) {  // the folder had been empty for long, and went in this moment
    lock();
  }
  TaskQueue& queue = *locked;
  const std::string path = axo_file::ConcatPath(axo_task::QueueDir(queue_name), name);
  if (!content.empty() && !axo_task::Place(path, content, restart)) return 1;
  if (!queue.HasRoom()) return 1;
  auto task = std::make_unique<TaskState>(name, queue_name);
  if (!task->IsOwned() || task->Status() != "PRE") return 1;
  if (!task->CheckDepends()) {
    task.reset();
    task = queue.LookupNextTask();
  }
  queue.RunTask(std::move(task));
  return 0;
}

/// Records the end of a task that its own program has made: it became this process and left the work to a child.
int Finish(const std::string& name, const std::string& queue_name, const std::string& pid) {
  axo_env::DropEnv("AXO_LT_PID");
  constexpr int kState = 3, kOutput = 4;
  TaskState task(name, queue_name, ResHandle(kState),
                 axo_proc::Execute::Adopt(axo_proc::FromString(pid), ResHandle(kOutput)));
  const int code = task.Wait();
  std::string next_path;
  {
    TaskQueue queue(queue_name);
    queue.Lock(&task);
    task.Finish();
    if (const auto next = queue.LookupNextTask()) next_path = next->Path();
  }
  if (!next_path.empty()) axo_task::StartRunner(next_path);
  return code < 0 ? kSignalled : code;
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  axo_env::DropEnv("AXO_INTERNAL");
  axo_log::Init("longtask", axo_log::INFO);
  if (argc < 2) return Sweep();

  axo_args::Args args("Veltrano longtask wrapper");
  args.AddOption("restart", 'R', "Restart task if exists. Replace it with following file")
      .SetParam()
      .SetGroup("command")
      .AddOption("reenter", 'r', "Start new task only if it does not exists yet")
      .SetParam()
      .SetGroup("command")
      .AddOption("wait", 'w', "Wait task to finish with the specified name")
      .SetGroup("command")
      .AddSuboption("timeout", 't', "Task completion timeout, seconds")
      .SetValidator(test::Numeric)
      .SetDefault("0");
  if (args.Parse(argc, argv) != 1) args.Usage("single parameter (task file name) expected");
  const std::string file = args->Args(0);
  if (args->Has("wait")) {
    const std::string timeout = args["timeout"];
    return WaitForComplete(file, static_cast<int>(str::Int(timeout)), timeout != "0");
  }

  const std::string run = axo_file::RealPath("var/run");
  if (!axo_file::IsChild(run, file)) return 1;
  std::string name = axo_file::RealPath(file).substr(run.size() + 1);
  std::string queue;
  if (name.find('/') != std::string::npos) queue = str::GetWord(name, '/');
  AXO_LOG(logger, INFO, "Start longtask '%s' in queue '%s'", name.c_str(), queue.c_str());

  const std::string pid = axo_env::GetEnv("AXO_LT_PID");
  if (!pid.empty() && pid != "dummy") return Finish(name, queue, pid);
  const bool restart = args->Has("restart");
  return Start(name, queue, args->Param(restart ? "restart" : "reenter"), restart);
}
