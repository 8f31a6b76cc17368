/*
 * Finds and edits lines of a configuration by the section they stand in. The constructor reads the
 * lines once and builds an index from a section's path to its lines, its end and, while it has no
 * end, its last line. Appending, changing and removing look a line up there, let the syntax object
 * alter the list and then bring the index up to date. The index holds iterators into that list, so
 * a line has to leave the index before it is erased. Directives that the syntax treats as a group
 * take a path of their own through each edit.
 */
#include <template/private.h>
#include <template/view.h>

#include <algorithm>
#include <cctype>

namespace axo_template {
namespace {

/// Of a directive's name.
bool IsInWord(char c) {
  // A plain char can be negative, for which isalnum is undefined.
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '-';
}

}  // namespace

// Only the first mark divides: "On # fast # really" gives "On " and " fast # really". The mark
// itself is in neither part.
ConfigView::Line ConfigView::SeparateParam(const std::string& line, const std::string& comment_char) {
  const auto at = FindComment(line, comment_char.front());
  if (at == line.npos) return {line, ""};
  return {line.substr(0, at), line.substr(at + 1)};
}

// The separator has to follow the prefix, or a section would count as the parent of another whose
// name merely begins the same way.
bool ConfigView::IsSubsection(const std::string& section, const std::string& candidate) {
  if (section.empty() || section == candidate) return true;
  return candidate.starts_with(section) && std::string_view(candidate).substr(section.size()).starts_with(kSeparator);
}

ConfigView::Record::iterator ConfigView::FindParam(Record& record, const std::string& key) {
  // "charset" isn't the beginning of "charset_types".
  const bool one_word = key.find_first_of(kBlanks) == key.npos && IsInWord(key.empty() ? ' ' : key.back());
  // Gives the first line that begins with the key. With "charset", "charset_types a;" is passed
  // over because "_" continues the word, and "charset off;" is taken. A key of several words is a
  // bare prefix, and an empty one takes the first line there is.
  return std::ranges::find_if(record, [&](const ConfParam& param) {
    const auto line = Trimmed(*param.line);
    return line.starts_with(key) && !(one_word && line.size() > key.size() && IsInWord(line[key.size()]));
  });
}

std::string ConfigView::TrimTerm(std::string text) const {
  const std::string term = syntax->GetTermChar();
  // An empty end mark cuts nothing. The second trim is for a blank before the mark, as in "a ;".
  if (str::inpl::Trim(text).ends_with(term)) text.resize(text.size() - term.size());
  return str::Trim(text);
}

// Without its comment "s { # a" is "s {", which can be recognised as a start and serve as a name.
std::string ConfigView::Code(const std::string& line) const {
  return str::Trim(SeparateParam(line, syntax->GetCommentChar()).code);
}

bool ConfigView::Starts(const std::string& line) const {
  // A line that both starts and ends a section counts as neither here and in Ends, so it stays an
  // ordinary line and doesn't upset the nesting.
  return !syntax->EndedSection(line) && syntax->StartsSection(Code(line));
}

bool ConfigView::Ends(const std::string& line) const {
  return syntax->EndedSection(line) && !syntax->StartsSection(Code(line));
}

// Reading.

void ConfigView::SectionTune::Tune(Value& section, const Value& line) {
  // The pointer is kept until the section ends, so the caller's value must stay where it is.
  if (section.IsNull() || !section.Str().empty()) {
    open_sections.push_back(&section);
    ident_maps.emplace_back();
  }
  if (open_sections.empty()) return;

  const std::string text = str::Trim(line.Str());
  // Goes to the innermost open section. If a directive is there twice, the first one counts.
  if (const std::string name(Directive(text)); ident_params.contains(name)) ident_maps.back().try_emplace(name, text);
  if (!owner.Ends(text)) return;

  // Only at its end are the lines known that tell a section from others with the same start line,
  // so its name is completed in hindsight. A section that never ends keeps its start line as its
  // name.
  if (Value& ended = *open_sections.back(); !ended.IsNull() && !ident_maps.back().empty())
    ended = owner.syntax->MakeSectionPath(str::Trim(ended.Str()), ident_maps.back());
  open_sections.pop_back();
  ident_maps.pop_back();
}

/// For each line of the file, the name of the section that it starts.
std::vector<Value> ConfigView::SectionNames() const {
  // Full size from the beginning: the tuner holds pointers into this vector, which growth would
  // invalidate.
  std::vector<Value> names(lines.size());
  SectionTune tuner(*this, ident_params);
  auto name = names.begin();
  for (const auto& line : lines) {
    if (Starts(line)) *name = Code(line);
    tuner.Tune(*name++, Code(line));
  }
  return names;
}

ConfigView::ConfigView(const std::shared_ptr<BaseConfig>& config) : syntax(config), lines(config->GetList()) {
  syntax->GetIdentParams(ident_params);
  std::string path;
  int foreign = 0;  // how deep we are in a second server block of the same name, which is the administrator's own
  auto next = lines.begin();
  for (Value& name : SectionNames()) {
    // Moves on first, because registering a group's line can hand back the following line instead.
    // In that case the line isn't indexed.
    auto line = next++;
    if (!name.Str().empty()) {
      path = ChildPath(path, name.Str());
      // A path seen before is foreign only if its name was completed from lines inside. Sections
      // repeated with a plain start line, such as two "<D>", share one record instead.
      if (foreign || (sections.contains(path) && name.Str() != Code(*line))) ++foreign;
      // The section is open again, and the end of the earlier one must not attract new lines.
      if (!foreign) section_ends.erase(path);
    }
    // Lines outside of sections are never indexed and so never edited. This also skips an end
    // without a start.
    if (path.empty()) continue;
    if (!foreign) {
      if (syntax->IsUniqueParam(*line) && syntax->RegisterUniqueParam(path, line) == next) continue;
      Remember(path, line);
    }
    if (Ends(*line)) {
      path = ParentPath(path);
      if (foreign) --foreign;
    }
  }
}

// Keeping the index.

/// The section itself comes first.
StringList ConfigView::Subsections(const std::string& path) const {
  StringList paths;
  // The map is sorted, so paths with this prefix stand together; the check drops those that only
  // look alike.
  for (auto at = sections.lower_bound(path); at != sections.end() && at->first.starts_with(path); ++at)
    if (IsSubsection(path, at->first)) paths.push_back(at->first);
  return paths;
}

/// The line before which a section's next line goes.
LineIterator ConfigView::InsertionPoint(const std::string& path) const {
  // Before the end line if there is one, otherwise behind the last line known, and at the end of
  // the file for a path that isn't there.
  if (const auto end = section_ends.find(path); end != section_ends.end()) return end->second;
  if (const auto last = append_points.find(path); last != append_points.end()) return std::next(last->second);
  return lines.end();
}

/// Takes a line into a section's record. It stands before another one of that record, or is the section's last.
void ConfigView::Remember(const std::string& path, LineIterator line) {
  Record& record = sections[path];
  // Finds its place by the line that follows it in the file, so that line must already be indexed
  // if it belongs to the same record.
  record.insert(std::ranges::find(record, std::next(line), &ConfParam::line), {line});

  // A section without an end grows with what is put behind its last line, also when the line
  // belongs to a section inside it.
  for (auto& [open, last] : append_points)
    if (std::next(last) == line && IsSubsection(open, path)) last = line;
  if (Ends(*line)) {
    append_points.erase(path);
    section_ends[path] = line;
  } else if (!section_ends.contains(path) && record.back().line == line) {
    append_points[path] = line;
  }
}

/// The lines that a group has put between two others.
void ConfigView::RememberBetween(const std::string& path, LineIterator after, LineIterator before) {
  // One at a time, each as if it had just been put there.
  LineList added;
  // Left in place, a new line would be followed by another one that isn't indexed yet, and
  // Remember would put it at the end of the record.
  added.splice(added.end(), lines, std::next(after), before);
  while (!added.empty()) {
    lines.splice(before, added, added.begin());
    Remember(path, std::prev(before));
  }
}

// Moves append points off the range before the lines are gone. Records and ends aren't touched, so
// callers take those out first.
void ConfigView::Erase(LineIterator first, LineIterator last) {
  for (auto line = first; line != last; ++line)
    for (auto& [open, point] : append_points)
      if (point == line) point = std::prev(first);
  syntax->RemoveParam(first, last);
}

void ConfigView::Erase(Record& record, LineIterator line) {
  // A line that isn't in the record is left alone.
  if (std::erase_if(record, [&](const ConfParam& param) { return param.line == line; })) Erase(line, std::next(line));
}

template <class Map>
void ConfigView::UpdateSectionPath(Map& map, const std::string& from, const std::string& to) {
  // Renamed entries wait in a map of their own, so that the loop doesn't meet them again under the
  // new path.
  Map moved;
  for (auto at = map.begin(); at != map.end();) {
    const auto entry = at++;
    if (!IsSubsection(from, entry->first)) continue;
    auto node = map.extract(entry);
    node.key().replace(0, from.size(), to);
    moved.insert(std::move(node));
  }
  map.merge(moved);
}

void ConfigView::MoveSection(const std::string& from, const std::string& to) {
  if (from == to || !sections.contains(from)) return;
  // The name is taken, so this section leaves the index while its lines stay in the file.
  if (sections.contains(to)) return Forget(from);

  // Groups are registered under their path: they have to be forgotten under the old one and
  // registered again once the records have moved.
  for (const auto& path : Subsections(from)) syntax->ForgetUniqueParams(path);
  UpdateSectionPath(sections, from, to);
  UpdateSectionPath(section_ends, from, to);
  UpdateSectionPath(append_points, from, to);
  for (const auto& path : Subsections(to))
    for (auto& param : sections[path])
      if (syntax->IsUniqueParam(*param.line)) syntax->RegisterUniqueParam(path, param.line);
}

/// Takes a section and all in it out of the index.
void ConfigView::Forget(const std::string& path) {
  for (const auto& inner : Subsections(path)) {
    syntax->ForgetUniqueParams(inner);
    sections.erase(inner);
    section_ends.erase(inner);
    append_points.erase(inner);
  }
}

// Edits.

/// A key that is short enough finds anything. A section's frame and a group's lines don't give way to a plain line.
bool ConfigView::Replaceable(const std::string& found, const std::string& line) const {
  return Starts(found) == Starts(line) && !Ends(found) && !syntax->IsUniqueParam(found);
}

void ConfigView::AppendParam(const std::string& path, const std::string& line, const std::string& key) {
  if (path.empty() || Trimmed(line).empty()) return;
  const bool grouped = syntax->IsUniqueParam(line);
  const auto section = sections.find(path);
  if (section == sections.end()) {
    // The first line of an unknown path makes the section, at the place where its parent takes new
    // lines. An end or a group's line can't do that.
    if (!grouped && !Ends(line)) Remember(path, syntax->AppendParam(InsertionPoint(ParentPath(path)), line));
    return;
  }

  const auto pos = InsertionPoint(path);
  if (grouped) {
    // Taken before the insertion, so that the new lines are exactly those between the two.
    const auto after = std::prev(pos);
    syntax->AppendUniqueParam(path, pos, line);
    RememberBetween(path, after, pos);
    AXO_DEBUG(logger, "append unique param '%s'", str::Trim(line).c_str());
    return;
  }
  Record& record = section->second;
  // The line counts as present if one of the section's lines begins with its key or with its whole
  // text. Appending it twice therefore adds it once.
  if (FindParam(record, TrimTerm(key)) != record.end() || FindParam(record, TrimTerm(line)) != record.end()) return;
  // A section has one start and one end, however the file spells them.
  if (Starts(line) || (Ends(line) && section_ends.contains(path))) return;
  Remember(path, syntax->AppendParam(pos, line));
  AXO_DEBUG(logger, "append param '%s'", str::Trim(line).c_str());
}

/// The new lines take the place of the old ones, so that a save without a change leaves the file as it is.
void ConfigView::ChangeGroup(const std::string& path, const std::string& line) {
  Record& record = sections.at(path);
  const auto first =
      std::ranges::find(record, Directive(line), [](const ConfParam& param) { return Directive(*param.line); });
  auto pos = first == record.end() ? InsertionPoint(path) : first->line;
  const auto after = std::prev(pos);
  LineGroup removed;
  syntax->ChangeUniqueParam(path, pos, line, removed);
  RememberBetween(path, after, pos);
  // Comes last, because the new lines were placed before the first old one, which has to be in the
  // list and the record until they are indexed.
  for (const auto old : removed) Erase(record, old);
}

void ConfigView::ChangeParam(const std::string& path, const std::string& old_line, const std::string& new_line,
                             const std::string& key) {
  // Without a key the old line itself is looked for.
  const std::string beginning = str::Trim(Trimmed(key).empty() ? old_line : key);
  const auto section = sections.find(path);
  if (section == sections.end() || beginning.empty() || Trimmed(new_line).empty()) return;

  if (syntax->IsUniqueParam(new_line)) {
    ChangeGroup(path, new_line);
  } else {
    const auto found = FindParam(section->second, beginning);
    if (found == section->second.end() || !Replaceable(*found->line, new_line)) return;
    const std::string mark = syntax->GetCommentChar();
    // A template's line with a comment of its own would otherwise collect one more with each save.
    const bool commented = FindComment(new_line, mark.front()) != new_line.npos;
    // The administrator's comment moves to the new line: "KeepAlive On # fast" becomes "KeepAlive
    // Off# fast".
    syntax->ChangeParam(found->line,
                        commented ? new_line : str::Append(new_line, SeparateParam(*found->line, mark).comment, mark));
    // The path contains the start line, so the index has to follow from "<V 1>" to "<V 2>", with
    // the sections inside.
    if (Starts(new_line)) MoveSection(path, ChildPath(ParentPath(path), Code(new_line)));
  }
  AXO_DEBUG(logger, "Change param from '%s' to '%s'", str::Trim(old_line).c_str(), str::Trim(new_line).c_str());
}

void ConfigView::RemoveSection(const std::string& path) {
  const auto section = sections.find(path);
  if (section == sections.end()) return;
  // Has to be asked before Forget, which drops the end and the append point it is found by.
  const auto end = InsertionPoint(path);
  const Record record = std::move(section->second);
  Forget(path);

  // Sections that share the record go one by one: what stands between them is not theirs.
  for (auto first = record.begin(); first != record.end();) {
    // The record has only the section's own lines, so the end of an inner section can't be
    // mistaken for this one. Without an end, the lines up to the insertion point go.
    const auto last = std::find_if(first, record.end(), [&](const ConfParam& param) { return Ends(*param.line); });
    if (last == record.end()) return Erase(first->line, end);
    Erase(first->line, std::next(last->line));
    first = std::next(last);
  }
}

void ConfigView::RemoveParam(const std::string& path, const std::string& line, bool partial) {
  const auto section = sections.find(path);
  if (section == sections.end() || TrimTerm(line).empty()) return;
  if (Starts(line)) return RemoveSection(path);

  Record& record = section->second;
  if (syntax->IsUniqueParam(line)) {
    LineGroup removed;
    syntax->RemoveUniqueParam(path, line, partial, removed);
    for (const auto old : removed) {
      // Logged first, since the line is gone after Erase.
      AXO_DEBUG(logger, "deleted unique param '%s'", old->c_str());
      Erase(record, old);
    }
    return;
  }
  const auto found = FindParam(record, TrimTerm(line));
  if (found == record.end() || !Replaceable(*found->line, "")) return;
  Erase(record, found->line);
  // RemoveEmptySections reads the first line of a record, so an empty one mustn't stay.
  if (record.empty()) Forget(path);
  AXO_DEBUG(logger, "deleted param '%s'", str::Trim(line).c_str());
}

void ConfigView::RemoveEmptySections() {
  // A comment is content too and keeps its section alive.
  const auto isContent = [&](const ConfParam& param) {
    return !param.line->empty() && !Starts(*param.line) && !Ends(*param.line);
  };
  StringList empty;
  // The list of subsections includes the section itself, so a size of 1 means that none is inside.
  // A section around an empty one has 2 and outlasts this call. Paths are collected first because
  // removing changes the map.
  for (const auto& [path, record] : sections)
    if (std::ranges::none_of(record, isContent) && Subsections(path).size() == 1) empty.push_back(path);
  for (const auto& path : empty) {
    AXO_DEBUG(logger, "Remove empty section '%s'", str::Trim(*sections.at(path).front().line).c_str());
    RemoveSection(path);
  }
}

}  // namespace axo_template
