#include "messages.h"

#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include <cstdarg>
#include <cstdio>
#include <iostream>

namespace migrate {

void OutMsg(const std::string& text) {
  std::cout << text << std::endl;
}

void OutError(const std::string& text) {
  std::cout << "\x1b[1;31m";
  OutMsg(text);
  std::cout << "\x1b[0m";
}

void OutLogError(const char* format, ...) {
  va_list arguments, again;
  va_start(arguments, format);
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, arguments);
  va_end(arguments);
  std::string message(length < 0 ? 0 : length, '\0');
  if (length > 0) std::vsnprintf(message.data(), message.size() + 1, format, again);
  va_end(again);
  if (length < 0) throw axo_err::Error("logerror", "format", format);
  axo_file::Append("var/migrate_errors.log", axo_date::DateTime().AsTime() + "\t" + message + "\n");
  OutError(message);
}

void Progress::Step() {
  if (++done_ % 500 == 0) OutMsg("\t" + std::string(objects_) + ": " + str::Str(done_) + " of " + str::Str(all_));
}

}  // namespace migrate
