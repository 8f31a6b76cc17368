#pragma once
#include <conf/dataset.h>
#include <libaxo/axostr.h>

#include <string>

// The usual kinds of records. A class names its keyword and its fields:
//
//   struct Path : LineDataSet {
//     Path() : LineDataSet("path") {}
//     dd::Field name{this, "name"}, value{this, "value"};
//   };
//
// With a parent its records stand inside the parent's ones, a tab further in.

/// Lines of a keyword and a word for each field; the last field takes all that is left. Values with blanks get quotes
/// where the file knows them.
class LineDataSet : public ConfDataSet {
 protected:
  explicit LineDataSet(const std::string& keyword, ConfDataSet* parent = nullptr);
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override;

 private:
  std::string keyword_, indent_;
};

/// Blocks with a name and a line for each field:
///
///   FunctionAccess "user.edit" {
///   	Disabled on
///   }
///
/// The first field is the name. Lines that nobody knows stay.
class BlockDataSet : public ConfDataSet {
 protected:
  explicit BlockDataSet(const std::string& keyword, ConfDataSet* parent = nullptr);
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override;
  std::string FieldPrefix(const std::string& name) const override;

  /// Reads the line of a field; false when it is none.
  virtual bool ParseField(Cf& cf) const;

  const std::string& keyword() const { return keyword_; }

 private:
  std::string keyword_, indent_;
};

/// Lines of a name and its value, for the names that are valid.
class EnumDataSet : public ConfDataSet {
 public:
  dd::Field name{this, "name"}, value{this, "value"};

 protected:
  EnumDataSet() = default;
  virtual bool NameIsValid(const std::string& name) const = 0;
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__name__ __value__\n"; }
};

/// The same for a fixed set of names.
template <const str::Enum& Names>
class TopDataSet : public EnumDataSet {
 protected:
  bool NameIsValid(const std::string& name) const override { return Names.Has(name); }
};

/// Lines of values with ":" between them, as in /etc/passwd. What follows the last field stays.
class UnixDataSet : public ConfDataSet {
 protected:
  UnixDataSet() = default;
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override;
};
