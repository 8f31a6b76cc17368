#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axothread.h>
#include <tvoapi/unfinished/notes.h>
#include <web/php/reload_pace.h>

#include <condition_variable>
#include <deque>
#include <map>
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
  /// But not one before a `barrier`, which is a line that waits for what those before it have begun. One that reloads a
  /// service comes with its `pid_file`, if that is known, and may be put off, with all behind it.
  void Add(const std::string& command, bool barrier, const std::string& pid_file);
  bool Has(const std::string& command);
  /// The body of its thread.
  void operator()();

 private:
  struct Command {
    std::string line;
    bool barrier;
    std::string pid_file;
    std::shared_ptr<tvo_api::unfinished::NoteFile> note;
  };

  std::mutex mutex_;  // guards `commands_` and `running_`
  std::condition_variable wake_;
  std::deque<Command> commands_;
  bool running_ = true;
  std::map<std::string, ReloadPace> paces_;  // by the pid file; for the thread alone
  axo_thread::Handle thread_;
};

/// Whether that command has been queued and didn't begin yet.
bool IsWaiting(const std::string& command);

/// Queues a command at the commit.
class PhpReloadJob : public axo_job::SafeJob {
 public:
  explicit PhpReloadJob(const std::string& command, bool barrier = false, const std::string& pid_file = "")
      : command_(command), barrier_(barrier), pid_file_(pid_file) {}

 private:
  void onCommit() override;

  std::string command_;
  bool barrier_;
  std::string pid_file_;
};

}  // namespace php
