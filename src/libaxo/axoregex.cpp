#include <libaxo/axoregex.h>

namespace axo_regex {

Fail::Fail() : Error("regex", "pattern_compile") {
  set_report();
}

RegEx::RegEx(const std::string& pattern, int flags) : flags_(flags) {
  Assign(pattern);
}

RegEx& RegEx::operator=(const std::string& pattern) {
  Assign(pattern);
  return *this;
}

void RegEx::Cleanup() {
  if (compiled_) regfree(&expression_);
  compiled_ = false;
}

void RegEx::Assign(const std::string& pattern) {
  Cleanup();
  compiled_ = regcomp(&expression_, pattern.c_str(), flags_ | REG_EXTENDED) == 0 ||
              regcomp(&expression_, pattern.c_str(), flags_) == 0;
  if (!compiled_) throw Fail();
}

bool RegExMatch(const char* text, const RegEx& expression) {
  return expression.compiled_ && regexec(&expression.expression_, text, 0, nullptr, 0) == 0;
}

bool RegExMatch(const std::string& text, const RegEx& expression) {
  return RegExMatch(text.c_str(), expression);
}

bool RegExMatch(const std::string& text, const RegEx& expression, std::vector<RegExGroup>& groups) {
  groups.clear();
  regmatch_t places[64];
  if (!expression.compiled_ || regexec(&expression.expression_, text.c_str(), std::size(places), places, 0) != 0) {
    return false;
  }
  for (const regmatch_t& place : places) {
    if (place.rm_so < 0) break;
    const int64_t length = place.rm_eo - place.rm_so;
    groups.push_back({place.rm_so, length, text.substr(place.rm_so, length)});
  }
  return true;
}

}  // namespace axo_regex
