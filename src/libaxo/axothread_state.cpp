#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_state.h>
#include <time.h>

#include <atomic>
#include <exception>
#include <map>
#include <memory>

namespace axo_thread {
namespace {

axo_log::Module logger("libaxo", "core");

std::int64_t Now() {
  timespec now{};
  clock_gettime(CLOCK_REALTIME_COARSE, &now);  // a step counts milliseconds; this clock costs next to nothing
  return now.tv_sec * std::int64_t{1'000'000'000} + now.tv_nsec;
}

axo_date::AccurateDateTime Local(std::int64_t at) {
  return timeval{static_cast<time_t>(at / 1'000'000'000), static_cast<suseconds_t>(at % 1'000'000'000 / 1000)};
}

// What the table knows of a thread. The thread itself writes it, all but `failed`; others read.
//
// SetStateC runs at every step of every thread, so it takes no lock: the word and its time are stored between two
// changes of `turn`, and a reader that sees it odd or changed reads again.
struct Record {
  const std::int64_t started = Now();
  std::atomic<unsigned> turn{0};
  std::atomic<const char*> word{""};
  std::atomic<std::int64_t> changed{started};
  std::atomic<bool> failed{false};
  std::atomic<bool> may_fail{true};
  // Under the lock of the table:
  std::string text;  // what `word` points to unless it is a constant
  StringMap info;

  void Set(const char* next) {
    const unsigned before = turn.load(std::memory_order_relaxed);
    turn.store(before + 1, std::memory_order_relaxed);
    word.store(next, std::memory_order_release);
    changed.store(Now(), std::memory_order_release);
    turn.store(before + 2, std::memory_order_release);
  }
  void Get(std::string& current, std::int64_t& since) const {
    for (unsigned before = 1, after = 0; before != after || before % 2;) {
      before = turn.load(std::memory_order_acquire);
      current = word.load(std::memory_order_acquire);
      since = changed.load(std::memory_order_acquire);
      after = turn.load(std::memory_order_relaxed);
    }
  }
};

struct Table {
  SafeLock lock;
  std::map<std::string, std::unique_ptr<Record>> threads;
  Key ending{Leave};

  static void Leave(void* record);
};

// Never freed: threads may outlive the end of main().
Table& States() {
  static Table& table = *new Table;
  return table;
}

// The launcher loads our libraries, which makes a plain thread_local a function call.
[[gnu::tls_model("initial-exec")]] thread_local constinit Record* self = nullptr;

void Table::Leave(void* record) {
  self = nullptr;
  Table& table = States();
  const SafeSection section(table.lock);
  std::erase_if(table.threads, [record](const auto& entry) { return entry.second.get() == record; });
}

void SetText(const std::string& word) {
  const SafeSection section(States().lock);
  self->text = word;
  self->Set(self->text.c_str());
}

// The abort point of every step.
void StopIfAsked() {
  // Nothing may be thrown while an exception is on its way.
  if (self->failed.load(std::memory_order_relaxed) && self->may_fail.load(std::memory_order_relaxed) &&
      std::uncaught_exceptions() == 0) {
    throw Aborted();
  }
}

}  // namespace

axo_date::AccurateDateTime State::Started() const {
  return Local(started_);
}

axo_date::AccurateDateTime State::Changed() const {
  return Local(changed_);
}

std::string State::GetInfo(const std::string& name) const {
  const auto item = info_.find(name);
  return item == info_.end() ? std::string() : item->second;
}

void State::SetInfo(const std::string& name, const std::string& value) {
  info_[name] = value;
  axo_thread::SetInfo(name, value);
}

void InitState(const std::string& id, const std::string& word) {
  if (self) {
    SetText(word);
    self->may_fail = true;
    return;
  }
  AXO_LOG(logger, TRACE, "%s id = '%s'", __func__, id.c_str());
  auto record = std::make_unique<Record>();
  Record* const mine = record.get();
  {
    const SafeSection section(States().lock);
    if (States().threads.try_emplace(id, std::move(record)).second) {
      self = mine;
      States().ending.Set(mine);
      SetText(word);
      return;
    }
  }
  AXO_LOG(logger, WARNING, "Duplicate thread id '%s'", id.c_str());
}

void SetStateC(const char* word) {
  if (!self) return;
  StopIfAsked();
  self->Set(word);
}

void SetStateS(const std::string& word) {
  if (!self) return;
  StopIfAsked();
  SetText(word);
}

void SetFailState(const std::string& word) {
  SetNoFail();
  SetStateS(word);
}

void SetNoFail() {
  if (self) self->may_fail.store(false, std::memory_order_relaxed);
}

NoFail::NoFail() : before_(self && self->may_fail.load(std::memory_order_relaxed)) {
  SetNoFail();
}

NoFail::~NoFail() {
  if (before_ && self) self->may_fail.store(true, std::memory_order_relaxed);
}

void FailIt(const std::string& id) {
  const SafeSection section(States().lock);
  const auto thread = States().threads.find(id);
  if (thread != States().threads.end()) thread->second->failed = true;
}

void FailSelf() noexcept {
  if (self) self->failed.store(true, std::memory_order_relaxed);
}

State GetState(const std::string& id) {
  AXO_LOG(logger, TRACE, "%s id = '%s'", __func__, id.c_str());
  State state;
  const SafeSection section(States().lock);
  const auto thread = States().threads.find(id);
  if (thread == States().threads.end()) {
    state.word_ = "finished";
    state.started_ = state.changed_ = Now();
    return state;
  }
  const Record& record = *thread->second;
  record.Get(state.word_, state.changed_);
  state.started_ = record.started;
  state.failed_ = record.failed;
  state.may_fail_ = record.may_fail;
  state.info_ = record.info;
  return state;
}

std::string GetInfo(const std::string& name) {
  if (!self) return {};
  const auto item = self->info.find(name);  // only this thread changes it
  return item == self->info.end() ? std::string() : item->second;
}

void SetInfo(const std::string& name, const std::string& value) {
  if (!self) return;
  const SafeSection section(States().lock);
  self->info[name] = value;
}

}  // namespace axo_thread
