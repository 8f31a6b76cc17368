#pragma once
#include <libaxo/axostr.h>

#include <string>

namespace htaccess {

/// Whom a ".htaccess" keeps from its folder. It takes the file line by line: the first word in small letters, and what
/// follows it.
class Entrance {
 public:
  void Read(const std::string& word, const std::string& rest) {
    const std::string value = str::Lower(str::Trim(rest));
    if (section_.empty() && IsForSome(word, value)) section_ = word.substr(1);
    if (word == "</" + section_ + ">") section_.clear();
    const bool denies = (word == "deny" && value == "from all") || (word == "require" && value == "all denied");
    denied_ |= denies && !InSection();
    lets_in_ |= !denies && (word == "allow" || word == "require");
  }

  /// Whether this line is in a section that leaves other files of the folder, or reading them, to everybody.
  bool InSection() const { return !section_.empty(); }
  /// The whole folder, to everybody; somebody may be let in all the same.
  bool IsDenied() const { return denied_; }
  /// Others than the folder above.
  bool LetsIn() const { return lets_in_; }

 private:
  static bool IsForSome(const std::string& word, const std::string& value) {
    if (word == "<limit") return value.find("get") == std::string::npos;
    if (word == "<files" && (value == "*>" || value == "\"*\">")) return false;
    return word == "<files" || word == "<filesmatch" || word == "<limitexcept" || word == "<if";
  }

  std::string section_;
  bool denied_ = false, lets_in_ = false;
};

}  // namespace htaccess
