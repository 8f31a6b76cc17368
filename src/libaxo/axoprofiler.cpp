#include <libaxo/axoprofiler.h>

#include <libaxo/axobacktrace.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>

#include <atomic>
#include <cstdio>
#include <fstream>

namespace axo_profiler {

namespace {

constexpr std::int64_t kSecond = 1000000;
constexpr int kReportedFrames = 20;

axo_log::Module logger("profiler", "core");
std::atomic<std::int64_t> max_usage{0};

struct ThreadUsage {
  bool reporting = false;  // the report itself takes locks
  Usage usage;
  Task* current = nullptr;
};

ThreadUsage& OfThread() {
  static axo_thread::AutoKey<ThreadUsage> key;
  return key.Get();
}

std::int64_t Microseconds(const timeval& time) {
  return time.tv_sec * kSecond + time.tv_usec;
}

timeval FromMicroseconds(std::int64_t microseconds) {
  return {microseconds / kSecond, microseconds % kSecond};
}

void Add(timeval& to, const timeval& time) {
  to = FromMicroseconds(Microseconds(to) + Microseconds(time));
}

void ReportLongWait(const std::string& name, std::int64_t microseconds) {
  axo_backtrace::BtWalk walk;
  std::ofstream report("var/long_" + name + ".log", std::ios::app);
  const std::string head =
      axo_date::DateTime().AsDateTime() + " " + str::Str(double(microseconds) / double(kSecond), 4) + " ";
  for (int own = 0; own < 3; ++own) walk.Next();
  for (int frame = 0; frame < kReportedFrames && walk.Next(); ++frame) {
    char place[64];
    std::snprintf(place, sizeof place, "0x%llx) [*%p]", static_cast<unsigned long long>(walk.Offset()),
                  walk.FuncAddr());
    report << head + walk.FuncName() + " (" + walk.ModuleName() + " + " + place + "\n" << std::flush;
  }
  report << std::string(60, '=') + "\n" << std::flush;
}

}  // namespace

void Task::Suspend() {
  if (!timerisset(&since_)) return;
  timeval now;
  gettimeofday(&now, nullptr);
  RealSuspend(&now);
}

void Task::RealResume(const timeval* at) {
  if (timerisset(&since_)) return;
  if (at) {
    since_ = *at;
  } else {
    gettimeofday(&since_, nullptr);
  }
  if (!timerisset(&start_)) start_ = since_;
  ThreadUsage& thread = OfThread();
  if (thread.current == this) return;
  parent_ = thread.current;
  thread.current = this;
  if (parent_) parent_->RealSuspend(&since_);
}

void Task::RealSuspend(const timeval* at) {
  ThreadUsage& thread = OfThread();
  const std::int64_t stretch = Microseconds(*at) - Microseconds(since_);
  const std::int64_t limit = max_usage.load(std::memory_order_relaxed);
  if (limit && stretch > limit && !thread.reporting && (name_ == "flock" || name_ == "lock")) {
    thread.reporting = true;
    ReportLongWait(name_, stretch);
    thread.reporting = false;
  }
  used_ = FromMicroseconds(Microseconds(used_) + stretch);
  real_ = FromMicroseconds(Microseconds(*at) - Microseconds(start_));
  since_ = {};
  if (thread.current != this) return;
  thread.current = parent_;
  if (parent_) parent_->RealResume(at);
}

void SetMaxUsageTime(std::int64_t microseconds) {
  max_usage = microseconds;
}

Usage& GetUsageInfo() {
  return OfThread().usage;
}

std::string Str(const Usage& usage) {
  std::string line;
  for (const auto& [name, time] : usage) {
    str::inpl::Append(
        line, name + ":" + std::to_string(Microseconds(time.first)) + ":" + std::to_string(Microseconds(time.second)),
        "\t");
  }
  return line;
}

void ParseLine(const std::string& line, Usage& usage) {
  timeval sum{};
  for (std::string rest = line; !rest.empty();) {
    std::string item = str::GetWord(rest, '\t');
    UsageTime time;
    time.second = FromMicroseconds(str::Int64(str::RGetWord(item, ':')));
    time.first = FromMicroseconds(str::Int64(str::RGetWord(item, ':')));
    usage[item] = time;
    Add(sum, time.second);
  }
  const auto total = usage.find("total");
  const timeval first = total == usage.end() ? timeval{} : total->second.first;
  AXO_LOG(logger, EXTINFO, "sum = %d%06d total = %d%06d", int(sum.tv_sec), int(sum.tv_usec), int(first.tv_sec),
          int(first.tv_usec));
}

void AddUsageStat(Usage& to, const Usage& from) {
  for (const auto& [name, time] : from) {
    Add(to[name].first, time.first);
    Add(to[name].second, time.second);
  }
}

}  // namespace axo_profiler
