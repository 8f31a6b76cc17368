#pragma once
#include <regex.h>

#include <cstdint>
#include <string>
#include <vector>

#include <libaxo/axoerr.h>

/// POSIX regular expressions. A pattern is read as an extended expression, or as a basic one where it is only that.
namespace axo_regex {

/// The pattern does not compile.
class Fail : public axo_err::Error {
 public:
  Fail();
};

/// One compiled expression. Several threads may match with it at once.
class RegEx {
 public:
  RegEx() = default;
  /// `flags` are those of regcomp(3), such as REG_ICASE.
  RegEx(const std::string& pattern, int flags);
  ~RegEx() { Cleanup(); }
  RegEx(const RegEx&) = delete;
  RegEx& operator=(const RegEx&) = delete;

  /// Takes another pattern with the same flags. After a Fail the object holds none.
  RegEx& operator=(const std::string& pattern);
  void Cleanup();

 private:
  friend bool RegExMatch(const char* text, const RegEx& expression);
  friend bool RegExMatch(const std::string& text, const RegEx& expression, std::vector<struct RegExGroup>& groups);
  void Assign(const std::string& pattern);

  bool compiled_ = false;
  regex_t expression_{};
  int flags_ = REG_EXTENDED;
};

struct RegExGroup {
  int64_t start;
  int64_t length;
  std::string text;
};

/// Whether the expression matches somewhere in the text. One without a pattern matches nothing.
bool RegExMatch(const char* text, const RegEx& expression);
bool RegExMatch(const std::string& text, const RegEx& expression);

/// Also tells where: the whole match, then the parenthesised parts up to the first that took no part in it.
bool RegExMatch(const std::string& text, const RegEx& expression, std::vector<RegExGroup>& groups);

}  // namespace axo_regex
