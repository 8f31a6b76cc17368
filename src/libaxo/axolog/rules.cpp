/*
 * Turns the rule files into a quick answer to whether a log line is wanted. ReadConfig feeds the
 * files to a Parser, which keeps what concerns one program, and ParseCondition builds a callable
 * from a condition's text. Decide merges a module's own rules with those for all facilities and
 * sums them up in range_. Wanted answers from that word where it can and walks the rules only for
 * levels between its two bounds.
 */
#include <libaxo/axolog/log.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <tuple>
#include <utility>

namespace fs = std::filesystem;

namespace axo_log {
namespace {

class Parser {
 public:
  explicit Parser(const std::string& log) : log_(log) {}

  void Read(const std::string& path) {
    std::ifstream file(path);
    // A last line that is not ended is still being written.
    for (std::string line; std::getline(file, line) && !file.eof();) Parse(str::Trim(str::CGetWord(line, '#')));
  }

  Config Done() {
    // Within a list the first rule that holds decides.
    std::stable_sort(config_.rules.begin(), config_.rules.end(), [](const Config::Line& a, const Config::Line& b) {
      return std::make_tuple(!a.exact, !a.condition.empty(), -a.level) <
             std::make_tuple(!b.exact, !b.condition.empty(), -b.level);
    });
    return std::move(config_);
  }

 private:
  void Parse(std::string line) {
    std::string word = str::GetWord(line);
    if (word == "SET") {
      ParseOption(str::GetWord(line, '='), line);
    } else if (!word.empty()) {
      // In "web.core 5 x=1" the program is web, the facility core, and "x=1" stays in line as the
      // condition.
      const std::string facility = str::RGetWord(word, '.');
      if (!word.empty() && word != "*" && word != log_) return;
      const long level = str::Int(str::GetWord(line));
      // The test for an empty word keeps a line without a program among the general ones even if
      // log_ is empty.
      config_.rules.push_back({word == log_ && !word.empty(), facility == "*" ? "" : facility,
                               static_cast<int>(std::clamp(level, -1L, long{DEBUG})), line});
    }
  }

  // A line that names this program holds, whatever stands elsewhere.
  void ParseOption(std::string key, const std::string& value) {
    const std::string option = str::RGetWord(key, '.');
    if ((!key.empty() && key != log_) || !open_.contains(option)) return;
    config_.options[option] = value;
    if (!key.empty()) open_.erase(option);
  }

  const std::string log_;
  // Also the list of known options: other names are ignored, and one that has been erased can't be
  // set again.
  StringSet open_{"max_log_size", "color", "storage"};
  Config config_;
};

using Condition = std::function<bool()>;

// Splits at the first sign, so "a=b=c" compares a with "b=c". The information is looked up at each
// call; "~" asks only that it contains the value.
Condition Comparison(const std::string& word, std::size_t sign) {
  const std::string name = word.substr(0, sign), value = word.substr(sign + 1);
  if (word[sign] == '=') return [=] { return axo_thread::GetInfo(name) == value; };
  return [=] { return axo_thread::GetInfo(name).find(value) != std::string::npos; };
}

// Joins the two newest operands.
void Reduce(std::vector<Condition>& operands, const std::string& op, const std::string& fault) {
  if (operands.size() < 2) throw std::runtime_error("bad " + fault);
  const Condition right = std::move(operands.back());
  operands.pop_back();
  const Condition left = std::move(operands.back());
  if (op == "and") {
    operands.back() = [=] { return left() && right(); };
  } else {
    operands.back() = [=] { return left() || right(); };
  }
}

}  // namespace

Config ReadConfig(const std::string& log) {
  std::vector<std::string> files;
  const fs::path folder = "etc/debug.conf.d";
  if (fs::exists(folder)) {
    for (const auto& entry : fs::directory_iterator(folder)) {
      if (entry.is_regular_file() && entry.path().native().ends_with(".conf")) files.push_back(entry.path());
    }
  }
  // Sorted because a directory is listed in no fixed order. The main file is added afterwards to
  // be read last: its general options replace the folder's, but of several lines that name the
  // program the first stands.
  std::sort(files.begin(), files.end());
  files.push_back("etc/debug.conf");
  Parser parser(log);
  for (const std::string& file : files) parser.Read(file);
  return parser.Done();
}

Condition ParseCondition(const std::string& text) {
  std::vector<Condition> operands;
  std::vector<std::string> operators;
  const auto reduceTop = [&](const std::string& fault) {
    Reduce(operands, operators.back(), fault);
    // Popped only now, because fault may refer to this very element.
    operators.pop_back();
  };
  // The added parentheses make the last ")" join whatever still waits. In "a=1 or b=2 and c=3" the
  // "and" is on top by then and is joined first, which gives a=1 or (b=2 and c=3).
  for (std::string rest = "( " + text + " )"; !rest.empty();) {
    const std::string word = str::GetWord(rest);
    if (const auto sign = word.find_first_of("=~"); sign != std::string::npos) {
      operands.push_back(Comparison(word, sign));
    } else if (word == "and" || word == "(") {
      operators.push_back(word);
    } else if (word == "or") {
      while (!operators.empty() && operators.back() == "and") reduceTop("and");
      operators.push_back(word);
    } else if (word == ")") {
      while (!operators.empty() && operators.back() != "(") reduceTop(operators.back());
      // In "a=1 )" the text's own parenthesis closes the added one, and the added ")" finds
      // nothing to close.
      if (operators.empty()) throw std::runtime_error("bad ')'");
      operators.pop_back();
    } else {
      throw std::runtime_error("bad op: " + word);
    }
  }
  // "a=1 b=2" leaves two operands and an unclosed "(" leaves an operator; both end here.
  if (!operators.empty() || operands.size() != 1) throw std::runtime_error("too many values");
  return operands.front();
}

bool Module::Info::Wanted(Level level) const {
  const std::uint64_t range = range_.load(std::memory_order_relaxed);
  if (level > static_cast<int>(range >> 32)) return false;
  if (level <= static_cast<int>(range)) return true;
  std::shared_ptr<const Rules> rules;
  {
    // The copied pointer keeps the list alive, so conditions run without the lock while Decide may
    // replace the list.
    const std::lock_guard guard(mutex_);
    rules = rules_;
  }
  for (const Rule& rule : *rules) {
    if (!rule.condition || rule.condition()) return level <= rule.level;
  }
  return false;
}

void Module::Info::Decide(const Info& all) {
  auto rules = std::make_shared<Rules>();
  for (const Rules* list : {&std::as_const(exact), &all.exact, &std::as_const(general), &all.general}) {
    for (const Rule& rule : *list) {
      // What follows a rule without a condition could never be reached, and would only widen the
      // range.
      if (rules->empty() || rules->back().condition) rules->push_back(rule);
    }
  }
  // Without a rule that always holds, nothing is wanted in the end.
  if (rules->empty() || rules->back().condition) rules->push_back({INT_MIN, {}});
  const auto [lower, upper] =
      std::minmax_element(rules->begin(), rules->end(), [](const Rule& a, const Rule& b) { return a.level < b.level; });
  // With 7 under a condition and then a plain 4, levels up to 4 pass and those above 7 fail at
  // once; only 5 to 7 need the list.
  const std::uint64_t range = Range(lower->level, upper->level);
  const std::lock_guard guard(mutex_);
  rules_ = std::move(rules);
  // Stored under the mutex: a reader that sees this range gets the lock later and so finds rules_
  // set. Before the first call the range lets no ordinary level through to the null pointer.
  range_.store(range, std::memory_order_relaxed);
}

}  // namespace axo_log
