/*
 * Checks the form of a zone and carries its values into the domain table and the name server.
 * TableSet leads the way: under the zone lock it stores a row and builds the server's zone, or
 * changes the addresses or master of an existing one, then commits, and only then handles
 * delegation and signing. Names, owners and rights are checked before the row is written, and a
 * failed creation on the server takes the row back. When a domain's addresses move to another
 * server, the hosts that remain here are worked out first and left alone. The other form methods
 * decide which fields the caller gets to see.
 */
#include <libaxo/axonet_host.h>
#include <libaxo/axotest.h>
#include <tvoapi/connection.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/name_owner.h>
#include <tvocommonbase/network.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "action_domain.h"
#include "delegation.h"
#include "event_dns.h"
#include "reverse.h"

namespace tvopriv_action_dns {
namespace {

using tvo_api::Session;

bool IsAdmin(const Session& ses) {
  return ses.auth.level() >= axo_access::Admin;
}

/// The panel of a master name server calls the field "masterip".
std::string SentMaster(const Session& ses) {
  // "masterip" is read only when "master" is empty, so "master" wins if both are sent.
  return ses.Param(ses.Param("master").empty() ? "masterip" : "master");
}

// Creating a slave and changing its master both pass through here, so only administrators can do
// either. The right is checked before the value.
std::string RequireMaster(const Session& ses) {
  if (!IsAdmin(ses)) throw axo_err::Error("dns", "create_slave_access");
  const std::string master = SentMaster(ses);
  if (master.empty()) throw axo_err::Missed("master", "");
  return master;
}

void RemoveFields(Session& ses, const StringVector& names) {
  for (const auto& name : names) ses.xml.RemoveNodes("/doc/metadata/form//field[@name='" + name + "']");
}

// Such a zone does not block names below it in CheckParents, and StoreNewRow lets it be taken over
// instead of reporting a duplicate.
bool IsFree(const Session& ses, const Domain& zone) {
  return zone->Kept && tvo_api::AnswersForAdmin(ses);
}

/// Nobody takes a name out of somebody else's zone: the name server would answer from the new one.
void CheckParents(const Session& ses, std::string name) {
  if (axo_cf::FindOption("InsecureDomain")) return;
  const auto parent = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  // The first label is cut off before the first lookup, and a name without a dot ends the loop.
  // For "a.b.example.com" the zones "b.example.com" and "example.com" are looked up, but not the
  // name itself nor "com".
  for (str::GetWord(name, '.'); name.find('.') != std::string::npos; str::GetWord(name, '.'))
    if (parent->FindByName(name) && !IsFree(ses, parent)) CheckUserAccess(ses, parent);
}

/// Null for the administrators. What belonged to one of them alone would be missing in nightly backups and, when he is
/// deleted, lose its row, but not its file.
tvo_limit::UserCursor NewOwner(const Session& ses, bool slave) {
  // Anybody else gets the zone himself, whatever "owner" the request holds.
  if (!IsAdmin(ses)) return tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id"));
  const std::string name = ses.Param("owner");
  // A slave without a named owner goes to the administrators. A master needs either the check box
  // or a user who exists.
  if (ses.Checked("owner_admins") || (slave && name.empty())) return nullptr;
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!user->Name.Lookup(name)) throw axo_err::Missed("user", name);
  // Naming an administrator gives the same null as the check box.
  return user->Level < axo_access::Admin ? user : nullptr;
}

void CheckName(const Session& ses, const std::string& name, const tvo_limit::UserCursor& owner) {
  // This right lifts the checks on parent zones and public suffixes only. Those on the panel's own
  // name and on strangers' domains hold for everybody.
  const bool given = tvo_api::MayGiveNames(ses);
  if (!given) CheckParents(ses, name);
  if (tvo_api::IsPanelsName(name)) CheckPanelsZone(ses, name);
  // With his zone, somebody else would keep a site's or a mail domain's owner from all names below it.
  if (const std::string domain = tvo_api::StrangersDomain(ses, name, owner); !domain.empty())
    throw axo_err::Access("domain", Readable(domain));
  if (!given && tvo_api::IsPublicSuffix(name)) throw Fail("public_suffix", Readable(name));
}

/// Returns whether the name server has the zone already, for others (see DomainTable::Kept).
bool StoreNewRow(const Session& ses, const Domain& domain) {
  std::string name = ses.Param("name");
  // The test works on `name` itself, so the error quotes the parameter as it was typed.
  if (!test::Trim<&test::Domain>(name)) throw axo_err::Value("name", ses.Param("name"), "domain", "");
  const std::string type = ses.Param("dtype").empty() ? "master" : ses.Param("dtype");
  if (type != "master" && type != "slave") throw axo_err::Value("dtype", type);
  const auto present = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  const bool stands = present->FindByName(name);
  // An existing row is accepted in one case: a master is asked for, the row is a master too, and
  // IsFree allows it. Everything else is a duplicate.
  if (stands && (type == "slave" || present->IsSlave() || !IsFree(ses, present)))
    throw axo_err::Exists("name", Readable(name));
  const auto owner = NewOwner(ses, type == "slave");
  CheckName(ses, name, owner);
  if (type == "slave") RequireMaster(ses);

  // In a takeover only the owner changes. The row and the records on the server stay as they are.
  if (stands) {
    domain->FindByName(name);
    StoreOwner(domain, owner ? owner->Id.AsString() : "");
  } else {
    domain->Name = name;
    domain->Type = type;
    if (owner) domain->Owner = owner->Id;
    domain->Post();
  }
  // Who may have none himself can get one from an administrator, who then looks after it.
  const bool by_admin = IsAdmin(ses) || tvo_api::MayGiveNames(ses);
  // An administrator may give a zone to a user whose "domains" limit is "0", and no limit is
  // checked then. With a limit of "5" the check runs as usual, and a zone without an owner has no
  // limit at all.
  const bool looked_after = owner && by_admin && tvo_limit::GetLimit(owner, "domains") == "0";
  if (owner && !looked_after) tvo_limit::CheckLimit(ses, owner, "domains");
  // True makes TableSet treat the zone as an existing one, so it is not created a second time on
  // the server.
  return stands;
}

void AddSpf(tvo_dns::Zone& zone, const std::string& name) {
  const std::string spf = axo_cf::GetParam("DefaultSPF");
  if (!spf.empty() && !axo_cf::FindOption("NoSPFRecord"))
    zone.Append(name, "TXT", str::Replace(spf, "_ip_", dns_common::GetSPFIpString()));
}

void AddMailRecords(tvo_dns::Zone& zone) {
  AddSpf(zone, "@");
  int priority = 0;
  for (const std::string& server : str::Words(axo_cf::GetParam("MailServers"))) {
    // The priority is raised before it is used: the first configured server gets 10, the second
    // 20. Mail goes to the lowest number first, so the order in the configuration is the order of
    // preference.
    zone.New("MX").SetName("@").SetAddr(server).SetValue("prio", str::Str(priority += 10));
    zone.Post();
  }
}

/// Once the domain's registrar leads here, nobody else answers for the server's own name. Failure reports and what jobs
/// print leave in that name, and large providers refuse letters from one without an SPF record.
void AddServersName(tvo_dns::Zone& zone) {
  // Names in the zone end with a dot, so the host name needs one too before it can be compared
  // with them.
  const std::string name = tvo_dns::AppendLastDot(str::Lower(axo_net::GetHostName()));
  if (!tvo_dns::IsSubDomainOf(name, zone.Name())) return;
  // The zone's own name already has its SPF record from AddMailRecords. A name must not have two,
  // as receivers treat that as an error.
  if (name != zone.Name()) AddSpf(zone, name);
  // CreateARecords may have given this name an address already, which is why this runs after it.
  for (zone.First(); !zone.Eof(); zone.Next())
    if (IsAddress(zone.Current()) && zone.Current().Name() == name) return;
  const std::string address = tvo_api::PublicAddress(ip_bind::GetDefaultIP());
  zone.Append(name, AddressType(address), address);
}

void CreateMaster(Session& ses, tvo_dns::View& view, const std::string& name) {
  auto zone = view.CreateMaster(name, ToMailbox(axo_cf::GetParam("DomainContact")));
  // A field with nothing but blanks counts as empty and gives way to the configured servers.
  const std::string servers = str::Trim(ses.Param("ns")).empty() ? axo_cf::GetParam("NameServers") : ses.Param("ns");
  RefuseMany(name, str::Words(servers));
  try {
    for (const std::string& server : str::Words(servers)) zone.Append("@", "NS", ToNameServer(server));
  } catch (axo_err::Error& error) {
    // The parameter ties the error to the "ns" field. The error then goes on to TableSet, which
    // deletes the new row.
    error.add_param("input", "ns");
    throw;
  }
  // A reverse zone starts with its name servers only; mail and host records belong to ordinary
  // names.
  if (IsArpa(name)) return;
  AddMailRecords(zone);
  // The old addresses are empty because the zone is new, so every address given counts as a
  // further one.
  DomainManagement::CreateARecords(zone, zone.Name(), ses.IParam("ips"), "", axo_cf::GetParam("DefaultARecords"),
                                   servers);
  AddServersName(zone);
}

void CreateSlave(Session& ses, tvo_dns::View& view, const std::string& name) {
  view.CreateSlave(name, RequireMaster(ses));
  // The master has to let this address fetch the zone.
  for (std::string address : str::Words(GetMasterIp())) {
    if (!test::Ip4(address)) continue;
    ses.NewNode("transfer_source", address);
    break;
  }
}

std::string MailHost(const std::string& zone) {
  return "mail." + tvo_dns::AppendLastDot(zone);
}

/// With the final dot.
StringSet SiteNames(const std::string& domain) {
  StringSet names = {domain + '.', "www." + domain + '.', "ftp." + domain + '.'};
  if (!tvo_api::HasAction("webdomain")) return names;
  // The join goes from the given name to its site and back to all names of that site. If a site
  // has the aliases example.com and shop.example.com, asking for example.com returns both.
  for (const std::string& name : tvo_db::GetCache()->Column(
           "SELECT n.name FROM webdomain_alias n JOIN webdomain_alias d ON d.webdomain=n.webdomain WHERE d.name=?",
           domain))
    names.insert(name + '.');
  return names;
}

/// Whoever leads a domain to another server means its site. All else is still here, such as its mail, other sites and
/// the names of the name servers. Only where it has no mailboxes here its mail has moved, or moves too.
StringSet StayingHosts(const Session& ses, const std::string& name, const std::string& old_ips) {
  using namespace tvopriv_event_dns;
  const StringVector server = ServerAddresses();
  const auto is_here = [&](const std::string& address) { return std::ranges::count(server, address) > 0; };
  // Nothing has to be held back if all new addresses are this server's, or if none of the old ones
  // were. An empty list satisfies either test, so it gives an empty result too.
  if (std::ranges::all_of(NormalAddresses(ses.IParam("ips")), is_here) ||
      std::ranges::none_of(str::Words(old_ips), is_here))
    return {};
  ZoneRecords records(ses, name);
  const auto rows = records.All();
  const std::string mail = MailHost(name);
  const bool has_mail = !MailAddress(records, mail).empty();
  // `going` collects the names that may leave with the site. It always has the zone's own name,
  // which therefore never stays.
  StringSet going = SiteNames(name), hosts;
  // Without mailboxes here, the usual mail hosts and the targets of the MX records may leave as
  // well.
  if (!has_mail) {
    going.merge(UsualHosts(name + '.', true));
    for (const auto& row : rows)
      if (row.type == "MX") going.insert(row.value);
  }
  // A host stays if it points to this server and is not in `going`. One that IsCommonHost accepts
  // stays even when it is listed there, except for the zone's own name.
  for (const auto& row : rows)
    if (is_here(row.value) && (!going.contains(row.name) || (row.name != name + '.' && IsCommonHost(row.name))))
      hosts.insert(row.name);
  // Here mail depends on the address of the zone itself, through an MX record or through "mail" as
  // an alias, and would move away with the site.
  const bool shares_address = std::ranges::any_of(rows, [&](const ZoneRecords::Row& row) {
    return row.value == name + '.' && (row.type == "MX" || (row.type == "CNAME" && row.name == mail));
  });
  // "mail" has no address of its own yet, so the loop above could not find it. Its place in the
  // result makes ChangeAddresses call PartMail, which supplies one.
  if (shares_address && has_mail && records.Find(mail, {"A", "AAAA"}).empty()) hosts.insert(mail);
  return hosts;
}

/// On many other panels letters go to the domain's own name, and "mail" is an alias of it.
void PartMail(tvo_dns::Zone& zone, const std::string& mail, const std::string& addresses) {
  bool has_address = false;
  for (zone.First(); !zone.Eof();) {
    const bool is_mail = zone.Current().Name() == mail;
    has_address |= is_mail && IsAddress(zone.Current());
    // Delete leaves the cursor on the following record, so calling Next as well would skip one.
    // The alias has to go because a CNAME cannot stand beside address records of the same name.
    is_mail && zone.Current().Type() == "CNAME" ? zone.Delete() : zone.Next();
  }
  // An address that "mail" already has is kept; the zone's old ones are only a substitute.
  if (!has_address)
    for (const std::string& address : str::Words(addresses)) zone.Append(mail, AddressType(address), address);
  for (zone.First(); !zone.Eof();) {
    auto record = zone.Current();
    if (record.Type() != "MX" || record.Addr() != zone.Name()) {
      zone.Next();
      continue;
    }
    // After a successful Post the record no longer points to the zone's name, so the next turn of
    // the loop steps past it. If an equal MX record for "mail" is already there, this one is
    // superfluous and is deleted.
    record.SetAddr(mail);
    try {
      zone.Post();
    } catch (const axo_err::Exists&) {
      zone.Delete();
    }
  }
}

void ChangeAddresses(Session& ses, tvo_dns::View& view, const std::string& name) {
  if (!ses.IHas("ips")) return;
  // The old addresses and the staying hosts must be read before anything changes, as both describe
  // the zone as it was.
  const std::string old_ips = DomainManagement::GetMasterDomainIpList(name);
  const StringSet staying = StayingHosts(ses, name, old_ips);
  auto zone = view.GetZone(name);
  // This comes before CreateARecords: mail must have its own address before the zone's name gets a
  // new one.
  if (staying.contains(MailHost(name))) PartMail(zone, MailHost(name), old_ips);
  DomainManagement::CreateARecords(zone, zone.Name(), ses.IParam("ips"), old_ips, axo_cf::GetParam("DefaultARecords"),
                                   axo_cf::GetParam("NameServers"), staying);
  // The warning is for people, so internal requests get none.
  if (staying.empty() || ses.conn.isInternal()) return;
  std::string names;
  for (const std::string& host : staying) str::inpl::Append(names, Readable(tvo_dns::DropLastDot(host)), ", ");
  ses.NewBanner("hosts_stay", Session::Banner::Warning).SetParam("value", names);
}

void SwitchDnssec(Session& ses, tvo_dns::View& view, const Domain& domain, bool is_new) {
  // Kept keys sign a new zone at once, and then only the delegation of zones below it is left to
  // do.
  if (is_new && TakeKeptKeys(domain, view)) return DelegateBelow(domain->Name);
  const std::string name = domain->Name, status = view.GetDnssecStatus();
  const bool offered = axo_cf::FindOption("DNSSEC");
  if (offered && ses.Checked("dnssec") && status == "off") {
    // Who signs the zone must not believe a request about its name or its owner.
    ses.SetParam("name", name);
    // No signing happens at this point; the two parameters only carry the row's own values to the
    // code that does it.
    ses.SetIParam("dnssec_domain_owner", GetDomainOwner(domain));
  } else if (is_new) {
    // A new zone that is not to be signed is still checked, since the registrar may hold DS
    // records from an earlier zone of that name.
    view.CheckDsRecords(name, GetDomainOwner(domain));
  } else if (offered && ses.Checked("dnssec_turn_off") && status != "queue") {
    // This must be read before RemoveKeys, after which there are no keys to ask about. Keys that
    // were never published leave no DS records to look for.
    const bool published = view.HasPublishedKeys(name);
    view.RemoveKeys(name);
    if (!published) return;
    AXO_DEBUG(logger, "check ds after unsign domain");
    view.CheckDsRecords(name, GetDomainOwner(domain));
  }
}

}  // namespace

