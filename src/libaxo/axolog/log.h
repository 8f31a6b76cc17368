#pragma once
// The inside of the log: what its sources share.
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>

#include <atomic>
#include <climits>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace axo_log {

/// Lines of at most this level are wanted, in threads for which the condition holds.
struct Rule {
  int level;
  std::function<bool()> condition;  // none: always
};
using Rules = std::vector<Rule>;

/// A facility. What is asked for each possible line stands in one word: at most `lower` is wanted whatever the
/// conditions say, more than `upper` never.
struct Module::Info {
  Info(const std::string& facility, const std::string& owner) : name(facility), binary(owner) {}

  const std::string name;
  const std::string binary;
  Rules exact;    // of lines that name this program
  Rules general;  // of the others

  bool Wanted(Level level) const;
  /// Puts the rules that hold for this facility into force.
  void Decide(const Info& all);

 private:
  static std::uint64_t Range(int lower, int upper) {
    return static_cast<std::uint32_t>(lower) | std::uint64_t{static_cast<std::uint32_t>(upper)} << 32;
  }

  std::atomic<std::uint64_t> range_ = Range(INT_MIN, INT_MIN);
  mutable std::mutex mutex_;  // held only to copy the pointer
  std::shared_ptr<const Rules> rules_;
};

/// Where the lines go.
class Storage {
 public:
  virtual ~Storage() = default;
  virtual const char* name() const = 0;
  virtual bool Good() const = 0;
  virtual void Write(std::string_view line) = 0;
  virtual void SetLimit(std::uint64_t) {}
};

/// "file", "thread" or "console". Throws std::runtime_error for another word.
std::unique_ptr<Storage> MakeStorage(const std::string& type, const std::string& log);

/// What the rule files say to one program.
struct Config {
  struct Line {
    bool exact;            // names this program
    std::string facility;  // empty: all
    int level;
    std::string condition;
  };
  std::vector<Line> rules;  // as they are to be consulted
  StringMap options;
};

/// Throws when the folder of rule files can't be read.
Config ReadConfig(const std::string& log);

/// Builds the condition of a rule. Throws std::runtime_error.
std::function<bool()> ParseCondition(const std::string& text);

}  // namespace axo_log
