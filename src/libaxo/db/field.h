#pragma once
#include <libaxo/axodate.h>
#include <libaxo/db/connection.h>

#include <cstddef>
#include <memory>
#include <string>

/// The columns of a table class. A column is two things: the description from which the table is made, and the typed
/// value of that column in the table object's current record.
///
///   class Site : public axo_db::Table {
///    public:
///     Site() : Table("site"), Home(this, "home", 255), Owner(this, "owner", "users", axo_db::ReferenceType::Cascade)
///     {} axo_db::StringField Home; axo_db::ReferenceField Owner;
///   };
///
/// Reading NULL gives an empty text, 0 or false. Reading or writing without a current record is an AssertError. A text
/// longer than the column is refused as "field_data_too_long", and the record stays as it was.
namespace axo_db {

class CustomTable;
struct IncCounter;

class Field {
 public:
  /// Declares the column; a table has each name once.
  Field(CustomTable* table, const std::string& name, FieldType type);
  Field(const Field&) = delete;
  virtual ~Field() = default;
  /// Takes over another field's readable value, and its NULL.
  Field& operator=(const Field& other);

  virtual std::string AsString() const;
  /// The value that the record had when it was read; empty for a new record.
  virtual std::string OldValue() const;
  virtual void Set(const std::string& value);
  virtual void SetNull();

  // For the table's constructor: changes go to the history table, words to the global search.
  virtual void SetSaveHistory() { info_.save_history = true; }
  virtual void SetGlobalSearchIndex() { info_.global_search = true; }

  operator std::string() const { return AsString(); }
  bool IsNull() const;
  /// Against the record as it was read; for a new one against the default.
  bool IsChanged() const;

  /// Makes the record with this value current; false when there is none.
  bool Lookup(const std::string& value);

  /// Runs SQL in the thread's transaction of the table's database.
  QueryPtr Query(const std::string& sql) const;

  TableDesc::Field& info() { return info_; }
  const TableDesc::Field& info() const { return info_; }
  /// The column's number, from 0.
  size_t index() const { return index_; }

 protected:
  CustomTable* table() const { return table_; }

 private:
  CustomTable* table_;
  TableDesc::Field info_;
  size_t index_;
};

inline bool operator==(const Field& field, const std::string& text) {
  return field.AsString() == text;
}
inline bool operator==(const Field& field, const char* text) {
  return field.AsString() == text;
}
inline std::string operator+(const std::string& text, const Field& field) {
  return text + field.AsString();
}
inline std::string operator+(const char* text, const Field& field) {
  return text + field.AsString();
}
inline std::string operator+(const Field& field, const std::string& text) {
  return field.AsString() + text;
}
template <size_t N>
std::string operator+(const Field& field, const char (&text)[N]) {
  return field.AsString() + text;
}

/// A text that is no number reads as 0, one that begins with a number as that number.
class IntField : public Field {
 public:
  IntField(CustomTable* table, const std::string& name) : IntField(table, name, FieldType::Int) {}

  operator int() const;
  IntField& operator=(int value);
  IntField& operator=(const IntField&) = default;
  IntField& operator+=(int value);
  IntField& operator-=(int value);
  bool operator==(int value) const { return int(*this) == value; }
  bool operator==(const IntField& other) const { return int(*this) == int(other); }

 protected:
  IntField(CustomTable* table, const std::string& name, FieldType type) : Field(table, name, type) {}
};

/// The key column "id".
class KeyField : public IntField {
 public:
  explicit KeyField(CustomTable* table);

  using IntField::operator=;
  KeyField& operator=(const KeyField&) = default;

  /// The greatest key in the database; 0 for an empty table.
  int GetLast() const;
};

/// A key that numbers new records itself, in one row for all threads. A number that was given is never given again,
/// also when its record is not stored.
class AutoIncrement : public KeyField {
 public:
  explicit AutoIncrement(CustomTable* table, int first = 1) : KeyField(table), first_(first) {}

  using IntField::operator=;
  AutoIncrement& operator=(const AutoIncrement& other);

  /// Gives the current record the next number.
  void Generate();
  /// The next number follows the greatest one in the database again.
  void Reset();

