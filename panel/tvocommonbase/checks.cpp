/*
 * Compares dotted versions as three whole numbers, and tests domain names and patterns by letting
 * the library convert or compile them.
 */
#include <libaxo/axoregex.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvocommonbase/checks.h>

#include <algorithm>
#include <climits>
#include <tuple>

namespace test {

int GetIntValue(std::string& text) {
  // Larger numbers stop at INT_MAX, since the cast could not hold them.
  return Numeric(text) ? static_cast<int>(std::min<long>(str::Int(text), INT_MAX)) : 0;
}

void SplitVersion(const std::string& text, Version& version) {
  std::string rest = text;
  for (int* number : {&version.major, &version.minor, &version.third}) {
    std::string part = str::GetWord(rest, '.');
    *number = GetIntValue(part);
  }
}

int VersionsCompare(const std::string& a, const std::string& b) {
  const auto numbers = [](const std::string& text) {
    Version version;
    SplitVersion(text, version);
    return std::tuple(version.major, version.minor, version.third);
  };
  // Tuples compare from the left, so 10.3 beats 9.8. "10.3.22-MariaDB" counts as 10, 3, 0 and is
  // therefore smaller than "10.3.1".
  const auto order = numbers(a) <=> numbers(b);
  return (order > 0) - (order < 0);
}

bool IsPuny(const std::string& domain) {
  return str::puny::Decode(str::puny::Encode(domain)) != domain;
}

bool IsRegEx(const std::string& pattern) {
  try {
    const axo_regex::RegEx compiled(pattern, 0);
    return true;
  } catch (const axo_err::Error&) {
    return false;
  }
}

}  // namespace test
