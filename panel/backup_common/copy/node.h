#pragma once
#include <backup_common/kit/expect.h>
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>
#include <storage/storage.h>

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <string>

#include "connections.h"
#include "upload.h"

namespace backup2_copy {

/// The client: it serves the short-lived calls, each in a thread, and uploads in others. The files of one backup are
/// uploaded in order, those of several side by side: nobody waits for another's storage or server.
class NodeSide {
 public:
  /// Reads the token from standard input. The lock guards the pipes to the server, and outlives this object.
  explicit NodeSide(axo_thread::SafeLock& lock);
  /// Waits for all calls and uploads.
  ~NodeSide();
  NodeSide(const NodeSide&) = delete;
  NodeSide& operator=(const NodeSide&) = delete;

  /// Serves a call that waits at the socket.
  backup2::Expect::Result* operator()(ResHandle socket);

  const backup2::BackupToken& token() const { return token_; }
  Connections& connections() { return connections_; }
  /// Sends a line to the server and returns the value of its answer. Throws CommandError when it refuses.
  std::string DoCommand(const std::string& line);
  /// Lets the server delete old backups, because the storage is full. Throws CommandError when none may go.
  void MakeRoom();

 private:
  struct Call {
    std::atomic<bool> done = false;
    axo_thread::Handle thread;
  };
  /// A backup of which some files have come.
  struct Backup {
    std::unique_ptr<Upload> upload;  // the last one
    StringSet pieces;                // all names
    std::int64_t reserved = 0;       // at the server, until the backup is complete or has failed
  };

  void Answer(const ResHandle& connection);
  std::string Serve(std::string request);
  std::string Store(std::string path, bool last);
  void Add(Backup& backup, const Upload::File& file, std::int64_t size, bool last);
  void CheckComplete(const std::string& info_file, const StringSet& pieces);
  Backup& Find(const std::string& key);
  /// What comes later under that key is another backup.
  void Forget(const std::string& key);
  /// Sends a line whose answer tells how many backups of a user the server leaves.
  void Report(const std::string& line);

  const backup2::BackupToken token_;
  Connections connections_{token_};
  axo_thread::SafeLock& lock_;
  long keep_ = 0;
  std::list<Call> calls_;  // of the main thread

  axo_thread::MultiSafeLock turns_;  // each backup is worked on by one call at a time
  axo_thread::SafeLock backups_lock_;
  std::map<std::string, Backup> backups_;
};

}  // namespace backup2_copy
