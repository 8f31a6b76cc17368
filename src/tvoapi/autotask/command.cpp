#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/autotask/command.h>
#include <tvoapi/tvoapi.h>

#include <algorithm>

namespace tvo_api::task {
namespace {

const std::string Off = "###";

// What is understood here is what cron runs. A line that isn't has no job: no page shows it, and no backup holds it.

const str::Enum Specials("@hourly", "@daily", "@midnight", "@weekly", "@monthly", "@yearly", "@annually", "@reboot",
                         nullptr);

struct FieldKind {
  long low, high;
  StringVector names;  // from the lowest on
};
const FieldKind Kinds[] = {
    {0, 59, {}},
    {0, 23, {}},
    {1, 31, {}},
    {1, 12, {"jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"}},
    {0, 7, {"sun", "mon", "tue", "wed", "thu", "fri", "sat"}},
};

constexpr long None = -1;
const char Alphanumeric[] = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";

long Number(const std::string& text) {
  const bool digits = !text.empty() && text.find_first_not_of("0123456789") == std::string::npos;
  return digits ? str::Int(text) : None;
}

/// A number or a name of the field.
long Value(const std::string& text, const FieldKind& kind) {
  const auto name = std::ranges::find(kind.names, str::Lower(text));
  const long value = name == kind.names.end() ? Number(text) : kind.low + (name - kind.names.begin());
  return value >= kind.low && value <= kind.high ? value : None;
}

// "5", "*", "1-5", "mon-fri", the last three perhaps with "/2" behind them.
bool IsItem(std::string item, const FieldKind& kind) {
  const bool has_step = item.find('/') != std::string::npos;
  std::string range = str::GetWord(item, '/');
  if (has_step && Number(item) <= 0) return false;
  if (range == "*") return true;
  if (range.find('-') == std::string::npos) return !has_step && Value(range, kind) != None;
  const long first = Value(str::GetWord(range, '-'), kind);
  return first != None && first <= Value(range, kind);
}

// Without what cron passes over: all behind a whole item that is no comma, as in "5;" or "*x".
std::string Counted(const std::string& field) {
  size_t at = 0;
  const auto skip_word = [&] { at = std::min(field.find_first_not_of(Alphanumeric, at), field.size()); };
  const auto skip = [&](char c) { return field[at] == c && ++at; };
  do {
    if (!skip('*')) {
      skip_word();
      if (skip('-')) skip_word();
    }
    if (skip('/')) skip_word();
  } while (skip(','));
  return field.substr(0, at);
}

bool IsField(std::string text, const FieldKind& kind) {
  do {
    const bool last = text.find(',') == std::string::npos;
    if (!IsItem(str::GetWord(text, ','), kind)) return false;
    if (last) return true;
  } while (true);
}

// For cron a "%" ends the command, unless a backslash stands before it. In a command that means nothing. And two
// backslashes are one for cron: a customer's file "a\\;" would end the command in which the panel has escaped its name.

/// `length` tells how many backslashes a run of them becomes, and whether a "%" follows.
std::string WithRuns(const std::string& command, size_t (*length)(size_t run, bool percent)) {
  std::string copy;
  for (size_t at = 0; at < command.size(); ++at) {
    const size_t end = std::min(command.find_first_not_of('\\', at), command.size());
    copy.append(length(end - at, end < command.size() && command[end] == '%'), '\\');
    if (end < command.size()) copy += command[end];
    at = end;
  }
  return copy;
}

std::string FromCron(const std::string& command) {
  return WithRuns(command, [](size_t run, bool percent) { return percent ? run / 2 * 2 : run / 2 + run % 2; });
}

std::string InstallDir() {
  return axo_file::GetCurrentDir() + "/";
}

std::string WrapperPrefix() {
  return axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin", "cron-");
}

}  // namespace

std::string ForCron(const std::string& command) {
  return WithRuns(command, [](size_t run, bool percent) { return percent ? run | 1 : run / 2 * 4 + run % 2; });
}

bool CronCommand::ReadTime(std::string& line) {
  std::string word = str::GetWord(line);
  if (Specials.Has(word)) {
    special_ = word;
    return true;
  }
  special_.clear();
  for (size_t i = 0; i < std::size(Kinds); ++i) {
    if (i) word = str::GetWord(line);
    word = Counted(word);
    if (!IsField(word, Kinds[i])) return false;
    fields_[i] = word;
  }
  return true;
}

bool CronCommand::SetTime(std::string time) {
  const std::string wanted = Normalize(time) + " ";
  return ReadTime(time) && str::StartsWith(wanted, Time() + " ") && (special_.empty() || time.empty());
}

bool CronCommand::Next() {
  DropBegin();
  comment.clear();
  while (true) {
    std::string line = GetLine();
    if (Eof()) return false;
    const size_t mark = line.find_first_of(" \t=");
    if (mark == std::string::npos) continue;
    const bool timed = line.find_first_of("0123456789*") == 0;  // `5;="x" * * * * true` sets nothing
    if (line[mark] == '=' && !timed) continue;                  // a variable
    if (str::StartsWith(line, "## ")) {
      SetBegin();
      comment = line.substr(3);
      continue;
    }
    disabled = str::CGetWord(line) == Off;
    if (disabled) str::GetWord(line);
    was_off_ = disabled && str::CGetWord(line) == Off;
    if (was_off_) str::GetWord(line);
    written_ = line;
    line.erase(0, line.find_first_not_of(" \t"));
    if (ReadTime(line)) {
      command = FromCron(line);
      return true;
    }
    DropBegin();
    comment.clear();
  }
}

std::string CronCommand::Time() const {
  return special_.empty() ? str::Join(fields_, " ") : special_;
}

std::string CronCommand::Str() const {
  const std::string entry = as_written_ ? written_ : Time() + "\t" + ForCron(command);
  const std::string mark = disabled ? Off + " " : "";
  return (comment.empty() ? "" : "## " + comment + "\n") + mark + (was_off_ ? mark : "") + entry + "\n";
}

void CronCommand::SwitchWithAll(bool on) {
  if (on ? !disabled : was_off_) return;
  const bool was_off = !on && disabled;
  disabled = !on || was_off_;
  was_off_ = was_off;
  as_written_ = true;
  Save();
  as_written_ = false;
}

std::string Normalize(const std::string& command) {
  static const std::string Silence = ">/dev/null 2>&1";
  std::string result;
  for (const char c : command) {
    const bool blank = c == ' ' || c == '\t';
    if (!blank) {
      result += c;
    } else if (result.empty() || result.back() != ' ') {
      result += ' ';
    }
  }
  const auto trim = [&] { result.resize(result.find_last_not_of(' ') + 1); };
  trim();
  if (str::EndsWith(result, Silence)) {
    result.resize(result.size() - Silence.size());
    trim();
  }
  if (str::StartsWith(result, WrapperPrefix())) {
    str::GetWord(result);
    result = InstallDir() + result;
  }
  return result;
}

std::string WrapperPath() {
  return WrapperPrefix() + GetAxoName();
}

std::string Wrap(const std::string& command) {
  const std::string home = InstallDir();
  if (!str::StartsWith(command, home) || str::StartsWith(command, WrapperPrefix())) return command;
  if (!axo_file::Info(WrapperPath(), axo_file::IgnoreMissed).IsFile()) return command;
  return WrapperPath() + " " + command.substr(home.size());
}

}  // namespace tvo_api::task
