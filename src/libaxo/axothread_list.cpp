#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axothread_list.h>
#include <libaxo/axothread_state.h>

#include <chrono>

namespace axo_thread {
namespace {

axo_log::Module logger("libaxo", "core");

}  // namespace

List::List(int timeout, int pollMilliseconds) : timeout_(timeout), poll_(pollMilliseconds) {}

List::~List() {
  const NoFail whole;
  WaitAll();
}

// The caller holds the lock, so the new thread can't report its end before it stands in the list.
void List::Launch(const std::string& id, Handle::BaseImpl* body) {
  std::unique_ptr<Handle::BaseImpl> owner(body);
  auto& handle = threads_[id];
  try {
    handle = std::make_unique<Handle>();
    handle->Start(owner.release());
  } catch (...) {
    threads_.erase(id);
    throw;
  }
  ++running_;
}

std::string List::GetThreadId(std::string id) {
  CollectFinished();
  if (threads_.contains(id)) throw axo_err::Exists("thread", id);
  AXO_LOG(logger, EXTINFO, "Start thread %s", id.c_str());
  while (id.empty() || threads_.contains(id)) id = str::hex::Encode(str::Random(8));
  return id;
}

void List::CollectFinished() {
  for (const std::string& id : finished_) {
    const auto thread = threads_.find(id);
    thread->second->join();
    threads_.erase(thread);
    --running_;
  }
  finished_.clear();
}

int List::Size() {
  const SafeSection section(lock_);
  CollectFinished();
  return static_cast<int>(threads_.size());
}

void List::GetList(std::vector<std::string>& ids) {
  const SafeSection section(lock_);
  CollectFinished();
  ids.clear();
  for (const auto& [id, handle] : threads_) ids.push_back(id);
}

void List::Wait(const std::string& id, int timeout) {
  WaitFor(&id, timeout);
}

void List::WaitAll(int timeout) {
  WaitFor(nullptr, timeout);
}

// Waits for one thread, or for all.
void List::WaitFor(const std::string* id, int timeout) {
  if (timeout == -1) timeout = timeout_;
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + std::chrono::seconds(timeout);
  bool patient = timeout > 0;
  while (running_ > 0) {
    if (patient && Clock::now() > end) {
      patient = false;
      const SafeSection section(lock_);
      for (const auto& [name, handle] : threads_) {
        if (id && name != *id) continue;
        AXO_LOG(logger, WARNING, "Trying to terminate thread '%s'", name.c_str());
        FailIt(name);
      }
    }
    axo_proc::Sleep(poll_);
    UpdateStatus();
    const SafeSection section(lock_);
    CollectFinished();
    if (id && !threads_.contains(*id)) return;
  }
}

List::BaseImpl::BaseImpl(List& list, const std::string& id, bool noThreadState)
    : list_(list), id_(id), no_thread_state_(noThreadState) {}

void List::BaseImpl::Begin() {
  if (!no_thread_state_) InitState(id_, "started");
}

void List::BaseImpl::Finish() {
  SetNoFail();
  const SafeSection section(list_.lock_);
  AXO_LOG(logger, EXTINFO, "Thread %s finished", id_.c_str());
  list_.finished_.push_back(id_);
}

}  // namespace axo_thread
