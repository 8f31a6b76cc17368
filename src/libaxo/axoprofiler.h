#pragma once
#include <sys/time.h>

#include <cstdint>
#include <map>
#include <string>

/// How long the steps of a thread take.
namespace axo_profiler {

/// Two durations: the real time since the start, and the time spent in the step itself, without the steps inside it.
struct UsageTime {
  timeval first{};
  timeval second{};
};
using Usage = std::map<std::string, UsageTime>;

/// A named step. Making one measures nothing, so that it can stand around every lock and wait; Resume and Suspend
/// measure. Of the steps of a thread only the innermost running one gathers time.
class Task {
 public:
  explicit Task(const char* name) : name_(name) {}
  ~Task() {
    if (timerisset(&since_)) Suspend();
  }
  Task(const Task&) = delete;
  Task& operator=(const Task&) = delete;

  /// Does nothing on a running task, as Suspend does nothing on a suspended one.
  void Resume() { RealResume(nullptr); }
  void Suspend();

  /// The same at a given moment; none means now.
  void RealResume(const timeval* at);
  void RealSuspend(const timeval* at);

  UsageTime Time() const { return {real_, used_}; }

 private:
  std::string name_;
  timeval since_{};  // not set while suspended
  timeval start_{};
  Task* parent_ = nullptr;
  timeval real_{};
  timeval used_{};
};

/// Steps named "lock" and "flock" that last longer than so many microseconds leave a report with the call stack in
/// var/long_NAME.log. 0, the initial value, means never.
void SetMaxUsageTime(std::int64_t microseconds);

/// Statistics as one line of text, and back. Reading replaces entries, adding sums them up.
std::string Str(const Usage& usage);
void ParseLine(const std::string& line, Usage& usage);
void AddUsageStat(Usage& to, const Usage& from);

// For modules outside: nothing in this repository calls these.

/// The calling thread's own statistics.
Usage& GetUsageInfo();

}  // namespace axo_profiler
