#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/record.h>

#include <fstream>
#include <utility>

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

// The table's own set-up file, if there is one: for this database or for all.
std::string SetupFile(const std::string& label, const std::string& table) {
  const std::string common = axo_file::ConcatPath("etc", "sql", table + ".sql");
  if (label.empty()) return common;
  const std::string own = axo_file::ConcatPath("etc", "sql", label + "." + table + ".sql");
  return axo_file::Exists(own) ? own : common;
}

}  // namespace

CustomTable::CustomTable(const std::string& name) {
  desc_.name = name;
}

CustomTable::~CustomTable() = default;

size_t CustomTable::AddField(Field* field) {
  const std::string& column = field->info().name;
  if (!by_name_.try_emplace(column, field).second) {
    axo_err::Fault("Duplicate field name '" + column + "' in table '" + name() + "'");
  }
  fields_.push_back(field);
  return fields_.size() - 1;
}

void CustomTable::AddIndex(IndexType type, const std::vector<Field*>& fields) {
  std::string key;
  for (const auto field : fields) {
    if (type == IndexType::Unique) field->info().nullable = false;
    str::inpl::Append(key, field->info().name, ",");
  }
  desc_.indexes.emplace(key, type == IndexType::Unique);
}

void CustomTable::AddIndex(IndexType type, Field& a) {
  AddIndex(type, {&a});
}
void CustomTable::AddIndex(IndexType type, Field& a, Field& b) {
  AddIndex(type, {&a, &b});
}
void CustomTable::AddIndex(IndexType type, Field& a, Field& b, Field& c) {
  AddIndex(type, {&a, &b, &c});
}
void CustomTable::AddIndex(IndexType type, Field& a, Field& b, Field& c, Field& d) {
  AddIndex(type, {&a, &b, &c, &d});
}

Field* CustomTable::FieldByName(const std::string& name) const {
  const auto found = by_name_.find(name);
  return found == by_name_.end() ? nullptr : found->second;
}

const TableDesc& CustomTable::desc() const {
  desc_.fields.resize(fields_.size());
  for (size_t i = 0; i < fields_.size(); ++i) desc_.fields[i] = &fields_[i]->info();
  return desc_;
}

std::shared_ptr<IncCounter> CustomTable::GetIncCounter(const std::string& column) const {
  return cache_->GetCounterPtr(name(), column);
}

void CustomTable::OnCreateTable() {
  std::ifstream file(SetupFile(cache_->params().label, name()));
  for (std::string line; std::getline(file, line);) {
    if (line.empty()) continue;
    try {
      cache_->Query(line);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Error in request: '%s'. %s", line.c_str(), e.what());
    }
  }
  if (file.bad()) throw axo_err::Error("file", "read", SetupFile(cache_->params().label, name()));
}

// The values of the current record.

TableData& CustomTable::Record(size_t column) const {
  axo_err::Assert(record_ != nullptr, "Try to get data of nll record");
  axo_err::Assert(column < fields_.size(), "Field number out of range");
  return *record_;
}

bool CustomTable::IsNew() const {
  return record_ && !record_->old && (!record_->stored || record_ == inserted_);
}

bool CustomTable::IsNull(size_t column) const {
  return Record(column).values[column].null;
}

std::string CustomTable::Get(size_t column) const {
  return Record(column).values[column].text;
}

std::string CustomTable::OldValue(size_t column) const {
  const auto& old = Record(column).old;
  return old ? old->values[column].text : "";
}

std::string CustomTable::AsString(size_t column) const {
  axo_err::Assert(column < fields_.size(), "Field number out of range");
  return fields_[column]->AsString();
}

void CustomTable::Set(size_t column, const std::string& value) {
  axo_err::Assert(column < fields_.size(), "Field number out of range");
  fields_[column]->Set(value);
}

void CustomTable::SetNull(size_t column) {
  axo_err::Assert(column < fields_.size(), "Field number out of range");
  fields_[column]->SetNull();
}

