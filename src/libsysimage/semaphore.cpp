#include <libaxo/axolog.h>
#include <libsysimage/semaphore.h>

#include <cerrno>
#include <cstring>

static axo_log::Module logger("utils", "core");

namespace Thread {

SemaphoreError::SemaphoreError(const std::string& operation) : Error("semaphore_err") {
  const int error = errno;
  add_param("func", operation);
  add_param("errno", error);
  add_param("errmsg", std::strerror(error));
}

void AssertSema(int result, const std::string& operation) {
  if (result == -1) throw SemaphoreError(operation);
}

Semaphore::Semaphore(std::uint32_t slots) : slots_(slots) {
  AssertSema(sem_init(&semaphore_, 0, slots), "init");
}

void Semaphore::Wait(Semaphore& semaphore) {
  AssertSema(sem_wait(&semaphore.semaphore_), "wait");
}

void Semaphore::Post(Semaphore& semaphore) {
  AssertSema(sem_post(&semaphore.semaphore_), "post");
}

int Semaphore::Value(Semaphore& semaphore) {
  int value = 0;
  AssertSema(sem_getvalue(&semaphore.semaphore_, &value), "get_value");
  return value;
}

bool Semaphore::TryWait(Semaphore& semaphore) {
  const int result = sem_trywait(&semaphore.semaphore_);
  if (result == -1 && errno == EAGAIN) return false;
  AssertSema(result, "trywait");
  return true;
}

bool Semaphore::TimedWait(Semaphore& semaphore, const axo_date::DateTime& deadline) {
  const timespec time{static_cast<long>(deadline), 0};
  const int result = sem_timedwait(&semaphore.semaphore_, &time);
  if (result == -1 && errno == ETIMEDOUT) return false;
  AssertSema(result, "timedwait");
  return true;
}

SemaphoreLock::SemaphoreLock(Semaphore& semaphore) : semaphore_(semaphore) {
  AXO_DEBUG(logger, "Begin to waitig free slots. (Init, Current): (%d, %d)", static_cast<int>(semaphore.InitValue()),
            Semaphore::Value(semaphore));
  Semaphore::Wait(semaphore);
  AXO_DEBUG(logger, "Slot locked");
}

SemaphoreLock::~SemaphoreLock() noexcept(false) {
  Semaphore::Post(semaphore_);
  AXO_DEBUG(logger, "Slot unlocked");
}

}  // namespace Thread
