#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotask/state.h>

#include <string>

/// One task of a queue, for as long as this process runs it or thinks about it. Others leave a task alone whose state
/// file is locked. Everything but Wait() is done under the queue's lock.
class TaskState {
 public:
  /// Takes the task if it is there and free. Files that somebody else could have written are refused: what they name
  /// would run as root.
  TaskState(const std::string& name, const std::string& queue);
  /// A task that this process owns since it was started, and the program that does its work.
  TaskState(const std::string& name, const std::string& queue, const ResHandle& locked,
            const axo_proc::Execute& program);
  TaskState(const TaskState&) = delete;
  TaskState& operator=(const TaskState&) = delete;

  const std::string& Name() const { return name_; }
  const std::string& Path() const { return path_; }
  bool IsOwned() const { return bool(locked_); }
  std::string Status() const { return text_.Get("status"); }
  /// False when the task was restarted, so that its file is another one's.
  bool IsCurrent() const;

  /// Whether all that the task depends on has succeeded. If something there has failed, the task is recorded as
  /// skipped.
  bool CheckDepends();

  /// Brings the program up to its first instruction and records it. Only Release() lets it go on: if this process dies
  /// in between, a program that nobody knows of never runs.
  void Start();
  void Release();
  /// Waits for the program's end; its exit code, or -1 after a signal.
  int Wait() { return program_.Result(); }

  /// Records how it ended and lets go of the task.
  void Finish();

 private:
  void Record(bool good, const std::string& output);

  std::string name_;
  std::string queue_;
  std::string path_;
  axo_file::Lock lock_;
  ResHandle locked_;
  axo_task::StateText text_;
  axo_proc::Execute program_;
};

/// Whether only root can have written there.
bool IsTrusted(const std::string& path);

/// Notes a success, the only trace that it leaves, in var/longtask.success.
void LogSuccess(const std::string& queue, const std::string& name);
