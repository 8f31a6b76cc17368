// The mail domains.
#include <email/backend.h>
#include <email/claims.h>
#include <email/private.h>
#include <libaxo/axoclient.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/dbdata.h>
#include <tvoapi/output.h>
#include <tvoapi/problems.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/fileoperations.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/lost_addresses.h>
#include <tvocommonbase/name_owner.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/objbusy.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

using tvo_api::MailDomainOptToList;
using tvo_db::GetCache;

// The choices of the form, in this order, and the only values that SetDefAction takes as a change.
const StringVector DefActions = {"error", "ignore", "redir_email", "redir_domain"};
// PrepareForm puts these into a submitted request that leaves the fields empty and has no stored
// value to use instead.
const StringMap KeyDefaults = {{"dkim_selector", "dkim"}, {"dkim_keylen", "2048"}};

StringVector Addresses() {
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  return addresses;
}

/// The first, or where that belongs to a private network, the first by which others find the server.
std::string DefaultAddress() {
  // Only IPv4 addresses are candidates. Each is judged by the address that PublicAddress gives for
  // it, so a private one that is reached through a public one counts as open.
  const StringVector addresses = Addresses();
  const auto open = std::ranges::find_if(addresses, [](const std::string& ip) {
    return test::Const<&test::Ip4>(ip) && !tvo_api::IsPrivate(tvo_api::PublicAddress(ip));
  });
  if (open != addresses.end()) return *open;
  // The fallback is the first address of any kind. A server that reports none gets an empty
  // string.
  return addresses.empty() ? "" : addresses.front();
}

UserCursor ChosenOwner(const Session& ses) {
  // For an ordinary user the field "owner" is ignored and his own name is taken. Whoever stands
  // above him chooses, but only among the users that Managed lets through; an unknown name and one
  // outside his reach end in the same error.
  const std::string name = ses.auth.level() > axo_access::User ? ses.Param("owner") : ses.auth.name();
  const StringVector ids = Column("SELECT u.id FROM users u WHERE u.level=16 AND u.name=? AND " + Managed(ses), name);
  if (ids.empty()) throw axo_err::Value("owner", name, "mail_owner", "");
  return GetCache()->Get<tvo_db::User>(ids.front());
}

/// Returns the one that is chosen. A server without users gets its first one.
std::string OfferOwners(Session& ses) {
  StringVector names = Column("SELECT u.name FROM users u WHERE u.level=16 AND " + Managed(ses) + " ORDER BY u.name");
  if (names.empty() && ses.auth.level() >= axo_access::Admin)
    names.push_back(tvo_api::UserCheckNotConfigured(ses, "limit_emaildomains=1&limit_emails=1"));
  ses.NewSelect("owner");
  for (const std::string& name : names) ses.AddChildNode("val", name);
  if (names.empty()) return {};
  // A choice that came with the request is kept as long as it is in the list. Otherwise the first
  // name by the alphabet is taken, so the form and the returned name agree.
  const std::string chosen = std::ranges::count(names, ses.Param("owner")) ? ses.Param("owner") : names.front();
  ses.NewNode("owner", chosen);
  return chosen;
}

