#pragma once
#include <conf/config.h>

#include <string>

/// A user's own file, var/userconf/MANAGER.USER: how he likes his lists, filters, and what he may do.
///
///   const auto rights = user_cf::CursorByUser<user_cf::TableRights>(user);
///   if (rights->Find(func) && !rights->Disabled.Str().empty()) ...
///
/// Flags are "on" or empty.
namespace user_cf {

/// The kind of file.
struct UserConf : AxoCachedConfig<UserConf> {
  UserConf();

  static ConfRef ByUser(const std::string& user);
  /// Where it stands. Throws axo_err::Missed for a name that no user can have.
  static std::string PathOf(const std::string& user);
};

template <class Set>
Cursor<Set> CursorByUser(const std::string& user) {
  return UserConf::ByUser(user).Get<Set>();
}

/// Settings with one value.
struct Params : EnumDataSet {
  std::string GetRecordLimit();
  std::string GetCheckUnsaved();
  std::string GetPerPageCount();
  std::string GetUserEmail();
  std::string GetButtonView();
  std::string GetHintView();

 protected:
  bool NameIsValid(const std::string& name) const override;

 private:
  std::string Get(const std::string& name, const std::string& otherwise);
};

struct ColumnWidth : LineDataSet {
  explicit ColumnWidth(ConfDataSet* parent) : LineDataSet("ColWidth", parent) {}
  dd::Field Name{this, "Name"}, Value{this, "Value"};
};

struct CollapsedState : LineDataSet {
  explicit CollapsedState(ConfDataSet* parent) : LineDataSet("CollapsedState", parent) {}
  dd::Field Page{this, "Page"}, State{this, "State"};
};

/// How he sees a list: by its function, or "dashboard#FUNCTION" for its copy there.
struct Table : BlockDataSet {
  Table() : BlockDataSet("Table") {}
  dd::Field name{this, "name"}, DefaultAction{this, "DefaultAction"};
  dd::ArrayField HideCol{this, "HideCol", ' '}, ShowCol{this, "ShowCol", ' '};
  dd::Field RecordLimit{this, "RecordLimit"}, PerPageCount{this, "PerPageCount"}, AutoUpdate{this, "AutoUpdate"};
  dd::Field SortCol{this, "SortCol"}, SortOrder{this, "SortOrder"};
  ColumnWidth widths{this};
  CollapsedState collapsed{this};
};

/// An address from which he may log in.
struct Access : LineDataSet {
  Access() : LineDataSet("Access") {}
  dd::Field ip{this, "ip"};
};

/// What a form's field has at first.
struct FormDefaults : LineDataSet {
  FormDefaults() : LineDataSet("Default") {}
  dd::Field field{this, "field"}, value{this, "value"};
  /// Throws axo_err::Access when the file can't hold the value.
  void Post();
};

/// Advice that he has closed.
struct Tips : LineDataSet {
  Tips() : LineDataSet("Tips") {}
  dd::Field name{this, "name"};
  void Add(const std::string& tip);
};

// Filters of lists.

/// The filter in words.
struct FilterHuman : LineDataSet {
  explicit FilterHuman(ConfDataSet* parent) : LineDataSet("Human", parent) {}
  dd::Field lang{this, "lang"}, value{this, "value"};

 protected:
  std::string NewRecordTemplate() const override { return "\tHuman __lang__ \"__value__\"\n"; }
};

/// What was entered into the filter's form.
struct FilterField : LineDataSet {
  explicit FilterField(ConfDataSet* parent) : LineDataSet("Field", parent) {}
  dd::Field name{this, "name"}, value{this, "value"};
  /// Throws axo_err::Access when the file can't hold the value.
  void Post();

 protected:
  std::string NewRecordTemplate() const override { return "\tField __name__ \"__value__\"\n"; }
};

struct BaseTableFilter : BlockDataSet {
  dd::Field name{this, "name"}, Data{this, "Data"};
  FilterHuman human{this};
  FilterField conditions{this};
  /// Throws axo_err::Error("filter", "data") when the file can't hold the data.
  void Post();

 protected:
  using BlockDataSet::BlockDataSet;
  std::string FieldPrefix(const std::string& name) const override { return "\t" + name + " \""; }
  std::string FieldSuffix(const std::string&) const override { return "\"\n"; }
};

/// A list's filter, and copies of it under names of their own.
struct TableFilter : BaseTableFilter {
  TableFilter() : BaseTableFilter("Filter") {}
  dd::Field FilterName{this, "FilterName"}, Copy{this, "Copy"};
  bool FindByName(const std::string& table, const std::string& filter);

 protected:
  std::string KeyVal(const RecordPtr& record) const override;
};

/// A filter that somebody else has imposed on him.
struct HardTableFilter : BaseTableFilter {
  HardTableFilter() : BaseTableFilter("HardFilter") {}
};

// Rights. What they mean is told in userrights.h.

struct ColumnFieldRights : BlockDataSet {
  explicit ColumnFieldRights(ConfDataSet* parent) : BlockDataSet("FieldAccess", parent) {}
  dd::Field Name{this, "Name"};
  dd::Field CanCreate{this, "Create"}, CanRead{this, "Read"}, CanWrite{this, "Write"};
};

struct TableRights : BlockDataSet {
  explicit TableRights(ConfDataSet* parent = nullptr) : BlockDataSet("FunctionAccess", parent) {}
  dd::Field Name{this, "Name"}, Disabled{this, "Disabled"}, NoInherit{this, "NoInherit"};
  ColumnFieldRights columns{this};
};

struct DefaultDeny : LineDataSet {
  explicit DefaultDeny(ConfDataSet* parent = nullptr) : LineDataSet("DefaultDeny", parent) {}
  dd::Field Deny{this, "Deny"};
};

}  // namespace user_cf
