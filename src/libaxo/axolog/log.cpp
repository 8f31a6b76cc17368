/*
 * Keeps the one log of the process and decides which lines go into it. Each Module registers its
 * facility in Global; AXO_LOG asks Check, and Write then formats the line into the log's single
 * buffer and hands it to the storage, and to the thread's own log if that was started. Init and
 * Reload read the rules and options through Load, after which each facility decides anew what is
 * wanted. One lock guards the shared state, while thread logs belong to their threads.
 */
#include <libaxo/axolog/log.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <deque>

namespace axo_log {
namespace {

// Indexed by Level, so the order must follow the enum in axolog.h, from WATCH at 0 to DEBUG at 9.
constexpr struct {
  const char* word;
  const char* color;
} Levels[] = {{"WATCH", "\033[34m"},     {"NOTE", "\033[1;34m"}, {"FATAL", "\033[1;31m"},   {"ERROR", "\033[1;31m"},
              {"WARNING", "\033[1;35m"}, {"INFO", "\033[1;32m"}, {"EXTINFO", "\033[1;36m"}, {"EXT", "\033[36m"},
              {"TRACE", "\033[1m"},      {"DEBUG", "\033[1;33m"}};
constexpr char ColorEnd[] = "\033[0m";

// Also stands as text in SetOptions, as the usual max_log_size; change both together.
constexpr std::uint64_t DefaultLimit = 100'000'000;
constexpr long SmallestLimit = 102'400;

// The lines of one thread, in pieces.
struct ThreadLog {
  static constexpr std::size_t MaxSize = 4'194'304;
  // WriteLine adds five pieces for a line, so the newest four lines stay even if they are larger
  // than MaxSize.
  static constexpr std::size_t Kept = 20;  // pieces, however large

  void Add(std::string_view piece) {
    // Drops the oldest pieces, not whole lines, so the text may begin in the middle of a line.
    while (size + piece.size() > MaxSize && pieces.size() > Kept) {
      size -= pieces.front().size();
      pieces.pop_front();
    }
    pieces.emplace_back(piece);
    size += piece.size();
  }

  bool collecting = false;
  std::deque<std::string> pieces;
  std::size_t size = 0;
};

// Text that is formatted again and again into the same memory.
class Buffer {
 public:
  // Keeps the memory for the next line.
  void Clear() { length_ = 0; }
  void Add(std::string_view text) {
    Reserve(text.size());
    text.copy(data_.data() + length_, text.size());
    length_ += text.size();
  }
  void Format(const char* format, va_list args) {
    va_list again;
    // The first vsnprintf uses up args, so a second try needs its own copy.
    va_copy(again, args);
    const int size = std::vsnprintf(data_.data() + length_, data_.size() - length_, format, args);
    // A text that just fills the room is too long as well, for vsnprintf needs a place for the
    // zero: with 64 bytes and 60 in use, 4 characters don't fit, and Reserve doubles to 128.
    if (size >= 0 && length_ + size >= data_.size()) {
      Reserve(size);
      std::vsnprintf(data_.data() + length_, data_.size() - length_, format, again);
    }
    va_end(again);
    if (size < 0) throw axo_err::Error("system", "vsnprintf", format);
    // The zero is not counted, so the next text overwrites it.
    length_ += size;
  }
  // Whoever logs may pass on what a stranger has sent: it must not look like lines of their own.
  void KeepOnOneLine(std::size_t start) {
    // Takes unsigned char so that the bytes of UTF-8 text stay: 0xC3 is 195 here, but would be
    // negative, and so below a space, as a signed char.
    const auto is_control = [](unsigned char c) { return (c < ' ' && c != '\t') || c == 127; };
    std::replace_if(data_.begin() + start, data_.begin() + length_, is_control, ' ');
  }
  // The view holds only until the buffer is changed again.
  std::string_view From(std::size_t start) const { return {data_.data() + start, length_ - start}; }
  std::size_t Length() const { return length_; }

 private:
  // Makes room for so many more characters and a zero.
  void Reserve(std::size_t more) {
    std::size_t size = data_.size();
    while (size <= length_ + more) size *= 2;
    data_.resize(size);
  }