// See also RefuseMailOfOthers.
std::string FreeName(const Session& ses, const UserCursor& owner) {
  // Returns the trimmed name or throws. PrepareForm calls this before the action and New once
  // more, because another request may have taken the name in between.
  std::string name = str::Trim(ses.Param("name"));
  if (!IsDomain(name)) throw axo_err::Value("name", name, "mail_domain", "");
  if (GetCache()->Get<tvo_db::EmailDomainTable>()->Name.Lookup(name)) throw axo_err::Exists("emaildomain", name);
  if (tvo_api::IsServersName(name)) throw axo_err::Error("emaildomain", "hostname", name);
  // An administrator is stopped when the name is held as a DNS or web domain by another user than
  // the chosen owner. With "backup2" that comparison is left out, and he goes through the branch
  // below like the others.
  if (ses.auth.level() >= axo_access::Admin && !ses.Checked("backup2")) {  // he may have chosen the wrong owner
    std::string holder = OwnerIn("domain", name);
    // The web domains are asked only when no DNS domain has the name, so the holder of the DNS
    // domain decides.
    if (holder.empty()) holder = OwnerIn("webdomain", name);
    if (!holder.empty() && holder != owner->Id.AsString()) throw axo_err::Error("emaildomain", "foreign", name);
  } else if (!tvo_api::MayGiveNames(ses)) {
    objbusy::CheckIfSpecialDomain(name, ses.conn.lang());
  }
  if (!tvo_api::MayGiveNames(ses) && tvo_api::IsPublicSuffix(name))
    throw axo_err::Value("name", str::puny::Decode(name), "public_suffix", "");
  // The call returns the domain that stands in the way, which need not be the name itself. The
  // error therefore names that one.
  if (const std::string domain = tvo_api::StrangersDomain(ses, name, owner); !domain.empty())
    throw axo_err::Error("emaildomain", "foreign", domain);
  return name;
}

void SetDefAction(const Session& ses, const Domain& domain) {
  const std::string action = Sent(ses, "defaction", domain->DefAction);
  std::string target = str::Trim(Sent(ses, "redirval", domain->RedirVal));
  // What is unchanged is not checked, so an edit of another field does not fail because of an old
  // value that would be refused today.
  if (domain->DefAction == action && domain->RedirVal == target) return;  // also what was written by hand
  if (std::ranges::find(DefActions, action) == DefActions.end()) throw axo_err::Value("defaction", action);
  if (action == "redir_email") {
    if (!IsAddress(target)) throw axo_err::Value("redirval", target, "mail_address", "");
  } else if (action == "redir_domain") {
    // A domain that sends its unknown addresses to itself would never get rid of a letter, so its
    // own name is refused.
    if (!IsDomain(target) || domain->Name == target) throw axo_err::Value("redirval", target, "mail_other_domain", "");
  } else {
    // The other actions have no target. After a change from "redir_email" to "ignore" the old
    // address is cleared and does not wait in the row.
    target.clear();
  }
  domain->DefAction = action;
  domain->RedirVal = target;
}

void SetAddress(const Session& ses, const Domain& domain) {
  // Three cases: the row's own address stays, another one must be on the server, and an empty one
  // means the default. SolveLostAddresses relies on the last by sending "ipsrc" empty.
  std::string ip = Sent(ses, "ipsrc", domain->IpSrc);
  if (test::Ip(ip) && domain->IpSrc == ip) return;  // the server may have lost it only for a while
  const StringVector addresses = Addresses();
  if (!test::Ip(ip) || std::ranges::find(addresses, ip) == addresses.end()) {
    // A request with "backup2" may bring an address that this server does not have. It is replaced
    // by the default and is no error.
    if (!ip.empty() && !ses.Checked("backup2")) throw axo_err::Value("ipsrc", ip, "mail_ip", "");
    ip = DefaultAddress();
  }
  domain->IpSrc = ip;
}

// The hooks of DNS read the request, not the row.
void TellHooks(Session& ses, const Domain& domain) {
  // The request gets what was stored and not what was sent: an empty "ipsrc", for instance,
  // reaches the hooks as the address that SetAddress has chosen.
  ses.SetParam("name", domain->Name);
  ses.SetParam("owner", GetOwner(domain)->Name);
  ses.SetParam("ipsrc", domain->IpSrc);
}

