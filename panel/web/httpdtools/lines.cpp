/*
 * Writes and reads the directives that can be repeated within a section. The setters position on a
 * record or append one, fill its fields and end with Post.
 */
#include <libaxo/axolog.h>
#include <web/httpdtools/lines.h>

namespace apache {
namespace {

axo_log::Module logger("web", "panvera");

}  // namespace

std::string ChildDataSet::NewRecordTemplate() const {
  // With 2 tabs, one is put before the text of the base class. The number must be at least 1,
  // because a negative count would turn into a huge length.
  return std::string(tabs_ - 1, '\t') + LineDataSet::NewRecordTemplate();
}

void ValueLines::Add(const std::string& text) {
  AppendRecord(text);
  Post();
}

void dsPhpAdminValue::Set(const std::string& setting, const std::string& text) {
  Create(setting);
  value.Set('"' + text + '"');
  Post();
}

void dsPhpAdminFlag::Set(const std::string& setting, const std::string& state) {
  Create(setting);
  value.Set(state);
  Post();
}

void dsHeader::Set(const std::string& when, const std::string& action, const std::string& header,
                   const std::string& value) {
  // Appends instead of looking for the condition, since many headers can share one.
  AppendRecord(when);
  func.Set(action);
  var.Set(header);
  val.Set(value);
  Post();
}

std::string dsHeader::KeyVal(const RecordPtr& record) const {
  AXO_DEBUG(logger, "KeyVal Header %s", record.Get(0).c_str());
  return record.Get(0);
}

std::string Unquote(const std::string& value) {
  // A lone quote both begins and ends the value, hence the check of the length.
  const bool quoted = value.size() > 1 && value.starts_with('"') && value.ends_with('"');
  return quoted ? value.substr(1, value.size() - 2) : value;
}

}  // namespace apache
