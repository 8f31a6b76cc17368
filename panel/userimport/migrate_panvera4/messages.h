#pragma once
#include <string>

/// What the administrator sees of a migration, and what stays of it for him.
namespace migrate {

/// A line on the terminal.
void OutMsg(const std::string& text);
/// The same in bold red.
void OutError(const std::string& text);
/// For what can't be carried over: a red line that also goes into var/migrate_errors.log, with the time.
[[gnu::format(printf, 1, 2)]] void OutLogError(const char* format, ...);

/// Says every few hundred objects how far a long step is.
class Progress {
 public:
  Progress(const char* objects, size_t all) : objects_(objects), all_(all) {}
  void Step();

 private:
  const char* const objects_;
  const size_t all_;
  size_t done_ = 0;
};

}  // namespace migrate
