/*
 * Wraps POSIX threads, mutexes, conditions and read-write locks in objects that release what they
 * hold. A Handle passes its body to Run in the new thread and must be joined before it lets go.
 * The locks with an owner store the holder's thread ID, so that a nested section in the same
 * thread finds itself there and does nothing. The locks by name keep the names in use in a
 * container, guarded by one mutex and one condition for all names.
 */
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_state.h>
#include <signal.h>
#include <time.h>

#include <algorithm>
#include <cerrno>

namespace axo_thread {
namespace {

axo_log::Module logger("libaxo", "core");

// What every new thread starts with: no signal blocked, whatever its maker blocks.
const pthread_attr_t* Attributes() {
  // Built once, at the first call, and kept for the life of the process, so the pointer stays
  // good. Without this mask a thread would inherit that of its maker.
  static const pthread_attr_t attributes = [] {
    pthread_attr_t attr;
    sigset_t none;
    sigemptyset(&none);
    pthread_attr_init(&attr);
    pthread_attr_setsigmask_np(&attr, &none);
    return attr;
  }();
  return &attributes;
}

void* Run(void* argument) {
  const std::unique_ptr<Handle::BaseImpl> body(static_cast<Handle::BaseImpl*>(argument));
  try {
    body->run();
  } catch (...) {  // threads report their failures themselves; what is left ends the thread, never the process
  }
  return nullptr;
}

/// By the clock that nobody sets.
timespec After(std::uint64_t seconds) {
  constexpr std::uint64_t Years = 1'000'000'000;  // keeps the sum in range
  timespec at{};
  clock_gettime(CLOCK_MONOTONIC, &at);
  // The largest 64-bit count would overflow the sum; the cap makes it a wait of some 31 years.
  at.tv_sec += static_cast<time_t>(std::min(seconds, Years));
  return at;
}

}  // namespace

Fail::Fail(const std::string& step) : Error("thread", step) {
  set_report();
}

// --- Handle ---

struct Handle::Data {
  explicit Data(pthread_t started) : thread(started) {}
  // Whoever lets go of a running thread has lost control of it: this ends the process.
  ~Data() { axo_err::Assert(!joinable, "Thread still joinable"); }

