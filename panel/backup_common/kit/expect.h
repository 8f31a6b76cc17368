#pragma once
#include <libaxo/reshandle.h>

#include <memory>
#include <utility>
#include <vector>

namespace backup2 {

/// Waits on several descriptors at once, in one thread, and calls the one who is responsible for each that is ready:
///
///   backup2::Expect expect;
///   expect.Add(socket, POLLIN, server, &Server::Accept);
///   expect.Run(-1);
class Expect {
 public:
  /// What a worker wants next. Anything else counts as erOk.
  struct Result;
  static Result* const erOk;
  static Result* const erClose;    // takes the worker away
  static Result* const erFinish;   // ends the loop after this pass
  static Result* const erSuspend;  // waits no more for this descriptor, until SetEvents

  class BaseWorker {
   public:
    BaseWorker(const ResHandle& handle, short events) : handle(handle), events(events) {}
    virtual ~BaseWorker() = default;
    virtual Result* Do(ResHandle handle) = 0;

    ResHandle handle;
    short events;  // of poll(2); 0 while it is suspended
  };

  template <class T>
  class Worker : public BaseWorker {
   public:
    using Member = Result* (T::*)(ResHandle);
    Worker(const ResHandle& handle, short events, std::shared_ptr<T> handler, Member member)
        : BaseWorker(handle, events), handler_(std::move(handler)), member_(member) {}
    Result* Do(ResHandle handle) override { return ((*handler_).*member_)(std::move(handle)); }

   private:
    std::shared_ptr<T> handler_;
    Member member_;
  };

  Expect() = default;
  /// Lets go of all descriptors before the first worker goes.
  ~Expect();
  Expect(const Expect&) = delete;
  Expect& operator=(const Expect&) = delete;

  /// A worker that is added while others are called has its turn in the next pass.
  template <class T>
  void Add(const ResHandle& handle, short events, const std::shared_ptr<T>& handler, Result* (T::*member)(ResHandle)) {
    workers_.push_back(std::make_shared<Worker<T>>(handle, events, handler, member));
  }
  template <auto Member, class T>
  void Add(const ResHandle& handle, short events, const std::shared_ptr<T>& handler) {
    Add(handle, events, handler, Member);
  }

  /// With -1 it goes on until a worker ends it, or until there is none to wait for; else it waits once, for so many
  /// milliseconds. What a worker throws passes through.
  void Run(int timeout);

  /// What to wait for on a descriptor from the next pass on.
  void SetEvents(int descriptor, short events);

 private:
  std::vector<std::shared_ptr<BaseWorker>> workers_;
};

}  // namespace backup2
