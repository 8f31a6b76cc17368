/*
 * Lends storage connections to callers in several threads. A semaphore limits how many steps run
 * at once, and a mutex guards the idle connections, but isn't held while a step runs.
 */
#include "connections.h"

namespace backup2_copy {
namespace {

constexpr std::ptrdiff_t Most = 3, NoLimit = 1000;

struct Place {
  explicit Place(std::counting_semaphore<>& places) : places(places) { places.acquire(); }
  ~Place() { places.release(); }
  std::counting_semaphore<>& places;
};

}  // namespace

Connections::Connections(const backup2::BackupToken& token)
    : token_(token), keeps_(!token.IsLocal() && token.Type() != "sftp"), places_(token.IsLocal() ? NoLimit : Most) {}

void Connections::Use(const std::function<void(backup2::Storage& storage)>& step) {
  // Declared before the connection, so released after it: whoever waits for the place finds the
  // connection idle again or already dropped.
  const Place place(places_);
  backup2::StoragePtr storage = TakeIdle();
  try {
    if (!storage) storage = backup2::GetStorage(token_);
    step(*storage);
  } catch (...) {
    while (TakeIdle()) continue;  // a server that has gone took them all with it
    throw;
  }
  if (!keeps_) return;
  const std::lock_guard section(lock_);
  idle_.push_back(storage);
}

backup2::StoragePtr Connections::TakeIdle() {
  const std::lock_guard section(lock_);
  if (idle_.empty()) return {};
  backup2::StoragePtr storage = idle_.back();
  idle_.pop_back();
  return storage;
}

}  // namespace backup2_copy
