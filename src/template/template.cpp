/*
 * Takes a merge from values to finished text behind one object. The values must be set first,
 * because SetTemplate renders the lines with them; ApplyTemplate then changes the lines that the
 * syntax object holds, and GetConfig gives the text as that left it. Two flags keep the results
 * from being worked out again until a value changes.
 */
#include <template/apache.h>
#include <template/language.h>
#include <template/nginx.h>
#include <template/private.h>
#include <template/template.h>

#include <stdexcept>

namespace axo_template {
namespace {

// Null erases the entry, so that marks and conditions find no such variable. An empty text stays
// in the map as a variable that exists.
void Assign(StringMap& values, const std::string& name, const Value& value) {
  if (value.IsNull()) {
    values.erase(name);
  } else {
    values[name] = value.Str();
  }
}

// The pointer leads into the map or to a literal, so it is good only until that entry changes.
const char* Shown(const StringMap& values, const std::string& name) {
  const auto found = values.find(name);
  return found == values.end() ? "Null" : found->second.c_str();
}

void LogValue(const std::string& name, const StringMap& old_values, const StringMap& new_values) {
  AXO_DEBUG(logger, "Template param '%s': old value '%s', new value '%s'", name.c_str(), Shown(old_values, name),
            Shown(new_values, name));
}

}  // namespace

std::shared_ptr<BaseConfig> GetConfigType(const std::string& type, const std::string& text) {
  if (type == "Apache") return std::make_shared<Apache>(text);
  if (type == "Nginx") return std::make_shared<Nginx>(text);
  throw std::runtime_error("Unknown config type");
}

struct ParserTemplate::Data : Template {
  // The base binds references to maps that are constructed after it, so its constructor must not
  // read them.
  explicit Data(const std::shared_ptr<BaseConfig>& syntax) : Template(syntax, old_values, new_values) {}
  using Template::actions;
  using Template::syntax;

  void Outdate() { applied = prototyped = false; }

  bool applied = false;
  bool prototyped = false;
  std::string config;
  std::string prototype;
  StringMap old_values;
  StringMap new_values;
};

ParserTemplate::ParserTemplate(const std::shared_ptr<BaseConfig>& syntax) : data_(std::make_shared<Data>(syntax)) {}

ParserTemplate& ParserTemplate::SetValue(const std::string& name, const Value& old_value, const Value& new_value) {
  Assign(data_->old_values, name, old_value);
  Assign(data_->new_values, name, new_value);
  LogValue(name, data_->old_values, data_->new_values);
  data_->Outdate();
  return *this;
}

ParserTemplate& ParserTemplate::SetValue(const ParserTemplate& other) {
  for (const auto side : {&Data::old_values, &Data::new_values}) {
    // A name that `other` lacks on one side keeps the value it has here on that side.
    for (const auto& [name, text] : (*other.data_).*side) {
      ((*data_).*side)[name] = text;
      LogValue(name, other.data_->old_values, other.data_->new_values);
    }
  }
  data_->Outdate();
  return *this;
}

ParserTemplate& ParserTemplate::ClearValues() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  data_->old_values.clear();
  data_->new_values.clear();
  // The actions were rendered from the values and go with them, so a new SetTemplate must follow.
  data_->actions.clear();
  data_->Outdate();
  return *this;
}

ParserTemplate& ParserTemplate::SetTemplate(const std::string& text) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  data_->SetTemplate(text);
  return *this;
}

ParserTemplate& ParserTemplate::ApplyTemplate() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (data_->applied) return *this;
  data_->ApplyTemplate(false);
  data_->ApplyTemplate(true);
  // Only after both passes, since the second can fill a section that the first has emptied.
  data_->RemoveEmptySections();
  data_->config = data_->syntax->Str();
  data_->applied = true;
  return *this;
}

std::string ParserTemplate::GetConfig() const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  return data_->config;
}

std::string ParserTemplate::GetPrototype() const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // Made from the actions and not from the file's lines, so it needs SetTemplate but not
  // ApplyTemplate.
  if (!data_->prototyped) data_->prototype = data_->GetPrototype();
  data_->prototyped = true;
  return data_->prototype;
}

}  // namespace axo_template
