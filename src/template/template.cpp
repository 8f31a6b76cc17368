#include <libaxo/axoerr.h>
#include <template/template.h>

namespace axo_template {

std::shared_ptr<BaseConfig> GetConfigType(const std::string&, const std::string&) {
  return nullptr;
}
ParserTemplate::ParserTemplate(const std::shared_ptr<BaseConfig>&) {}
ParserTemplate& ParserTemplate::SetValue(const std::string&, const Value&, const Value&) {
  return *this;
}
ParserTemplate& ParserTemplate::SetValue(const ParserTemplate&) {
  return *this;
}
ParserTemplate& ParserTemplate::ClearValues() {
  return *this;
}
ParserTemplate& ParserTemplate::SetTemplate(const std::string&) {
  return *this;
}
ParserTemplate& ParserTemplate::ApplyTemplate() {
  throw axo_err::Unavailable("template", "merge");
}
std::string ParserTemplate::GetConfig() const {
  return {};
}
std::string ParserTemplate::GetPrototype() const {
  return {};
}

}  // namespace axo_template