  const pthread_t thread;
  bool joinable = true;
};

void Handle::Start(BaseImpl* body) {
  // Owns the body until the thread exists: if pthread_create fails, the throw deletes it and data_
  // is untouched. After a success Run deletes it, so owner has to let go.
  std::unique_ptr<BaseImpl> owner(body);
  pthread_t thread{};
  if (pthread_create(&thread, Attributes(), Run, body) != 0) throw Fail("create");
  (void)owner.release();
  // This drops the previous Data, whose destructor asserts that its thread has been joined.
  data_ = std::make_shared<Data>(thread);
}

void Handle::join() {
  axo_err::Assert(data_, "There is no thread associated with this handle");
  axo_err::Assert(data_->joinable, "This thread is not joinable");
  if (const int error = pthread_join(data_->thread, nullptr)) {
    axo_err::Fault("Join failed. Result:" + str::Str(error));
  }
  data_->joinable = false;
}

// Stays true for a thread that has finished but has not been joined yet.
bool Handle::joinable() const {
  return data_ && data_->joinable;
}

Id Handle::get_id() const {
  axo_err::Assert(data_, "There is no thread associated with this handle");
  return static_cast<Id>(data_->thread);
}

bool Handle::operator==(Id id) const {
  // An empty handle equals no ID; asking data_ first keeps get_id() from asserting.
  return data_ && IsSame(get_id(), id);
}

// --- Mutex, Condition, Key ---

Mutex::Mutex() {
  if (pthread_mutex_init(&mutex_, nullptr) != 0) throw Fail("mutex_init");
}

Mutex::~Mutex() {
  pthread_mutex_destroy(&mutex_);
}

void Mutex::Lock() {
  pthread_mutex_lock(&mutex_);
}

void Mutex::Unlock() {
  pthread_mutex_unlock(&mutex_);
}

bool Mutex::TryLock() {
  return pthread_mutex_trylock(&mutex_) == 0;
}

Condition::Condition() {
  if (pthread_cond_init(&condition_, nullptr) != 0) throw Fail("condition_init");
}

Condition::~Condition() {
  pthread_cond_destroy(&condition_);
}

void Condition::Wait(Mutex& mutex) {
  pthread_cond_wait(&condition_, &mutex.mutex_);
}

bool Condition::WaitUntil(Mutex& mutex, std::uint64_t seconds) {
  // The time counts from this call, so a caller that waits again after an early wake-up gets the
  // full number of seconds anew.
  const timespec end = After(seconds);
  return pthread_cond_clockwait(&condition_, &mutex.mutex_, CLOCK_MONOTONIC, &end) == 0;
}

void Condition::Wait(SafeSection& section) {
  // A nested section has no lock_ and fails here: only the section that took the mutex may give it
  // away.
  axo_err::Assert(section.lock_, "Bad safe section");
  section.lock_->owner_.store(None, std::memory_order_relaxed);  // waiting gives the mutex away
  Wait(section.lock_->mutex_);
  // The mutex is held again. Without the ID a nested section in this thread would not see itself
  // as owner and would block on its own mutex.
  section.lock_->owner_.store(Current(), std::memory_order_relaxed);
}

bool Condition::WaitUntil(SafeSection& section, std::uint64_t seconds) {
  axo_err::Assert(section.lock_, "Bad safe section");
  section.lock_->owner_.store(None, std::memory_order_relaxed);
  const bool notified = WaitUntil(section.lock_->mutex_, seconds);
  // Also after a timeout, since the wait takes the mutex back in either case.
  section.lock_->owner_.store(Current(), std::memory_order_relaxed);
  return notified;
}

void Condition::NotifyOne() {
  pthread_cond_signal(&condition_);
}

void Condition::NotifyAll() {
  pthread_cond_broadcast(&condition_);
}

// A failure is not thrown but remembered in made_: Get() then answers null and Set() does nothing.
Key::Key(void (*destructor)(void*)) : made_(pthread_key_create(&key_, destructor) == 0) {}

Key::~Key() {
  if (made_) pthread_key_delete(key_);
}

void* Key::Get() const {
  return made_ ? pthread_getspecific(key_) : nullptr;
}

void Key::Set(void* value) {
  if (made_) pthread_setspecific(key_, value);
}

// --- RwLock ---

LockRead::LockRead(RwLock& lock) : lock_(lock.IsWriter() ? nullptr : &lock) {
  // Null in a thread that is writing: it has the lock already, and asking for it again could not
  // succeed. The destructor then leaves the release to the outer lock.
  if (lock_) pthread_rwlock_rdlock(&lock_->lock_);
}

LockRead::~LockRead() {
  if (lock_) pthread_rwlock_unlock(&lock_->lock_);
}

LockWrite::LockWrite(RwLock& lock) : lock_(lock.IsWriter() ? nullptr : &lock) {
  if (!lock_) return;
  pthread_rwlock_wrlock(&lock_->lock_);
  // Relaxed order is enough: a thread compares writer_ only with its own ID, which no other thread
  // stores.
  lock_->writer_.store(Current(), std::memory_order_relaxed);
}

LockWrite::~LockWrite() {
  if (!lock_) return;
  // Before the unlock, because afterwards the next writer may have stored its ID, and this would
  // wipe it out.
  lock_->writer_.store(None, std::memory_order_relaxed);
  pthread_rwlock_unlock(&lock_->lock_);
}

TryLockWrite::TryLockWrite(RwLock& lock)
    : lock_(!lock.IsWriter() && pthread_rwlock_trywrlock(&lock.lock_) == 0 ? &lock : nullptr) {
  if (lock_) lock_->writer_.store(Current(), std::memory_order_relaxed);
}

TryLockWrite::~TryLockWrite() {
  if (!lock_) return;
  lock_->writer_.store(None, std::memory_order_relaxed);
  pthread_rwlock_unlock(&lock_->lock_);
}

LockReadWrite::LockReadWrite(RwLock& lock, bool write) {
  if (write) {
    write_ = std::make_unique<LockWrite>(lock);
  } else {
    read_ = std::make_unique<LockRead>(lock);
  }
}

// --- Locks by name ---

void MultiMutex::Lock(const std::string& name) {
  // The mutex guards only the set and is not kept while the name is held. insert reports true when
  // the name was free, and that takes it.
  mutex_.Lock();
  while (!locked_.insert(name).second) released_.Wait(mutex_);
  mutex_.Unlock();
}

bool MultiMutex::TryLock(const std::string& name) {
  mutex_.Lock();
  const bool taken = locked_.insert(name).second;
  mutex_.Unlock();
  return taken;
}

void MultiMutex::Unlock(const std::string& name) {
  mutex_.Lock();
  locked_.erase(name);
  // Waiters for all names share one condition. Waking just one might pick a thread that wants
  // another name, and the right one would sleep on.
  released_.NotifyAll();
  mutex_.Unlock();
}

MultiSafeSection::MultiSafeSection(MultiSafeLock& lock, const std::string& name) : name_(name) {
  const Id self = Current();
  lock.mutex_.Lock();
  auto place = lock.owners_.emplace(name_, self);
  // emplace has left an existing entry as it was, so its ID tells who holds the name.
  const bool nested = !place.second && IsSame(place.first->second, self);
  while (!place.second && !nested) {
    lock.released_.Wait(lock.mutex_);
    // The old entry may have been erased during the wait, so its iterator is replaced and not
    // looked at again.
    place = lock.owners_.emplace(name_, self);
  }
  lock.mutex_.Unlock();
  const NoFail whole;
  if (nested) {
    AXO_LOG(logger, EXTINFO, "MultiSafeSection '%s' with same thread id %lld", name_.c_str(),
            static_cast<long long>(self));
    return;
  }
  // Set only when this section made the entry; for a nested one it stays null, and the destructor
  // leaves the name to the outer section.
  lock_ = &lock;
  AXO_DEBUG(logger, "Thread %lld got lock '%s'", static_cast<long long>(self), name_.c_str());
}

MultiSafeSection::~MultiSafeSection() {
  if (!lock_) return;
  const NoFail whole;
  AXO_DEBUG(logger, "Release lock '%s'", name_.c_str());
  lock_->mutex_.Lock();
  lock_->owners_.erase(name_);
  lock_->released_.NotifyAll();
  lock_->mutex_.Unlock();
}

void Init(void (*function)()) {
  static SafeLock& lock = *new SafeLock;  // never freed: libraries may be set up until the very end
  // The function may call Init again in the same thread: the inner section finds its owner and
  // does not block.
  const SafeSection section(lock);
  function();
}

}  // namespace axo_thread
