#pragma once
#include <libaxo/axothread.h>
#include <tvoapi/stdconfig.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>

class ConfRef;

namespace axo_cf {

/// The settings in memory.
class ConfigPrivate {
 public:
  enum Kind { OfParam, OfPath, OfOption, KindCount };

  static ConfigPrivate& Get();

  /// None when there is no such setting. Reads the files first when they have changed.
  std::optional<std::string> Find(Kind kind, const std::string& name);
  /// All that are known now, without a look at the files.
  StringMap All(Kind kind) const;

  /// Changes one in the file, with that function, and then in memory. None removes it; the files then tell what comes
  /// instead. A failed request takes both back.
  void Change(Kind kind, const std::string& name, const std::optional<std::string>& value,
              const std::function<void()>& write);
  void Register(const std::string& name, CheckParam check, const std::string& value);
  void SetPathDefault(const std::string& name, const std::string& value);

 private:
  using Values = std::array<StringMap, KindCount>;
  struct Registered {
    std::string value;
    CheckParam check;
  };

  ConfigPrivate();
  void Reload();
  void Load(std::uint64_t state);
  void Read(const ConfRef& file, Values& values, bool count) const;
  std::uint64_t State() const;
  void Put(Kind kind, const std::string& name, const std::optional<std::string>& value);

  const std::string path_;

  mutable axo_thread::RwLock lock_;  // guards the rest
  Values values_;
  std::map<std::string, Registered> registered_;
  std::atomic<std::uint64_t> state_{0};  // of the main file when it was read
  std::atomic<bool> need_reload_{true};
  bool loading_ = false;
};

}  // namespace axo_cf