void PrepareForm(Session& ses) {
  // An empty "elid" means a new domain. A given one is looked up and then replaced by the name as
  // the row has it.
  const Domain domain = ses.Param("elid").empty() ? nullptr : VisibleDomain(ses, ses.Param("elid"));
  if (domain) ses.SetParam("elid", domain->Name);
  if (!ses.IsSubmitted()) return;
  if (domain) {
    // An existing domain keeps its name and owner: whatever the request says about them is
    // overwritten from the row.
    ses.SetParam("name", domain->Name);
    ses.SetParam("owner", GetOwner(domain)->Name);
    KeepOptions(ses, *GetCache()->Get<tvo_db::EmailDomainOptionsTable>(), domain->Id.AsString(),
                MailDomainOptToList::All());
  } else {
    const UserCursor owner = ChosenOwner(ses);
    // The name is checked before the slow RefuseMailOfOthers, so a bad or taken one is refused at
    // once. Both run here and not in New, which already holds the lock.
    ses.SetParam("name", FreeName(ses, owner));
    RefuseMailOfOthers(ses, ses.Param("name"));
    ses.SetParam("owner", owner->Name);
  }
  const auto props = GetCache()->Get<tvo_db::EmailDomainProps>();
  for (const auto& [field, value] : KeyDefaults) {
    // A field that was not sent takes the stored value, one that was sent empty takes the default.
    // With a stored selector "mail", a request without the field gives "mail" and one with an
    // empty field gives "dkim".
    if (domain && !ses.Has(field) && props->Find(domain->Id + "," + field)) ses.SetParam(field, props->Value);
    if (ses.Param(field).empty()) ses.SetParam(field, value);
  }
}

struct EventDeleteOne : tvo_api::Event {
  EventDeleteOne() : Event("emaildomain.delete.one", "email.guard", Before, "#10000") {}
  // The values are set before the deletion, while the row still has them.
  void BeforeExecute(Session& ses) const override { TellHooks(ses, VisibleDomain(ses, ses.Param("elid"))); }
};

/// What the mail of domains takes on the disk: all of it, and what counts for their owners.
class ActionGetSize : public tvo_api::ConstAction {
 public:
  explicit ActionGetSize(const Action* list) : ConstAction("getsize", list) {}

  void Execute(Session& ses) const override {
    StringVector names;
    axo_session::SplitElid(ses.Param("elids"), names);
    Sizes sizes;
    StringSet seen;  // one that is named thousands of times would keep a processor busy for hours
    for (const std::string& name : names) {
      const Domain domain = VisibleDomain(ses, name);
      // A repeated name is skipped, so its folder is neither read nor counted twice.
      if (!seen.insert(domain->Name).second) continue;
      const UserCursor owner = GetOwner(domain);
      // A domain whose folder can't be opened adds nothing, and the others are still measured.
      if (const auto folder = safe_file::OpenDir(owner->GetHome(), owner->GetHomeRelPath(DomainFolder(domain))))
        Add(folder, owner->Uid, 0, sizes);
    }
    ses.NewNode("whole_size", str::Str(sizes.whole));
    ses.NewNode("owner_size", str::Str(sizes.owned));
  }

 private:
  struct Sizes {
    long whole = 0, owned = 0;
  };

  // Goes down through the folders. Each file counts for the whole, but for the owner only when it
  // is his by its uid, so the second sum is never the larger one.
  static void Add(const axo_file::safe::Folder& folder, axo_file::UidType owner, int depth, Sizes& sizes) {
    // The domain's folder has depth 0, so folders down to 64 levels below it are read. What lies
    // deeper is missing from both sums.
    constexpr int Deepest = 64;  // mail lies four folders down; each takes a descriptor
    for (auto dir = folder.GetDir(); dir.Read();) {
      const auto info = dir.Info();
      // A letter can be moved or deleted after its name was read from the folder.
      if (info.IsMissed()) continue;
      if (info.IsFile()) {
        sizes.whole += info.Size();
        if (info.Owner() == owner) sizes.owned += info.Size();
      } else if (info.IsDir() && depth < Deepest) {
        // Opened from the folder already held and by its name alone, not by a path from the root.
        if (const auto below = safe_file::OpenDir(folder, dir.name())) Add(below, owner, depth + 1, sizes);
      }
    }
  }
};

