#pragma once
#include <template/syntax.h>
#include <template/value.h>

#include <map>
#include <memory>
#include <vector>

namespace axo_template {

struct ConfParam {
  LineIterator line;
};

/// An index over a configuration's lines, by section, that stays right through its own edits. Lines are addressed by
/// their section's path and their beginning, the key. What can't be found is left alone; nothing is an error. Lines
/// outside every section are out of reach.
class ConfigView {
 public:
  /// A section's start line, the lines directly in it and its end line, in the file's order. Sections with the same
  /// path follow each other in one record.
  using Record = std::list<ConfParam>;

  struct Line {
    std::string code;
    std::string comment;
  };

  explicit ConfigView(const std::shared_ptr<BaseConfig>& config);
  ConfigView(const ConfigView&) = delete;
  ConfigView& operator=(const ConfigView&) = delete;

  /// Adds the line at the section's end, unless a line begins with the key or with the line. A start line opens a
  /// section that isn't there yet, at the end of its parent.
  void AppendParam(const std::string& path, const std::string& line, const std::string& key);
  /// Replaces the line that begins with the key (without one: with the old line), and keeps its comment. A new start
  /// line gives the section a new path.
  void ChangeParam(const std::string& path, const std::string& old_line, const std::string& new_line,
                   const std::string& key);
  /// Removes the first line that begins so; for a start line, the section. `partial`: a grouped directive goes whole.
  void RemoveParam(const std::string& path, const std::string& line, bool partial);
  /// One pass: a section that only this call makes empty stays.
  void RemoveEmptySections();

  static Record::iterator FindParam(Record& record, const std::string& key);
  static Line SeparateParam(const std::string& line, const std::string& comment_char);
  /// Whether the candidate is that section or lies in it.
  static bool IsSubsection(const std::string& section, const std::string& candidate);
  /// Trimmed, and without the character that ends a directive.
  std::string TrimTerm(std::string text) const;

 protected:
  /// Adds to the start lines of sections what tells them apart. A file and a template get their names here alike.
  class SectionTune {
   public:
    SectionTune(const ConfigView& owner, const StringSet& ident_params) : owner(owner), ident_params(ident_params) {}
    /// Takes each line in turn. `section` is empty unless the line starts one, and must live until that has ended.
    void Tune(Value& section, const Value& line);

   private:
    const ConfigView& owner;
    StringSet ident_params;
    std::vector<Value*> open_sections;
    std::vector<StringMap> ident_maps;
  };

  void RemoveSection(const std::string& path);
  /// Gives the section and all in it another path. One that has that path already keeps it.
  void MoveSection(const std::string& from, const std::string& to);
  /// For lines as they stand in the file. One that ends a section and starts the next does neither.
  bool Starts(const std::string& line) const;
  bool Ends(const std::string& line) const;

  const std::shared_ptr<BaseConfig> syntax;
  StringSet ident_params;

 private:
  template <class Map>
  static void UpdateSectionPath(Map& map, const std::string& from, const std::string& to);
  std::string Code(const std::string& line) const;
  std::vector<Value> SectionNames() const;
  StringList Subsections(const std::string& path) const;
  LineIterator InsertionPoint(const std::string& path) const;
  void Remember(const std::string& path, LineIterator line);
  void RememberBetween(const std::string& path, LineIterator after, LineIterator before);
  void Erase(LineIterator first, LineIterator last);
  void Erase(Record& record, LineIterator line);
  void Forget(const std::string& path);
  bool Replaceable(const std::string& found, const std::string& line) const;
  void ChangeGroup(const std::string& path, const std::string& line);

  LineList& lines;
  std::map<std::string, Record> sections;
  // Each section is in one of these two: with its end line, or, while it has none, with the last line in it.
  std::map<std::string, LineIterator> section_ends;
  std::map<std::string, LineIterator> append_points;
};

}  // namespace axo_template
