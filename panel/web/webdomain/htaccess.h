#pragma once
#include <libaxo/axostr.h>

#include <algorithm>
#include <cstring>
#include <string>

namespace htaccess {

/// A ".user.ini" that keeps scripts from running in its folder, whichever server gives them to PHP.
inline constexpr char NoScripts[] =
    "; Only Apache reads in the .htaccess here that no scripts run in this folder.\nopen_basedir = /nonexistent\n";
/// The same for the end of a ".htaccess": PHP's module doesn't read the other, and what is said to "mod_php7.c" is said
/// to none any more.
inline constexpr char NoScriptsByModule[] = "\n<IfModule php_module>\nphp_flag engine off\n</IfModule>\n";

/// The mode of a folder that is closed as its ".htaccess" says. Its first digit, which does nothing else here, tells it
/// from one that its owner has closed himself: it opens again when that says so.
inline constexpr int ShutMode = 01700;

/// With "Satisfy Any" a password lets in from everywhere, and some addresses need none. Once the panel asks all for it,
/// these lines would keep out who has it.
inline bool IsAboutAddresses(const std::string& word) {
  return word == "order" || word == "deny" || word == "allow" || word == "satisfy";
}

/// Whom a ".htaccess" keeps from its folder. It takes the file line by line: the first word in small letters, and what
/// follows it.
class Entrance {
 public:
  void Read(const std::string& word, const std::string& rest) {
    const std::string value = str::Lower(str::Join(str::Words(rest), " "));
    if (section_.empty() && IsForSome(word, value)) {
      section_ = word.substr(1);
      for_scripts_ = AreScripts(value);
      names_scripts_ = value.find("php") != value.npos;
    }
    if (word == "</" + section_ + ">") section_.clear();
    const bool denies = (word == "deny" && value == "from all") || (word == "require" && value == "all denied");
    denied_ |= denies && !InSection();
    const bool lets_in = !denies && !IsNobody(value) && (word == "allow" || word == "require");
    lets_in_ |= lets_in;
    opens_ |= lets_in && !InSection();
    denies_scripts_ |= denies && InSection() && for_scripts_;
    runs_some_ |= lets_in && InSection() && names_scripts_;
    no_php_ |= (!InSection() || for_scripts_) && word.starts_with("php_") && value.starts_with("engine") &&
               (value.ends_with("off") || value.ends_with(" 0"));
    const bool as_program = word == "addhandler" && value.starts_with("cgi-script") && value.find(".php") != value.npos;
    handled_ |= !InSection() && (as_program || (word == "sethandler" && value.find("php") == value.npos));
    if (word == "rewritecond" || word == "rewriterule") {
      const StringVector rule = str::Words(value);
      // "\.php$ - [F]", but not "!\.php$", nor "[H=proxy:fcgi://...]". Rules before it may let some run.
      handled_ |= !has_rules_ && word == "rewriterule" && rule.size() == 3 && rule[1] == "-" &&
                  str::Replace(rule[2], ",", "[").find("[f") != std::string::npos &&
                  rule[0].find('!') == rule[0].npos && AreScripts(rule[0]);
      has_rules_ = true;
    }
  }

  /// Whether this line is in a section that leaves other files of the folder, or reading them, to everybody.
  bool InSection() const { return !section_.empty(); }
  /// The whole folder, to everybody; somebody may be let in all the same.
  bool IsDenied() const { return denied_; }
  /// Somebody, or to some files.
  bool LetsIn() const { return lets_in_; }
  /// To others than the folder above, and not only to some files: a denied folder can hold a copy of a whole site,
  /// whose plug-ins show their pictures.
  bool Opens() const { return opens_; }
  /// No scripts run in it, as in many a folder for what visitors send.
  bool StopsScripts() const { return no_php_ || handled_ || (denies_scripts_ && !runs_some_); }
  /// PHP's module shows their text there.
  bool TurnsPhpOff() const { return no_php_; }

 private:
  static bool IsForSome(const std::string& word, const std::string& value) {
    if (word == "<limit") return value.find("get") == std::string::npos;
    if (word == "<files" || word == "<filesmatch") return !AreAll(word + value);
    return word == "<limitexcept" || word == "<if";
  }

  /// "<files*>" or "<filesmatch\".*\..*\">", but not "<files.*>", which are hidden ones.
  static bool AreAll(const std::string& files) {
    const std::string section = str::Replace(files, {{"match", "~"}, {"\"", ""}, {"'", ""}, {" ", ""}, {">", ""}});
    const char* const all[] = {"<files*", "<files*.*", "<files~.*", "<files~^.*$", "<files~.*\\..*"};
    return std::ranges::count(all, section);
  }

  /// No visitor, at least.
  static bool IsNobody(const std::string& who) {
    const char* const nobody[] = {"from none", "from localhost", "from 127.0.0.1", "local"};
    return std::ranges::count(nobody, who);
  }

  /// "*.php>", "\.(asp|php)$"> or "\.ph(?:p|tml)$">, but no single file, such as "^wp-config\.php">, nor
  /// "\.(php|phtml)\.">, which is for pictures that Apache could take for scripts.
  static bool AreScripts(const std::string& pattern) {
    const std::string files = str::Replace(
        pattern,
        {{"(?i", "   "}, {"[pp][hh][pp]", "php"}, {"ph(", "php|("}, {"php([", "php|(["}, {"\\d", "["}, {"\\.?", ""}});
    const std::string letters = "abcdefghijklmnopqrstuvwxyz";
    auto at = files.find("php");  // not "phps" or "php3"
    while (at != files.npos && !std::strchr(">\"'|$)[?", files[at + 3]) && files[at + 4] != '?')
      at = files.find("php", at + 3);
    const auto group = files.find(')', at), begin = files.find_last_not_of(letters + "0123456789_|?:(", at) + 1;
    if (at == files.npos || (group != files.npos && !std::strchr(">\"'$)?|.", files[group + 1]))) return false;
    return files.find_first_of(letters) >= begin && (begin == 0 || files[begin - 1] != '^');
  }

  std::string section_;
  bool for_scripts_ = false, names_scripts_ = false;  // the section
  bool denied_ = false, lets_in_ = false, opens_ = false, denies_scripts_ = false, runs_some_ = false, no_php_ = false;
  bool handled_ = false;  // otherwise than by PHP
  bool has_rules_ = false;
};

}  // namespace htaccess
