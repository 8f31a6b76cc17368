#include <template/language.h>
#include <template/private.h>

namespace axo_template {

/// Rewrites the file's line, unless the template has nothing new to say about it.
void Template::Update(const std::string& path, const ParseValues& line) {
  const bool changed = !line.old_value.IsNull() && line.old_value.Str() != line.new_value.Str();
  if (line.partial_key || line.const_directive || changed)
    ChangeParam(path, line.old_value.Str(), line.new_value.Str(), line.key.Str());
}

/// Finds a section under its old name, and removes it or gives it the new one.
void Template::PrepareSection(const std::string& parent, const TemplateActionItem& item) {
  const auto& [line, section, active] = item;
  const Value& name = section.old_value.IsNull() ? section.new_value : section.old_value;
  if (name.IsNull()) return;
  const std::string path = ChildPath(parent, name.Str());
  if (!active) {
    RemoveSection(path);
  } else if (!section.new_value.IsNull()) {
    Update(path, line);
    MoveSection(path, ChildPath(parent, section.new_value.Str()));  // a server block's name isn't in its start line
  }
}

void Template::ApplyTemplate(bool second_pass) {
  std::string path;
  int skipped = 0;  // how deep we are in a section without a name, whose lines must not act on its parent
  for (const auto& item : actions) {
    const auto& [line, section, active] = item;
    const bool starts = section.new_value.IsNull() || !section.new_value.Str().empty();
    const bool ends = !starts && Ends(line.new_value.Str());
    if (starts && !skipped && !second_pass) PrepareSection(path, item);
    if (skipped || section.new_value.IsNull()) {
      skipped += starts - ends;
      continue;
    }

    if (starts) path = ChildPath(path, section.new_value.Str());
    if (second_pass && active) {
      if (!starts) Update(path, line);
      AppendParam(path, line.new_value.Str(), line.key.Str());
    } else if (!second_pass && !active && !starts) {
      RemoveParam(path, line.key.Str().empty() ? line.new_value.Str() : line.key.Str(), line.partial_key);
    }
    if (ends) path = ParentPath(path);
  }
}

std::string Template::GetPrototype() const {
  std::string prototype;
  for (const auto& item : actions) {
    const std::string line = item.line.new_value.Str();
    const bool frame = syntax->StartsSection(line) || syntax->EndedSection(line);
    if (item.active && (frame || line.find("{%") != line.npos || ident_params.contains(std::string(Directive(line)))))
      str::inpl::Append(prototype, line, "\n");
  }
  return prototype;
}

}  // namespace axo_template