void DomainManagement::TableDefaults(Session& ses) const {
  // With the master already sent there is nothing to ask, so the form loses all its fields.
  if (!SentMaster(ses).empty()) ses.xml.RemoveNodes("//field");
  ses.NewNode("dtype", "master");
  FormSetValues(ses, "name", ses.Param("name"));
  ses.NewNode("ns", axo_cf::GetParam("NameServers"));
  if (axo_cf::FindOption("DNSSEC")) ses.NewNode("dnssec_show", "show");
}

void DomainManagement::TableGet(Session& ses, const Domain& domain) const {
  const std::string name = domain->Name;
  if (domain->Owner.IsNull()) {
    ses.NewNode("owner_admins", "on");
    if (domain->Kept) ses.NewNode("kept", "on");  // for imports
  } else {
    ses.NewNode("owner", GetDomainOwner(domain));
  }
  FormSetValues(ses, "name", name);
  ses.NewNode("ref_title", ZoneTitle(ses, name, ""));
  // A slave's records come from its master, so neither addresses nor signing are offered for it.
  if (domain->IsSlave()) return;
  if (!IsArpa(name)) ses.SetIParam("ips", GetMasterDomainIpList(name));

  if (!axo_cf::FindOption("DNSSEC")) return;
  auto view = OpenView();
  // The status calls below name no zone and work on the one set here.
  view.Assert(name);
  // While signing is under way no "_show" node is written, and TableFormTune then removes both
  // DNSSEC boxes.
  if (view.GetDnssecStatus() == "queue") {
    ses.NewBanner("dnssec_domain_are_signing", Session::Banner::Warning);
  } else {
    ses.NewNode(view.isUsingDnssec() ? "dnssec_turn_off_show" : "dnssec_show", "show");
  }
}

