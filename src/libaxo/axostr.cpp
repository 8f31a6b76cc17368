#include <libaxo/axostr.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>

namespace str {
namespace {

constexpr char Blanks[] = " \t\n\r";

// The text before `cut` becomes the word, the text from `rest` on remains.
std::string Cut(std::string& text, std::size_t cut, std::size_t rest) {
  if (cut == std::string::npos) return std::exchange(text, {});
  std::string word = text.substr(0, cut);
  text.erase(0, rest);
  return word;
}

// The text from `word` on is returned, the text before `cut` remains.
std::string CutEnd(std::string& text, std::size_t cut, std::size_t word) {
  if (cut == std::string::npos) return std::exchange(text, {});
  std::string last = text.substr(word);
  text.erase(cut);
  return last;
}

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

std::size_t CountDigits(const std::string& text, std::size_t at) {
  return std::find_if_not(text.begin() + at, text.end(), IsDigit) - (text.begin() + at);
}

// Skips the zeros that begin a number. False when it has no other digits.
bool SkipZeros(const std::string& text, std::size_t& at) {
  if (text[at] != '0') return true;
  at = text.find_first_not_of('0', at);
  return at != std::string::npos && IsDigit(text[at]);
}

}  // namespace

Fail::Fail(const std::string& object, const std::string& value) : Error("str", object, value) {
  set_report();
}

std::string GetWord(std::string& text) {
  const auto cut = text.find_first_of(Blanks);
  return Cut(text, cut, text.find_first_not_of(Blanks, cut));
}

std::string GetWord(std::string& text, char delim) {
  const auto cut = text.find(delim);
  return Cut(text, cut, cut + 1);
}

std::string GetWord(std::string& text, const std::string& delim) {
  const auto cut = delim.empty() ? std::string::npos : text.find(delim);
  return Cut(text, cut, cut + delim.size());
}

std::string RGetWord(std::string& text) {
  const auto last = text.find_last_of(Blanks);
  if (last == std::string::npos) return CutEnd(text, last, 0);
  return CutEnd(text, text.find_last_not_of(Blanks, last) + 1, last + 1);
}

std::string RGetWord(std::string& text, char delim) {
  const auto cut = text.rfind(delim);
  return CutEnd(text, cut, cut + 1);
}

std::string RGetWord(std::string& text, const std::string& delim) {
  const auto cut = delim.empty() ? std::string::npos : text.rfind(delim);
  return CutEnd(text, cut, cut + delim.size());
}

StringVector Words(const std::string& text) {
  StringVector words;
  for (size_t end, at = text.find_first_not_of(Blanks); at != std::string::npos;
       at = text.find_first_not_of(Blanks, end)) {
    end = text.find_first_of(Blanks, at);
    words.push_back(text.substr(at, end - at));
  }
  return words;
}

StringVector Listed(const std::string& text) {
  return Words(Replace(text, {{",", " "}, {";", " "}}));
}

std::string Str(long value) {
  return std::to_string(value);
}

std::string Str(double value, int precision) {
  char buffer[32];
  std::snprintf(buffer, sizeof buffer, "%.*f", precision, value);
  return buffer;
}

long Int(const std::string& text) {
  return std::strtol(text.c_str(), nullptr, 10);
}

long long Int64(const std::string& text) {
  return std::strtoll(text.c_str(), nullptr, 10);
}

double Double(const std::string& text) {
  return std::strtod(text.c_str(), nullptr);
}

std::string Format(const char* format, ...) {
  va_list args;
  va_start(args, format);
  char* text = nullptr;
  const int length = vasprintf(&text, format, args);
  va_end(args);
  if (length < 0) throw Fail("format", format);
  const std::unique_ptr<char, decltype(&std::free)> owner(text, std::free);
  return {text, static_cast<std::size_t>(length)};
}

std::string Trim(const std::string& text) {
  const auto begin = text.find_first_not_of(Blanks);
  if (begin == std::string::npos) return {};
  return text.substr(begin, text.find_last_not_of(Blanks) + 1 - begin);
}

std::string Upper(const std::string& text) {
  std::string copy = text;
  return inpl::Upper(copy);
}

std::string Lower(const std::string& text) {
  std::string copy = text;
  return inpl::Lower(copy);
}

std::string Replace(const std::string& text, const std::string& from, const std::string& to) {
  auto found = from.empty() ? std::string::npos : text.find(from);
  if (found == std::string::npos) return text;
  std::string result;
  std::size_t at = 0;
  for (; found != std::string::npos; found = text.find(from, at)) {
    result.append(text, at, found - at).append(to);
    at = found + from.size();
  }
  return result.append(text, at);
}

std::string Replace(const std::string& text, const StringMap& replacements) {
  struct Match {
    StringMap::const_pointer entry;
    std::size_t at;
  };
  std::vector<Match> matches;
  for (const auto& entry : replacements) {
    if (!entry.first.empty()) matches.push_back({&entry, text.find(entry.first)});
  }
  std::string result;
  std::size_t at = 0;
  while (true) {
    for (auto& match : matches) {
      if (match.at < at) match.at = text.find(match.entry->first, at);
    }
    std::erase_if(matches, [](const Match& match) { return match.at == std::string::npos; });
    const auto next =
        std::min_element(matches.begin(), matches.end(), [](const Match& a, const Match& b) { return a.at < b.at; });
    if (next == matches.end()) return result.append(text, at);
    result.append(text, at, next->at - at).append(next->entry->second);
    at = next->at + next->entry->first.size();
  }
}

std::string Append(const std::string& a, const std::string& b, const std::string& separator) {
  std::string copy = a;
  return inpl::Append(copy, b, separator);
}

bool StartsWith(const std::string& text, const std::string& prefix) {
  return text.starts_with(prefix);
}

bool EndsWith(const std::string& text, const std::string& suffix) {
  return text.ends_with(suffix);
}

int CompareVersion(const std::string& a, const std::string& b) {
  std::size_t i = 0, j = 0;
  bool number = false;       // the characters before were digits
  bool significant = false;  // not only zeros
  while (true) {
    if (i == a.size()) return j == b.size() ? 0 : -1;
    if (j == b.size()) return 1;
    if (a[i] == b[j]) {
      number = IsDigit(a[i]);
      significant = number && (significant || a[i] != '0');
      ++i, ++j;
      continue;
    }
    if (!IsDigit(a[i]) || !IsDigit(b[j])) {
      // 1.10 is later than 1.1a: a number that goes on is larger than one that ended, whatever stands behind that.
      if (number && IsDigit(a[i]) != IsDigit(b[j])) return IsDigit(a[i]) ? 1 : -1;
      return static_cast<signed char>(a[i]) - static_cast<signed char>(b[j]);
    }
    if (significant) {
      const int lengths = static_cast<int>(CountDigits(a, i)) - static_cast<int>(CountDigits(b, j));
      return lengths ? lengths : a[i] - b[j];
    }
    if (!SkipZeros(a, i)) return -1;
    if (!SkipZeros(b, j)) return 1;
    number = significant = true;
  }
}

namespace inpl {

std::string& Trim(std::string& text) {
  text.erase(text.find_last_not_of(Blanks) + 1);
  return text.erase(0, text.find_first_not_of(Blanks));
}

std::string& Upper(std::string& text) {
  for (char& c : text) {
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  }
  return text;
}

std::string& Lower(std::string& text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return text;
}

std::string& Replace(std::string& text, const std::string& from, const std::string& to) {
  return text = str::Replace(text, from, to);
}

std::string& Replace(std::string& text, const StringMap& replacements) {
  return text = str::Replace(text, replacements);
}

std::string& Append(std::string& a, const std::string& b, const std::string& separator) {
  if (b.empty()) return a;
  if (!a.empty()) a += separator;
  return a += b;
}

}  // namespace inpl
}  // namespace str
