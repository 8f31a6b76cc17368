#pragma once
#include <template/view.h>

#include <vector>

namespace axo_template {

class BoolStackTape;

/// A template is a server's configuration with these marks in it:
///
///   ServerName {% $NAME %}           a value that is part of the line's key: the line is found by its old text
///   ServerAdmin [% $EMAIL %]         a value that is not: the line is found by what stands before, and always
///   rewritten
///   {% if $SSL == on %}              with elif, else and endif, each on a line of its own; see condition.h
///   {% import etc/templates/x %}     another file's lines; each file once, and a missing one is skipped
///   {#} a comment                    to the end of the line
///
/// The new values choose the branches. Lines of the others are removed from the file, sections with all in them. A line
/// or section that needs a variable which doesn't exist is not written. What a value brings in is never read as a mark.
class Template : public ConfigView {
 public:
  struct ParseValues {
    Value new_value;
    Value old_value;
    Value key;
    bool partial_key = false;  // the key ends where a value begins
    bool const_directive = false;
  };

  struct TemplateActionItem {
    ParseValues line;
    ParseValues section;  // empty unless the line starts one
    bool active = true;
  };

  /// The maps must outlive the template.
  Template(const std::shared_ptr<BaseConfig>& config, const StringMap& old_values, const StringMap& new_values)
      : ConfigView(config), old_values(old_values), new_values(new_values) {}

  /// Renders all lines. Throws Error("template", …): "circular_import", "import" for a folder, "control_character";
  /// and an Error for an else without its if, whose line is counted with the imported ones.
  void SetTemplate(const std::string& text);
  ParseValues Parse(const std::string& line) const;
  /// Replaces the variables between one pair of delimiters; null when one doesn't exist. What isn't a variable there
  /// is a statement, and its text alone is the result.
  Value ParseString(const std::string& text, const std::string& open, const std::string& close,
                    const StringMap& values) const;
  static bool IsIf(const std::string& line);
  static bool IsImport(const std::string& line);

  /// The first pass removes, and renames sections; the second changes and adds.
  void ApplyTemplate(bool second_pass);
  std::string GetPrototype() const;

 protected:
  std::vector<TemplateActionItem> actions;

 private:
  bool TakeBranch(const std::string& line, int number, BoolStackTape& tape) const;
  std::string Import(const std::string& line, StringSet& imported) const;
  void AddAction(std::string line, bool active);
  void TuneSections();
  void Update(const std::string& path, const ParseValues& line);
  void PrepareSection(const std::string& parent, const TemplateActionItem& item);

  const StringMap& old_values;
  const StringMap& new_values;
};

}  // namespace axo_template
