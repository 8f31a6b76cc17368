/*
 * Holds the panel's parameters, paths and options in memory and keeps them in step with its
 * configuration files. Lookups go to ConfigPrivate::Find, which first has Reload compare a stamp
 * of the main file and, when it differs, lets Load build new maps and swap them in. Setters go
 * through Change, which prepares an undo job, runs the file write and then updates the maps. One
 * read-write lock guards the maps; state_ and need_reload_ are atomic because Reload also looks at
 * them without it.
 */
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <sys/stat.h>
#include <tvoapi/glance.h>
#include <tvoapi/stdconfig/values.h>
#include <tvoapi/stdconfig_file.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/usagestat.h>
#include <tvoapi/xmlcache.h>

namespace axo_cf {
namespace {

axo_log::Module logger("config", "core");

bool CheckTheme(std::string& theme) {
  return test::FileName(theme) && theme != "common" && theme != "dodado" && axo_file::Exists("skins/" + theme);
}

bool CheckLang(std::string& lang) {
  StringSet langs;
  tvo_api::GetLangs(langs);
  return langs.contains(lang);
}

}  // namespace

ConfigPrivate::ConfigPrivate()
    : path_("etc/" + tvo_api::GetAxoName() + ".conf"),
      registered_{{"DefaultTheme", {"orion", &CheckTheme}}, {"DefaultLang", {"en", &CheckLang}}} {
  values_[OfParam] = {{"PWStrength", "0"},
                      {"DefaultButtonView", "buttontext"},
                      {"DefaultHintView", "hintactive"},
                      {"PWGenLen", "8"},
                      {"PWGenCharacters", "1234567890abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"},
                      {"AuthenLifeTime", "3600"},
                      {"LongRequest", "300"},
                      {"ConnectionLimit", "100"},
                      {"LastLogin", "warning"}};
  values_[OfPath] = {{"ifconfig", "/sbin/ifconfig"}};
}

ConfigPrivate& ConfigPrivate::Get() {
  // Made on first use and never destroyed, so destructors of other static objects can still ask
  // for settings at exit.
  static auto& instance = *new ConfigPrivate;
  return instance;
}

// Reading.

// Only the main file is watched. 0 while it is missing.
std::uint64_t ConfigPrivate::State() const {
  struct stat status;
  if (stat(path_.c_str(), &status) != 0) return 0;
  // Seconds and nanoseconds make one number, 2 s and 5 ns giving 2000000005. The shift binds
  // tighter than the xor, so the inode lands in the upper half, and a file put in place of the old
  // one changes the stamp even with the same time and size.
  const std::uint64_t time = status.st_mtim.tv_sec * 1'000'000'000ULL + status.st_mtim.tv_nsec;
  return (time ^ status.st_ino << 32) + status.st_size;
}

std::optional<std::string> ConfigPrivate::Find(Kind kind, const std::string& name) {
  Reload();
  const axo_thread::LockRead lock(lock_);
  const auto found = values_[kind].find(name);
  return found == values_[kind].end() ? std::nullopt : std::optional(found->second);
}

StringMap ConfigPrivate::All(Kind kind) const {
  const axo_thread::LockRead lock(lock_);
  return values_[kind];
}

void ConfigPrivate::Reload() {
  thread_local std::uint64_t seen = 0;
  const std::uint64_t glance = tvo_api::Glance::Now();
  // Unless a reload is due, a thread looks at the file once per glance. A glance of 0 never counts
  // as seen, so the file is then checked on each call.
  if (glance && glance == seen && !need_reload_) return;
  seen = glance;
  const std::uint64_t state = State();
  if (need_reload_) {
    // Something is missing until the files are read: that is worth a moment.
    const axo_thread::LockWrite lock(lock_);
    // Another thread may have loaded the files while this one waited for the lock.
    if (need_reload_) Load(state);
  } else if (state != state_) {
    // Who finds another thread here goes on with what is known.
    const axo_thread::TryLockWrite lock(lock_);
    if (lock && state != state_) Load(state);
  }
}

void ConfigPrivate::Load(std::uint64_t state) {
  // loading_ changes only under the write lock, so finding it true means that this same thread has
  // come back through a check. Its Find then answers from the old maps, as the new ones are moved
  // in at the end.
  if (loading_) return;  // a check asks for another setting
  // Clears the flag on every way out, an exception included; were it left true, no later Load
  // would read anything.
  struct Loading {
    explicit Loading(bool& flag) : flag(flag) { flag = true; }
    ~Loading() { flag = false; }
    bool& flag;
  } loading(loading_);
  AXO_LOG(logger, EXTINFO, "Reload manager configuration need_reload = %s state = %llu",
          need_reload_ ? "true" : "false", static_cast<unsigned long long>(state_));
  // What fails here leaves all as it was, and is tried again.
  Values values = values_;
  // Registered defaults go in first and unchecked, so a line in a file replaces them and a refused
  // line leaves them standing.
  for (const auto& [name, param] : registered_) values[OfParam][name] = param.value;
  for (const auto& file : Others()) Read(file, values, false);
  // Read last, so that a line in the main file wins over the same name in the others. Only its
  // names are counted, and only when statistics are agreed to.
  Read(Main(), values, tvo_api::stat::IsAgree());
  values_ = std::move(values);
  // The stamp was taken before the reading, so a change made meanwhile differs from it and is
  // noticed by a later Reload.
  state_ = state;
  need_reload_ = false;
}

// With `count` the names, never the values, go into the statistics.
void ConfigPrivate::Read(const ConfRef& file, Values& values, bool count) const {
  AXO_LOG(logger, EXTINFO, "Load config data from '%s'", file.FileName().c_str());

  const auto options = file.Get<Option>();
  for (options->First(); !options->Eof(); options->Next()) {
    values[OfOption][options->name.Str()] = "on";
    if (count) tvo_api::stat::AddInfo("Option " + options->name.Str());
  }

  const auto params = file.Get<Params>();
  for (params->First(); !params->Eof(); params->Next()) {
    const std::string name = params->name.Str();
    // A copy, because a check takes it by reference and may rewrite it. The rewritten value is the
    // one stored, while the log shows the line as it stands in the file.
    std::string value = params->value.Str();
    const auto known = registered_.find(name);
    // A refused line keeps what the map being built has: the registered default or the value from
    // a file read earlier. A DefaultTheme of "common" thus leaves "orion" if no other file sets
    // one.
    if (known != registered_.end() && known->second.check && !known->second.check(value)) {
      AXO_LOG(logger, WARNING, "Bad parameter '%s' value '%s' leave current '%s'", name.c_str(),
              params->value.Str().c_str(), values[OfParam][name].c_str());
      continue;
    }
    values[OfParam][name] = value;
    if (count) tvo_api::stat::AddInfo("Param " + name);
  }

  const auto paths = file.Get<Path>();
  for (paths->First(); !paths->Eof(); paths->Next()) values[OfPath][paths->name.Str()] = paths->value.Str();
}

// Changing.

void ConfigPrivate::Put(Kind kind, const std::string& name, const std::optional<std::string>& value) {
  const axo_thread::LockWrite lock(lock_);
  if (value) {
    values_[kind][name] = *value;
  } else {
    values_[kind].erase(name);
    // With the entry gone, the next Find must read the files again to learn whether another file
    // or a registered default supplies it.
    need_reload_ = true;
  }
}

void ConfigPrivate::Change(Kind kind, const std::string& name, const std::optional<std::string>& value,
                           const std::function<void()>& write) {
  struct Restore : axo_job::SafeJob {
    Restore(Kind kind, const std::string& name) : kind(kind), name(name), before(Get().Find(kind, name)) {}
    void onRollback() override { Get().Put(kind, name, before); }
    const Kind kind;
    const std::string name;
    const std::optional<std::string> before;
  };
  new Restore(kind, name);  // the oldest job, so that the file is back before anybody reads it again
  // Runs without the lock. If it throws, Put is not reached and memory keeps the old value.
  write();
  Put(kind, name, value);
}

void ConfigPrivate::Register(const std::string& name, CheckParam check, const std::string& value) {
  // Params takes only lines whose names are in TopParams, so the name has to be there before the
  // reload asked for below.
  TopParams::Add(name);
  const axo_thread::LockWrite lock(lock_);
  registered_[name] = {value, check};
  need_reload_ = true;
}

void ConfigPrivate::SetPathDefault(const std::string& name, const std::string& value) {
  const axo_thread::LockWrite lock(lock_);
  // Load starts from a copy of values_, so this stays until a path line of that name replaces it.
  values_[OfPath][name] = value;
  need_reload_ = true;
}

namespace {

template <class Set>
void WriteLine(const std::string& name, const std::string& value) {
  const auto lines = Main().Get<Set>();
  lines->Create(name);
  lines->value.Set(value);
  lines->Post();
}

// Takes a line out of the main file; false when only another file can have it.
template <class Set>
bool DropLine(const std::string& name) {
  const auto lines = Main().Get<Set>();
  const bool found = lines->Find(name);
  if (found) lines->Delete();
  return found;
}

std::optional<std::string> NotEmpty(const std::string& value) {
  return value.empty() ? std::nullopt : std::optional(value);
}

}  // namespace

std::string GetParam(const std::string& name) {
  return ConfigPrivate::Get().Find(ConfigPrivate::OfParam, name).value_or("");
}

std::string GetPath(const std::string& name) {
  return ConfigPrivate::Get().Find(ConfigPrivate::OfPath, name).value_or("");
}

bool FindOption(const std::string& name) {
  return ConfigPrivate::Get().Find(ConfigPrivate::OfOption, name).has_value();
}

void AddParam(const std::string& name, const std::string& value) {
  AddParam(name, nullptr, value);
}

void AddParam(const std::string& name, CheckParam check, const std::string& value) {
  ConfigPrivate::Get().Register(name, check, value);
}

void SetPathDefault(const std::string& name, const std::string& value) {
  ConfigPrivate::Get().SetPathDefault(name, value);
}

void SetParam(const std::string& name, const std::string& value) {
  ConfigPrivate::Get().Change(ConfigPrivate::OfParam, name, NotEmpty(value), [&] {
    TopParams::Add(name);
    if (!value.empty()) return WriteLine<Params>(name, value);
    if (DropLine<Params>(name)) return;
    AXO_LOG(logger, WARNING, "Parameter '%s' value wasn't changed in config file and will get old value after reboot",
            name.c_str());
  });
}

void ClearParam(const std::string& name) {
  // Stores an empty value that counts as set and hides the default, whereas SetParam with an empty
  // value removes the setting.
  ConfigPrivate::Get().Change(ConfigPrivate::OfParam, name, "", [&] { WriteLine<Params>(name, ""); });
}

void SetPath(const std::string& name, const std::string& value) {
  ConfigPrivate::Get().Change(ConfigPrivate::OfPath, name, NotEmpty(value), [&] {
    if (!value.empty()) return WriteLine<Path>(name, value);
    if (DropLine<Path>(name)) return;
    AXO_LOG(logger, WARNING, "Path '%s' value wasn't changed in config file and will get old value after reboot",
            name.c_str());
  });
}

void SetOption(const std::string& name, bool on) {
  ConfigPrivate::Get().Change(ConfigPrivate::OfOption, name, NotEmpty(on ? "on" : ""), [&] {
    if (on) {
      const auto options = Main().Get<Option>();
      // An option line holds nothing but its name, so there is nothing to write when Create
      // returns false.
      if (options->Create(name)) options->Post();
      if (tvo_api::stat::IsAgree()) tvo_api::stat::AddInfo("Option " + name);
    } else if (!DropLine<Option>(name)) {
      AXO_LOG(logger, WARNING, "Option '%s' wasn't dropped from config file and will be \"on\" after reboot",
              name.c_str());
    }
  });
}

}  // namespace axo_cf
