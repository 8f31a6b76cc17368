#pragma once
#include <conf/config.h>
#include <email/name_lines.h>

/// The tables of Sendmail, which Postfix reads as well. A line that begins with a blank is no record. What follows
/// a change, AfterSave, is each server's own and stands in its module.
namespace email {

/// A domain whose mail ends here.
struct HostNames : NameLines {};

struct SourceTarget : HeadDataSet {
  dd::Field source{this, "source"};
  dd::Field target{this, "target"};

  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__source__\t__target__\n"; }
};

/// Where a domain's mail for unknown addresses goes.
struct VirtualDomains : HeadDataSet {
  dd::Field name{this, "name"};
  dd::Field target{this, "target"};

  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "@__name__\t__target__\n"; }
  std::string RsName() const override { return "virtusertable"; }
};

/// The address of a box or of an alias.
struct VirtualEmails : HeadDataSet {
  dd::Field name{this, "name"};
  dd::ArrayField target{this, "target,", ' '};

  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__name__\t__target,__\n"; }
  std::string RsName() const override { return "virtusertable"; }
};

struct Aliases : HeadDataSet {
  dd::Field name{this, "name"};
  dd::ArrayField alias{this, "alias", ','};

  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__name__:\t__alias__\n"; }
  std::string RsName() const override { return "aliases"; }
};

struct AccessDb : AxoCachedConfig<AccessDb> {
  AccessDb() { Add<SourceTarget>(); }
  void AfterSave(const ConfRef& file, SaveReason reason) override;
};

/// Whose each mail domain is, by the number of his account.
struct OwnerTable : AxoCachedConfig<OwnerTable> {
  OwnerTable() { Add<SourceTarget>(); }
  void AfterSave(const ConfRef& file, SaveReason reason) override;
};

struct AliasTable : AxoCachedConfig<AliasTable> {
  AliasTable() : AxoCachedConfig({.marks = ":"}) { Add<Aliases>(); }
  void AfterSave(const ConfRef& file, SaveReason reason) override;
};

struct VirtualUserTable : AxoCachedConfig<VirtualUserTable> {
  VirtualUserTable() {
    Add<VirtualDomains>();
    Add<VirtualEmails>();
  }
  void AfterSave(const ConfRef& file, SaveReason reason) override;
};

struct LocalHostNames : AxoCachedConfig<LocalHostNames> {
  LocalHostNames() : AxoCachedConfig({.blanks = "", .new_file = axo_file::Attrs(0644)}) { Add<HostNames>(); }
  void AfterSave(const ConfRef& file, SaveReason reason) override;
};

/// For an AfterSave: runs a line of shell, and throws email::Fail(object, all that it printed) when it fails.
void RunAfterSave(const std::string& object, const std::string& command);

/// The same for a line that makes "$table.db" of "$table". That becomes the table's map, with the owner and the mode of
/// the old one, which stays as it is until then.
void MakeMap(const std::string& object, const std::string& table, const std::string& line);

}  // namespace email