void DomainManagement::TableFormTune(Session& ses, const Domain& domain) const {
  // No row means a new zone. Only then can the name and the owner be entered; later the fields
  // that matter at creation are removed instead.
  if (domain->Eof()) {
    for (const auto& input : ses.xml.GetNodes("//input[@name='name' or @name='owner_admins']|//select[@name='owner']"))
      input.DropProp("readonly");
  } else {
    RemoveFields(ses, {"ns", "webdomain", "maildomain"});
  }
  if (domain->Eof() || !domain->IsSlave()) RemoveFields(ses, {"master"});
  // The "_show" nodes come from TableDefaults or TableGet, so this has to run after them.
  for (const std::string box : {"dnssec", "dnssec_turn_off"})
    if (!ses.xml.GetNode("/doc/" + box + "_show")) RemoveFields(ses, {box});

  ses.NewSelect("owner");
  if (IsAdmin(ses)) {
    std::string choice = "level=16";
    // The present owner is added whatever his level, or the list would lack the value that is set.
    // The test for a row comes first because a new zone has no owner to read.
    if (!domain->Eof() && !domain->Owner.IsNull()) choice += tvo_db::Sql(" OR id=?", domain->Owner);  // a reseller
    const auto users = cache().Query("SELECT name FROM users WHERE " + choice + " ORDER BY name");
    const bool nobody = users->Eof();
    for (; !users->Eof(); users->Next()) ses.AddChildNode("val", users->AsString(0));
    // With no user to choose from, a new zone is preset to belong to the administrators.
    if (nobody && domain->Eof()) ses.NewNode("owner_admins", "on");
    if (domain->Eof()) tvo_api::AskForOwner(ses, "owner");
  } else {
    // Other callers have no choice to make: NewOwner takes the caller himself.
    RemoveFields(ses, {"owner", "owner_admins"});
  }
  if (!tvo_api::HasFeature("web")) ses.NewNode("web_inaccess", "on");
  if (!tvo_api::HasFeature("email")) ses.NewNode("email_inaccess", "on");
}

