// The address records of a site's names.
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvocommonbase/network.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "event_dns.h"

namespace tvopriv_event_dns {
namespace {

using tvopriv_action_dns::AddressType;
using tvopriv_action_dns::logger;

// The call "domain.record.edit" takes the value under another name for each kind of record.
// Anything but MX and TXT is sent as an address, so a further type without one needs its own case
// here.
const char* ValueField(const std::string& type) {
  if (type == "MX") return "domain";
  return type == "TXT" ? "value" : "ip";
}

void Trace(const char* step, const std::string& owner, const std::string& zone, const std::string& name,
           const std::string& ips) {
  AXO_LOG(logger, TRACE, "%s owner = '%s', name = '%s', record = '%s', ips = '%s'", step, owner.c_str(), zone.c_str(),
          name.c_str(), ips.c_str());
}

}  // namespace

// Takes the name with or without its final dot. Settle leaves the working addresses of such a host
// alone.
bool IsCommonHost(const std::string& name) {
  return std::ranges::count(tvo_api::GetServersNames(), tvo_dns::DropLastDot(name)) > 0;
}

// The copy keeps the text as it was given, for the error. What passes is turned into its public
// form, and comparisons with the result need the other side in that form too.
std::string NormalAddress(std::string address) {
  if (const std::string asked = address; !test::Ip(address)) throw axo_err::Value("ip", asked);
  return tvo_api::PublicAddress(address);
}

// One bad word throws for the whole list. An empty list gives an empty set, and two addresses with
// the same public form count once.
StringSet NormalAddresses(const std::string& list) {
  StringSet addresses;
  for (const std::string& word : str::Words(list)) addresses.insert(NormalAddress(word));
  return addresses;
}

StringVector ServerAddresses() {
  StringVector server;
  tvo_api::GetIpAddrList(server);
  for (std::string& address : server) address = NormalAddress(address);
  return server;
}

// For a session of user level the owner stays empty, so the calls go without "su", as that user
// himself. The rows are only read when All() is first asked.
ZoneRecords::ZoneRecords(const Session& ses)
    : ses_(ses), zone_(ses.Param("elid")), owner_(ses.auth.level() == axo_access::User ? "" : ses.Param("owner")) {}

// Only for reading: these rows have no key, so Change and Delete could not name a record by them,
// and comparing keys would find all of them equal.
ZoneRecords::ZoneRecords(const Session& ses, const std::string& zone) : ses_(ses), zone_(zone) {
  for (auto records = tvopriv_action_dns::OpenView().GetZone(zone); !records.Eof(); records.Next())
    rows_.push_back({records.Current().Name(), records.Current().Type(), records.Current().Addr(), ""});
}

// Reads the zone on first use and again after each Call, which empties the list. Don't hold the
// reference across a change.
const ZoneRecords::Rows& ZoneRecords::All() {
  if (rows_.empty()) {
    const auto list = CallAsOwner(ses_, owner_, "domain.record", {{"elid", zone_}});
    for (const auto& row : list.GetNodes("/doc/elem")) {
      const auto cell = [&](const char* column) { return row.Text(column); };
      rows_.push_back({cell("name"), cell("rtype_hidden"), cell("value"), cell("rkey")});
    }
  }
  return rows_;
}

// Returns copies, so that callers can go on using the rows after an Add or Delete has emptied the
// list.
ZoneRecords::Rows ZoneRecords::Find(const std::string& name, const StringSet& types) {
  std::string normal = name;
  test::DomainRecordName(normal);  // the zone says what is wrong with a name when it gets a record
  Rows found;
  for (const Row& row : All())
    if (row.name == normal && types.contains(row.type)) found.push_back(row);
  return found;
}

// Both sides are compared in their public form, so a record that holds another form of the same
// address is found as well.
ZoneRecords::Rows ZoneRecords::LeadingTo(const std::string& name, const std::string& addresses) {
  const StringSet there = NormalAddresses(addresses);
  Rows rows = Find(name, {"A", "AAAA"});
  std::erase_if(rows, [&](const Row& row) { return !there.contains(tvo_api::PublicAddress(row.value)); });
  return rows;
}

ZoneRecords::Rows ZoneRecords::LeadingHere(const std::string& name, const std::string& former) {
  return LeadingTo(name, former + ' ' + str::Join(ServerAddresses(), " "));
}

// Addresses that the server still has are taken out first. When one site moves between two of
// them, the set is empty and its neighbours stay; when the old address is gone, all names that
// lead to it are returned.
StringSet ZoneRecords::NamesAtLost(const std::string& addresses) {
  StringSet lost = NormalAddresses(addresses), names;
  for (const std::string& address : ServerAddresses()) lost.erase(address);
  for (const Row& row : All())
    if (lost.contains(row.value)) names.insert(row.name);
  return names;
}

void ZoneRecords::Add(const std::string& name, const std::string& type, const std::string& value, int priority) {
  // A name that its owner has given to another service must not cost him a restored domain.
  if (ses_.Checked("backup2") && !Find(name, {"CNAME"}).empty()) return;
  // Without "elid" this makes a new record; Change passes the row's key there and edits the old
  // one.
  Call("domain.record.edit",
       {{"name", name}, {"rtype", str::Lower(type)}, {ValueField(type), value}, {"priority", str::Str(priority)}});
}

void ZoneRecords::Change(const Row& row, const std::string& value) {
  if (row.value != value) Call("domain.record.edit", {{"elid", row.key}, {ValueField(row.type), value}});
}

// All keys go in one call. An empty list sends nothing, which callers such as Settle and Publish
// count on.
void ZoneRecords::Delete(const Rows& rows) {
  std::string keys;
  for (const Row& row : rows) keys = axo_session::AppendElid(keys, row.key);
  if (!keys.empty()) Call("domain.record.delete", {{"elid", keys}});
}

// Gives the name the addresses it should have and removes the leaving rows. A site of that name
// decides first, then a mail domain, and only then "asked". If none of them names an address, the
// leaving rows go without a successor, except at a common host.
void ZoneRecords::Settle(const std::string& name, Rows leaving, const std::string& asked) {
  StringSet wanted = SiteAddresses(name);
  // Read before the first Add, so that the decisions below rest on the zone as it was.
  const Rows here = LeadingHere(name), present = Find(name, {"A", "AAAA"});
  const auto is_in = [](const Rows& rows, const Row& row) { return std::ranges::count(rows, row.key, &Row::key) > 0; };
  if (wanted.empty()) {
    const std::string mail = MailAddress(*this, name);
    wanted = NormalAddresses(mail.empty() ? asked : mail);
    if (IsCommonHost(name)) {  // only addresses that the server has lost leave it
      std::erase_if(leaving, [&](const Row& row) { return is_in(here, row); });
      // With nothing to put in their place, or with no lost address among its records, the host
      // stays as it is. One that has no address yet goes on and gets the wanted ones.
      if (wanted.empty() || (leaving.empty() && !present.empty())) return;
    }
  }
  StringSet coming = wanted;
  for (const Row& row : present) {
    // Its owner has led these visitors elsewhere. With an address of this server beside it, half of them would come.
    const bool stays_away = !wanted.contains(row.value) && !is_in(leaving, row) && !is_in(here, row);
    std::erase_if(coming, [&](const std::string& address) {
      return address == row.value || (stays_away && AddressType(address) == row.type);
    });
  }
  // The new ones first: a zone is refused while one of its name servers has no address.
  for (const std::string& address : coming) Add(name, AddressType(address), address);
  // A row that already has a wanted address was left out of the coming ones, so deleting it would
  // lose that address.
  std::erase_if(leaving, [&](const Row& row) { return wanted.contains(row.value); });
  Delete(leaving);
}

// Without a row that leads here Settle must not run, as it could add addresses to a name that has
// none here.
void ZoneRecords::Leave(const std::string& name, const std::string& former, const std::string& successors) {
  if (const Rows rows = LeadingHere(name, former); !rows.empty()) Settle(name, rows, successors);
}

StringSet ZoneRecords::SiteAddresses(std::string name) const {
  StringSet addresses;
  if (!tvo_api::HasAction("webdomain")) return addresses;
  name = tvo_dns::DropLastDot(name);
  for (auto rows = tvo_db::GetCache()->Query(
           "SELECT i.value FROM webdomain_alias n JOIN webdomain_ipaddr i ON i.webdomain=n.webdomain WHERE n.name=?",
           name);
       !rows->Eof(); rows->Next())
    addresses.insert(NormalAddress(rows->AsString(0)));
  const auto zone = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  // A zone between the name and this one holds the name's records itself. In example.com,
  // "a.shop.example.com" gets an empty set if "shop.example.com" is a zone.
  for (; !name.empty() && name != zone_; str::GetWord(name, '.'))
    if (zone->FindByName(name)) return {};
  return addresses;
}

void ZoneRecords::Call(const std::string& func, StringMap params) {
  params["plid"] = zone_;
  if (!owner_.empty()) params["su"] = owner_;
  tvo_api::Submit(ses_, func, params);
  rows_.clear();
}

// Takes one of three ways: without an owner for a zone that is nobody's, with all rights for him,
// or with the session's own rights. Only the last can end in the refusal caught below, and its
// empty reply makes the callers remember nothing.
axo_xml::Xml CallAutoRecords(Session& ses, const std::string& owner, StringMap params) {
  const auto zone = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  if (zone->FindByName(params["elid"]) && zone->Owner.IsNull()) {  // no customer may change it himself
    // The handler reads this field too, and with an empty one changes the records without "su".
    params["owner"].clear();
    return CallForOwner(ses, "", "domain.autorecords", params);
  }
  // A site's addresses go with it. Those of a mail domain go with texts that the request names.
  const bool goes = params["type"] == "delete" && params.contains("web");
  // Who may have no zones himself has got his from an administrator, for just that.
  const auto is_given = [&ses] {
    // An empty limit means none at all, as MayHaveMore takes it, hence the comparison with the
    // text "0".
    return tvo_limit::GetLimit(tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id")), "domains") == "0";
  };
  if (goes || ses.auth.level() != axo_access::User || is_given()) {
    params["sok"] = "ok";
    return CallForOwner(ses, owner, "domain.autorecords", params);
  }
  if (!owner.empty()) params["su"] = owner;
  try {
    return tvo_api::Submit(ses, "domain.autorecords", params);
  } catch (const axo_err::Access& error) {
    // Only the refusal of this very function is absorbed; one about anything else goes on to the
    // caller.
    if (error.object() != "function" || error.value() != "domain.autorecords") throw;
    AXO_LOG(logger, WARNING, "The records of the zone '%s' stay as they are: '%s' may not change them",
            params["elid"].c_str(), owner.c_str());
    // A move or a mail domain leaves just the line in the log.
    if (params.contains("web_record") && !params.contains("old_ips")) WarnOfDenied(ses, params["web_record"]);
    return {};
  }
}

void CreateAutoRecords(const std::string& owner, const std::string& zone, const std::string& name, std::string ips,
                       Session& ses) {
  Trace(__func__, owner, zone, name, ips);
  const auto reply = CallAutoRecords(ses, owner,
                                     {{"web", "on"},
                                      {"type", "create"},
                                      {"elid", zone},
                                      {"web_record", name},
                                      {"web_ips", ips},
                                      {"owner", owner},
                                      {"again", ses.Param("again")},
                                      {"backup2", ses.Param("backup2")}});
  // The table "domain_auto" gets its rows from the markers in the reply. Later moves and deletions
  // look the name up there.
  SesCatchAutoDomain(reply);
  // The new site may only be in the making, while its visitors are to stay where they are.
  if (const auto away = reply.GetNode("/doc/led_away"))
    ses.NewBanner("site_takes_name", Session::Banner::Warning)
        .SetParam("domain", str::puny::Decode(name))
        .SetParam("value", away.Str());
}

// The type is "create" here too; "old_ips" is what tells a move from a new site.
void MoveAutoRecords(const std::string& owner, const std::string& zone, const std::string& name,
                     const std::string& old_ips, const std::string& ips, Session& ses) {
  Trace(__func__, owner, zone, name, ips);
  CallAutoRecords(ses, owner,
                  {{"web", "on"},
                   {"type", "create"},
                   {"elid", zone},
                   {"web_record", name},
                   {"old_ips", old_ips},
                   {"web_ips", ips},
                   {"owner", owner}});
}

void DeleteAutoRecords(const std::string& owner, const std::string& zone, const std::string& name,
                       const std::string& ips, Session& ses) {
  CallAutoRecords(
      ses, owner,
      {{"web", "on"}, {"type", "delete"}, {"elid", zone}, {"web_record", name}, {"web_ips", ips}, {"owner", owner}});
}

void CreateAutoRecords_s(Session& ses) {
  ZoneRecords records(ses);
  const std::string name = ses.Param("web_record"), host = name + '.', ips = ses.Param("web_ips");
  Trace(__func__, records.owner(), records.zone(), name, ips);
  const auto present = records.Find(host, {"A", "AAAA"});
  // With "again" only records that lead here may be replaced, so a name led elsewhere is left
  // alone. Otherwise all its addresses give way to the new site.
  const auto leaving = ses.Checked("again") ? records.LeadingHere(host) : present;
  // In a zone that is back already, or has come with addresses elsewhere, the name stays where it leads.
  if (present.empty() || !(ses.Checked("backup2") || leaving.empty())) {
    const auto here = records.LeadingHere(host);
    std::string away;
    for (const auto& row : leaving)
      if (!std::ranges::count(here, row.key, &ZoneRecords::Row::key)) str::inpl::Append(away, row.value, ", ");
    records.Settle(host, leaving, ips);
    if (!away.empty()) ses.NewNode("led_away", away);
  }
  // Sent even if no record has changed, so that the name is remembered.
  SesAddAutoDomain(ses, records.zone(), name);
}

void MoveAutoRecords_s(Session& ses) {
  ZoneRecords records(ses);
  const std::string name = ses.Param("web_record") + '.', old_ips = ses.Param("old_ips");
  StringSet names = records.NamesAtLost(old_ips);
  names.insert(name);
  // The zone has these from the beginning, and unless a site has the name nothing else brings them along.
  if (name == records.zone() + '.') names.insert({"www." + name, "ftp." + name});
  // Only records to the old addresses leave. Settle prefers the addresses of each host's own site,
  // so "web_ips" is just for hosts without a site or mail domain.
  for (const std::string& host : names)
    if (const auto old = records.LeadingTo(host, old_ips); !old.empty())
      records.Settle(host, old, ses.Param("web_ips"));
}

void DeleteAutoRecords_s(Session& ses) {
  ZoneRecords records(ses);
  const std::string name = ses.Param("web_record");
  // The zone's own name keeps its addresses. Any other may still get that of a mail domain through
  // Settle.
  if (name != records.zone()) records.Leave(name + '.', ses.Param("web_ips"));
}

}  // namespace tvopriv_event_dns
