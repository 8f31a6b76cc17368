#pragma once
#include <conf/config.h>
#include <libaxo/axotest.h>
#include <tvoapi/userconf_file.h>

#include <string>
#include <vector>

/// The panel's settings file itself, etc/NAME.conf, for what the functions of stdconfig.h don't give: groups of users,
/// links of functions to other pages.
///
///   auto groups = axo_cf::Main().Get<axo_cf::Group>();
namespace axo_cf {

/// The names of parameters that are known: only lines of these count.
namespace TopParams {
bool Has(const std::string& name);
void Add(const std::string& name);
StringSet All();
}  // namespace TopParams

/// NAME VALUE
struct Params : EnumDataSet {
 protected:
  bool NameIsValid(const std::string& name) const override { return TopParams::Has(name); }
};

struct ExtAction : LineDataSet {
  ExtAction() : LineDataSet("extaction") {}
  dd::Field name{this, "name"}, url{this, "url"};
};

struct Path : LineDataSet {
  Path() : LineDataSet("path") {}
  dd::Field name{this, "name"}, value{this, "value"};
};

struct Option : LineDataSet {
  Option() : LineDataSet("Option") {}
  dd::Field name{this, "name"};
};

/// Names of managers.
struct AxoList : LineDataSet {
  AxoList() : LineDataSet("manager") {}
  dd::Field name{this, "name"};
};

struct GroupMember : LineDataSet {
  explicit GroupMember(ConfDataSet* parent) : LineDataSet("Member", parent) {}
  dd::Field name{this, "name"};
};

/// A group of users. What its members may do stands in the file of the user "#" and the group's id.
struct Group : BlockDataSet {
  Group() : BlockDataSet("Group") {}
  dd::Field id{this, "id"};
  dd::Field Name{this, "Name", &CheckName};  // without "/", which ends a group's name in ids of pages
  dd::Field Level{this, "Level", &test::Trim<&test::Numeric>};
  dd::Field Desc{this, "Desc", &CheckDesc};  // several lines; comes back without blanks around it
  dd::Field Owner{this, "Owner"}, Default{this, "Default"}, DefaultUser{this, "DefaultUser"};
  GroupMember members{this};

 protected:
  bool ParseField(Cf& cf) const override;
  std::string NewRecordTemplate() const override;
  std::string FieldSuffix(const std::string& name) const override;

 private:
  static bool CheckName(std::string& name);
  static bool CheckDesc(std::string& desc);
};

struct UserName : LineDataSet {
  explicit UserName(ConfDataSet* parent) : LineDataSet("User", parent) {}
  dd::Field User{this, "User"};
};

/// The rights of a group as older files have them.
struct GroupRights : BlockDataSet {
  GroupRights() : BlockDataSet("GroupAccess") {}
  dd::Field Name{this, "Name"}, Level{this, "Level"};
  UserName users{this};
  user_cf::TableRights functions{this};
  user_cf::DefaultDeny default_deny{this};
};

/// The kind of file. Other modules may add records of their own.
struct AxoConf : AxoCachedConfig<AxoConf> {
  AxoConf();
};

/// The file that the panel writes, and those beside it in etc/NAME.conf.d, which it only reads.
ConfRef Main();
std::vector<ConfRef> Others();

/// The rights block that lists a user; `found` tells whether there is one.
Cursor<GroupRights> GetCursorByUsrName(const std::string& user, bool& found);

}  // namespace axo_cf
