#pragma once
#include <libaxo/axothread.h>

#include <ctime>
#include <map>
#include <string>
#include <utility>

namespace core {

/// What this process remembers for some minutes: values by name, each forgotten so many seconds after it was made.
template <class Value>
class Passing {
 public:
  explicit Passing(int seconds) : seconds_(seconds) {}

  /// Hands that value, a new one if there is none, to `use` and returns what that returns. Other threads wait
  /// meanwhile.
  template <class Use>
  auto With(const std::string& name, Use use) {
    axo_thread::SafeSection section(lock_);
    DropOld();
    return use(entries_.try_emplace(name, Value(), time(nullptr) + seconds_).first->second.value);
  }
  /// Forgets the value and returns it; a new one if there was none.
  Value Take(const std::string& name) {
    axo_thread::SafeSection section(lock_);
    DropOld();
    const auto entry = entries_.extract(name);
    return entry ? std::move(entry.mapped().value) : Value();
  }

 private:
  struct Entry {
    Entry(Value made, time_t end) : value(std::move(made)), until(end) {}
    Value value;
    time_t until;
  };
  void DropOld() {
    std::erase_if(entries_, [now = time(nullptr)](const auto& entry) { return entry.second.until < now; });
  }

  const int seconds_;
  axo_thread::SafeLock lock_;
  std::map<std::string, Entry> entries_;
};

}  // namespace core
