/*
 * Gives the merge nginx's syntax in terms of single lines. The constructor first breaks up the
 * text, so that one line is enough to tell where a block starts or ends. The listen lines of each
 * section are kept as a group of iterators into the file's lines: registering fills it, and
 * appending, removing and changing compare with it, so the group and the file must stay in step.
 */
#include <libaxo/axotest.h>
#include <template/nginx.h>
#include <template/private.h>

#include <algorithm>

namespace axo_template {
namespace {

/// An IP address with or without a port, as it is written to the file; empty when the word is something else.
std::string ListenAddress(std::string_view word) {
  // The last colon parts host and port: "[::1]:443" gives "[::1]" and "443". The brackets go for
  // the test and come back for a host with colons.
  const auto colon = word.rfind(':');
  const std::string port(colon == word.npos ? "" : word.substr(colon + 1));
  std::string host(word.substr(0, colon));
  std::erase_if(host, [](char c) { return c == '[' || c == ']'; });
  if (port.find_first_not_of("0123456789") != port.npos || !test::Ip(host)) return {};
  if (host.find(':') != host.npos) host = "[" + host + "]";
  return str::Append(host, port, ":");
}

/// nginx reads words, and blocks may begin and end anywhere in a line. The merge reads lines: those whose braces don't
/// make up whole blocks are broken behind "{" and around "}".
class BlockLines {
 public:
  static std::string Of(const std::string& text) {
    // One object for the whole text, since the depth and an open quote carry over from line to
    // line.
    BlockLines lines;
    for (std::string rest = text; !rest.empty();) lines.Add(str::GetWord(rest, '\n'));
    return lines.text_;
  }

 private:
  struct Brace {
    size_t at;
    bool opens;
  };

  void Add(const std::string& line) {
    const int outer = depth_;
    int lowest = outer;
    const auto [braces, end] = Read(line);
    for (const Brace& brace : braces) lowest = std::min(lowest, depth_ += brace.opens ? 1 : -1);
    // "location / { deny all; }" ends at the depth where it began and never falls below it, so it
    // stays one line. "} server {" ends level as well but dips in between, and is broken up.
    if (lowest == outer && depth_ == outer) return Put(line);

    int depth = outer;
    size_t begin = 0;
    // Puts what has gathered since the last cut, unless it is blank. The first piece keeps the
    // line's own indentation, later ones get a tab for each open block. Surplus "}" can make the
    // depth negative, hence the lower bound.
    const auto cut = [&](size_t at) {
      const std::string_view part = std::string_view(line).substr(begin, at - begin);
      if (Trimmed(part).empty()) return;
      const std::string_view indent = std::string_view(line).substr(0, line.find_first_not_of(kBlanks));
      Put((begin ? std::string(std::max(depth, 0), '\t') : std::string(indent)).append(Trimmed(part)));
      begin = at;
    };
    for (const auto& [at, opens] : braces) {
      if (!opens) {
        // What stands before the brace still belongs to the block, so it is put before the depth
        // falls.
        cut(at);
        --depth;
      }
      // What follows on the line may be a comment on this brace.
      if (!Trimmed(std::string_view(line).substr(at + 1, end - at - 1)).empty()) cut(at + 1);
      depth += opens;
    }
    cut(line.size());
  }

  void Put(const std::string& line) { text_ += line + "\n"; }

  /// The braces that begin and end blocks, and where the line's code ends. Quotes can last over several lines.
  std::pair<std::vector<Brace>, size_t> Read(const std::string& line) {
    std::vector<Brace> braces;
    // "#", "}" and quotes count only where a word could begin, so those in "a#b" and "${host}" are
    // plain text. With a quote still open from an earlier line we start inside a word.
    bool in_word = quote_ != '\0';
    for (size_t at = 0; at < line.size(); ++at) {
      const char c = line[at];
      if (c == '\\') {
        ++at;
        in_word = true;
      } else if (quote_) {
        if (c == quote_) quote_ = '\0';
      } else if (kBlanks.find(c) != kBlanks.npos || c == ';') {
        in_word = false;
      } else if (c == '{' && !(at && line[at - 1] == '$')) {
        braces.push_back({at, true});
        in_word = false;
      } else if (in_word) {
        continue;
      } else if (c == '#') {
        return {braces, at};
      } else if (c == '}') {
        braces.push_back({at, false});
      } else {
        if (c == '"' || c == '\'') quote_ = c;
        in_word = true;
      }
    }
    return {braces, line.size()};
  }

