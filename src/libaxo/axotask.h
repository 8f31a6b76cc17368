#pragma once
#include <map>
#include <set>
#include <string>
#include <vector>

/// Work that outlasts a request: a program that the task runner starts in the background, one after another in a named
/// queue, many at a time in the one without a name. A task is known by its program's name, its id and its queue.
/// A finished task leaves no trace here; a failed one keeps its state file with the reason.
namespace axo_task {

/// When and how a task starts: one of the first two with one of the last two.
enum StartMode : int {
  AtCommit = 1,  // when the current transaction commits, never if it fails
  Now = 8,
  Reenter = 2,  // unless the same task is waiting or running already
  Restart = 4,  // in place of the same task, which is stopped if it runs
};

class LongTask {
 public:
  /// `name` is the program, absolute or relative to the installation.
  LongTask(const std::string& name, const std::string& id, const std::string& queue);
  LongTask() = default;

  /// The program's arguments. Empty ones are not passed on.
  LongTask& SetParams(const std::vector<std::string>& params);
  LongTask& SetParam(const std::string& param);
  /// What others must not read, a password for example, travels here and not in the arguments.
  LongTask& SetEnv(const std::string& name, const std::string& value);
  /// The name of a task of the same queue that must succeed first.
  LongTask& SetDepend(const std::string& name);

  /// The task as the runner reads it. Throws axo_err::Value for a value that the runner would read as something else.
  std::string GetContent() const;

  /// When it returns, the task is known to IsRuning and GetInfo. Throws axo_err::Error when the runner cannot be
  /// started; at a commit that is logged and the transaction stands.
  void Start(int mode) const;
  /// Starts the runner for this task with a file that holds its content, which the runner takes away.
  void Start(const std::string& path, int mode) const;

 private:
  std::string name_;
  std::string id_;
  std::string queue_;
  std::set<std::string> depend_;
  std::vector<std::string> params_;
  std::map<std::string, std::string> env_;
};

/// Where the task's state is kept while it waits or runs, and after it failed.
std::string TaskInfoFile(const std::string& name, const std::string& id, const std::string& queue);

/// Whether the task waits or runs. Never waits for a running task.
bool IsRuning(const std::string& name, const std::string& id, const std::string& queue);

/// What is known of the task: "status" is PRE, RUN, ERR, SKIP or OK, "result" the failed program's output. A task that
/// succeeded and one that never was both have only the status OK.
std::map<std::string, std::string> GetInfo(const std::string& name, const std::string& id, const std::string& queue);

/// Stops a running task, by force after so many seconds (at least 1); a waiting one will not start.
void Kill(const std::string& name, const std::string& id, const std::string& queue, int timeout);

/// For programs that are called by hand: makes this run a task of the queue, after the ones before it. It returns in a
/// child process, which does the work; the caller becomes the task's runner. Under the runner it does nothing.
/// Throws axo_err::Exists when the same task runs already.
void Emulate(int argc, char** argv, const std::string& id, const std::string& queue, const std::string& manager);

}  // namespace axo_task
