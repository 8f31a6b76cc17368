#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <libaxo/db/connection.h>

#include <memory>
#include <string>
#include <vector>

namespace axo_db {
class CustomTable;
class Field;
}  // namespace axo_db

/// Rows of statistics: what was measured, and the numbers.
///
///   struct Traffic : Stat::Recordset {
///     Stat::KeyField host{this, "host"};
///     Stat::DataField bytes{this, "bytes", true, Stat::Sum};
///     std::string FoldKey() const override { return host.Value(); }
///   };
namespace Stat {

enum FieldType : int { Key = 0, Data = 1 };
/// What becomes of a number when another row is folded into this one.
enum DataFoldType : int { Sum = 0, Max = 1, Min = 2, Last = 3 };

class Recordset;

class Field {
 public:
  /// Fields stand in their row in the order in which they are made.
  Field(Recordset* row, const std::string& name);
  Field(const Field&) = delete;

  virtual FieldType Type() const = 0;
  /// The column for this field, which belongs to the caller.
  virtual axo_db::Field* CreateDbField(axo_db::CustomTable* table) = 0;
  virtual std::string Value() const = 0;
  virtual DataFoldType FoldType() { return Last; }
  virtual void Fold(Field* /*other*/) {}
  virtual void Set(const std::string& value) = 0;
  /// What a SELECT names to get it from many rows.
  virtual std::string GetFun() { return name_; }
  virtual ~Field() = default;

  std::string Name() const { return name_; }

 private:
  const std::string name_;
};

class KeyField : public Field {
 public:
  using Field::Field;
  FieldType Type() const override { return Key; }
  axo_db::Field* CreateDbField(axo_db::CustomTable* table) override;
  std::string Value() const override { return value_; }
  void Set(const std::string& value) override { value_ = value; }
  KeyField& operator=(const std::string& value) {
    value_ = value;
    return *this;
  }

 private:
  std::string value_;
};

class DataField : public Field {
 public:
  /// `normalize`: the number only grows until its source starts again, and its increase is wanted.
  DataField(Recordset* row, const std::string& name, bool normalize, DataFoldType fold);

  FieldType Type() const override { return Data; }
  axo_db::Field* CreateDbField(axo_db::CustomTable* table) override;
  std::string Value() const override;
  void Fold(Field* other) override;
  void Set(const std::string& value) override;
  std::string GetFun() override;

  bool NeedNormalize() const { return normalize_; }
  long Int() const { return value_; }
  DataField& operator=(long value) {
    value_ = value;
    return *this;
  }

 private:
  long value_ = 0;
  const bool normalize_;
  const DataFoldType fold_;
};

class Recordset {
 public:
  Recordset() = default;
  Recordset(const Recordset&) = delete;
  Recordset& operator=(const Recordset&) = delete;

  /// Rows with the same one belong together.
  virtual std::string FoldKey() const = 0;
  virtual ~Recordset() = default;

  void Register(Field* field) { fields_.push_back(field); }
  std::vector<Field*> Fields() const { return fields_; }
  std::vector<Field*> Fields(FieldType type) const;
  StringVector GetKeys() const { return Names(Key); }
  StringVector GetDataFields() const { return Names(Data); }
  /// Without the empty ones.
  StringVector GetKeysValues() const;
  /// The same as conditions for SQL.
  StringVector GetKeyNamesAndValues() const;
  /// Each key gets the value that stands at its place among all fields.
  void SetKeys(const StringVector& values);
  /// Throws axo_err::Missed.
  Field* FieldByName(const std::string& name) const;

  /// From the query's current row.
  void FromQuery(const std::shared_ptr<axo_db::Query>& query);
  /// From the elements below a node; unknown ones are left out.
  void FromXml(const axo_xml::XmlNode& node);

  /// Adds the other row's count, and its numbers when it belongs to this one.
  void Fold(const Recordset& other);
  int GetCount() const { return count_; }

  /// Turn readings of counters into what they have grown by since the last time: see counter.h. What fails leaves the
  /// field as it is.
  void Normalize();
  void Normalize(Field& field);

  void FieldDump() const;

 private:
  StringVector Names(FieldType type) const;

  std::vector<Field*> fields_;  // members of the derived class
  int count_ = 1;
};

std::string to_fun(Field* field);

}  // namespace Stat

void HeaderDebug(const char* file, int line, const std::string& text);
