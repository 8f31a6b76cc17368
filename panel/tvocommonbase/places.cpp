#include <tvocommonbase/places.h>

#include <cctype>

namespace {

bool IsInName(char letter) {
  return std::isalnum(static_cast<unsigned char>(letter)) || letter == '_' || letter == '-';
}

}  // namespace

std::string MovePlaces(std::string text, const StringMap& places) {
  // One after the other along the text, so that what was put in isn't read again.
  for (size_t at = 0; at < text.size(); ++at) {
    for (const auto& [from, to] : places) {
      if (from.empty() || text.compare(at, from.size(), from) != 0) continue;
      const size_t end = at + from.size();
      if ((at && IsInName(text[at - 1]) && IsInName(from.front())) || (end < text.size() && IsInName(text[end])))
        continue;
      text.replace(at, from.size(), to);
      at += to.size() - !to.empty();
      break;
    }
  }
  return text;
}