  std::string text_;
  int depth_ = 0;
  char quote_ = '\0';
};

StringList ListenLines(const std::string& line) {
  std::vector<Nginx::Listen> listens;
  Nginx::ParseListen(line, listens);
  StringList lines;
  for (const auto& listen : listens) lines.push_back(listen.Str());
  return lines;
}

}  // namespace

Nginx::Nginx(const std::string& text) : BaseConfig(BlockLines::Of(text)) {}

std::string Nginx::Listen::Str() const {
  return str::Append(str::Append("listen", address, " "), flags, " ") + ";";
}

void Nginx::ParseListen(const std::string& line, std::vector<Listen>& listens) {
  const auto end = line.rfind(';');
  if (end == line.npos) return;
  auto rest = Arguments(std::string_view(line).substr(0, end));
  StringList addresses;
  for (std::string address; !(address = ListenAddress(Directive(rest))).empty(); rest = Arguments(rest))
    addresses.push_back(address);
  if (addresses.empty() && !rest.empty()) addresses.emplace_back();
  for (const auto& address : addresses) listens.push_back({address, std::string(rest)});
}

std::string Nginx::SetIndent(const std::string& path, const std::string& line) const {
  return Indent(path) + line;
}

bool Nginx::StartsSection(const std::string& line) const {
  // The comment is cut off first, so "server { # main" starts a section. A line with a whole block
  // in it ends with "}" and is treated as a plain line.
  return Trimmed(std::string_view(line).substr(0, FindComment(line, '#'))).ends_with('{');
}

bool Nginx::EndedSection(const std::string& line) const {
  return Trimmed(line).starts_with('}');
}

void Nginx::GetIdentParams(StringSet& names) const {
  names.insert({"server_name", "ssl", "ssl_prefer_server_ciphers"});
}

std::string Nginx::MakeSectionPath(const std::string& element, const StringMap& ident) const {
  std::string name = element;
  if (const auto found = ident.find("server_name"); found != ident.end() && found->second.find("{%") == name.npos) {
    const std::string line = str::Replace(found->second, ";", "");
    for (const auto word : {Directive(line), Directive(Arguments(line))})
      str::inpl::Append(name, std::string(word), " ");
  }
  if (ident.contains("ssl") || ident.contains("ssl_prefer_server_ciphers")) name += " ssl on";
  return name;
}

bool Nginx::IsConstExpression(const std::string& line) const {
  const auto name = Directive(line);
  return name == "ssl_ciphers" || name == "ssl_protocols";
}

std::string Nginx::GetKeyFieldConstParam(const std::string& line) const {
  return IsConstExpression(line) ? std::string(Directive(line)) : line;
}

bool Nginx::IsUniqueParam(const std::string& line) const {
  return Trimmed(line).starts_with("listen");
}

LineIterator Nginx::RegisterUniqueParam(const std::string& path, LineIterator& pos) {
  return listens_[path].emplace_back(pos);
}

LineIterator Nginx::AppendUniqueParam(const std::string& path, LineIterator pos, const std::string& line) {
  LineGroup& group = listens_[path];
  auto last = pos;
  for (const auto& listen : ListenLines(line)) {
    // By its beginning: nginx refuses a second line for an address, also when the first has a comment.
    if (std::ranges::any_of(group, [&](LineIterator known) { return Trimmed(*known).starts_with(listen); })) continue;
    // The group grows with each new line, so an address named twice is written once. Each goes
    // right before `pos`, which keeps their order.
    last = group.emplace_back(AppendParam(pos, SetIndent(path, listen)));
  }
  return last;
}

void Nginx::RemoveUniqueParam(const std::string& path, const std::string& line, bool, LineGroup& removed) {
  for (const auto& listen : ListenLines(line)) {
    listens_[path].remove_if([&](LineIterator known) {
      // The text compared ends with ";", so "listen 80;" doesn't take "listen 8080;" or "listen 80
      // ssl;" with it.
      if (!Trimmed(*known).starts_with(listen)) return false;
      removed.push_back(known);
      return true;
    });
  }
}

void Nginx::ChangeUniqueParam(const std::string& path, LineIterator& pos, const std::string& line, LineGroup& removed) {
  LineGroup& group = listens_[path];
  if (group.empty()) return;
  // The group is emptied before the new lines are added. Old lines left in it would count as
  // known, so the same line would not be written again, and then be lost when the caller erases
  // the removed ones.
  removed.splice(removed.end(), group);
  AppendUniqueParam(path, pos, line);
}

}  // namespace axo_template
