#pragma once
#include <template/value.h>

#include <memory>
#include <string>

/// Merges templates into a web server's configuration. What a template doesn't speak of stays as the administrator
/// wrote it; only empty lines go.
///
///   axo_template::ParserTemplate parser(axo_template::GetConfigType("Nginx", liveText));
///   parser.SetValue("NAME", oldName, newName).SetValue("SSL", axo_template::NullValue(), "on");
///   const std::string merged = parser.SetTemplate(templateText).ApplyTemplate().GetConfig();
///
/// The language is told in language.h. No file is written here.
namespace axo_template {

class BaseConfig;

/// A configuration's text, read as "Apache" or "Nginx". Any other type is a std::runtime_error.
std::shared_ptr<BaseConfig> GetConfigType(const std::string& type, const std::string& text);

/// One configuration and the merges into it; each works on what the last one left. Copies share everything.
class ParserTemplate {
 public:
  explicit ParserTemplate(const std::shared_ptr<BaseConfig>& syntax);

  /// A variable before and after the change; null where it doesn't exist. Values are logged: give no secrets.
  ParserTemplate& SetValue(const std::string& name, const Value& old_value, const Value& new_value);
  /// All that the other one has now, over one's own.
  ParserTemplate& SetValue(const ParserTemplate& other);
  /// Forgets the values and the template.
  ParserTemplate& ClearValues();

  /// Renders a template with the values as they are now. Throws axo_err::Error for a mistake in the template, and for
  /// a value with a control character, old or new, that one of its lines would take in.
  ParserTemplate& SetTemplate(const std::string& text);
  /// Merges. Does nothing the second time, until a value is set or the values are cleared.
  ParserTemplate& ApplyTemplate();

  /// The text after the last merge, without a final line feed; empty before the first.
  std::string GetConfig() const;
  /// The skeleton of the new rendering: its sections and the lines that tell them apart.
  std::string GetPrototype() const;

 private:
  struct Data;
  std::shared_ptr<Data> data_;
};

}  // namespace axo_template
