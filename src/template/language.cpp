/*
 * Turns a template's text into the list of actions that the merge applies to the configuration.
 * SetTemplate goes through it line by line: branch lines move a tape of open blocks, an import
 * puts another file's text before what is left to read, and other lines but comments are stored
 * with the tape's state at that moment. They are rendered with both the old and the new values, so
 * that the merge can find what the file holds and write what replaces it.
 */
#include <libaxo/axofile.h>
#include <template/condition.h>
#include <template/language.h>
#include <template/private.h>

#include <algorithm>

namespace axo_template {
namespace {

// Between the two passes over a line, the characters that could make a mark of a value are replaced by control
// characters, which no value holds.
constexpr std::string_view kMarkup = "[%";
// Paired with kMarkup by position: "[" becomes \x01 and "%" becomes \x02, so both must keep the
// same length and order.
constexpr std::string_view kMasked = "\x01\x02";

std::string Translate(std::string text, std::string_view from, std::string_view to) {
  for (std::size_t i = 0; i < from.size(); ++i) std::ranges::replace(text, from[i], to[i]);
  return text;
}

Value Unmasked(Value value) {
  value.Str() = Translate(std::move(value.Str()), kMasked, kMarkup);
  return value;
}

/// One pass, with the values masked.
Value Substitute(std::string_view rest, std::string_view open, std::string_view close, const StringMap& values) {
  std::string result;
  for (auto at = rest.find(open); at != rest.npos; at = rest.find(open)) {
    result += rest.substr(0, at);
    rest.remove_prefix(at + open.size());
    const auto end = rest.find(close);
    const auto inner = Trimmed(rest.substr(0, end));
    // A statement such as "if $SSL == on" is given back alone, with its variables left for
    // Condition to look up. What was collected before it is dropped.
    if (!inner.starts_with('$')) return std::string(inner);

    const auto found = values.find(std::string(inner.substr(1)));
    // One missing variable makes the whole line null. An empty value doesn't: the line stays, with
    // nothing in that place.
    if (found == values.end()) return NullValue();
    // A line feed would begin a directive of the value's own.
    if (std::ranges::any_of(found->second, [](unsigned char c) { return c < ' ' || c == 0x7f; }))
      throw axo_err::Error("template", "control_character", found->first);
    // Masked, a value like "[% $X %]" can't be taken for a mark in the second pass. "50%" is
    // "50\x02" until Unmasked turns it back.
    result += Translate(found->second, kMarkup, kMasked);
    rest.remove_prefix(end == rest.npos ? rest.size() : end + close.size());
  }
  return result += rest;
}

bool IsStatement(std::string_view line, std::string_view word) {
  line = Trimmed(line);
  return line.starts_with("{%") && Trimmed(line.substr(2)).starts_with(word);
}

}  // namespace

bool Template::IsIf(const std::string& line) {
  return IsStatement(line, "if");
}

bool Template::IsImport(const std::string& line) {
  return IsStatement(line, "import");
}

Value Template::ParseString(const std::string& text, const std::string& open, const std::string& close,
                            const StringMap& values) const {
  return Unmasked(Substitute(text, open, close, values));
}

Template::ParseValues Template::Parse(const std::string& line) const {
  ParseValues parsed;
  const bool bothMarks = line.find("{%") != line.npos && line.find("[%") != line.npos;
  // In an nginx template "ssl_protocols [% $P %]" has the key "ssl_protocols" alone. A line with
  // both marks is keyed by its text up to "[%" instead.
  parsed.const_directive = !bothMarks && syntax->IsConstExpression(line);

  std::string key;
  const auto render = [&](const StringMap& values, bool trimKey) -> Value {
    Value keyed = Substitute(line, "{%", "%}", values);
    if (keyed.IsNull()) return keyed;
    // Taken between the passes, when the "{%" values are filled in and "[%" still shows where the
    // key must end.
    key = trimKey ? str::Trim(keyed.Str()) : keyed.Str();
    if (parsed.const_directive) key = syntax->GetKeyFieldConstParam(keyed.Str());
    return ParseString(keyed.Str(), "[%", "%]", values);
  };
  parsed.new_value = render(new_values, true);
  parsed.old_value = render(old_values, false);  // last, since the file holds the old key if there is one

  const auto cut = key.find("[%");
  parsed.partial_key = cut != key.npos;
  parsed.key = Unmasked(key.substr(0, cut));
  return parsed;
}

/// False when the line is none of if, elif, else and endif.
bool Template::TakeBranch(const std::string& line, int number, BoolStackTape& tape) const {
  if (IsStatement(line, "endif")) {
    tape.Endif();
  } else if (IsStatement(line, "else")) {
    if (tape.IsEmpty()) throw axo_err::Error("Unexpected expression 'ELSE' on line " + str::Str(number));
    const bool state = tape.Else();
    AXO_DEBUG(logger, "'%s' with result '%s'", line.c_str(), Word(state));
  } else if (IsIf(line) || IsStatement(line, "elif")) {
    const std::string statement = Parse(line).new_value.Str();
    const bool holds = Condition(statement, new_values).Result();
    // Blocks inside a skipped branch go on the tape too, since each has an endif that must close
    // it and not the block around it.
    const bool state = IsIf(line) ? tape.If(holds) : tape.Elif(holds);
    AXO_DEBUG(logger, "'%s' with result '%s'", statement.c_str(), Word(state));
  } else {
    return false;
  }
  return true;
}

/// The text that an import stands for.
std::string Template::Import(const std::string& line, StringSet& imported) const {
  const std::string path = axo_file::RealPath(std::string(Arguments(Parse(line).new_value.Str())));
  if (!axo_file::Exists(path)) return {};
  const auto refusal = [&](const char* object) {
    return axo_err::Error("template", object).add_param("filename", path, axo_access::AccessAdmin);
  };
  if (!imported.insert(path).second) throw refusal("circular_import");
  if (axo_file::Info(path).IsDir()) throw refusal("import");
  AXO_DEBUG(logger, "Importing file '%s'", path.c_str());
  return str::Trim(axo_file::Read(path));
}

void Template::AddAction(std::string line, bool active) {
  line.resize(std::min(line.find("{#}"), line.size()));
  // Trimmed, so that a section's name doesn't depend on its indentation. For other lines it stays
  // empty, which the merge tells from null, a section whose variable is missing.
  actions.push_back({Parse(line), syntax->StartsSection(line) ? Parse(str::Trim(line)) : ParseValues(), active});
}

// The directives that complete a section's name stand behind its start line, so this has to wait
// until all actions are stored.
void Template::TuneSections() {
  SectionTune newNames(*this, ident_params), oldNames(*this, ident_params);
  for (auto& [line, section, active] : actions) {
    newNames.Tune(section.new_value, line.new_value);
    // A name that wasn't given an old value has not changed. Without it the block would pass for a nameless one.
    oldNames.Tune(section.old_value, line.old_value.IsNull() ? line.new_value : line.old_value);
  }
}

void Template::SetTemplate(const std::string& text) {
  AXO_DEBUG(logger, "Create tapestack");
  actions.clear();
  BoolStackTape tape;
  StringSet imported;
  int number = 0;
  for (std::string rest = text; !rest.empty();) {
    const std::string line = str::GetWord(rest, '\n');
    if (TakeBranch(line, ++number, tape)) continue;
    if (IsImport(line)) {
      // In front of the rest, so that imports and branches in the file work as if written here.
      // This happens in a skipped branch too: the lines are then stored as inactive, and the merge
      // removes them from the configuration.
      rest = str::Append(Import(line, imported), rest, "\n");
    } else if (!Trimmed(line).starts_with("{#}")) {
      AddAction(line, tape.Active());
    }
  }
  if (!ident_params.empty()) TuneSections();
}

}  // namespace axo_template
