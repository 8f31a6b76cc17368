/*
 * Keeps the filter options of mail domains and boxes in step with the files of the filter
 * programs, where the file has the last word. The files list who is exempt, the option rows say
 * who is filtered, so one is the reverse of the other. Hooks around the edit and delete requests
 * first refresh the rows from the file, then work out what is wanted, and change rows and file
 * together through the callbacks of their backend. A further pass at start and on recaching picks
 * up changes made by hand. An exempt domain covers its boxes, so these need no lines of their own
 * then.
 */
#include <email/filters.h>
#include <email/private.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvodb/tvodb.h>

namespace email::filter {
namespace {

using tvo_db::GetCache;
using tvo_db::Sql;
using tvopriv_email::Column;
using tvopriv_email::logger;

const std::string ReadBackEntry = "email.readback";

// The row's existence is the whole state: there is no row that says "off", and switching off what
// has no row does nothing.
template <class Table>
void SwitchRow(const std::string& id, const std::string& option, bool on) {
  const auto row = GetCache()->Get<Table>();
  if (on) {
    row->Insert(id, option);
  } else if (row->Find(id, option)) {
    row->Delete();
  }
}

// A box can't be filtered where its domain isn't, so the rows of all its boxes go in one
// statement.
void SwitchBoxesOff(const Domain& domain, const std::string& option) {
  GetCache()->Get<tvo_db::EmailOptionsTable>()->DbDelete(
      "email_options.option=? AND email IN (SELECT id FROM email WHERE domain=?)", option, domain->Id);
}

StringVector Elements(const Session& ses) {
  StringVector names;
  axo_session::SplitElid(ses.Param("elid"), names);
  return names;
}

StringVector AddressesOf(const Box& box, const Domain& domain) {
  StringVector addresses = {box->Name + "@" + domain->Name};
  for (const std::string& alias : GetAliases(box)) addresses.push_back(alias + "@" + domain->Name);
  return addresses;
}

/// Runs before the mail module fills in the check boxes that weren't sent: it takes them from the rows, which may be
/// older than the file.
struct EventNoteUnsent : tvo_api::Event {
  explicit EventNoteUnsent(const std::string& func) : Event(func, "email.unsent", Before, "#20000") {}
  void BeforeExecute(Session& ses) const override {
    // A new domain or box has no earlier state to keep.
    if (ses.Param("elid").empty()) return;
    // A request with just note=x gets unsent_greylist=on, if greylist is one of the options.
    // Wanted() reads this mark later, when the check box itself has been filled in and can't tell
    // any more.
    for (const std::string& option : tvo_api::MailDomainOptToList::All())
      if (!ses.Has(option)) ses.SetIParam("unsent_" + option, "on");
  }
};

class EventReadBack : public tvo_api::Event {
 public:
  EventReadBack(const std::string& func, const std::string& option, const std::string& path, std::function<void()> pass)
      : Event(func, option, After, ""), path_(path), pass_(std::move(pass)) {}

  void AfterExecute(Session&) const override {
    Lock();
    // The pass may go through every domain, so it is left out while the file is the same.
    if (FileIsChanged("readback", path_)) pass_();
  }

