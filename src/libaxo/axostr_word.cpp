/*
 * Cuts a name before the first byte outside '!' to '~': "ab cd" becomes "ab…".
 */
#include <libaxo/axostr_word.h>

#include <algorithm>

namespace str {

std::string FirstWord(const std::string& name) {
  const auto end = std::ranges::find_if_not(name, [](char c) { return c > ' ' && c <= '~'; });
  return std::string(name.begin(), end) + (end == name.end() ? "" : "…");
}

}  // namespace str
