#pragma once
#include <backup_common/kit/expect.h>
#include <libaxo/axoproc.h>
#include <libaxo/axothread.h>

#include <memory>
#include <string>

#include "accounting.h"

namespace backup2_copy {

/// The server's end of the pipes to its client.
class MasterSide {
 public:
  /// Starts the client, tells it which storage is its own, and lets the loop serve it.
  static std::shared_ptr<MasterSide> Create(const std::string& storage, GlobalSizeControl& control,
                                            backup2::Expect& loop);
  /// Ends the client's input and waits until it has finished its uploads.
  ~MasterSide();
  MasterSide(const MasterSide&) = delete;
  MasterSide& operator=(const MasterSide&) = delete;

  bool IsAlive() const { return client_.IsAlive(); }
  /// Whether it has said anything yet. It does so as soon as it serves calls.
  bool IsReady() const { return ready_; }

 private:
  MasterSide(GlobalSizeControl& control, backup2::Expect& loop);

  backup2::Expect::Result* Read(ResHandle handle);
  backup2::Expect::Result* Write(ResHandle handle);
  void ProcessCommand(const std::string& line);
  void SaveResult(const std::string& text);

  GlobalSizeControl& control_;
  backup2::Expect& loop_;
  axo_proc::Execute client_;
  ResHandle input_;  // of the client
  bool ready_ = false;
  std::string read_;   // a line that hasn't come whole yet
  std::string write_;  // messages on their way
};

/// Ends a loop with the input of this process.
class FinishOnClose {
 public:
  /// Whoever reads an answer from that input holds the lock.
  explicit FinishOnClose(axo_thread::SafeLock& lock) : lock_(lock) {}
  backup2::Expect::Result* operator()(ResHandle handle);

 private:
  axo_thread::SafeLock& lock_;
};

}  // namespace backup2_copy
