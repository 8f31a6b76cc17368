#include <libaxo/axoerr.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axoproc/spawn.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_state.h>
#include <libaxo/axotypes.h>
#include <tvoapi/execute.h>
#include <tvoapi/module.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished/notes.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <utility>

namespace tvo_api {
namespace {

axo_log::Module logger("core_module", "core");

const char NoteKind[] = "command";

struct Command {
  std::string line;
  std::shared_ptr<unfinished::NoteFile> note;  // a panel that is killed before it has run leaves it to the next
};
using Commands = std::vector<Command>;

class ExecuteQueue {
 public:
  ExecuteQueue() {
    worker_ = axo_thread::Handle([this] { Work(); });
    current = this;
  }
  ~ExecuteQueue() {
    current = nullptr;
    {
      axo_thread::SafeSection section(lock_);
      running_ = false;
      changed_.NotifyOne();
    }
    worker_.join();
    AXO_LOG(logger, EXTINFO, "%s", "Execute queue finished");
  }

  void Add(const std::string& line) {
    const Command command{line, unfinished::NoteOwed(NoteKind, line)};
    axo_thread::SafeSection section(lock_);
    if (std::ranges::find(pending_, line, &Command::line) == pending_.end()) pending_.push_back(command);
    changed_.NotifyOne();
  }

  static std::atomic<ExecuteQueue*> current;

 private:
  void Work();
  Commands TakeBatch();
  bool IsRunning() {
    axo_thread::SafeSection section(lock_);
    return running_;
  }

  axo_thread::SafeLock lock_;  // guards what follows
  axo_thread::Condition changed_;
  Commands pending_;
  bool running_ = true;

  axo_thread::Handle worker_;
};
std::atomic<ExecuteQueue*> ExecuteQueue::current{nullptr};

// Waits until no command has come for a second, but not much longer than two.
Commands ExecuteQueue::TakeBatch() {
  using Clock = std::chrono::steady_clock;
  axo_thread::SafeSection section(lock_);
  while (running_ && pending_.empty()) changed_.Wait(section);
  const auto end = Clock::now() + std::chrono::seconds(2);
  while (running_ && changed_.WaitUntil(section, 1) && Clock::now() <= end) {
  }
  return std::exchange(pending_, {});
}

void RunCommand(const std::string& command) {
  // Half a restart is worse than a late end of the panel.
  const axo_thread::NoFail finish;
  try {
    axo_proc::Execute program(command, axo_proc::Execute::ErrPipe);
    const std::string output = program.Str();
    if (const int status = program.Result())
      AXO_LOG(logger, WARNING, "Execute command '%s' result: %d, output: %s", command.c_str(), status, output.c_str());
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Execute command '%s' failed: %s", command.c_str(), e.what());
  }
}

// The panel ends now, and the next one can't begin before that. But a server that isn't reloaded would miss a change
// that was committed.
void LeaveBehind(const Commands& commands) {
  axo_proc::Program shell;
  shell.path = "/bin/sh";
  shell.argv = {"sh", "-c", "unset LD_LIBRARY_PATH; for command; do sh -c \"$command\"; done", "sh"};
  for (const Command& command : commands) shell.argv.push_back(command.line);
  shell.env = axo_proc::OwnEnvironment();
  axo_proc::SpawnDetached(shell);
}

void ExecuteQueue::Work() {
  axo_thread::InitState("tvoapi_execute", "started");
  Commands left;
  for (bool last = false; !last;) {
    last = !IsRunning();
    for (const auto& command : TakeBatch()) IsRunning() ? RunCommand(command.line) : left.push_back(command);
  }
  if (!left.empty()) LeaveBehind(left);
}

class ExecuteJob : public axo_job::SafeJob {
 public:
  explicit ExecuteJob(const std::string& command) : command_(command) {}

 protected:
  void onCommit() override { ExecuteLater(command_); }

 private:
  const std::string command_;
};

}  // namespace

void ExecuteLater(const std::string& command) {
  const auto queue = ExecuteQueue::current.load();
  axo_err::Assert(queue, "Execute queue not initialized");
  AXO_LOG(logger, EXTINFO, "Register command '%s'", command.c_str());
  queue->Add(command);
}

void ExecuteOnCommit(const std::string& command) {
  new ExecuteJob(command);
}

TVO_MODULE(execute, "") {
  _RegisterComponent(std::make_shared<ExecuteQueue>());
  OnUnfinished(NoteKind, [](const std::string& line, StringMap) { ExecuteOnCommit(line); });
}

}  // namespace tvo_api
