#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/db/field.h>
#include <libsysimage/counter.h>
#include <libsysimage/stat.h>

#include <algorithm>

static axo_log::Module logger("stat", "core");

namespace Stat {

Field::Field(Recordset* row, const std::string& name) : name_(name) {
  row->Register(this);
}

axo_db::Field* KeyField::CreateDbField(axo_db::CustomTable* table) {
  return new axo_db::StringField(table, Name(), 64);
}

DataField::DataField(Recordset* row, const std::string& name, bool normalize, DataFoldType fold)
    : Field(row, name), normalize_(normalize), fold_(fold) {}

axo_db::Field* DataField::CreateDbField(axo_db::CustomTable* table) {
  return new axo_db::LongField(table, Name());
}

std::string DataField::Value() const {
  return str::Str(value_);
}

void DataField::Set(const std::string& value) {
  value_ = str::Int64(value);
}

void DataField::Fold(Field* other) {
  const long value = str::Int64(other->Value());
  switch (fold_) {
    case Sum:
      value_ += value;
      break;
    case Max:
      value_ = std::max(value_, value);
      break;
    case Min:
      value_ = std::min(value_, value);
      break;
    default:
      value_ = value;
  }
}

std::string DataField::GetFun() {
  static const char* const functions[] = {"sum", "max", "min"};
  if (fold_ < Sum || fold_ >= Last) return Name();
  return functions[fold_] + ("(" + Name() + ") ") + Name();
}

std::vector<Field*> Recordset::Fields(FieldType type) const {
  std::vector<Field*> found;
  for (Field* field : fields_)
    if (field->Type() == type) found.push_back(field);
  return found;
}

StringVector Recordset::Names(FieldType type) const {
  StringVector names;
  for (const Field* field : Fields(type)) names.push_back(field->Name());
  return names;
}

StringVector Recordset::GetKeysValues() const {
  StringVector values;
  for (const Field* field : Fields(Key))
    if (!field->Value().empty()) values.push_back(field->Value());
  return values;
}

StringVector Recordset::GetKeyNamesAndValues() const {
  StringVector conditions;
  for (const Field* field : Fields(Key)) {
    // For some databases it takes the next quote its meaning. No key needs one.
    if (field->Value().find('\\') != std::string::npos) throw axo_err::Value(field->Name(), field->Value());
    if (!field->Value().empty())
      conditions.push_back(field->Name() + "='" + str::Replace(field->Value(), "'", "''") + "'");
  }
  return conditions;
}

void Recordset::SetKeys(const StringVector& values) {
  for (std::size_t i = 0; i < std::min(values.size(), fields_.size()); ++i)
    if (fields_[i]->Type() == Key) fields_[i]->Set(values[i]);
}

Field* Recordset::FieldByName(const std::string& name) const {
  for (Field* field : fields_)
    if (field->Name() == name) return field;
  throw axo_err::Missed("recordset_field", name);
}

void Recordset::FromQuery(const std::shared_ptr<axo_db::Query>& query) {
  for (Field* field : fields_) field->Set(query->AsString(field->Name()));
}

void Recordset::FromXml(const axo_xml::XmlNode& node) {
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    const std::string name = child.Name();
    const auto field = std::find_if(fields_.begin(), fields_.end(), [&](Field* f) { return f->Name() == name; });
    if (name != "begin" && field != fields_.end()) (*field)->Set(child.Str());
  }
}

void Recordset::Fold(const Recordset& other) {
  count_ += other.count_;
  if (FoldKey() != other.FoldKey()) return;
  for (Field* field : fields_) {
    Field* const source = other.FieldByName(field->Name());
    if (field->Type() != Key) field->Fold(source);
  }
}

void Recordset::Normalize() {
  for (Field* field : fields_) Normalize(*field);
}

void Recordset::Normalize(Field& field) {
  const auto data = field.Type() == Data ? dynamic_cast<DataField*>(&field) : nullptr;
  if (!data || !data->NeedNormalize()) return;
  try {
    Singleton<counter::Cache>::Instance().Normalize(str::Join(GetKeysValues(), ":"), *data);
  } catch (const std::exception& e) {
    AXO_DEBUG(logger, "%s: %s", field.Name().c_str(), e.what());
  }
}

void Recordset::FieldDump() const {
  for (const Field* field : fields_) AXO_DEBUG(logger, "%s:'%s'", field->Name().c_str(), field->Value().c_str());
}

std::string to_fun(Field* field) {
  const auto data = field->Type() == Data ? dynamic_cast<DataField*>(field) : nullptr;
  return data ? data->GetFun() : field->Name();
}

}  // namespace Stat

void HeaderDebug(const char* file, int line, const std::string& text) {
  AXO_LOG(logger, DEBUG, "%s:%d %s", file, line, text.c_str());
}
