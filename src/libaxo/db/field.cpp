/*
 * Converts typed C++ values to the texts that a table's current record holds, and back. A field
 * keeps no value of its own: it registers with its table, gets a column number, and passes reads
 * and writes on under that number. The typed classes build on the virtual AsString and Set, so an
 * override takes part in their assignments too. New keys come from a counter that is used only
 * under its lock.
 */
#include <libaxo/axostr_utf8.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/cache_impl.h>
#include <libaxo/db/crypted.h>
#include <libaxo/db/money.h>

#include <algorithm>
#include <cmath>

namespace axo_db {

// AddField gets the object while only the name and type are filled in. Sizes, defaults and
// reference rules follow in the derived constructors, so AddField can't rely on them, nor on
// index_.
Field::Field(CustomTable* table, const std::string& name, FieldType type) : table_(table) {
  info_.name = name;
  info_.type = type;
  index_ = table->AddField(this);
}

std::string Field::AsString() const {
  return table_->Get(index_);
}
std::string Field::OldValue() const {
  return table_->OldValue(index_);
}
void Field::Set(const std::string& value) {
  table_->DoSet(index_, value);
}
void Field::SetNull() {
  table_->DoSetNull(index_);
}
bool Field::IsNull() const {
  return table_->IsNull(index_);
}
bool Field::IsChanged() const {
  return table_->IsChanged(index_, &info_);
}
bool Field::Lookup(const std::string& value) {
  return table_->FindByField(*this, value);
}
QueryPtr Field::Query(const std::string& sql) const {
  return table_->cache()->Query(sql);
}

Field& Field::operator=(const Field& other) {
  // NULL reads as an empty text, so without this test a NULL would arrive as "".
  if (other.IsNull()) {
    SetNull();
  } else {
    Set(other.AsString());
  }
  return *this;
}

// Whole numbers.

IntField::operator int() const {
  return static_cast<int>(str::Int64(AsString()));
}
IntField& IntField::operator=(int value) {
  Set(str::Str(value));
  return *this;
}
IntField& IntField::operator+=(int value) {
  // The sum is made unsigned because signed overflow is undefined. It wraps instead: 2147483647 +
  // 1 gives -2147483648.
  return *this = static_cast<int>(static_cast<unsigned>(int(*this)) + static_cast<unsigned>(value));
}
IntField& IntField::operator-=(int value) {
  return *this = static_cast<int>(static_cast<unsigned>(int(*this)) - static_cast<unsigned>(value));
}

LongField::operator long long() const {
  return str::Int64(AsString());
}
LongField& LongField::operator=(long long value) {
  Set(str::Str(static_cast<long>(value)));
  return *this;
}
LongField& LongField::operator+=(long long value) {
  using U = unsigned long long;
  return *this = static_cast<long long>(static_cast<U>(static_cast<long long>(*this)) + static_cast<U>(value));
}
LongField& LongField::operator-=(long long value) {
  using U = unsigned long long;
  return *this = static_cast<long long>(static_cast<U>(static_cast<long long>(*this)) - static_cast<U>(value));
}

// Keys.

KeyField::KeyField(CustomTable* table) : IntField(table, "id") {
  info().nullable = false;
  info().primary = true;
}

int KeyField::GetLast() const {
  const auto result = Query("SELECT MAX(" + info().name + ") FROM " + table()->name());
  // MAX without GROUP BY gives one row even for an empty table, with NULL in it, which reads as 0.
  // No row at all therefore means that the query failed.
  if (result->Eof()) axo_err::Fault("Failed to get MAX for field " + info().name + " from table " + table()->name());
  return result->AsInt(0);
}

// Takes over the value only. The counter and the first number belong to this column and stay.
AutoIncrement& AutoIncrement::operator=(const AutoIncrement& other) {
  Field::operator=(other);
  return *this;
}

IncCounter& AutoIncrement::Counter() {
  // Fetched at the first use and then kept, so the table is asked once per field object.
  if (!counter_) counter_ = table()->GetIncCounter(info().name);
  return *counter_;
}

void AutoIncrement::Generate() {
  auto& counter = Counter();
  int next;
  {
    // The lock covers the query as well as the step to the next number; otherwise two threads
    // could both start from the same MAX. The record is written after the lock is released.
    const axo_thread::SafeSection section(counter.lock);
    // -1 means that the greatest key isn't known yet; an empty table gives 0, which is a known
    // one.
    if (counter.last == -1) counter.last = GetLast();
    // With first_ = 100 and an empty table this gives max(100, 0 + 1) = 100, then 101. If the
    // table already holds key 250, it gives 251.
    next = counter.last = std::max(first_, counter.last + 1);
  }
  *this = next;
}

void AutoIncrement::Reset() {
  auto& counter = Counter();
  const axo_thread::SafeSection section(counter.lock);
  // Makes the next Generate ask the database again. Numbers given out above the greatest stored
  // key can then come again.
  counter.last = -1;
}

ReferenceField::ReferenceField(CustomTable* table, const std::string& name) : ReferenceField(table, name, name) {}
ReferenceField::ReferenceField(CustomTable* table, const std::string& name, ReferenceType kind)
    : ReferenceField(table, name, name, kind) {}
ReferenceField::ReferenceField(CustomTable* table, const std::string& name, const std::string& ref_table)
    : IntField(table, name, FieldType::Reference) {
  info().ref_table = ref_table;
  info().on_delete = ReferenceType::SetNull;
  info().on_update = ReferenceType::Cascade;
}
ReferenceField::ReferenceField(CustomTable* table, const std::string& name, const std::string& ref_table,
                               ReferenceType kind)
    : ReferenceField(table, name, ref_table) {
  // Replaces both rules set by the constructor called first. SetNull given here therefore also
  // applies to a changed key, which is followed when no kind is given.
  info().on_delete = info().on_update = kind;
  info().nullable = kind == ReferenceType::SetNull;
}
ReferenceField& ReferenceField::operator=(const KeyField& key) {
  Field::operator=(key);
  return *this;
}

// Texts.

StringField::StringField(CustomTable* table, const std::string& name, size_t size)
    : Field(table, name, FieldType::String) {
  info().size = size;
}
StringField& StringField::operator=(const std::string& value) {
  Set(value);
  return *this;
}
StringField& StringField::operator+=(const std::string& value) {
  // A NULL counts as an empty text, so adding to it stores just the new part.
  Set(AsString() + value);
  return *this;
}

TextField& TextField::operator=(const std::string& value) {
  Set(value);
  return *this;
}

BoolField::BoolField(CustomTable* table, const std::string& name) : Field(table, name, FieldType::String) {
  // Room for "off", the longer of the two words.
  info().size = 3;
  info().has_default = true;
  info().default_value = "off";
  info().nullable = false;
}
BoolField& BoolField::operator=(bool value) {
  Set(str::OnOff(value));
  return *this;
}

IDNField::IDNField(CustomTable* table, const std::string& name)
    : Field(table, name, FieldType::String), unicode_(table, name + "_idn", 254) {
  info().size = 254;
  unicode_.info().access_write = axo_access::AccessNone;
}
// Assignments reach this override through the virtual Set, which keeps the two columns in step.
// The Unicode form is always derived from the given name, and decoding comes before either column
// is written.
void IDNField::Set(const std::string& value) {
  unicode_.Set(str::puny::Decode(value));
  Field::Set(value);
}
void IDNField::SetNull() {
  unicode_.SetNull();
  Field::SetNull();
}
IDNField& IDNField::operator=(const std::string& value) {
  Set(value);
  return *this;
}

// Dates.

DateField& DateField::operator=(const axo_date::Date& value) {
  Set(value.AsDate());
  return *this;
}
DateTimeField& DateTimeField::operator=(const axo_date::DateTime& value) {
  Set(value.AsDateTime());
  return *this;
}

// Fractions.

std::string Precision2Str(int precision, double value) {
  // As many decimals as the binary digits carry for a number of this size.
  const double digits = value == 0 ? 0 : precision * std::log10(2.0) - std::log10(std::fabs(value));
  // For 24 binary digits and 0.1 this is 7.2 + 1 = 8.2, so 8 decimals. At least one decimal is
  // kept so that the text has a point: the zeros of 100 would otherwise be cut off below. Values
  // too small for 20 decimals become "0".
  std::string text = str::Str(value, static_cast<int>(std::clamp(digits, 1.0, 20.0)));
  text.erase(std::max<size_t>(text.find_last_not_of('0') + 1, 1));
  // "100.0" has become "100." by now, and ends as "100".
  if (text.ends_with('.')) text.pop_back();
  return text;
}

FloatField::FloatField(CustomTable* table, const std::string& name, size_t precision)
    : Field(table, name, FieldType::Float) {
  info().precision = precision;
}
FloatField::operator float() const {
  return static_cast<float>(str::Double(AsString()));
}
FloatField& FloatField::operator=(float value) {
  // Widening to double shows digits that a float doesn't carry: 0.1f becomes 0.10000000149. With a
  // precision of 24 they are rounded away, and "0.1" is stored.
  Set(Precision2Str(static_cast<int>(info().precision), value));
  return *this;
}

DoubleField::DoubleField(CustomTable* table, const std::string& name, size_t precision)
    : Field(table, name, FieldType::Double) {
  info().precision = precision;
}
DoubleField::operator double() const {
  return str::Double(AsString());
}
DoubleField& DoubleField::operator=(double value) {
  Set(Precision2Str(static_cast<int>(info().precision), value));
  return *this;
}

}  // namespace axo_db
