#pragma once
#include <storage/storage.h>

#include <functional>
#include <mutex>
#include <semaphore>
#include <vector>

namespace backup2_copy {

/// The connections to a storage, for whoever uploads. Many servers let no more than five or eight in from one address,
/// and some take two seconds for each log-in: so a few are shared, however many backups are made at once.
class Connections {
 public:
  explicit Connections(const backup2::BackupToken& token);

  /// Calls `step` with one of them, when one is free. What it throws ends the connection.
  void Use(const std::function<void(backup2::Storage& storage)>& step);

 private:
  backup2::StoragePtr TakeIdle();

  const backup2::BackupToken token_;
  const bool keeps_;  // the others make folders only once, and what they have made may have been deleted since
  std::counting_semaphore<> places_;
  std::mutex lock_;  // guards the idle ones
  std::vector<backup2::StoragePtr> idle_;
};

}  // namespace backup2_copy