  // Must never be empty, as Reserve finds its size by doubling and zero would stay zero.
  std::vector<char> data_ = std::vector<char>(64);
  std::size_t length_ = 0;
};

// The open log of this process.
struct Log {
  std::string name;
  // Holds for all facilities when no rule covers every line.
  Level level;
  bool color = false;
  std::uint64_t limit = DefaultLimit;
  std::unique_ptr<Storage> storage;
  // Shared by all threads, so it may be used only under the lock.
  Buffer line;
  bool writing = false;
};

struct ThreadInfo {
  ThreadInfo();
  const int number;
  ThreadLog log;
};

struct Global {
  // Must let the thread that holds it in again: WriteLine holds it while AddHead calls Id, which
  // calls Has, and Close holds it while it writes its last line.
  axo_thread::SafeLock lock;  // for all below
  Module::Info all{"", "core"};
  std::map<std::string, std::unique_ptr<Module::Info>> facilities;
  std::map<std::string, Level> binaries;
  int threads = 0;
  axo_thread::AutoKey<ThreadInfo> thread;
  std::unique_ptr<Log> log;

  // Finds a facility or makes it. For a known one `binary` is ignored. Entries are never erased,
  // because each Module keeps a pointer to its own.
  Module::Info& Facility(const std::string& name, const std::string& binary) {
    auto& info = facilities[name];
    if (!info) {
      info = std::make_unique<Module::Info>(name, binary);
      // A facility that turns up after Init follows the rules already loaded.
      info->Decide(all);
    }
    return *info;
  }
};

// Never freed: static objects and threads log until the very end.
Global& The() {
  // Made at the first call, so that static loggers in other sources can register whatever the
  // order of initialisation.
  static Global& global = *new Global;
  return global;
}

ThreadInfo::ThreadInfo()
    : number([] {
        // Takes the lock itself, since StartThreadLog and Id reach the thread's data without it.
        // Numbers start at 1.
        const axo_thread::SafeSection section(The().lock);
        return ++The().threads;
      }()) {}

void AddHead(Buffer& line, const std::string& facility) {
  const time_t now = time(nullptr);
  char stamp[32];
  tm local{};
  // In English whatever the language: other programs read it.
  static constexpr char Months[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                       "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  localtime_r(&now, &local);
  // Gives, for example, "Jan  5 09:03:07 [", which is 17 characters, so the 32 bytes suffice.
  const int size = std::snprintf(stamp, sizeof stamp, "%s %2d %02d:%02d:%02d [", Months[local.tm_mon], local.tm_mday,
                                 local.tm_hour, local.tm_min, local.tm_sec);
  line.Add({stamp, static_cast<std::size_t>(size)});
  line.Add(Id());
  line.Add("] ");
  line.Add(facility);
  line.Add(" ");
}

void WriteLine(Log& log, const std::string& facility, Level level, const char* format, va_list args) {
  Buffer& line = log.line;
  const auto& [word, color] = Levels[level];
  line.Clear();
  AddHead(line, facility);
  // The marks head, message and end let the thread log below leave out the colours.
  const std::size_t head = line.Length();
  if (log.color) line.Add(color);
  line.Add(word);
  line.Add(" ");
  const std::size_t message = line.Length();
  line.Format(format, args);
  // Only the message is cleaned, and before ColorEnd is added: the colour codes begin with a
  // control character that would be replaced too.
  line.KeepOnOneLine(message);
  const std::size_t end = line.Length();
  if (log.color) line.Add(ColorEnd);
  line.Add("\n");
  log.storage->Write(line.From(0));

  ThreadLog& own = The().thread->log;
  if (!own.collecting) return;
  const std::string_view text = line.From(0);
  // These pieces are the same line without its colour codes.
  for (const std::string_view piece : {text.substr(0, head), std::string_view(word), std::string_view(" "),
                                       text.substr(message, end - message), std::string_view("\n")}) {
    own.Add(piece);
  }
}

void WriteLine(const std::string& facility, Level level, const char* format, va_list args) {
  const axo_thread::SafeSection section(The().lock);
  Log* log = The().log.get();
  // A line that comes up while one is written would overwrite it.
  if (!log || log->writing || !log->storage || !log->storage->Good()) return;
  // The level is used as an index into Levels.
  axo_err::Assert(level >= WATCH && level <= DEBUG, "Bad log level");
  // Clears the flag even if formatting throws; otherwise no line would be written any more.
  struct Writing {
    explicit Writing(bool& flag) : flag_(flag) { flag_ = true; }
    ~Writing() { flag_ = false; }
    bool& flag_;
  } writing(log->writing);
  WriteLine(*log, facility, level, format, args);
}

// For lines of the log itself, which has no Module. No rule is asked.
[[gnu::format(printf, 3, 4)]] void WriteLine(const char* facility, Level level, const char* format, ...) {
  va_list args;
  va_start(args, format);
  WriteLine(std::string(facility), level, format, args);
  va_end(args);
}

// --- Loading the rules ---

void SetRules(const Log& log, const Config& config, bool first) {
  Global& global = The();
  const auto clear = [](Module::Info& info) {
    info.exact.clear();
    info.general.clear();
  };
  // The rules are emptied but the facilities stay, as their Modules point to them.
  clear(global.all);
  for (const auto& [name, info] : global.facilities) clear(*info);
  bool covered = false;  // a rule holds for every line
  for (const Config::Line& line : config.rules) {
    // At the first load most Modules may be yet to come, so a rule creates its facility. Later,
    // rules for unknown facilities are skipped.
    if (!first && !line.facility.empty() && !global.facilities.contains(line.facility)) continue;
    Module::Info& info = line.facility.empty() ? global.all : global.Facility(line.facility, "core");
    Rule rule{line.level, {}};
    try {
      if (!line.condition.empty()) rule.condition = ParseCondition(line.condition);
    } catch (const std::exception& e) {
      // Names the rule as it was read, with "*" for one that holds for all facilities.
      throw std::runtime_error("'" + (line.facility.empty() ? "*" : line.facility) + " " + std::to_string(line.level) +
                               " " + line.condition + "': " + e.what());
    }
    (line.exact ? info.exact : info.general).push_back(std::move(rule));
    covered = covered || (line.facility.empty() && line.condition.empty());
  }
  // Without a rule that has neither facility nor condition, the level given to Init fills the gap.
  if (!covered) global.all.general.push_back({log.level, {}});
}

// Returns the sink that was replaced.
std::unique_ptr<Storage> SetOptions(Log& log, const StringMap& options) {
  const auto option = [&options](const char* name, const char* usual) {
    const auto found = options.find(name);
    return found == options.end() ? std::string(usual) : found->second;
  };
  std::unique_ptr<Storage> former;
  const std::string type = option("storage", "file");
  // An unchanged type keeps its open sink over a reload. MakeStorage runs before the exchange, so
  // if it throws, the old sink stays.
  if (!log.storage || type != log.storage->name()) {
    former = std::exchange(log.storage, MakeStorage(type, log.name));
  }
  // A smaller value is raised: 5000 becomes 102400.
  log.limit = std::max(str::Int(option("max_log_size", "100000000")), SmallestLimit);
  log.storage->SetLimit(log.limit);
  log.color = option("color", "on") != "off";
  return former;
}

// Runs a step of the load. The log can't tell what is wrong with it, so standard error does.
template <class Step>
bool Attempt(Step step) {
  try {
    step();
    return true;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "Bad log settings (etc/debug.conf, etc/debug.conf.d): %s\n", e.what());
    return false;
  }
}

// Reads the rule files. A fault leaves the rules before it in force and the options as they were. Returns the sink that
// was replaced: it must end after the lock is free, as its last lines may wait for somebody who logs.
std::unique_ptr<Storage> Load(Log& log, bool first) {
  std::unique_ptr<Storage> former;
  Config config;
  const bool sound = Attempt([&] {
    config = ReadConfig(log.name);
    SetRules(log, config, first);
  });
  // Stands outside Attempt because rules were cleared or replaced even if the load broke off, and
  // the facilities must follow what is there now.
  for (const auto& [name, info] : The().facilities) info->Decide(The().all);
  if (sound) Attempt([&] { former = SetOptions(log, config.options); });
  // Without any sink yet, the usual options are tried. If that fails too, WriteLine drops every
  // line until a Reload succeeds.
  if (!log.storage) Attempt([&] { SetOptions(log, {}); });
  return former;
}

}  // namespace

Module::Module(const char* facility, const char* binary) {
  const axo_thread::SafeSection section(The().lock);
  info_ = &The().Facility(facility, binary);
}

bool Module::Check(Level level) const {
  axo_thread::SetStateC("debug");
  return info_ && info_->Wanted(level);
}

void Module::Write(Level level, const char* format, ...) const {
  if (!info_) return;
  va_list args;
  va_start(args, format);
  // Serves as a guard: va_end runs even if WriteLine throws.
  const std::unique_ptr<va_list, void (*)(va_list*)> end(&args, [](va_list* list) { va_end(*list); });
  WriteLine(info_->name, level, format, args);
}

void Init(const std::string& name, Level level) {
  const axo_thread::SafeSection section(The().lock);
  if (The().log) return;
  auto log = std::make_unique<Log>();
  log->name = name;
  log->level = level;
  // The log is put in place only after the load, so lines that come up meanwhile are dropped.
  // There was no sink before, so nothing is returned that must wait for the lock.
  Load(*log, true);
  The().log = std::move(log);
}

void Reload() {
  // Declared before the section, so that it is destroyed after the lock is free.
  std::unique_ptr<Storage> former;
  const axo_thread::SafeSection section(The().lock);
  Log* log = The().log.get();
  // A log without a sink gets another try, but one whose sink is no longer good is left alone.
  if (log && (!log->storage || log->storage->Good())) former = Load(*log, false);
}

void Close() {
  // As in Reload, declared first so that the storage ends after the lock is free.
  std::unique_ptr<Log> log;
  const axo_thread::SafeSection section(The().lock);
  if (!The().log) return;
  The().log->color = false;
  // Must come before the log is moved out, since WriteLine looks for it in Global.
  WriteLine("log", INFO, "Finished");
  log = std::move(The().log);
}

bool Has() {
  const axo_thread::SafeSection section(The().lock);
  return The().log != nullptr;
}

std::string Id() {
  const std::string pid = std::to_string(getpid());
  // Gives, for example, 1234:3 for the third thread that was numbered, and 1234 while no log is
  // open.
  return Has() ? pid + ":" + std::to_string(The().thread->number) : pid;
}

std::uint64_t MaxLogSize() {
  const axo_thread::SafeSection section(The().lock);
  return The().log ? The().log->limit : DefaultLimit;
}

void StartThreadLog() {
  // Needs no lock, as only the thread itself touches its log. Earlier lines are not in it.
  The().thread->log.collecting = true;
}

std::string GetThreadLog() {
  // Leaves the lines in place, so that a later call returns them again with what has been added.
  return str::Join(The().thread->log.pieces, "");
}

void AddBinary(const std::string& name, Level level) {
  const axo_thread::SafeSection section(The().lock);
  The().binaries[name] = level;
}

void GetBinarysList(StringList& list) {
  const axo_thread::SafeSection section(The().lock);
  for (const auto& [name, level] : The().binaries) list.push_back(name);
}

void GetModulesList(const std::string& binary, StringList& list) {
  const axo_thread::SafeSection section(The().lock);
  // Names come in sorted order and include facilities that only a rule has named.
  for (const auto& [name, info] : The().facilities) {
    if (binary == "*" || binary == info->binary) list.push_back(name);
  }
}

void GetModulesList(StringList& list) {
  GetModulesList("*", list);
}

}  // namespace axo_log

void InitInteractiveLog() {
  // DEBUG is the highest level, and it applies as long as no rule covers every line.
  axo_log::Init("", axo_log::DEBUG);
}