class ActionDomains : public tvo_api::ExtListAction {
 public:
  ActionDomains()
      : ExtListAction("emaildomain", axo_access::AccessUser), filter_(this, *GetCache()), happy_(this), size_(this) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return MayHaveMail(who); }
  void List(Session& ses) const override;
  void Get(Session& ses, const std::string& elid) const override;
  void FormSetValues(Session& ses, const std::string& field, const std::string&) const override {
    // Another owner has other certificates, so the choice is made anew when the field changes.
    if (field == "owner") OfferCertificates(ses, ChosenOwner(ses)->Name);
  }
  void New(Session& ses) const override;
  void Set(Session& ses, const std::string& elid) const override;
  void Del(Session& ses, const std::string& elid) const override;
  void Suspend(Session& ses, const std::string& elid) const override { Switch(ses, elid, false); }
  void Resume(Session& ses, const std::string& elid) const override { Switch(ses, elid, true); }

 private:
  struct HappyFilter : tvo_api::HappyFilterAction {
    using HappyFilterAction::HappyFilterAction;
    UserCursor GetOwnerByElid(Session& ses, const std::string& elid) const override {
      return GetOwner(VisibleDomain(ses, elid));
    }
  };

  static void TuneForm(Session& ses);
  static void Switch(Session& ses, const std::string& name, bool active);

  OwnerFilter filter_;
  HappyFilter happy_;
  ActionGetSize size_;
};

void ActionDomains::List(Session& ses) const {
  // Read once for all domains and then looked up by id, which saves a query for each row.
  Options options = ReadOptions("emaildomain_options", "domain", MailDomainOptToList::All());
  // The inner query holds the user's limits and his filter, and the outer one adds the owner's
  // name and the number of boxes. The first two columns must stay the id and the name, since the
  // loop reads them by position.
  const std::string sql =
      "SELECT d.id, d.name, u.name AS owner, d.ipsrc AS ipaddr, d.defaction, d.redirval, d.active, d.secure,"
      " (SELECT COUNT(*) FROM email e WHERE e.domain=d.id) AS boxes FROM (" +
      filter_.AddFilter(ses, "SELECT d.* FROM emaildomain d JOIN users u ON u.id=d.users WHERE " + Managed(ses)) +
      ") d JOIN users u ON u.id=d.users ORDER BY d.name";
  for (const auto row = GetCache()->Query(sql); !row->Eof(); row->Next()) {
    ses.NewElem();
    ses.AddChildNode("name", row->AsString(1));
    ses.NodeProp("orig", row->AsString(1));  // a page shows the name in its own letters
    // From the third column on, the alias in the query is the name of the node. A column added
    // there appears in the list without a change here.
    for (int column = 2; column < row->ColCount(); ++column)
      ses.AddChildNode(row->ColName(column), row->AsString(column));
    for (const std::string& option : options[row->AsString(0)]) ses.AddChildNode(option, "on");
  }
}

void ActionDomains::TuneForm(Session& ses) {
  ses.NewSelect("defaction");
  for (const std::string& action : DefActions) ses.AddChildNode("msg", action);
  ses.NewSelect("ipsrc");
  for (const std::string& ip : Addresses()) ses.AddChildNode("val", ip);
  if (!email::Mta()->CanBindToIp()) RemoveField(ses, "ipsrc");

  // An option is registered by its own module. Where that is absent, its field would do nothing
  // and is taken out of the form.
  const StringSet options = MailDomainOptToList::All();
  for (const char* option : {"dkim", "spamassassin", "greylist", "avcheck"})
    if (!options.contains(option)) RemoveField(ses, option);
  if (!options.contains("dkim"))
    for (const char* field : {"dkim_selector", "dkim_keylen", "dkim_record"}) RemoveField(ses, field);
}

