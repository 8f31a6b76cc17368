#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axothread.h>
#include <tvoapi/unfinished/notes.h>

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

namespace php {

/// Runs the commands for the services of PHP-FPM, one after the other and PhpReloadDelay seconds apart. What still
/// waits is run when the panel ends, or at its next start if it is killed. There is one, of the module "php_cgi_based".
class PhpReloadQueue {
 public:
  PhpReloadQueue();
  ~PhpReloadQueue();

  /// A line of the shell. An equal one that waits gives up its place: of a stop and a start, the later must count.
  void Add(const std::string& command);
  /// The body of its thread.
  void operator()();

 private:
  struct Command {
    std::string line;
    std::shared_ptr<tvo_api::unfinished::NoteFile> note;
  };

  std::mutex mutex_;  // guards `commands_` and `running_`
  std::condition_variable wake_;
  std::deque<Command> commands_;
  bool running_ = true;
  axo_thread::Handle thread_;
};

/// Queues a command at the commit, or at the next start if the panel is killed before.
class PhpReloadJob : public axo_job::SafeJob {
 public:
  explicit PhpReloadJob(const std::string& command);

 private:
  void onCommit() override;

  std::string command_;
};

}  // namespace php
