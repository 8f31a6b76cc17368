#pragma once
#include <libaxo/axothread.h>

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace axo_thread {

/// Worker threads with names. Each is registered under its name (see axothread_state.h) and collected by itself.
class List {
 public:
  /// A thread started under this name gets a name by chance and can't be asked to stop.
  static constexpr char NoInitState[] = "NoInitState";

  /// The time-out, in seconds, holds for waits that name none; after it threads are asked to stop. 0 means never.
  List(int timeout, int pollMilliseconds);
  /// Waits for all threads.
  virtual ~List();
  List(const List&) = delete;
  List& operator=(const List&) = delete;

  /// Runs body() in a new thread; an empty name is replaced by one made by chance. Throws axo_err::Exists when a thread
  /// of that name runs in this list.
  template <class T>
  void Start(const std::string& name, T body);

  /// How many threads run, and their names in order.
  int Size();
  void GetList(std::vector<std::string>& ids);

  /// Wait until one thread has ended, or all have. -1 stands for the list's own time-out.
  void Wait(const std::string& id, int timeout = -1);
  void WaitAll(int timeout = -1);

  /// Called again and again while waiting.
  virtual void UpdateStatus() {}

  /// Both expect the caller to hold the list's lock. The first checks the id of a new thread, or makes one.
  std::string GetThreadId(std::string id);
  void CollectFinished();

  class BaseImpl {
   public:
    BaseImpl(List& list, const std::string& id, bool noThreadState);

   protected:
    void Begin();
    void Finish();

   private:
    List& list_;
    std::string id_;
    bool no_thread_state_;
  };

  template <class T>
  class Impl : public Handle::BaseImpl, private List::BaseImpl {
   public:
    Impl(List& list, const std::string& id, bool noThreadState, T body)
        : List::BaseImpl(list, id, noThreadState), body_(std::move(body)) {}
    void run() override {
      Begin();
      try {
        body_();
      } catch (...) {  // a worker reports its own failures; what is left here ends the thread, never the process
      }
      Finish();
    }

   private:
    T body_;
  };

 private:
  void Launch(const std::string& id, Handle::BaseImpl* body);
  void WaitFor(const std::string* id, int timeout);

  const int timeout_;
  const int poll_;
  std::atomic<int> running_{0};
  SafeLock lock_;
  std::vector<std::string> finished_;
  std::map<std::string, std::unique_ptr<Handle>> threads_;
};

template <class T>
void List::Start(const std::string& name, T body) {
  SafeSection section(lock_);
  const bool silent = name == NoInitState;
  const std::string id = GetThreadId(silent ? std::string() : name);
  Launch(id, new Impl<T>(*this, id, silent, std::move(body)));
}

}  // namespace axo_thread
