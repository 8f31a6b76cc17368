#include "taskqueue.h"

#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <ctime>

#include "log.h"

using axo_task::Owner;

namespace {

constexpr int kDefaultLimit = 80;
constexpr std::time_t kKeepFinished = 30 * 24 * 60 * 60;

std::string HeadStatus(const std::string& path) {
  return axo_task::StateText(axo_task::ReadHead(path)).Get("status");
}

/// A task that can't be recorded now, because the disk is full for example, must not keep the others waiting: whoever
/// looks into the queue next tries again.
void MarkDead(const std::string& path) {
  try {
    axo_task::MarkFailed(path, axo_task::Died);
  } catch (const axo_err::Error&) {
    // It is in the log.
  }
}

}  // namespace

TaskQueue::TaskQueue(const std::string& name) : name_(name), limit_(name.empty() ? kDefaultLimit : 1) {
  AXO_LOG(logger, EXTINFO, "Queue '%s'", name_.c_str());
  const std::string folder = axo_task::QueueDir(name_);
  if (!IsTrusted(folder)) throw axo_err::Error("longtask", "queue", folder);
}

TaskQueue::~TaskQueue() {
  try {
    AddTaskAndRelease("");
  } catch (const axo_err::Error&) {
    // It is in the log, and who takes the lock next looks at the tasks themselves.
  }
}

void TaskQueue::Lock(const TaskState* ended) {
  lock_.DoLock(axo_task::QueueFile(name_), true);
  active_.clear();
  used_ = 0;
  for (std::string rest = lock_.Read(); !rest.empty();) {
    const std::string name = str::GetWord(rest, '\n');
    const std::string path = axo_file::ConcatPath(axo_task::QueueDir(name_), name);
    // One that is gone has succeeded.
    if (!axo_file::Exists(path) || (ended && ended->Name() == name && ended->IsCurrent())) continue;
    if (axo_task::FindOwner(path) != Owner::None) {
      str::inpl::Append(active_, name, "\n");
      ++used_;
      continue;
    }
    const std::string status = HeadStatus(path);
    if (status == "RUN") {
      MarkDead(path);
    } else {
      AXO_LOG(logger, WARNING, "Longtask '%s' with %s state was found in queue '%s' active list", name.c_str(),
              status.c_str(), name_.c_str());
    }
  }
  AXO_LOG(logger, EXTINFO, "Queue '%s' task limit %d, used %d", name_.c_str(), limit_, used_);
}

void TaskQueue::AddTaskAndRelease(const std::string& name) {
  if (!lock_) return;
  str::inpl::Append(active_, name, "\n");
  AXO_DEBUG(logger, "Task queue '%s'", active_.c_str());
  if (active_.empty()) {
    axo_file::RemoveFile(axo_task::QueueFile(name_));
  } else {
    lock_.Write(active_);
  }
  lock_.Release();
}

/// The names of the tasks that wait, the oldest first.
StringVector TaskQueue::Waiting() const {
  std::vector<std::pair<std::string, std::string>> found;
  for (axo_file::Dir dir(axo_task::QueueDir(name_)); dir.Read();) {
    if (dir.name()[0] == '.') continue;  // the queue's own
    const axo_task::StateText head(axo_task::ReadHead(dir.FullName()));
    const std::string status = head.Get("status");
    if (status == "PRE") {
      found.emplace_back(head.Get("created"), dir.name());
    } else if (status == "RUN" && axo_task::FindOwner(dir.FullName()) == Owner::None) {
      MarkDead(dir.FullName());
    }
  }
  std::stable_sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  StringVector names;
  for (const auto& [created, name] : found) names.push_back(name);
  return names;
}

std::unique_ptr<TaskState> TaskQueue::LookupNextTask() {
  if (!HasRoom()) return nullptr;
  for (const std::string& name : Waiting()) {
    auto task = std::make_unique<TaskState>(name, name_);
    if (task->IsOwned() && task->CheckDepends()) return task;
  }
  return nullptr;
}

void TaskQueue::RunTask(std::unique_ptr<TaskState> task) {
  while (task) {
    task->Start();
    AddTaskAndRelease(task->Name());
    task->Release();
    task->Wait();
    Lock(task.get());
    task->Finish();
    task = LookupNextTask();
  }
}

void TaskQueue::RemoveOldTasks() const {
  const std::time_t now = time(nullptr);
  for (axo_file::Dir dir(axo_task::QueueDir(name_)); dir.Read();) {
    const axo_file::Info info = dir.Info(axo_file::NoFollow | axo_file::IgnoreMissed);
    if (dir.name() == ".state" || !info.IsFile() || now - info.Time() <= kKeepFinished) continue;
    const bool half_written = dir.name()[0] == '.';  // by somebody who was killed
    const std::string status = HeadStatus(dir.FullName());
    if (half_written || (status != "PRE" && status != "RUN")) axo_file::RemoveFile(dir.FullName());
  }
}

void ProcessQueue(const std::string& name) {
  StringVector ready;
  {
    TaskQueue queue(name);
    queue.Lock();
    queue.RemoveOldTasks();
    const size_t room = static_cast<size_t>(std::max(queue.limit_ - queue.used_, 0));
    for (const std::string& waiting : queue.Waiting()) {
      if (ready.size() == room) break;
      TaskState task(waiting, name);
      if (task.IsOwned() && task.CheckDepends()) ready.push_back(task.Path());
    }
  }
  for (const std::string& path : ready) axo_task::StartRunner(path);
}