void DomainManagement::FormSetValues(Session& ses, const std::string& field, const std::string& value) const {
  if (field == "name") ses.NewNode("reversezone", IsArpa(value) ? "on" : "");
}

void DomainManagement::TableSet(Session& ses, const Domain& domain) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // The lock comes before the view and all lookups, so that they see a state nobody else is
  // changing.
  LockZones();
  auto view = OpenView();
  bool is_new = domain->IsNew();
  if (is_new) {
    // From here on `is_new` means that the server has to create the zone. It becomes false when an
    // existing one was taken over.
    is_new = !StoreNewRow(ses, domain);
    ses.SetParam("name", domain->Name);  // for the hooks of other modules
  }
  if (is_new) {
    try {
      (domain->IsSlave() ? CreateSlave : CreateMaster)(ses, view, domain->Name);
    } catch (const axo_err::Error&) {
      // A site is saved even though the name server has such a zone. With the row that zone would be its owner's.
      domain->Delete();
      throw;
    }
  } else {
    // Zones that were taken over come this way too. The check on signing stands before any change
    // to the zone.
    view.Assert(domain->Name);
    RefuseWhileSigning(ses, view, domain->Name);
    domain->IsSlave() ? view.SetMasterIP(RequireMaster(ses)) : ChangeAddresses(ses, view, domain->Name);
  }
  // Delegation and signing follow the commit, when the server has the zone they refer to.
  view.Commit();
  if (is_new) DelegateFromAbove(domain->Name);
  // People type what stands in their browser.
  if (const std::string name = domain->Name; is_new && name.starts_with("www.") && !ses.conn.isInternal())
    ses.NewBanner("zone_with_www", Session::Banner::Warning)
        .SetParam("value", Readable(name))
        .SetParam("above", Readable(name.substr(4)));
  // A slave receives its signatures from its master along with the records, so it has nothing to
  // switch here.
  if (!domain->IsSlave()) SwitchDnssec(ses, view, domain, is_new);
}

}  // namespace tvopriv_action_dns
