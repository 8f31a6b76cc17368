#pragma once
#include <conf/config.h>

#include <string>

/// A file of logrotate. What the classes don't know of it stays as it is written.
namespace log_rotate {

/// The directives without a value that the panel knows.
extern const str::Enum BoolParams;

/// The block of one log.
class Settings : public HeadDataSet {
 public:
  /// Every word of the block that belongs to none of its fields.
  class dsParams : public ConfDataSet {
   public:
    explicit dsParams(ConfDataSet* parent) : ConfDataSet(parent) {}
    dd::Field name{this, "name"};

   protected:
    bool Parse(Cf& cf) const override;
    std::string NewRecordTemplate() const override { return "\t__name__\n"; }
  };

  dd::Field path{this, "path"}, rotate{this, "rotate"}, size{this, "size"};
  dd::Field prerotate{this, "prerotate"}, postrotate{this, "postrotate"};
  dd::Field olddir{this, "olddir"}, su{this, "su"};
  dsParams params{this};

  /// Give the current block such a directive, and take it away. They write only when that changes something.
  void AddParam(const std::string& name);
  void DelParam(const std::string& name);

  /// A field with its value, as it stands in a block.
  static std::string Directive(const std::string& name, const std::string& value);

 protected:
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__path__ {\n}\n"; }
  std::string FieldPrefix(const std::string& name) const override;
  std::string FieldSuffix(const std::string& name) const override;
};

struct Conf : AxoCachedConfig<Conf> {
  Conf();
};

}  // namespace log_rotate
