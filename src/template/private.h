#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <string>
#include <string_view>

namespace axo_template {

inline const axo_log::Module logger("template", "core");

inline const char* Word(bool state) {
  return state ? "true" : "false";
}

inline constexpr std::string_view kBlanks = " \t\r\n";

/// Without the blanks at its ends, and without a copy: every line of a file is looked at many times.
inline std::string_view Trimmed(std::string_view text) {
  const auto first = text.find_first_not_of(kBlanks);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

/// The first word of a line.
inline std::string_view Directive(std::string_view line) {
  line = Trimmed(line);
  return line.substr(0, line.find_first_of(kBlanks));
}

/// What follows the first word.
inline std::string_view Arguments(std::string_view line) {
  return Trimmed(Trimmed(line).substr(Directive(line).size()));
}

/// Where a line's comment begins; npos when it has none. The character is plain text between double quotes and in
/// the middle of a word, as in "/faq#top" or a#b@example.com.
std::size_t FindComment(std::string_view line, char mark);

// A section's path is the start lines of the sections around it and its own, with this between them.
inline constexpr std::string_view kSeparator = "\x18\x19";

std::string ChildPath(const std::string& parent, std::string_view element);
std::string ParentPath(const std::string& path);
/// A tab for each element.
std::string Indent(const std::string& path);

}  // namespace axo_template
