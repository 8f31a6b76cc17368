#pragma once
#include <conf/kinds.h>

#include <string>

/// The directives that may stand several times in a section, one record for each line. The last field takes the rest of
/// the line. Values are as they are written, with their quotes.
namespace apache {

class ChildDataSet : public LineDataSet {
 protected:
  /// `tabs` is the indentation of a new line.
  ChildDataSet(const std::string& directive, ConfDataSet* parent, int tabs = 1)
      : LineDataSet(directive, parent), tabs_(tabs) {}
  std::string NewRecordTemplate() const override;

 private:
  int tabs_;
};

/// A directive whose whole line is one value, however many words it has.
struct ValueLines : ChildDataSet {
  dd::Field value{this, "value"};
  /// A further line, even when there is one like it.
  void Add(const std::string& text);

 protected:
  using ChildDataSet::ChildDataSet;
};

struct dsAddHandler : ChildDataSet {
  explicit dsAddHandler(ConfDataSet* parent) : ChildDataSet("AddHandler", parent) {}
  dd::Field name{this, "name"}, ext{this, "ext"};
};

struct dsErrorDocument : ChildDataSet {
  explicit dsErrorDocument(ConfDataSet* parent) : ChildDataSet("ErrorDocument", parent) {}
  dd::Field code{this, "code"}, url{this, "url"};
};

struct dsPhpAdminValue : ChildDataSet {
  explicit dsPhpAdminValue(ConfDataSet* parent) : ChildDataSet("php_admin_value", parent, 2) {}
  dd::Field key{this, "key"}, value{this, "value"};
  /// Adds or changes a setting; the text gets quotes around it.
  void Set(const std::string& setting, const std::string& text);
};

struct dsPhpAdminFlag : ChildDataSet {
  explicit dsPhpAdminFlag(ConfDataSet* parent) : ChildDataSet("php_admin_flag", parent, 2) {}
  dd::Field key{this, "key"}, value{this, "value"};
  void Set(const std::string& setting, const std::string& state);
};

/// Header CONDITION FUNC VAR VAL, found by its condition.
struct dsHeader : ChildDataSet {
  explicit dsHeader(ConfDataSet* parent) : ChildDataSet("Header", parent, 2) {}
  dd::Field condition{this, "condition"}, func{this, "func"}, var{this, "var"}, val{this, "val"};
  /// A further line.
  void Set(const std::string& when, const std::string& action, const std::string& header, const std::string& value);

 protected:
  std::string KeyVal(const RecordPtr& record) const override;
};

struct dsFCGIWrapper : ChildDataSet {
  explicit dsFCGIWrapper(ConfDataSet* parent) : ChildDataSet("FCGIWrapper", parent, 2) {}
  dd::Field name{this, "name"};
};

/// A value without the double quotes around it, if it has them.
std::string Unquote(const std::string& value);

}  // namespace apache
