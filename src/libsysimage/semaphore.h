#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <semaphore.h>

#include <cstdint>
#include <string>

/// Limits how many threads of the process use something at once:
///
///   static Thread::Semaphore slots(3);
///   Thread::SemaphoreLock slot(slots);
namespace Thread {

/// An error "semaphore_err" of the last system call. Waiting fails too when a signal interrupts it.
class SemaphoreError : public axo_err::Error {
 public:
  explicit SemaphoreError(const std::string& operation);
};

/// Throws for the result -1.
void AssertSema(int result, const std::string& operation);

class Semaphore {
 public:
  explicit Semaphore(std::uint32_t slots);
  ~Semaphore() { sem_destroy(&semaphore_); }
  Semaphore(const Semaphore&) = delete;
  Semaphore& operator=(const Semaphore&) = delete;

  /// Takes a slot, when there is one.
  static void Wait(Semaphore& semaphore);
  static void Post(Semaphore& semaphore);
  /// How many are free.
  static int Value(Semaphore& semaphore);
  // Whether they took one.
  static bool TryWait(Semaphore& semaphore);
  static bool TimedWait(Semaphore& semaphore, const axo_date::DateTime& deadline);
  std::uint32_t InitValue() const { return slots_; }

 private:
  sem_t semaphore_;
  const std::uint32_t slots_;
};

/// Has a slot for as long as it lives.
class SemaphoreLock {
 public:
  explicit SemaphoreLock(Semaphore& semaphore);
  ~SemaphoreLock() noexcept(false);
  SemaphoreLock(const SemaphoreLock&) = delete;
  SemaphoreLock& operator=(const SemaphoreLock&) = delete;

 private:
  Semaphore& semaphore_;
};

}  // namespace Thread