 private:
  const std::string path_;
  const std::function<void()> pass_;
};

TVO_MODULE(email_filters, "email axo:services") {
  if (tvo_api::MailDomainOptToList::All().empty()) return;
  new EventNoteUnsent("emaildomain.edit");
  new EventNoteUnsent("email.edit");
  new tvo_api::EventEntry(ReadBackEntry);
  // An unreadable file is logged and doesn't keep the module from loading.
  try {
    tvo_api::InternalCall(ReadBackEntry, "");
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The files of the mail filters can't be read: %s", error.what());
  }
}

}  // namespace

// Looks at the row alone. Whoever needs the state of the file has to refresh the row first, as the
// hooks do with backend_.cache.
bool IsOn(const Domain& domain, const std::string& option) {
  return GetCache()->Get<tvo_db::EmailDomainOptionsTable>()->Find(domain->Id.AsString(), option);
}

bool IsOn(const Box& box, const std::string& option) {
  return GetCache()->Get<tvo_db::EmailOptionsTable>()->Find(box->Id.AsString(), option);
}

void Switch(const Domain& domain, const std::string& option, bool on) {
  SwitchRow<tvo_db::EmailDomainOptionsTable>(domain->Id.AsString(), option, on);
}

void Switch(const Box& box, const std::string& option, bool on) {
  SwitchRow<tvo_db::EmailOptionsTable>(box->Id.AsString(), option, on);
}

void ForAllDomains(const std::function<void(const Domain&)>& visit) {
  for (const std::string& id : Column("SELECT id FROM emaildomain ORDER BY id"))
    visit(GetCache()->Get<tvo_db::EmailDomainTable>(id));
}

// Adds the TXT records of existing mail domains to a DNS zone that has just been created. The
// callback gives the labels in front of the domain's name and the value; an empty value means that
// there is nothing to publish.
void PublishAgain(const Session& ses, const std::function<std::pair<std::string, std::string>(const Domain&)>& text) {
  // Edits of an existing zone are left alone, and so are slave zones, whose records come from
  // their master.
  if (!ses.IsSubmitted() || !ses.Param("elid").empty() || ses.Param("dtype") == "slave") return;
  const std::string zone = ses.Param("name");
  for (const std::string& id : Column("SELECT id FROM emaildomain WHERE name=? OR name LIKE ?", zone, "%." + zone)) {
    const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>(id);
    // Cuts labels off the front until a zone of that name exists. With zones b.example and
    // a.b.example, the mail domain x.a.b.example ends at a.b.example, so the creation of b.example
    // adds nothing for it.
    std::string nearest = domain->Name;
    while (!nearest.empty() && Column("SELECT id FROM domain WHERE name=?", nearest).empty())
      str::GetWord(nearest, '.');
    const auto [labels, value] = nearest == zone ? text(domain) : std::pair<std::string, std::string>();
    if (value.empty()) continue;
    // The final dot makes the name absolute, so that the zone isn't appended to it.
    const std::string name = labels + '.' + domain->Name.AsString() + '.';
    try {
      tvo_api::Submit("domain.record.edit", {{"plid", zone}, {"rtype", "txt"}, {"name", name}, {"value", value}});
    } catch (const axo_err::Error& error) {
      if (error.type() != "exists") throw;  // the mail domain has come with the zone
    }
  }
}

// Returns null for the form of a new domain, which callers must check. A new domain that was
// submitted is found by its name, so this has to run after it was stored; a name that isn't found
// throws.
Domain EditedDomain(const Session& ses) {
  std::string name = ses.Param("elid");
  if (name.empty() && !ses.IsSubmitted()) return nullptr;
  if (name.empty()) name = ses.Param("name");
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  if (!domain->Name.Lookup(name)) throw axo_err::Missed(domain->name(), name);
  return domain;
}

// Names that aren't found are skipped without an error.
std::vector<Domain> NamedDomains(const Session& ses) {
  std::vector<Domain> domains;
  for (const std::string& name : Elements(ses))
    if (const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>(); domain->Name.Lookup(name))
      domains.push_back(domain);
  return domains;
}

std::vector<Domain> DomainsOfNamedUsers(const Session& ses) {
  std::vector<Domain> domains;
  for (const std::string& user : Elements(ses)) {
    for (const std::string& id :
         Column("SELECT d.id FROM emaildomain d JOIN users u ON u.id=d.users WHERE u.name=? AND " +
                    tvopriv_email::Managed(ses),
                user))
      domains.push_back(GetCache()->Get<tvo_db::EmailDomainTable>(id));
  }
  return domains;
}

// Leaves a form alone that is being refreshed with the user's values, or a box just unticked would
// be ticked again.
void Offer(Session& ses, const std::string& option) {
  if (!ses.IsSetValues()) ses.NewNode(option, "on");
}

// A sent check box decides by itself. For one that wasn't sent, the present state stays, whatever
// has been filled in for it since.
bool Wanted(const Session& ses, const std::string& option, bool now) {
  return ses.IParam("unsent_" + option).empty() ? ses.Checked(option) : now;
}

// The same pass is hooked to both entries, so it can run at the start of the module and on
// request.
void ReadBack(const std::string& option, const std::string& path, std::function<void()> pass) {
  for (const std::string& func : {ReadBackEntry, std::string("recache.email")})
    new EventReadBack(func, option, path, pass);
}

// -- Exemptions.

std::shared_ptr<const StringSet> Exemptions::Listed() {
  const ConfRef file = kind_.Open(path_, true);
  const auto content = file.Content();
  // The file is read at each call, but parsed anew just when its text differs from the last one.
  // Callers share an immutable set, which stays valid for them when another call puts a new one in
  // its place.
  const std::lock_guard guard(mutex_);
  if (!listed_ || content != content_) {
    listed_ = std::make_shared<const StringSet>(Read(file));
    content_ = content;
  }
  return listed_;
}

void Exemptions::List(const std::string& entry, bool listed) {
  // An entry that is already as wanted causes no write, so repeated calls leave the file
  // untouched.
  if (Listed()->contains(entry) == listed) return;
  listed ? Add(kind_.Open(path_, true), entry) : Remove(kind_.Open(path_, true), entry);
}

void Exemptions::RemoveAddresses(const Domain& domain) {
  const std::string end = "@" + domain->Name;
  // This pointer keeps the old set alive: List() below changes the file and replaces the member
  // while the loop still runs over the entries.
  const auto listed = Listed();
  for (const std::string& entry : *listed)
    if (entry.ends_with(end) && entry != DomainEntry(domain->Name) && test::Const<&test::Email>(entry))
      List(entry, false);
}

// Brings the rows of the domain and its boxes into line with the file. It can also write to the
// file, where it drops addresses that the domain's entry already covers.
void Exemptions::Cache(const Domain& domain) {
  Lock();
  const auto listed = Listed();
  const std::string entry = DomainEntry(domain->Name);
  AXO_LOG(logger, TRACE, "%s Find domain: '%s' in '%s'", __func__, entry.c_str(), path_.c_str());
  const bool whole = listed->contains(entry);
  AXO_DEBUG(logger, "\tDomain %s", whole ? "found" : "not found");
  Switch(domain, option_, !whole);
  // One query, and not one for each box: this runs for every form.
  const std::string sql =
      Sql("SELECT e.id, e.name, o.email FROM email e LEFT JOIN email_options o ON o.email=e.id AND o.option=? WHERE "
          "e.domain=?",
          option_, domain->Id);
  const std::string end = "@" + domain->Name;
  // Collected first and switched after the loop, so that the option rows don't change while the
  // query that joins them is being read.
  std::vector<std::pair<std::string, bool>> wrong;
  for (const auto row = GetCache()->Query(sql); !row->Eof(); row->Next()) {
    const std::string address = row->AsString(1) + end;
    AXO_LOG(logger, TRACE, "%s Find email: '%s' in '%s'", __func__, address.c_str(), path_.c_str());
    const bool own = listed->contains(address), filtered = !own && !whole;
    AXO_DEBUG(logger, "\tEmail %s", own ? "found" : "not found");
    if (own && whole) List(address, false);
    // Column 2 is empty where the join found no option row. Filtered without a row, or exempt with
    // one, is a mismatch; the other two cases are right already.
    if (filtered == row->AsString(2).empty()) wrong.emplace_back(row->AsString(0), filtered);
  }
  for (const auto& [id, filtered] : wrong) SwitchRow<tvo_db::EmailOptionsTable>(id, option_, filtered);
}

void Exemptions::Set(const Domain& domain) {
  // The domain's entry goes in before the single addresses go out, so no exempt box is without a
  // matching line in between.
  List(DomainEntry(domain->Name), true);
  RemoveAddresses(domain);
}

// Without with_addresses, boxes that are exempt by themselves stay so when the domain is filtered
// again.
void Exemptions::Delete(const Domain& domain, bool with_addresses) {
  List(DomainEntry(domain->Name), false);
  if (with_addresses) RemoveAddresses(domain);
}

void Exemptions::Set(const Box& box) {
  const Domain domain = GetDomain(box->Domain);
  const bool whole = Listed()->contains(DomainEntry(domain->Name));
  // Under an exempt domain the single lines are superfluous, so they are taken out instead of
  // added.
  for (const std::string& address : AddressesOf(box, domain)) List(address, !whole);
}

void Exemptions::Delete(const Box& box) {
  for (const std::string& address : AddressesOf(box, GetDomain(box->Domain))) List(address, false);
}

// -- Hooks.

void Hook::Forget(const Domain& domain) const {
  // Has to run while the domain and its boxes are still stored, as their names and rows are needed
  // to find what to remove.
  Lock();
  Switch(domain, backend_.option, false);
  SwitchBoxesOff(domain, backend_.option);
  backend_.filter_domain(domain, true);
}

// Runs after the domain is stored, so a new one can be looked up too. Turning the filter on
// touches the file just when it was off; leaving it off writes the exemption again, which is how a
// new domain without the filter gets its entry.
void EventDomainEdit::AfterExecute(Session& ses) const {
  const Domain domain = EditedDomain(ses);
  const std::string& option = backend_.option;
  if (!domain) return Offer(ses, option);
  // Must come before IsOn(), or an edit by hand would be judged by an outdated row and then
  // overwritten.
  backend_.cache(domain);
  const bool now = IsOn(domain, option);
  if (!ses.IsSubmitted()) {
    if (now) ses.NewNode(option, "on");
  } else if (!Wanted(ses, option, now)) {
    Switch(domain, option, false);
    SwitchBoxesOff(domain, option);
    backend_.exempt_domain(domain);
  } else if (!now) {
    backend_.filter_domain(domain, false);
    backend_.cache(domain);  // its boxes are filtered again
  }
}

void EventDomainDelete::BeforeExecute(Session& ses) const {
  for (const Domain& domain : NamedDomains(ses)) Forget(domain);
}

void EventUserDelete::BeforeExecute(Session& ses) const {
  for (const Domain& domain : DomainsOfNamedUsers(ses)) Forget(domain);
}

// Afterwards nobody knows the aliases that the box has dropped. So its lines go now, and those that it keeps come
// again.
void EventBoxEdit::BeforeExecute(Session& ses) const {
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto box = GetCache()->Get<tvo_db::EmailTable>();
  if (!ses.IsSubmitted() || ses.Param("elid").empty() || !FindByEmailName(ses.Param("elid"), box, domain)) return;
  backend_.cache(domain);
  // AfterExecute() looks at the check box alone, so the decision is put into the parameter here,
  // while the earlier state is still known.
  ses.SetParam(backend_.option, str::OnOff(Wanted(ses, backend_.option, IsOn(box, backend_.option))));
  // The comparison is of plain text, so the same aliases in another order also count as a change.
  // That does no harm, since AfterExecute() sets the lines again.
  if (ses.Has("aliases") && ses.Param("aliases") != str::Join(GetAliases(box), " ")) backend_.filter_box(box);
}

// Prepares the form of a new box, for which the domain must be found first: from the request, then
// from the form's own value, then from the first entry of its list. If none of them names a known
// domain, the form stays as it is.
void EventBoxEdit::ShowNew(Session& ses) const {
  // Who chooses another domain in the form means that one, wherever the form was opened.
  std::string name = ses.Param(ses.Param("plid").empty() || ses.IsSetValues() ? "domainname" : "plid");
  if (name.empty()) name = ses.xml.GetNode("/doc/domainname").Str();
  // The browser shows the first one then.
  if (name.empty()) name = ses.xml.GetNode("/doc/slist[@name='domainname']/*[1]").GetProp("key");
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  if (!domain->Name.Lookup(name)) return;
  backend_.cache(domain);
  const bool filtered = IsOn(domain, backend_.option);
  ses.NewNode("hide" + backend_.option, filtered ? "on" : "");
  if (!filtered) ses.SetParam("hide" + backend_.option, "");
  // A new box takes over the filter of its domain, unless the request asks for no defaults.
  if (filtered && !ses.Has("skip_defaults")) ses.NewNode(backend_.option, "on");
}

void EventBoxEdit::AfterExecute(Session& ses) const {
  const std::string& option = backend_.option;
  std::string address = ses.Param("elid");
  if (address.empty() && !ses.IsSubmitted()) return ShowNew(ses);
  // A new box has no elid yet, so its address is put together from the submitted fields.
  if (address.empty()) address = ses.Param("name") + "@" + ses.Param("domainname");
  const auto domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  const auto box = GetCache()->Get<tvo_db::EmailTable>();
  if (!FindByEmailName(address, box, domain)) return;
  backend_.cache(domain);
  if (ses.IsSubmitted()) {
    // The row needs both the tick and a filtering domain, as Cache() would otherwise find it wrong
    // at its next run.
    Switch(box, option, ses.Checked(option) && IsOn(domain, option));
    ses.Checked(option) ? backend_.filter_box(box) : backend_.exempt_box(box);
  } else if (!IsOn(domain, option)) {
    // Where the domain doesn't filter, the box has no choice to make, so the field goes.
    ses.xml.RemoveNodes("//field[@name='" + option + "']");
  } else {
    ses.xml.RemoveNodes("//field[@name='hide" + option + "']");  // it would hide the box
    if (IsOn(box, option)) ses.NewNode(option, "on");
  }
}

void EventBoxDelete::BeforeExecute(Session& ses) const {
  const auto box = GetCache()->Get<tvo_db::EmailTable>();
  // Runs before the deletion because the aliases are needed to find the lines. Filtering the box
  // is what removes its exemptions, so a later box of the same name doesn't inherit them.
  for (const std::string& address : Elements(ses)) {
    if (!FindByEmailName(address, box)) continue;
    Switch(box, backend_.option, false);
    backend_.filter_box(box);
  }
}

}  // namespace email::filter