void ActionDomains::Get(Session& ses, const std::string& elid) const {
  TuneForm(ses);
  if (elid.empty()) {
    OfferCertificates(ses, ses.auth.level() > axo_access::User ? OfferOwners(ses) : ses.auth.name());
    tvo_api::AskForOwner(ses, "owner");
    ses.NewNode("defaction", "error");
    ses.NewNode("ipsrc", DefaultAddress());
    return;
  }
  const Domain domain = VisibleDomain(ses, elid);
  const std::string owner = GetOwner(domain)->Name;
  // The list has one entry and the field is locked, as the owner of an existing domain can't be
  // changed here.
  ses.NewSelect("owner");
  ses.AddChildNode("val", owner);
  for (const char* field : {"name", "owner"}) LockField(ses, field);
  ses.NewNode("elid", domain->Name);
  ses.NewNode("owner", owner);
  OfferCertificates(ses, owner);
  // A page sends one of the choices, and whoever may not look at certificates would lose his by any change.
  const std::string cert = domain->SslName, is_cert = "=" + axo_xml::EscapePropValue(cert);
  if (const auto certs = ses.xml.GetNode("/doc/slist[@name='ssl_name']");
      certs && !cert.empty() && !ses.xml.GetNode("/doc/slist[@name='ssl_name']/val[@key" + is_cert + "]"))
    certs.AppendChild("val", cert).SetProp("key", cert);
  // An address that the server has lost is added to the choices. The page can then show it and
  // send it back, and SetAddress accepts it as unchanged.
  if (std::string ip = domain->IpSrc; test::Ip(ip) && !std::ranges::count(Addresses(), ip))
    ses.xml.GetNode("/doc/slist[@name='ipsrc']").AppendChild("val", ip);
  for (const char* field :
       {"name", "defaction", "redirval", "ipsrc", "active", "int_suspend", "secure", "secure_alias", "ssl_name"})
    ses.NewNode(field, domain->FieldByName(field)->AsString());
  if (ses.conn.format().IsHtml()) ses.NewNode("ssl_name_was", domain->SslName);  // programs say what they want
}

void ActionDomains::New(Session& ses) const {
  const UserCursor owner = ChosenOwner(ses);
  const std::string name = FreeName(ses, owner);  // again, with the lock held
  const Domain domain = GetCache()->Get<tvo_db::EmailDomainTable>();
  domain->New();
  domain->Name = name;
  domain->User = owner->Id;
  // A domain of a suspended owner starts switched off. IntSuspend records that this came from the
  // owner's state and not from a choice; Switch clears it.
  domain->Active = bool(owner->Active);
  domain->IntSuspend = !owner->Active;
  // These three check and fill the row before it is posted, so a bad value throws while nothing is
  // written yet.
  SetDefAction(ses, domain);
  SetAddress(ses, domain);
  SetCertificate(ses, domain);
  domain->Post();
  NoteNew(domain);
  // Checked after Post, when the new domain is among those that are counted, and before AddDomain
  // sets anything up for it.
  tvo_limit::CheckLimit(ses, owner, "emaildomains");
  if (domain->Secure) tvo_limit::CheckLimit(owner, "ssl");
  AddDomain(domain);
  TellHooks(ses, domain);
  if (domain->DefAction == "redir_email") WarnOfNobody(ses, {domain->RedirVal}, owner);
  if (name.starts_with("www.") && !ses.conn.isInternal())  // people type what stands in their browser
    ses.NewBanner("domain_with_www", Session::Banner::Warning).SetParam("value", str::puny::Decode(name));
  ses.NewNode("id", name);
}

void ActionDomains::Set(Session& ses, const std::string& elid) const {
  const Domain domain = VisibleDomain(ses, elid);
  // Has to be made before the first change of the row: it keeps the earlier state, with which
  // ChangeDomain compares.
  const email::domain::Changing changing(domain);
  ses.SetIParam("oldvalue_ipsrc", domain->IpSrc);  // for the hooks of DNS
  SetDefAction(ses, domain);
  SetAddress(ses, domain);
  SetCertificate(ses, domain);
  domain->Post();
  // The limit matters only for a domain that becomes secure now. One that had an alias before was
  // counted already, and an edit of it must not fail on a full limit.
  if (domain->Secure && changing.alias.empty()) tvo_limit::CheckLimit(GetOwner(domain), "ssl");
  ChangeDomain(domain, changing);
  TellHooks(ses, domain);
  if (domain->DefAction == "redir_email") WarnOfNobody(ses, {domain->RedirVal}, GetOwner(domain));
  ses.NewNode("elid", domain->Name);
}