void CustomTable::New() {
  auto record = std::make_shared<TableData>();
  record->values.resize(fields_.size());
  for (size_t i = 0; i < fields_.size(); ++i) {
    const auto& info = fields_[i]->info();
    if (info.has_default) record->values[i] = {info.default_value, false, false};
  }
  record_ = std::move(record);
}

void CustomTable::Edit() {
  if (!record_ || !record_->stored) return;
  auto copy = std::make_shared<TableData>(*record_);
  copy->old = record_;
  copy->version = 0;
  copy->stored = false;
  record_ = std::move(copy);
}

void CustomTable::DoSet(size_t column, const std::string& value) {
  Record(column);
  const auto& info = fields_[column]->info();
  if (info.size != 0) {
    const size_t length = cache_->GetConnection()->FieldValueSize(info, value);
    if (length > info.size) {
      AXO_LOG(logger, WARNING, "Can't set value to field '%s' that is longer (%zu) than field size (%zu).",
              info.name.c_str(), length, size_t(info.size));
      throw axo_err::Error("field_data_too_long", info.name, str::Str(long(info.size)));
    }
  }
  Edit();
  const bool changed = !record_->old || record_->old->values[column].null || record_->old->values[column].text != value;
  record_->values[column] = {value, false, changed};
}

void CustomTable::DoSetNull(size_t column) {
  Record(column);
  Edit();
  // In a new record NULL is a change only where the database would fill in a default.
  const bool changed = record_->old ? !record_->old->values[column].null : fields_[column]->info().has_default;
  record_->values[column] = {"", true, changed};
}

bool CustomTable::IsChanged(size_t column, const TableDesc::Field* desc) const {
  const auto& record = Record(column);
  const auto& value = record.values[column];
  if (record.old) {
    const auto& old = record.old->values[column];
    return value.text != old.text || value.null != old.null;
  }
  if (!desc) desc = &fields_[column]->info();
  return desc->has_default ? value.null || value.text != desc->default_value : !value.null;
}

void CustomTable::Clone() {
  const auto source = record_;
  New();
  for (size_t i = 0; i < fields_.size(); ++i) {
    const auto& info = fields_[i]->info();
    const auto& fresh = record_->values[i];
    if (info.has_default ? fresh.null || fresh.text != info.default_value : !fresh.null) continue;  // New's own choice
    // The stored text: what is encrypted stays so.
    if (source->values[i].null) {
      DoSetNull(i);
    } else {
      DoSet(i, source->values[i].text);
    }
  }
}

IdTable::IdTable(const std::string& name) : CustomTable(name), Id(this) {
  Id.info().access_write = axo_access::AccessNone;
}

void IdTable::New() {
  CustomTable::New();
  Id.Generate();
}

Table::Table(const std::string& name, size_t name_size) : IdTable(name), Name(this, "name", name_size) {
  AddIndex(IndexType::Unique, Name);
}

void Table::AssertByName(const std::string& name) {
  if (!Name.Lookup(name)) throw axo_err::Missed(this->name(), name);
}

Many2Many::Many2Many(const std::string& name, const std::string& first_table, const std::string& second_table,
                     const std::string& first_column, const std::string& second_column)
    : CustomTable(name),
      first_(this, first_column.empty() ? first_table : first_column, first_table, ReferenceType::Cascade),
      second_(this, second_column.empty() ? second_table : second_column, second_table, ReferenceType::Cascade) {
  first_.info().primary = second_.info().primary = true;
}

void Many2Many::Set(const std::string& first, const std::string& second) {
  CustomTable::Set(0, first);
  CustomTable::Set(1, second);
}

bool Many2Many::Find(const std::string& first, const std::string& second) {
  return CustomTable::Find(first + "," + second);
}

void Many2Many::Assert(const std::string& first, const std::string& second) {
  CustomTable::Assert(first + "," + second);
}

void Many2Many::Insert(const std::string& first, const std::string& second) {
  New();
  Set(first, second);
  Post();
}

}  // namespace axo_db
