/*
 * Turns site data into the text of regular expressions. LiteralPattern escapes one text, and the
 * others build on its result, so that no name, path or ending acts as syntax.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <web/patterns.h>

#include <cctype>

namespace web {

std::string LiteralPattern(const std::string& text) {
  std::string pattern;
  for (const unsigned char c : text) {
    const std::string one(1, static_cast<char>(c));
    const bool plain = c < 0x80 && (std::isalnum(c) || c == '/' || c == '-' || c == '_');
    // A dot becomes a class and other special bytes hex, so no quote or space gets through: "a.b
    // c" gives "a[.]b\x20c".
    pattern += plain ? one : c == '.' ? "[.]" : "\\x" + str::hex::Encode(one);
  }
  return pattern;
}

std::string ScriptEndings(const std::string& cgi_ext) {
  StringSet endings;
  for (std::string ending : str::Split<StringSet>(str::Lower(cgi_ext), " ")) {
    ending.erase(0, ending.starts_with('.'));
    const bool common = ending.empty() || ending == "cgi" || ending == "pl";
    if (!common && !ending.starts_with("ph") && !ending.starts_with("htm")) endings.insert(LiteralPattern(ending));
  }
  return str::Join(endings, "|");
}

std::string DetourPattern(const std::string& path) {
  return "^/([^/]+)(?:/.*)?" + LiteralPattern(path) + "/";
}

std::string OwnHostsPattern(const std::string& name, const std::string& aliases) {
  constexpr size_t MaxLength = 3700;
  const auto words = str::Split<StringSet>(aliases, " ");
  std::string names = LiteralPattern(name);
  for (const auto& word : words) {
    // Subdomains of the name match anyway. The length is checked before a name is added, so the
    // last may go past MaxLength.
    if (word.empty() || word.ends_with("." + name) || names.size() > MaxLength) continue;
    names += "|" + LiteralPattern(word.starts_with("*.") ? word.substr(2) : word);
  }
  return "(?:^|[.])(?:" + names + ")$";
}

}  // namespace web
