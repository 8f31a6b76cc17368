/*
 * Tells the kinds of lines in an Apache configuration apart and keeps track of directives that are
 * handled as a group within their section. RegisterUniqueParam takes in lines that are already in
 * the list; appending, changing and removing then work on what was registered. options_ merges
 * Options into one line, and huge_ keeps a group of lines for each other directive. Both hold
 * iterators into the line list, so a section whose lines go must be dropped with
 * ForgetUniqueParams.
 */
#include <template/apache.h>
#include <template/private.h>

#include <algorithm>

namespace axo_template {
namespace {

constexpr std::size_t kPieceLength = 4096;

bool IsOptions(const std::string& line) {
  return Directive(line) == "Options";
}

StringList Words(std::string_view text) {
  StringList words;
  for (; !text.empty(); text = Arguments(text)) words.emplace_back(Directive(text));
  return words;
}

}  // namespace

bool Apache::StartsSection(const std::string& line) const {
  return Trimmed(line).starts_with('<') && !EndedSection(line);
}

bool Apache::EndedSection(const std::string& line) const {
  return Trimmed(line).starts_with("</");
}

bool Apache::IsConstExpression(const std::string& line) const {
  const auto name = Directive(line);
  return name == "SSLProtocol" || name == "SSLCipherSuite" || name == "php_admin_value";
}

std::string Apache::GetKeyFieldConstParam(const std::string& line) const {
  if (!IsConstExpression(line)) return line;
  const std::string name(Directive(line));
  // Two php_admin_value lines differ by their setting: "php_admin_value memory_limit 64M" has the
  // key "php_admin_value memory_limit", while "SSLProtocol all" has just "SSLProtocol".
  return name == "php_admin_value" ? str::Append(name, std::string(Directive(Arguments(line))), " ") : name;
}

std::string Apache::PrepareLine(const std::string& path, const std::string& line) const {
  return Indent(path).append(Trimmed(line));
}

bool Apache::IsUniqueParam(const std::string& line) const {
  const auto name = Directive(line);
  return name == "Options" || name == "ServerAlias" || name == "DirectoryIndex";
}

LineIterator Apache::RegisterUniqueParam(const std::string& path, LineIterator& pos) {
  if (path.empty() || pos == GetList().end()) return pos;
  // A second Options line is removed here, so the caller must go on from the iterator returned.
  // Whatever is not Options ends up in huge_, so IsUniqueParam has to be asked first.
  if (IsOptions(*pos)) return options_.Register(path, pos);
  huge_.Register(path, pos);
  return pos;
}

LineIterator Apache::AppendUniqueParam(const std::string& path, LineIterator pos, const std::string& line) {
  if (path.empty()) return pos;
  return IsOptions(line) ? options_.Append(path, pos, line) : huge_.Append(path, pos, line);
}

void Apache::RemoveUniqueParam(const std::string& path, const std::string& line, bool all, LineGroup& removed) {
  if (IsOptions(line)) {
    options_.Remove(path, line, all);
  } else {
    huge_.Remove(path, line, all, removed);
  }
}

void Apache::ChangeUniqueParam(const std::string& path, LineIterator& pos, const std::string& line,
                               LineGroup& removed) {
  if (!IsOptions(line)) huge_.Change(path, pos, line, removed);
}

void Apache::ForgetUniqueParams(const std::string& path) {
  options_.Forget(path);
  huge_.Forget(path);
}

// Options.

/// Adds the line's options to those of the section, and writes them all.
void Apache::ParseOptions::Add(const std::string& path, const std::string& line) {
  // Register passes the very text that is overwritten below, which works because Words copies the
  // words out first. at() throws for a section that is not registered.
  Options& options = sections_.at(path);
  for (const auto& word : Words(Arguments(line)))
    if (std::ranges::count(options.words, word) == 0) options.words.push_back(word);
  *options.line = options.words.empty() ? "" : owner_.PrepareLine(path, "Options " + str::Join(options.words, " "));
}

LineIterator Apache::ParseOptions::Register(const std::string& path, LineIterator& pos) {
  const bool first = sections_.try_emplace(path, Options{pos}).second;
  // After "Options Indexes" a second line "Options FollowSymLinks Indexes" turns the first into
  // "Options Indexes FollowSymLinks". The words must be taken before that second line is removed.
  Add(path, *pos);
  return first ? pos : owner_.RemoveParam(pos);
}

LineIterator Apache::ParseOptions::Append(const std::string& path, LineIterator pos, const std::string& line) {
  if (!sections_.contains(path)) {
    pos = owner_.AppendParam(pos, line);
    return Register(path, pos);
  }
  Add(path, line);
  return pos;
}

void Apache::ParseOptions::Remove(const std::string& path, const std::string& line, bool all) {
  const auto found = sections_.find(path);
  if (found == sections_.end()) return;
  StringList& words = found->second.words;
  if (all) words.clear();
  for (const auto& word : Words(Arguments(line))) words.remove(word);
  // Brings no words, but writes the line anew from those that are left, or empties it.
  Add(path, "");
}

// ServerAlias and DirectoryIndex.

std::string Apache::ParseHugeParam::GetPartParam(std::string& values) {
  std::size_t length = values.size();
  // Cuts at the last blank within the limit. Without one, find_last_of gives npos and min the full
  // 4096, so an overlong value is cut in two. For 5000 characters with that blank at index 4090
  // the pieces have 4090 and 909.
  if (length > kPieceLength) length = std::min(values.find_last_of(kBlanks, kPieceLength - 1), kPieceLength);
  const std::string piece = str::Trim(values.substr(0, length));
  values = str::Trim(values.substr(length));
  return piece;
}

StringList Apache::ParseHugeParam::Pieces(const std::string& line) {
  StringList pieces;
  for (std::string values(Arguments(line)); !values.empty();)
    pieces.push_back(std::string(Directive(line)) + " " + GetPartParam(values));
  return pieces;
}

LineGroup& Apache::ParseHugeParam::Group(const std::string& path, const std::string& line) {
  return groups_[path][std::string(Directive(line))];
}

LineIterator Apache::ParseHugeParam::Append(const std::string& path, LineIterator pos, const std::string& line) {
  LineGroup& group = Group(path, line);
  auto last = pos;
  for (const auto& piece : Pieces(line)) {
    // Whole pieces are compared, not single values: beside "ServerAlias a b" the line "ServerAlias
    // a" is still added. When nothing is new, the caller gets pos back.
    if (std::ranges::any_of(group, [&](LineIterator known) { return Trimmed(*known) == piece; })) continue;
    last = group.emplace_back(owner_.AppendParam(pos, owner_.PrepareLine(path, piece)));
  }
  return last;
}

void Apache::ParseHugeParam::Change(const std::string& path, LineIterator& pos, const std::string& line,
                                    LineGroup& removed) {
  LineGroup& group = Group(path, line);
  if (group.empty()) return;
  // Empties the group before the new lines come in, so that removed gets only the old ones. They
  // are handed over here, not erased.
  removed.splice(removed.end(), group);
  for (const auto& piece : Pieces(line)) group.push_back(owner_.AppendParam(pos, owner_.PrepareLine(path, piece)));
}

void Apache::ParseHugeParam::Remove(const std::string& path, const std::string& line, bool all, LineGroup& removed) {
  StringList texts = Pieces(line);
  // A line found in the configuration is registered whole, so one longer than a piece matches only
  // by its full text.
  texts.push_back(str::Trim(line));
  Group(path, line).remove_if([&](LineIterator known) {
    if (!all && std::ranges::count(texts, Trimmed(*known)) == 0) return false;
    removed.push_back(known);
    return true;
  });
}

}  // namespace axo_template
