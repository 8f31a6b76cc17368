#pragma once
#include <backup_common/kit/expect.h>
#include <backup_common/kit/storage.h>
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "upload.h"

namespace backup2_copy {

/// The client: it serves the short-lived calls, one after another, and uploads in threads. The files of one backup are
/// uploaded in order, those of several side by side.
class NodeSide {
 public:
  /// Reads the token from standard input. The lock guards the pipes to the server, and outlives this object.
  explicit NodeSide(axo_thread::SafeLock& lock);
  /// Waits for all uploads.
  ~NodeSide();
  NodeSide(const NodeSide&) = delete;
  NodeSide& operator=(const NodeSide&) = delete;

  /// Serves a call that waits at the socket.
  backup2::Expect::Result* operator()(ResHandle socket);

  const backup2::BackupToken& token() const { return token_; }
  /// Sends a line to the server and returns the value of its answer. Throws CommandError when it refuses.
  std::string DoCommand(const std::string& line);
  /// Lets the server delete old backups, because the storage is full. Throws CommandError when none may go.
  void MakeRoom();

 private:
  /// A backup of which some files have come.
  struct Backup {
    std::unique_ptr<Upload> upload;  // the last one
    StringSet pieces;                // all names
  };

  std::string Serve(std::string request);
  std::string Store(std::string path, bool last);
  void CheckComplete(const std::string& info_file, const StringSet& pieces);
  /// Sends a line whose answer tells how many backups of a user the server leaves.
  void Report(const std::string& line);

  backup2::BackupToken token_;
  backup2::StoragePtr storage_;  // of the main thread; each upload has its own
  axo_thread::SafeLock& lock_;
  long keep_ = 0;
  std::map<std::string, Backup> backups_;
};

}  // namespace backup2_copy
