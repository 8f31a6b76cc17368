// The virus check: its switch in the form of a domain, and the file with the domains that do without it.
#include <email/filters.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

namespace tvopriv_mxmod_clamav {
namespace {

using email::Domain;
using email::filter::Switch;
using tvo_api::Session;

const std::string Option = "avcheck";
// Closes the pattern behind the domain. Without it the entry for "a.test" would fit
// "a.test.example" as well.
const std::string PatternEnd = ">$";

/// Exim looks the domain's name up. The milter takes patterns, which must fit no other domain: "To:.*@a\.test>$".
/// Records are found by the name, also in an open pattern that was written by hand.
struct CWList : HeadDataSet {
  dd::Field name{this, "name"};
  // Stands before prefix, because members are initialised in the order of their declaration and
  // prefix is worked out from it.
  const bool exim = axo_cf::GetParam("MTA") == "exim";
  const std::string prefix = exim ? "" : "To:.*@";

  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart() || !cf.token().starts_with(prefix)) return false;
    // Only what follows the prefix becomes the field: "To:.*@a\.test>$" gives "a\.test>$", which
    // DomainIn then turns into a name.
    cf.CacheField(name, prefix.size(), cf.token().size() - prefix.size());
    return true;
  }
  std::string NewRecordTemplate() const override { return prefix + "__name__\n"; }
  // The key is the plain domain and not the text of the line, so that Find takes a domain's name
  // whichever mail server is in use.
  std::string KeyVal(const RecordPtr& record) const override { return DomainIn(record.Get(0)); }

  // Undoes TextFor: "a\.test>$" loses its end and then its backslashes, which leaves "a.test". An
  // open "a\.test" gives the same name.
  std::string DomainIn(std::string text) const {
    str::inpl::Trim(text);
    if (exim) return text;
    if (text.ends_with(PatternEnd)) text.resize(text.size() - PatternEnd.size());
    return str::Replace(text, "\\.", ".");
  }
  std::string TextFor(const std::string& domain) const {
    return exim ? domain : str::Replace(domain, ".", "\\.") + PatternEnd;
  }
};

struct ClamavWConf : AxoCachedConfig<ClamavWConf> {
  ClamavWConf() : AxoCachedConfig({.blanks = "", .new_file = axo_file::Attrs(0644)}) { Add<CWList>(); }
  void AfterSave(const ConfRef&, SaveReason reason) override {
    const std::string mta = axo_cf::GetParam("MTA");
    // With Exim nothing is restarted, nor after a save for another reason than an ordinary one.
    if (reason == SaveReason::Ordinary && (mta == "postfix" || mta == "sendmail"))
      tvo_api::ExecuteLater(axo_cf::GetPath("clamav-srvc") + " restart");
  }
};

std::string Path() {
  return axo_cf::GetPath("clamav-whitelist");
}

void List(const Domain& domain, bool exempt) {
  const auto line = ClamavWConf::Get<CWList>(Path(), true);
  // A domain can have several lines, such as an open and a closed pattern, and it is exempt as
  // long as one is left. So the search is repeated until it finds nothing.
  if (!exempt) {
    while (line->Find(domain->Name)) line->Delete();
  } else if (!line->Find(domain->Name)) {
    // Reached only when no line names the domain, so a second call adds no duplicate and a pattern
    // written by hand stays as it is.
    line->AppendRecord(line->TextFor(domain->Name));
    line->Post();
  }
}

// Brings the switches in line with the file. Where the two differ, the file wins.
void Cache() {
  email::Lock();
  if (!email::FileIsChanged(Option, Path())) return;
  StringSet exempt;
  const auto line = ClamavWConf::Get<CWList>(Path(), true);
  for (line->First(); !line->Eof(); line->Next()) exempt.insert(line->DomainIn(line->name.Str()));
  // One query, and not one for each domain: this follows every change of the file.
  StringVector wrong;
  // The option is compared in the join and not in a WHERE, which would drop the domains that lack
  // it. For those o.domain is null and reads as empty.
  const std::string sql = tvo_db::Sql(
      "SELECT d.id, d.name, o.domain FROM emaildomain d LEFT JOIN emaildomain_options o ON o.domain=d.id AND "
      "o.option=?",
      Option);
  for (const auto row = tvo_db::GetCache()->Query(sql); !row->Eof(); row->Next())
    if (exempt.contains(row->AsString(1)) != row->AsString(2).empty()) wrong.push_back(row->AsString(0));
  for (const std::string& id : wrong) {
    const Domain domain = tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>(id);
    // The option means that mail is checked, the line that it is not: hence the negation.
    Switch(domain, Option, !exempt.contains(domain->Name));
  }
}

// The line has to go with the domain. Otherwise a later domain of the same name would be exempt
// from its start.
void Forget(const std::vector<Domain>& domains) {
  for (const Domain& domain : domains) {
    email::Lock();
    Switch(domain, Option, false);
    List(domain, false);
  }
}

struct EventEDomainEditClamav : tvo_api::Event {
  EventEDomainEditClamav() : Event("emaildomain.edit", "clamav.domain", After, "") {}

  void AfterExecute(Session& ses) const override {
    // Comes first, so that a change of the file by hand is in the option before the form shows it
    // or the request is compared with it.
    Cache();
    const Domain domain = email::filter::EditedDomain(ses);
    if (!domain) return email::filter::Offer(ses, Option);
    const bool now = email::filter::IsOn(domain, Option);
    if (ses.IsSubmitted()) {
      const bool on = email::filter::Wanted(ses, Option, now);
      Switch(domain, Option, on);
      // Written even when nothing has changed, which does no harm: List leaves a line that is
      // there and ignores one that is missing.
      List(domain, !on);
    } else if (now) {
      ses.NewNode(Option, "on");
    }
  }
};

struct EventEDomainDeleteClamav : tvo_api::Event {
  EventEDomainDeleteClamav() : Event("emaildomain.delete", "clamav.emaildomain.delete", After, "") {}
  // Runs before the deletion, while the domains can still be found by their names.
  void BeforeExecute(Session& ses) const override { Forget(email::filter::NamedDomains(ses)); }
};

struct EventUserDeleteClamav : tvo_api::Event {
  EventUserDeleteClamav() : Event("user.delete", "clamav.user.delete", After, "") {}
  void BeforeExecute(Session& ses) const override { Forget(email::filter::DomainsOfNamedUsers(ses)); }
};

TVO_MODULE(clamav, "email_interface") {
  new EventEDomainEditClamav;
  new EventEDomainDeleteClamav;
  new EventUserDeleteClamav;
  new tvo_api::MailDomainOptToList(Option);
  email::filter::ReadBack(Option, Path(), Cache);
}

}  // namespace
}  // namespace tvopriv_mxmod_clamav
