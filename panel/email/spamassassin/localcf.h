#pragma once
#include <email/filters.h>

/// SpamAssassin's local.cf: its settings, and those whose mail is never marked.
namespace spamass {

struct SaWlistValues : HeadDataSet {
  dd::ArrayField value{this, "value", ' '};  // addresses and "*@DOMAIN"; the panel writes one in a line

  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "whitelist_to\t__value__\n"; }
};

/// All other lines.
struct SaValues : HeadDataSet {
  dd::Field name{this, "name"}, value{this, "value"};

  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__name__\t__value__\n"; }
  bool LastCounts() const override { return true; }
};

struct SaLocalCf : AxoCachedConfig<SaLocalCf> {
  SaLocalCf();
  /// Asks for a restart.
  void AfterSave(const ConfRef&, SaveReason reason) override;
};

class Interface : public email::filter::Exemptions {
 public:
  explicit Interface(const std::string& path) : Exemptions(SaLocalCf::Instance(), path, "spamassassin") {}

 private:
  std::string DomainEntry(const std::string& name) const override { return "*@" + name; }
  StringSet Read(const ConfRef& file) const override;
  void Add(const ConfRef& file, const std::string& entry) const override;
  void Remove(const ConfRef& file, const std::string& entry) const override;
};

/// Takes the object over.
void RegisterInterface(Interface* whitelist);
Interface* interface();

}  // namespace spamass
