#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <web/own_lines.h>
#include <web/web_misc.h>

#include <algorithm>
#include <map>

namespace web {
namespace {

/// What a template's line has between its values.
using Pieces = StringVector;
using Lines = std::multimap<std::string, Pieces>;  // by their first word

std::string FirstWord(const std::string& line) {
  return str::CGetWord(str::Replace(line, "\t", " "));
}

/// A value stands between "{% %}" or "[% %]"; a line that begins with one of the first kind is a statement.
Pieces Cut(std::string line) {
  Pieces pieces;
  while (!line.empty()) {
    const size_t mark = std::min(line.find("{%"), line.find("[%"));
    if (const std::string piece = str::Trim(line.substr(0, mark)); !piece.empty()) pieces.push_back(piece);
    if (mark == std::string::npos) break;
    const size_t end = line.find(line[mark] == '{' ? "%}" : "%]", mark);
    line = end == std::string::npos ? "" : line.substr(end + 2);
  }
  return pieces;
}

Lines Read(const std::string& templates) {
  Lines lines;
  for (axo_file::Dir dir("etc/templates/default", axo_file::IgnoreMissed); dir.Read();) {
    if (!dir.HasPrefix(templates)) continue;
    for (std::string& line : str::Split<StringVector>(axo_file::ReadE(GetTemplate(dir.FullName())), "\n")) {
      line = str::Trim(line.substr(0, line.find("{#}")));
      if (line.empty() || line.starts_with("{%")) continue;
      if (const Pieces pieces = Cut(line); !pieces.empty()) lines.emplace(FirstWord(pieces.front()), pieces);
    }
  }
  return lines;
}

bool Has(const std::string& line, const Pieces& pieces) {
  size_t at = 0;
  return line.starts_with(pieces.front()) && std::ranges::all_of(pieces, [&](const std::string& piece) {
           const size_t found = line.find(piece, at);
           at = found + piece.size();
           return found != std::string::npos;
         });
}

}  // namespace

bool HasOwnLines(const std::string& text, const std::string& templates) {
  // The words of several lines come together on one, or one line's are spread.
  static const StringSet grouped = {"Options", "ServerAlias", "DirectoryIndex", "listen"};
  const Lines known = Read(templates);
  for (const std::string& untrimmed : str::Split<StringVector>(text, "\n")) {
    const std::string line = str::Trim(untrimmed), word = FirstWord(line);
    if (line.empty() || line == "}" || line.starts_with("</") || grouped.contains(word)) continue;
    const auto [first, last] = known.equal_range(word);
    if (std::none_of(first, last, [&line](const auto& one) { return Has(line, one.second); })) return true;
  }
  return false;
}

}  // namespace web
