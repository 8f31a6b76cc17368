// A thread for each queue that is being worked off.
#include <libaxo/axofile.h>
#include <libaxo/axothread_list.h>
#include <libaxo/axothread_state.h>
#include <tvoapi/action.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/queue.h>
#include <tvocommonbase/periodic.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace datapass {
namespace {

using namespace std::chrono_literals;

class Workers {
 public:
  ~Workers() {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
    for (const auto& [queue, thread] : running_) axo_thread::FailIt(thread);
    stopped_.notify_all();
  }

  /// Does nothing while the queue has its worker.
  void Wake(const std::string& queue) {
    const std::lock_guard lock(mutex_);
    if (stopping_ || running_.contains(queue)) return;
    const std::string thread = "datapass" + str::Str(++started_);
    threads_.Start(thread, [this, queue] { Run(queue); });
    running_[queue] = thread;
  }

 private:
  /// False when the panel ends.
  bool Pause(std::chrono::milliseconds time) {
    std::unique_lock lock(mutex_);
    return !stopped_.wait_for(lock, time, [this] { return stopping_; });
  }

  void Work(const std::string& queue) {
    // What changes after the copy is copied again, so the end of a short one is not to be waited out.
    constexpr auto shortest = 100ms, longest = 1000ms;
    tvo_api::WaitInitComplete();
    for (auto pause = 0ms; Pause(pause);) {
      const Progress progress = IsServing() ? Advance(queue) : Progress::Wait;
      if (progress == Progress::Ended) return;
      pause = progress == Progress::GoOn ? 0ms : std::clamp(pause * 2, shortest, longest);
    }
  }

  // After a failure of the processor itself, a full disk for example, the next periodic run wakes the queue again.
  void Run(const std::string& queue) {
    try {
      Work(queue);
    } catch (const axo_thread::Aborted&) {
      // The next panel goes on.
    } catch (const std::exception& e) {
      const axo_thread::NoFail undisturbed;
      AXO_LOG(logger, ERROR, "Transfer %s rests: %s", queue.c_str(), e.what());
    } catch (const axo_err::AssertError& fault) {
      const axo_thread::NoFail undisturbed;
      AXO_LOG(logger, ERROR, "Transfer %s rests: %s", queue.c_str(), fault.desc().c_str());
    }
    const std::lock_guard lock(mutex_);
    running_.erase(queue);
  }

  std::mutex mutex_;
  std::condition_variable stopped_;
  bool stopping_ = false;
  long started_ = 0;
  StringMap running_;                // queues, and the names of their threads
  axo_thread::List threads_{0, 10};  // the last member: it waits for them
};

/// Wakes the queue "elid", or all.
class WakeAction : public tvo_api::ConstAction {
 public:
  WakeAction(const std::string& name, Workers* workers)
      : ConstAction(name, axo_access::AccessSuper), workers_(workers) {}

  void Execute(tvo_api::Session& ses) const override {
    for (const std::string& queue : ActiveQueues())
      if (ses.Param("elid").empty() || ses.Param("elid") == queue) workers_->Wake(queue);
    ses.Ok();
  }

 private:
  Workers* workers_;
};

}  // namespace

bool IsServing() {
  return axo_file::Exists("tmp/panvera.adm.sock");
}

void MakeWorkers() {
  const auto workers = std::make_shared<Workers>();
  tvo_api::_RegisterComponent(workers);
  new WakeAction("datapass.queue.push", workers.get());
  new WakeAction("datapass.periodic", workers.get());
  periodic::RegisterAction("datapass.periodic", "", "DatapassPeriod");
  for (const std::string& queue : ActiveQueues()) workers->Wake(queue);
}

}  // namespace datapass
