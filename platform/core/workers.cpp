/*
 * Add queues a task under the mutex and wakes an idle thread or makes a new one. Each thread stays
 * in Run, lets the mutex go while a task runs, and ends when it has waited 60 seconds for nothing.
 * The threads are detached and use this object, so Finish has to wait until the last one has left.
 */
#include "workers.h"

#include <exception>
#include <thread>

namespace core {
namespace {

class Locked {
 public:
  explicit Locked(axo_thread::Mutex& mutex) : mutex_(mutex) { mutex_.Lock(); }
  ~Locked() { mutex_.Unlock(); }
  Locked(const Locked&) = delete;

 private:
  axo_thread::Mutex& mutex_;
};

constexpr unsigned IdleSeconds = 60;

}  // namespace

bool Workers::Add(Task task, bool urgent) {
  const Locked locked(mutex_);
  if (finish_ || (!urgent && tasks_.size() >= queue_)) return false;
  if (urgent) {
    tasks_.push_front(std::move(task));
  } else {
    tasks_.push_back(std::move(task));
  }
  // The new task is counted already: with one idle thread and two waiting tasks, the idle one
  // isn't enough.
  if (idle_ >= tasks_.size()) {
    added_.NotifyOne();
  } else if (running_ < threads_ || urgent) {
    try {
      std::thread([this] { Run(); }).detach();
    } catch (const std::exception&) {  // the system has no room for another thread now
      urgent ? tasks_.pop_front() : tasks_.pop_back();
      return false;
    }
    ++running_;  // it waits for our lock still
  }
  return true;
}

void Workers::Run() {
  const Locked locked(mutex_);
  while (true) {
    if (!tasks_.empty()) {
      Task task = std::move(tasks_.front());
      tasks_.pop_front();
      mutex_.Unlock();
      task();
      task = nullptr;  // what it held may take a while to go
      mutex_.Lock();
      continue;
    }
    // Urgent tasks may have made more threads than the limit.
    if (finish_ || running_ > threads_) break;
    ++idle_;
    const bool called = added_.WaitUntil(mutex_, IdleSeconds);
    --idle_;
    if (!called && tasks_.empty()) break;
  }
  if (--running_ == 0) left_.NotifyAll();
}

void Workers::Finish() {
  const Locked locked(mutex_);
  finish_ = true;
  added_.NotifyAll();
  while (running_) left_.Wait(mutex_);
}

}  // namespace core
