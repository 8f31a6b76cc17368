#pragma once
#include <libaxo/axotypes.h>

#include <cstdint>
#include <string>

/// The log. Each source has its own logger and asks it first, so that a line nobody wants costs nothing:
///
///   static axo_log::Module logger("libaxo", "core");
///   AXO_LOG(logger, WARNING, "Empty XML file '%s'", path.c_str());
///
/// Rules in etc/debug.conf tell which lines are wanted.
namespace axo_log {

using Level = int;
enum : Level { WATCH, NOTE, FATAL, ERROR, WARNING, INFO, EXTINFO, EXT, TRACE, DEBUG };

class Module {
 public:
  /// The facility, and the program or library that it belongs to.
  Module(const char* facility, const char* binary);

  /// Whether a line of that level is wanted. A thread that was asked to stop stops here.
  bool Check(Level level) const;
  /// Writes a line, wanted or not.
  [[gnu::format(printf, 3, 4)]] void Write(Level level, const char* format, ...) const;

  struct Info;

 private:
  Info* info_;  // stays until the process ends; none before the static initialiser ran
};

/// Opens the process's log: the name is that of the log file and of its rules. Later calls do nothing.
void Init(const std::string& name, Level level);
/// Reads the rules again.
void Reload();
/// Writes what is left and closes the log; Init may open it again.
void Close();
bool Has();

/// The process and thread as they stand in each line.
std::string Id();

/// The size in bytes at which the log begins a new file.
std::uint64_t MaxLogSize();

/// The calling thread keeps its own lines too, the newest 4 MiB of them.
void StartThreadLog();
std::string GetThreadLog();

/// Names for pages that set up the log: programs, and the facilities of a program ("*" stands for all).
void AddBinary(const std::string& name, Level level);
void GetBinarysList(StringList& list);
void GetModulesList(const std::string& binary, StringList& list);
void GetModulesList(StringList& list);

// For modules outside: nothing in this repository calls these.

/// Moves a log file's content into a backup, which is compressed a minute later. Returns the backup's path.
std::string Rotate(const std::string& path);

}  // namespace axo_log

/// A log for a tool that somebody runs by hand: everything, under an empty name.
extern "C" void InitInteractiveLog();

/// Writes a line if it is wanted; the arguments are looked at only then.
#define AXO_LOG(module, level, ...)                                                  \
  do {                                                                               \
    if ((module).Check(axo_log::level)) (module).Write(axo_log::level, __VA_ARGS__); \
  } while (false)

/// The same at DEBUG, behind the name of the source and the line.
#define AXO_DEBUG(module, format, ...) \
  AXO_LOG(module, DEBUG, "%s:%d " format, __FILE_NAME__, __LINE__ __VA_OPT__(, ) __VA_ARGS__)
