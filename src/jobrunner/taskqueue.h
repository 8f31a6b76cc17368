#pragma once
#include <libaxo/axofile.h>

#include <memory>
#include <string>

#include "taskstate.h"

/// One queue, and this process's hold on it. Under its lock tasks are chosen, started and recorded; while their
/// programs run, others may do that.
class TaskQueue {
 public:
  explicit TaskQueue(const std::string& name);
  ~TaskQueue();
  TaskQueue(const TaskQueue&) = delete;
  TaskQueue& operator=(const TaskQueue&) = delete;

  /// Waits for the queue's lock and finds out which tasks run, besides the caller's own that has just ended.
  void Lock(const TaskState* ended = nullptr);
  /// Names a task that runs from now on, and lets go of the lock.
  void AddTaskAndRelease(const std::string& name);

  /// A named queue runs one task at a time, the one without a name up to 80.
  bool HasRoom() const { return used_ < limit_; }

  /// The task that has waited longest among those that may start, owned by this process. None when there is none, or no
  /// room.
  std::unique_ptr<TaskState> LookupNextTask();
  /// Runs the task and then, as long as there are any, the next ones.
  void RunTask(std::unique_ptr<TaskState> task);

 private:
  friend void ProcessQueue(const std::string& queue);
  StringVector Waiting() const;
  void RemoveOldTasks() const;

  std::string name_;
  axo_file::Lock lock_;
  int limit_;
  int used_ = 0;
  std::string active_;
};

/// Sets a queue going again in which tasks wait that nobody runs, after a restart of the server for example, records
/// those that died, and clears away what ended 30 days ago.
void ProcessQueue(const std::string& queue);
