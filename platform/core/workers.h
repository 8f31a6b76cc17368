#pragma once
#include <libaxo/axothread.h>

#include <cstddef>
#include <deque>
#include <functional>

namespace core {

/// Threads that take up tasks in the order in which they come. They are made as they are needed, up to a limit.
class Workers {
 public:
  using Task = std::function<void()>;

  Workers(size_t threads, size_t queue) : threads_(threads), queue_(queue) {}

  /// False when the queue is full, or no thread can be made. An urgent task is one for which another task waits: it
  /// gets a thread at once.
  bool Add(Task task, bool urgent);
  /// Waits until all that was added is done. Nothing can be added any more.
  void Finish();

 private:
  void Run();

  const size_t threads_;
  const size_t queue_;
  axo_thread::Mutex mutex_;
  axo_thread::Condition added_;
  axo_thread::Condition left_;
  std::deque<Task> tasks_;
  size_t running_ = 0;  // threads
  size_t idle_ = 0;
  bool finish_ = false;
};

}  // namespace core
