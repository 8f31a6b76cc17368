/*
 * Splits a configuration into lines and joins them again, finds where a line's comment begins, and
 * builds section paths. ChildPath adds an element to a path and ParentPath takes the last one off;
 * the empty path is the top level of the file.
 */
#include <template/private.h>
#include <template/syntax.h>

#include <ranges>

namespace axo_template {

std::size_t FindComment(std::string_view line, char mark) {
  bool quoted = false;
  for (std::size_t at = 0; at < line.size(); ++at) {
    if (line[at] == '\\') {
      ++at;
    } else if (line[at] == '"') {
      quoted = !quoted;
    } else if (line[at] == mark && !quoted) {
      // In "80;#x" the mark begins a word and in "a# b" it ends one, so both begin a comment. In
      // "a#b" it does neither.
      const bool beginsWord = at == 0 || std::string_view(" \t;{}>\"").find(line[at - 1]) != line.npos;
      const bool endsWord = at + 1 == line.size() || kBlanks.find(line[at + 1]) != line.npos;
      if (beginsWord || endsWord) return at;
    }
  }
  return line.npos;
}

std::string ChildPath(const std::string& parent, std::string_view element) {
  std::string path = parent;
  if (!path.empty()) path += kSeparator;
  // Trimmed, so that a section has the same path whatever its indentation.
  return path += Trimmed(element);
}

std::string ParentPath(const std::string& path) {
  const auto last = path.rfind(kSeparator);
  return path.substr(0, last == path.npos ? 0 : last);
}

std::string Indent(const std::string& path) {
  std::string tabs;
  for (auto rest = path; !rest.empty(); rest = ParentPath(rest)) tabs += '\t';
  return tabs;
}

BaseConfig::BaseConfig(const std::string& text) {
  for (const auto line : std::views::split(text, '\n'))
    if (!line.empty()) lines_.emplace_back(line.begin(), line.end());
}

std::string BaseConfig::Str() const {
  return str::Join(lines_, "\n");
}

void BaseConfig::ChangeParam(LineIterator pos, const std::string& line) {
  // The end of the list stands for no line and can't be written to.
  if (pos != lines_.end()) *pos = line;
}

std::string BaseConfig::MakeSectionPath(const std::string& element, const StringMap& ident) const {
  std::string name = element;
  for (const auto& [directive, line] : ident) str::inpl::Append(name, line, " ");
  return name;
}

}  // namespace axo_template