void ActionDomains::Del(Session& ses, const std::string& elid) const {
  const Domain domain = VisibleDomain(ses, elid);
  // In this case nothing but the row goes: the boxes and RemoveDomain are left out.
  if (OnlyRows(ses)) return domain->Delete();
  std::string addresses;
  // The addresses are gathered first and deleted by one call, so the walk does not run over rows
  // that are disappearing.
  for (email::BoxesByDomain walk(domain->Id); !walk.Eof(); walk.Next())
    addresses = axo_session::AppendElid(addresses, email::GetEmailName(walk.box()));
  // Through the function, for its hooks; as the panel, for the caller may lack the right to it.
  if (!addresses.empty()) {
    const LeaveUnfinished later;  // on a large server that takes a second, and many domains may go at once
    tvo_api::Submit("email.delete", {{"elid", addresses}});
  }
  // The order matters: the boxes go first, then what was set up for the domain, and the row last,
  // because RemoveDomain still reads it.
  RemoveDomain(domain);
  domain->Delete();
}

void ActionDomains::Switch(Session& ses, const std::string& name, bool active) {
  const Domain domain = VisibleDomain(ses, name);
  // Compared before the assignment below, which would make both sides equal.
  const bool changes = bool(domain->Active) != active;
  domain->Active = active;
  // Cleared even when the state stays the same. A domain that was off because of its owner and is
  // now suspended by hand remains off, but from here on by choice.
  domain->IntSuspend = false;
  domain->Post();
  if (changes) SwitchDomain(domain);
}

const std::string LostAddresses = "emaildomain.lostaddresses";

StringVector DomainsWithoutAddress() {
  return tvo_api::WithLostAddress("SELECT name, ipsrc FROM emaildomain ORDER BY name");
}

/// Gives each of the domains the server's first address. By itself it only sees whether the lost ones are back.
struct SolveLostAddresses : tvo_api::Problem {
  SolveLostAddresses() : Problem(LostAddresses, axo_access::AccessAdmin) {}
  bool Solve(Session& ses, const std::string&, const tvo_api::ProblemParams&) const override {
    const StringVector lost = DomainsWithoutAddress();
    // The automatic run changes nothing: it reports success only when no address is missing any
    // more.
    if (ses.Checked("autosolve") || lost.empty()) return lost.empty();
    tvo_api::RequirePublicAddress("SELECT DISTINCT ipsrc FROM emaildomain");
    // Each domain is edited by a request of its own, so the change passes the same checks and
    // hooks as one made in the form.
    for (const std::string& name : lost) {
      try {
        axo_client::Local("panvera", "email")
            .Query("func=emaildomain.edit", {{"sok", "ok"}, {"elid", name}, {"ipsrc", ""}});
      } catch (const axo_err::Error& error) {  // the others get theirs all the same
        AXO_LOG(logger, ERROR, "'%s' keeps its lost address: %s", name.c_str(), error.what());
      }
    }
    // Asked again and not concluded from the loop: a single domain that kept its lost address
    // leaves the problem open.
    return DomainsWithoutAddress().empty();
  }
};

TVO_MODULE(email_lostaddresses, "email problems") {
  if (tvo_api::HasAction(LostAddresses)) tvo_api::WatchLostAddresses(LostAddresses, DomainsWithoutAddress);
}

}  // namespace

void MakeDomains() {
  new ActionDomains;
  new SolveLostAddresses;
  // PrepareForm is tied to the edit function here, and ActionDomains relies on it: New and Set
  // expect a request that is already completed.
  new Guard("emaildomain.edit", PrepareForm);
  GuardGroups("emaildomain",
              [](const Session& ses, const std::string& name) { return VisibleDomain(ses, name)->Name.AsString(); });
  new EventDeleteOne;
  new tvo_api::EventHappyFilter("emaildomain", "owner", "name");
}

}  // namespace tvopriv_email
