#pragma once
#include <libaxo/axothread.h>

#include <array>
#include <cstdint>
#include <string>

namespace tvopriv_sysuser_unix {

/// Hands out numbers for new accounts, of users or of groups. It remembers whom it gave what, so that the files of a
/// deleted user don't belong to the next one while other numbers are free.
class Ids {
 public:
  struct Kind {
    const char* param;  // where to begin
    const char* func;   // asks other modules whether a number is in use
    const char* arg;
    const char* missed;
    bool (*exists)(unsigned id);
  };

  /// Reads what an earlier process knew.
  Ids(const Kind& kind, const std::string& path);

  /// A number that nobody uses. It is free again when the request fails. Throws axo_err::Missed.
  int Take();
  /// Frees the number of a deleted user when the request has succeeded.
  void Release(int id);

 private:
  class Job;
  static constexpr int Count = 65535;

  int Search(bool reuse);
  void Save();

  const Kind kind_;
  const std::string path_;
  axo_thread::SafeLock lock_;
  // 0: never given, 1: given back, else the time until which it isn't free.
  std::array<std::int64_t, Count> until_{};
};

/// Brings the file of an old version into today's form.
void FixCache(const std::string& path, int first, int count);

}  // namespace tvopriv_sysuser_unix
