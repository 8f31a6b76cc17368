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

}  // namespace migrate
