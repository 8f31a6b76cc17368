// In which zone a name gets its records, and what is remembered of it.
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/objbusy.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

#include "event_dns.h"

namespace tvopriv_event_dns {
namespace {

using tvo_db::GetCache;
using tvo_db::Sql;
using tvopriv_action_dns::logger;

using Row = std::shared_ptr<AutoDomain>;

bool Owns(const std::string& owner, const std::string& zone) {
  const auto domain = GetCache()->Get<dns_db::DomainTable>();
  return domain->FindByName(zone) && !domain->Owner.IsNull() && tvopriv_action_dns::GetDomainOwner(domain) == owner;
}

/// Whether his names have their records there: it is his, or nobody's, and an administrator has given him the name.
bool Serves(const std::string& owner, const std::string& zone) {
  const auto domain = GetCache()->Get<dns_db::DomainTable>();
  const bool is_admins = domain->FindByName(zone) && domain->Owner.IsNull();
  return is_admins ? !axo_cf::FindOption("InsecureDomain") : Owns(owner, zone);
}

/// Null when there is none. A site and its zone can be handed over one without the other, so a row counts only in a
/// zone that serves the owner.
Row OwnRow(const std::string& owner, const std::string& name) {
  const Row row = GetCache()->Get<AutoDomain>();
  if (!row->DbFind("name=?", name)) return nullptr;
  return (row->Base.IsNull() ? Owns(owner, name) : Serves(owner, row->Base)) ? row : nullptr;
}

/// The records of a slave zone are somebody else's business, and a site in it is none the worse for that.
bool TakesRecords(const std::string& zone) {
  const auto domain = GetCache()->Get<dns_db::DomainTable>();
  return domain->FindByName(zone) && !domain->IsSlave();
}

/// An empty base makes it a zone. What is one stays one.
void Remember(const std::string& name, const std::string& base) {
  const Row row = GetCache()->Get<AutoDomain>();
  if (!row->DbFind("name=?", name)) {
    row->New();
    row->Name = name;
  } else if (row->Base.IsNull()) {
    return;
  }
  if (base.empty()) {
    row->Base.SetNull();
  } else {
    row->Base = base;
  }
  row->Post();
}

bool MayHaveMore(const std::string& owner) {
  const auto user = tvo_db::UserByName(owner);
  const std::string limit = tvo_limit::GetLimit(user, "domains");
  return limit.empty() || str::Int(tvo_limit::GetUsed(user, "domains")) < str::Int(limit);
}

/// False when the owner may have no zones, or a restore has brought back all that he had: this one is somebody else's,
/// who may come later, or on another server. A restore opens him the page of zones, and he may have none all the same.
bool CreateZone(const std::string& owner, const std::string& zone, const std::string& ips, Session& ses) {
  // "*.panel.example" would bring the mail for "panel.example", and by that a certificate.
  if (tvo_api::IsPanelsName(zone) && !tvo_api::MayGiveServersName(ses)) return false;
  if (ses.Checked("has_zones") || (tvo_api::HasAllRights(ses.auth) && !MayHaveMore(owner))) return false;
  const StringMap fields = {{"name", zone}, {"ip", ips}, {"type", "master"}, {"sok", "ok"}};
  if (!CallAsOwner(ses, owner, "domain.edit", fields).GetNode("/doc/ok")) {
    if (!tvo_api::HasFuncAccess(ses.auth, axo_access::AccessAll, "domain.edit") && MayHaveMore(owner))
      WarnOfDenied(ses, zone);
    return false;
  }
  AddAutoCreateDomain(ses, owner, zone, ips);
  Remember(zone, "");
  return true;
}

/// Whether a site or a mail domain of another name has its records in the zone, or everybody finds this server by it.
bool ServesOthers(const std::string& zone) {
  for (const std::string& server : tvo_api::GetServersNames())
    if (tvo_dns::IsSubDomainOf(server, zone)) return true;
  const std::string others = Sql("base=? AND name<>? AND (name NOT LIKE '%.-%' OR name LIKE '%.-emailauto')", zone,
                                 EmailAutoRecordsName(zone));
  const auto has_any = [](const std::string& rows) { return !GetCache()->Query("SELECT 1 FROM " + rows)->Eof(); };
  // The owner himself has made those of a customer who was given a name in it.
  const std::string below = Sql(" WHERE name LIKE ?", "%." + zone);
  return has_any("domain_auto WHERE " + others) ||
         (tvo_api::HasAction("webdomain") && has_any("webdomain_alias" + below)) ||
         (tvo_api::HasAction("emaildomain") && has_any("emaildomain" + below));
}

/// Whether a record that its owner has made leads to another server, where his mail may be by now.
bool LeadsElsewhere(const std::string& owner, const std::string& zone, const Session& ses) {
  StringVector here =
      str::Words(ses.Param("ipaddrs") + ' ' + ses.Param("ipsrc") + ' ' + axo_cf::GetParam("MailServers"));
  tvo_api::GetIpAddrList(here);
  for (std::string& address : here) address = tvo_api::PublicAddress(address);
  const auto records = CallForOwner(ses, owner, "domain.record", {{"elid", zone}});
  const auto rows = records.GetNodes("/doc/elem");
  for (const auto& row : rows)  // its own name servers
    if (row.Text("rtype_hidden") == "NS" && row.Text("name") == zone + '.') here.push_back(row.Text("value"));
  return std::ranges::any_of(rows, [&](const axo_xml::XmlNode& row) {
    const std::string type = row.Text("rtype_hidden"), value = tvo_api::PublicAddress(row.Text("value"));
    return StringSet{"A", "AAAA", "CNAME", "MX", "NS", "SRV"}.contains(type) && !std::ranges::count(here, value) &&
           !tvo_dns::IsSubDomainOf(value, zone + '.');
  });
}

/// One that others live in, or that leads elsewhere, stays, and is from then on like a zone that its owner has made by
/// hand.
void DeleteZone(const std::string& owner, const std::string& zone, Session& ses) {
  if (ServesOthers(zone) || LeadsElsewhere(owner, zone, ses)) return;
  const auto call = ses.auth.level() == axo_access::User ? CallAsOwner : CallForOwner;
  if (call(ses, owner, "domain.delete", {{"elid", zone}}).GetNode("/doc/ok")) AddAutoDeleteDomain(ses, owner, zone);
}

/// Takes the name's row out of the table and returns it, unless something else of that name still needs it.
Row Release(const std::string& owner, const std::string& name, Session& ses) {
  const Row row = OwnRow(owner, name);
  if (!row) return nullptr;
  if (std::string users; ExactDomainOccupied(name, ses, users)) {
    AXO_LOG(logger, EXT, "Domain '%s' busy %s", name.c_str(), users.c_str());
    return nullptr;
  }
  row->Delete();
  return row;
}

/// A site is reported under its own name, whichever of its names was asked for.
bool HasAlias(const objbusy::ObjectDesc& object, const std::string& name) {
  if (object.type != "webdomain") return false;
  const std::string alias = Sql("webdomain=? AND name=?", object.id, name);
  return !GetCache()->Query("SELECT 1 FROM webdomain_alias WHERE " + alias)->Eof();
}

std::string BeginsWith(const std::string& text) {
  return Sql("SUBSTR(name, 1, " + str::Str(static_cast<long>(text.size())) + ")=?", text);
}

/// Those that its SPF record has got in the course of time.
StringSet MailAddresses(const std::string& zone, const std::string& domain) {
  const std::string start = domain + ".-";
  StringSet addresses;
  for (auto rows =
           GetCache()->Query("SELECT name FROM domain_auto WHERE base=? AND " + BeginsWith(start) + " AND name<>?",
                             zone, EmailAutoRecordsName(domain));
       !rows->Eof(); rows->Next())
    str::Split(rows->AsString(0).substr(start.size()), " ", addresses);
  return addresses;
}

void DeleteMail(const std::string& owner, const std::string& zone, const std::string& domain, const std::string& ip,
                Session& ses) {
  StringSet addresses = MailAddresses(zone, domain);
  addresses.insert(ip);
  for (const std::string& address : addresses) DeleteAutoMailRecords(owner, zone, domain, address, ses);

  std::string rows = BeginsWith(domain + ".-");
  for (const std::string& host : UsualHosts(domain + '.', true)) rows += " OR " + BeginsWith(host + '-');
  GetCache()->Get<AutoDomain>()->DbDelete("base=? AND (" + rows + ")", zone);
}

void Trace(const char* step, const std::string& owner, const std::string& name, const std::string& ips) {
  AXO_LOG(logger, TRACE, "%s owner = '%s', name = '%s', ips = '%s'", step, owner.c_str(), name.c_str(), ips.c_str());
}

}  // namespace

AutoDomain::AutoDomain() : CustomTable("domain_auto"), Name(this, "name", 255), Base(this, "base", 255) {
  Name.info().primary = true;
  Name.info().nullable = false;
  Base.info().nullable = true;
  AddIndex(axo_db::IndexType::Plain, Base);
}

std::string EmailAutoRecordsName(const std::string& domain) {
  return tvo_dns::AppendLastDot(domain) + "-emailauto";
}

axo_xml::Xml CallAsOwner(const Session& ses, const std::string& owner, const std::string& func, StringMap params) {
  if (!owner.empty()) params["su"] = owner;
  return tvo_api::InternalCall(ses, func, params);
}

axo_xml::Xml CallForOwner(const Session& ses, const std::string& owner, const std::string& func, StringMap params) {
  params.insert({{"su", owner}, {"all_rights", "on"}});
  const auto request = tvo_api::InternalConnection(ses.conn, func, "");
  for (const auto& [name, value] : params) request->set_param(name, value);
  return tvo_api::InternalCall(*request, tvo_api::Authenticate(), tvo_api::GetAction(func));
}

// He may still make sites, and would wait in vain for their visitors.
void WarnOfDenied(Session& ses, const std::string& name) {
  ses.NewBanner("dns_zone_denied", Session::Banner::Warning).SetParam("domain", str::puny::Decode(name));
}

// Sites.

std::string NearestZone(const std::string& owner, std::string name) {
  for (; !name.empty(); str::GetWord(name, '.')) {
    AXO_DEBUG(logger, "Lookup '%s'", name.c_str());
    if (Serves(owner, name)) break;
  }
  return name;
}

void CreateAutoDomain(const std::string& owner, const std::string& name, std::string ips, Session& ses) {
  Trace(__func__, owner, name, ips);
  std::string zone = NearestZone(owner, name);
  if (zone.empty()) {
    for (zone = name; zone.starts_with('*');) str::GetWord(zone, '.');
    if (!CreateZone(owner, zone, ips, ses) || zone == name) return;
  }
  if (TakesRecords(zone)) CreateAutoRecords(owner, zone, name, std::move(ips), ses);
}

void ChangeAutoDomain(const std::string& owner, const std::string& name, const std::string& old_ips,
                      const std::string& ips, Session& ses) {
  Trace(__func__, owner, name, ips);
  if (const Row row = OwnRow(owner, name)) MoveAutoRecords(owner, row->Zone(), name, old_ips, ips, ses);
}

void DeleteAutoDomain(const std::string& owner, const std::string& name, const std::string& ips, Session& ses) {
  AXO_LOG(logger, TRACE, "%s owner = '%s', name = '%s'", __func__, owner.c_str(), name.c_str());
  if (const Row row = Release(owner, name, ses))
    row->Base.IsNull() ? DeleteZone(owner, name, ses) : DeleteAutoRecords(owner, row->Base, name, ips, ses);
}

// Mail domains.

void CreateAutoMailDomain(const std::string& owner, const std::string& name, std::string ips, Session& ses) {
  Trace(__func__, owner, name, ips);
  std::string zone = NearestZone(owner, name);
  if (zone.empty() && !CreateZone(owner, zone = name, ips, ses)) return;
  if (tvo_api::HasFeature("emailipbind") && TakesRecords(zone))
    CreateAutoMailRecords(owner, zone, name, std::move(ips), ses);
}

void ChangeAutoMailDomain(const std::string& owner, const std::string& name, const std::string& old_ip,
                          const std::string& ip, Session& ses) {
  Trace(__func__, owner, name, ip);
  Row row = OwnRow(owner, name);
  if (!row) row = OwnRow(owner, EmailAutoRecordsName(name));
  if (row) CreateAutoMailRecords(owner, row->Zone(), name, ip, ses, old_ip);
}

void DeleteMailAutoDomain(const std::string& owner, const std::string& name, std::string ip, Session& ses) {
  AXO_LOG(logger, TRACE, "%s owner = '%s', name = '%s'", __func__, owner.c_str(), name.c_str());
  if (const Row row = Release(owner, name, ses)) {
    AXO_LOG(logger, TRACE, "%s Find domain %s", __func__, name.c_str());
    // A site of that name went first, and left its address for the mail.
    row->Base.IsNull() ? DeleteZone(owner, name, ses) : DeleteAutoRecords(owner, row->Base, name, ip, ses);
  }
  Row row = OwnRow(owner, EmailAutoRecordsName(name));
  if (!row) row = OwnRow(owner, name + ".-" + ip);
  if (!row) return;
  AXO_LOG(logger, TRACE, "%s Find record %s", __func__, row->Name.AsString().c_str());
  DeleteMail(owner, row->Zone(), name, ip, ses);
}

bool HasAutoRecords(const std::string& name) {
  if (IsCommonHost(name)) return true;
  const std::string rows = Sql("name=?", tvo_dns::DropLastDot(name)) + " OR " + BeginsWith(name + '-');
  return !GetCache()->Query("SELECT 1 FROM domain_auto WHERE base IS NOT NULL AND (" + rows + ")")->Eof();
}

bool ExactDomainOccupied(const std::string& zone, Session& ses, std::string& message) {
  std::list<objbusy::ObjectDesc> objects;
  objbusy::GetDetailedOccupy(objbusy::domainname, zone, objects);
  std::erase_if(objects, [&](const objbusy::ObjectDesc& object) {
    return object.type == "domain" || (object.name != zone && !HasAlias(object, zone));
  });
  if (objects.empty()) return false;
  message = objbusy::Localize(objects, ses.conn.lang());
  return true;
}

// Replies.

void AddAutoCreateDomain(Session& ses, const std::string& user, const std::string& zone, const std::string& ips) {
  const auto marker = ses.NewNode("id", zone);
  marker.SetProp("func", "domain.edit").SetProp("ip", ips).SetProp("user", user).SetProp("type", "master");
}

void AddAutoDeleteDomain(Session& ses, const std::string& user, const std::string& zone) {
  ses.NewNode("id", zone).SetProp("func", "domain.delete").SetProp("user", user);
}

void SesAddAutoDomain(Session& ses, const std::string& zone, const std::string& record) {
  ses.NewNode("id", zone).SetProp("func", "domain.autorecords").SetProp("record", record);
}

void SesAddAutoDomainDel(Session& ses, const std::string& zone, const std::string& record) {
  ses.NewNode("id", zone).SetProp("func", "domain.autorecords.delete").SetProp("record", record);
}

void SesCatchAutoDomain(const axo_xml::Xml& reply) {
  for (const auto& made : reply.GetNodes("/doc/id[@func='domain.autorecords' and @record!='' and .!='']"))
    Remember(made.GetProp("record"), made.Str());
  for (const auto& gone : reply.GetNodes("/doc/id[@func='domain.autorecords.delete' and @record!='' and .!='']"))
    GetCache()->Get<AutoDomain>()->DbDelete("name=? AND base=?", gone.GetProp("record"), gone.Str());
}

}  // namespace tvopriv_event_dns
