// Greylisting by milter-greylist, whose white lists are rules in its configuration. Debian 12 has no package of it.
#include <email/greylist/greylist.h>
#include <libaxo/axotest.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/apistat.h>

namespace tvopriv_mxmod_milter_greylist {
namespace {

/// "racl whitelist rcpt ann@example.com". Only a line that begins so is one: nothing in a declaration of a list does.
struct Greylist : HeadDataSet {
  dd::Field value{this, "value"}, listact{this, "listact"}, action{this, "action"};
  dd::ArrayField waction{this, "waction", ' '};
  const std::string keyword =
      axo_cf::GetParam("GreyListKeyword").empty() ? "racl" : axo_cf::GetParam("GreyListKeyword");

  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart() || cf.token() != keyword || !cf.NextInLine()) return false;
    if (cf.token() != "whitelist" && cf.token() != "greylist") return false;
    cf.CacheField(listact);
    for (const dd::Field* field : {&action, &value}) {
      cf.NextInLine();
      cf.CacheField(*field);
    }
    cf.Rest();
    cf.CacheField(waction);
    return true;
  }
  std::string NewRecordTemplate() const override { return keyword + " __listact__ __action__ __value__ __waction__\n"; }

  bool Exempts(const std::string& kind) const { return listact.Str() == "whitelist" && action.Str() == kind; }
  bool ExemptsClient() const { return Exempts("addr") || Exempts("from") || Exempts("domain"); }
};

struct GreylistConf : AxoCachedConfig<GreylistConf> {
  GreylistConf() : AxoCachedConfig({.quotes = "\"", .joined_lines = true, .new_file = axo_file::Attrs(0644)}) {
    Add<Greylist>();
  }
  void AfterSave(const ConfRef&, SaveReason reason) override {
    if (reason == SaveReason::Ordinary) tvo_api::ExecuteLater(axo_cf::GetPath("milter-greylist-restart"));
  }
};

// The first rule that fits counts, so a new one comes before all that greylist.
void AddRule(const ConfRef& file, const std::string& kind, const std::string& value) {
  const auto rule = file.Get<Greylist>(), first = file.Get<Greylist>();
  rule->AppendRecord(value);
  rule->listact.Set("whitelist");
  rule->action.Set(kind);
  first->listact.Locate("greylist") ? rule->Post(*first) : rule->Post();
}

struct Recipients : email::filter::Exemptions {
  explicit Recipients(const std::string& path) : Exemptions(GreylistConf::Instance(), path, greylist::Option) {}

  std::string DomainEntry(const std::string& name) const override { return "/.*@" + name + "/"; }
  StringSet Read(const ConfRef& file) const override {
    StringSet entries;
    const auto rule = file.Get<Greylist>();
    for (rule->First(); !rule->Eof(); rule->Next())
      if (rule->Exempts("rcpt")) entries.insert(rule->value.Str());
    return entries;
  }
  void Add(const ConfRef& file, const std::string& entry) const override { AddRule(file, "rcpt", entry); }
  void Remove(const ConfRef& file, const std::string& entry) const override {
    const auto rule = file.Get<Greylist>();
    for (rule->First(); !rule->Eof(); rule->Next())
      if (rule->Exempts("rcpt") && rule->value.Str() == entry) rule->Delete();
  }
};

class MilterGreylistInterface : public greylist::FileInterface<Recipients> {
 public:
  using FileInterface::Delete;
  using FileInterface::Set;

  explicit MilterGreylistInterface(const std::string& path) : FileInterface(path), path_(path) {}

  void CacheClients() override {
    if (!email::FileIsChanged("greywlist", path_)) return;
    StringVector entries;
    const auto rule = GreylistConf::Get<Greylist>(path_, true);
    for (rule->First(); !rule->Eof(); rule->Next())
      if (rule->ExemptsClient()) entries.push_back(rule->value.Str());
    greylist::StoreClients(entries);
  }

  void Set(const std::string& value) override {
    const char* kind = test::Const<&test::Ip>(value)       ? "addr"
                       : test::Const<&test::Email>(value)  ? "from"
                       : test::Const<&test::Domain>(value) ? "domain"
                                                           : "";
    AddRule(GreylistConf::Config(path_, true), kind, value);
  }

  void Delete(const std::string& value) override {
    const auto rule = GreylistConf::Get<Greylist>(path_, true);
    for (rule->First(); !rule->Eof(); rule->Next())
      if (rule->ExemptsClient() && rule->value.Str() == value) return rule->Delete();
  }

 private:
  const std::string path_;
};

TVO_MODULE(greylist_interface, "greylist") {
  axo_cf::AddParam("GreyListKeyword", "");
  axo_cf::SetPathDefault("greylist-conf", "/usr/local/etc/mail/greylist.conf");
  new tvo_api::MailDomainOptToList(greylist::Option);
  new tvo_api::MailOptToList(greylist::Option);
  apistat::ModuleInterface("mail", "milter-greylist");
  greylist::RegisterInterface(new MilterGreylistInterface(axo_cf::GetPath("greylist-conf")));
}

}  // namespace
}  // namespace tvopriv_mxmod_milter_greylist
