#pragma once
#include <libaxo/axoerr.h>
#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <type_traits>
#include <utility>

/// Threads and locks. Programming errors here are assertions.
namespace axo_thread {

using Id = std::uint64_t;
inline constexpr Id None = ~Id{0};  // no thread

inline Id Current() {
  return static_cast<Id>(pthread_self());
}
inline bool IsSame(Id a, Id b) {
  return a == b;
}

/// An error of type "thread".
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& step);
};

/// A started thread. It must have been joined when its last handle goes.
class Handle {
 public:
  /// What a thread runs.
  class BaseImpl {
   public:
    virtual ~BaseImpl() = default;
    virtual void run() = 0;
  };

  template <class T>
  class Impl : public BaseImpl {
   public:
    explicit Impl(T body) : body_(std::move(body)) {}
    void run() override { body_(); }

   private:
    T body_;
  };

  Handle() = default;
  template <class T>
  requires(!std::is_same_v<std::remove_cvref_t<T>, Handle> &&
           std::is_invocable_v<std::decay_t<T>&>) explicit Handle(T&& body) {
    Start(new Impl<std::decay_t<T>>(std::forward<T>(body)));
  }
  Handle(Handle&& other) noexcept = default;
  Handle& operator=(Handle&& other) noexcept = default;

  /// Takes the body and deletes it when it has run. An exception that leaves the body ends the thread quietly. The
  /// thread starts with no signal blocked. Throws Fail("create"); the handle then keeps what it held.
  void Start(BaseImpl* body);
  void join();
  bool joinable() const;
  Id get_id() const;
  bool operator==(Id id) const;
  void swap(Handle& other) noexcept { data_.swap(other.data_); }

 private:
  struct Data;
  std::shared_ptr<Data> data_;
};

/// Runs an object that outlives the thread: Handle(RunIt_t(queue)).
template <class T>
class RunIt_t {
 public:
  explicit RunIt_t(T& object) : object_(&object) {}
  void operator()() const { (*object_)(); }

 private:
  T* object_;
};

class Mutex {
 public:
  Mutex();
  ~Mutex();
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

  void Lock();
  void Unlock();
  bool TryLock();

 private:
  friend class Condition;
  pthread_mutex_t mutex_;
};

/// A lock that knows its owner. It is taken with a SafeSection.
class SafeLock {
 public:
  SafeLock() = default;
  SafeLock(const SafeLock&) = delete;
  SafeLock& operator=(const SafeLock&) = delete;

  bool IsOwner() const { return IsSame(owner_.load(std::memory_order_relaxed), Current()); }

 private:
  friend class SafeSection;
  friend class Condition;
  Mutex mutex_;
  std::atomic<Id> owner_{None};
};

/// Holds a SafeLock for a scope. In a thread that holds it already it does nothing.
class SafeSection {
 public:
  explicit SafeSection(SafeLock& lock) : lock_(lock.IsOwner() ? nullptr : &lock) {
    if (!lock_) return;
    lock_->mutex_.Lock();
    lock_->owner_.store(Current(), std::memory_order_relaxed);
  }
  ~SafeSection() {
    if (!lock_) return;
    lock_->owner_.store(None, std::memory_order_relaxed);
    lock_->mutex_.Unlock();
  }
  SafeSection(const SafeSection&) = delete;
  SafeSection& operator=(const SafeSection&) = delete;

 private:
  friend class Condition;
  SafeLock* lock_;
};

/// Waits may end without a notification: test what you wait for in a loop.
class Condition {
 public:
  Condition();
  ~Condition();
  Condition(const Condition&) = delete;
  Condition& operator=(const Condition&) = delete;

  void Wait(Mutex& mutex);
  /// False when the time ran out.
  bool WaitUntil(Mutex& mutex, std::uint64_t seconds);
  /// The section must be the one that took the lock.
  void Wait(SafeSection& section);
  bool WaitUntil(SafeSection& section, std::uint64_t seconds);
  void NotifyOne();
  void NotifyAll();

 private:
  pthread_cond_t condition_;
};

/// A slot with a value of its own in each thread. The destructor function gets the value of a thread that ends.
class Key {
 public:
  explicit Key(void (*destructor)(void*));
  ~Key();
  Key(const Key&) = delete;
  Key& operator=(const Key&) = delete;

  void* Get() const;
  void Set(void* value);

 private:
  pthread_key_t key_;
  bool made_;
};

/// A T of its own for each thread, made when the thread first asks and deleted when it ends.
template <class T, class KeyType = Key>
class AutoKey {
 public:
  AutoKey() : key_(func) {}

  T& Get() {
    auto value = static_cast<T*>(key_.Get());
    if (!value) key_.Set(value = new T());
    return *value;
  }
  T& operator*() { return Get(); }
  T* operator->() { return &Get(); }

  static void func(void* value) { delete static_cast<T*>(value); }

 private:
  KeyType key_;
};

/// Many readers or one writer. A thread that writes may read and write again; one that reads can't begin to write.
class RwLock {
 public:
  RwLock() = default;
  RwLock(const RwLock&) = delete;
  RwLock& operator=(const RwLock&) = delete;

 private:
  friend class LockRead;
  friend class LockWrite;
  friend class TryLockWrite;
  bool IsWriter() const { return IsSame(writer_.load(std::memory_order_relaxed), Current()); }

  pthread_rwlock_t lock_ = PTHREAD_RWLOCK_INITIALIZER;
  std::atomic<Id> writer_{None};
};

class LockRead {
 public:
  explicit LockRead(RwLock& lock);
  ~LockRead();
  LockRead(const LockRead&) = delete;
  LockRead& operator=(const LockRead&) = delete;

 private:
  RwLock* lock_;
};

class LockWrite {
 public:
  explicit LockWrite(RwLock& lock);
  ~LockWrite();
  LockWrite(const LockWrite&) = delete;
  LockWrite& operator=(const LockWrite&) = delete;

 private:
  RwLock* lock_;
};

/// Takes the lock only if it is free at once.
class TryLockWrite {
 public:
  explicit TryLockWrite(RwLock& lock);
  ~TryLockWrite();
  TryLockWrite(const TryLockWrite&) = delete;
  TryLockWrite& operator=(const TryLockWrite&) = delete;

  explicit operator bool() const { return lock_ != nullptr; }

 private:
  RwLock* lock_;
};

class LockReadWrite {
 public:
  LockReadWrite(RwLock& lock, bool write);

 private:
  std::unique_ptr<LockRead> read_;
  std::unique_ptr<LockWrite> write_;
};

/// A lock for each name. It has no owner: any thread may unlock a name.
class MultiMutex {
 public:
  void Lock(const std::string& name);
  bool TryLock(const std::string& name);
  void Unlock(const std::string& name);

 private:
  Mutex mutex_;
  Condition released_;
  std::set<std::string> locked_;
};

/// A lock for each name that knows its owner. It is taken with a MultiSafeSection.
class MultiSafeLock {
 private:
  friend class MultiSafeSection;
  Mutex mutex_;
  Condition released_;
  std::map<std::string, Id> owners_;
};

/// Holds one name for a scope. In a thread that holds it already it does nothing.
class MultiSafeSection {
 public:
  MultiSafeSection(MultiSafeLock& lock, const std::string& name);
  ~MultiSafeSection();
  MultiSafeSection(const MultiSafeSection&) = delete;
  MultiSafeSection& operator=(const MultiSafeSection&) = delete;

 private:
  MultiSafeLock* lock_ = nullptr;
  std::string name_;
};

/// Runs a function that sets up a library, one such function at a time in the whole process.
void Init(void (*function)());

}  // namespace axo_thread