 private:
  IncCounter& Counter();
  std::shared_ptr<IncCounter> counter_;
  int first_;
};

/// Holds the key of a record of another table, by default the one named like the column. `kind` says what becomes of
/// this record when the other one is deleted or gets another key; with SetNull alone the column may be NULL. Without
/// `kind` a delete sets it to NULL, and a new key is followed.
class ReferenceField : public IntField {
 public:
  ReferenceField(CustomTable* table, const std::string& name);
  ReferenceField(CustomTable* table, const std::string& name, ReferenceType kind);
  ReferenceField(CustomTable* table, const std::string& name, const std::string& ref_table);
  ReferenceField(CustomTable* table, const std::string& name, const std::string& ref_table, ReferenceType kind);

  using IntField::operator=;
  ReferenceField& operator=(const ReferenceField&) = default;
  /// Refers to the other table's current record.
  ReferenceField& operator=(const KeyField& key);
};

class LongField : public Field {
 public:
  LongField(CustomTable* table, const std::string& name) : Field(table, name, FieldType::Long) {}

  operator long long() const;
  LongField& operator=(long long value);
  LongField& operator=(const LongField&) = default;
  LongField& operator+=(long long value);
  LongField& operator-=(long long value);
};

/// A text of at most `size` bytes.
class StringField : public Field {
 public:
  StringField(CustomTable* table, const std::string& name, size_t size);

  StringField& operator=(const std::string& value);
  StringField& operator=(const StringField&) = default;
  StringField& operator+=(const std::string& value);
};

/// A text of any length.
class TextField : public Field {
 public:
  TextField(CustomTable* table, const std::string& name) : Field(table, name, FieldType::Text) {}

  TextField& operator=(const std::string& value);
  TextField& operator=(const TextField&) = default;
};

/// Holds "on" or "off", by default "off".
class BoolField : public Field {
 public:
  BoolField(CustomTable* table, const std::string& name);

  operator bool() const { return AsString() == "on"; }
  BoolField& operator=(bool value);
  BoolField& operator=(const char* text) = delete;  // "off" would be true; Set() takes texts
  BoolField& operator=(const BoolField&) = default;
};

/// Reading NULL as a date throws the "date" error of axo_date.
class DateField : public Field {
 public:
  DateField(CustomTable* table, const std::string& name) : Field(table, name, FieldType::Date) {}

  axo_date::Date AsDate() const { return axo_date::Date(AsString()); }
  operator axo_date::Date() const { return AsDate(); }
  DateField& operator=(const axo_date::Date& value);
  DateField& operator=(const DateField&) = default;
};

class DateTimeField : public Field {
 public:
  DateTimeField(CustomTable* table, const std::string& name) : Field(table, name, FieldType::DateTime) {}

  axo_date::DateTime AsDateTime() const { return axo_date::DateTime(AsString()); }
  axo_date::Date AsDate() const { return axo_date::Date(AsString()); }
  operator axo_date::DateTime() const { return AsDateTime(); }
  DateTimeField& operator=(const axo_date::DateTime& value);
  DateTimeField& operator=(const DateTimeField&) = default;
};

/// `precision` counts the binary digits that a value keeps.
class FloatField : public Field {
 public:
  FloatField(CustomTable* table, const std::string& name, size_t precision);

  operator float() const;
  FloatField& operator=(float value);
  FloatField& operator=(const FloatField&) = default;
};

class DoubleField : public Field {
 public:
  DoubleField(CustomTable* table, const std::string& name, size_t precision);

  operator double() const;
  DoubleField& operator=(double value);
  DoubleField& operator=(const DoubleField&) = default;
};

/// A domain name, kept twice: as it is given, normally in ASCII form, and in Unicode in the column NAME_idn. The
/// history shows the Unicode form.
class IDNField : public Field {
 public:
  IDNField(CustomTable* table, const std::string& name);

  void Set(const std::string& value) override;
  void SetNull() override;
  void SetSaveHistory() override { unicode_.SetSaveHistory(); }
  /// As SetGlobalSearchIndex, for the Unicode form.
  virtual void SetIndexIt() { unicode_.SetGlobalSearchIndex(); }

  IDNField& operator=(const std::string& value);
  IDNField& operator=(const IDNField&) = default;

 private:
  StringField unicode_;
};

/// A number with as many decimals as so many binary digits carry, without zeros at the end.
std::string Precision2Str(int precision, double value);

}  // namespace axo_db
