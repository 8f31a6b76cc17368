// Brings the zones that exist in line with new settings.
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include <algorithm>

#include "dns_common.h"

namespace tvopriv_action_dnsparam {
namespace {

using namespace tvopriv_action_dns;
using tvo_api::Session;
using tvo_dns::RecordSmartPtr;
using tvo_dns::Zone;

/// An empty one is no wish to change anything.
struct Settings {
  std::string mailbox, dmarc, spf;
  StringVector name_servers;
};

void Store(Zone& zone, const std::string& field, const std::string& value) {
  if (value.empty() || zone.Current().GetValue(field) == value) return;
  zone.Current().SetValue(field, value);
  zone.Post();
}

/// "dmarc" and "spf" are texts that the settings give.
std::string Kind(const RecordSmartPtr& record) {
  if (record.Type() != "TXT" || record.IsCustom()) return {};
  if (record.Name().find("_dmarc") != std::string::npos) return "dmarc";
  // A DKIM key may well have these four signs somewhere.
  return str::Lower(str::CGetWord(record.Addr())) == "v=spf1" ? "spf" : "";
}

/// The name's mail domain can send from another address than the server's first.
std::string SpfFor(const std::string& name, const std::string& text) {
  std::string senders = dns_common::GetSPFIpString();
  if (tvo_api::HasAction("emaildomain"))
    for (auto rows = tvo_db::GetCache()->Query("SELECT ipsrc FROM emaildomain WHERE name=? AND ipsrc<>''",
                                               tvo_dns::DropLastDot(name));
         !rows->Eof(); rows->Next()) {
      const std::string address = tvo_api::PublicAddress(rows->AsString(0));
      const std::string own = (AddressType(address) == "A" ? "ip4:" : "ip6:") + address;
      if (!std::ranges::count(str::Words(senders), own)) str::inpl::Append(senders, own, " ");
    }
  return str::Replace(text, "_ip_", senders);
}

void FixSoaAndTexts(Zone& zone, const Settings& settings) {
  const StringMap texts = {{"dmarc", settings.dmarc}, {"spf", settings.spf}};
  // Two of one name would become the same record.
  StringSet seen;
  for (zone.First(); !zone.Eof();) {
    const auto text = texts.find(Kind(zone.Current()));
    const bool stays =
        text == texts.end() || text->second.empty() || seen.insert(text->first + zone.Current().Name()).second;
    stays ? zone.Next() : zone.Delete();
  }

  for (zone.First(); !zone.Eof(); zone.Next()) {
    const RecordSmartPtr record = zone.Current();
    if (record.Type() == "SOA") {
      Store(zone, "mname", tvo_dns::AppendLastDot(tvo_dns::GetHostName()));
      Store(zone, "addr", settings.mailbox);
    } else if (const auto text = texts.find(Kind(record)); text != texts.end()) {
      AXO_DEBUG(logger, "%s record [%s]%s='%s'", text->first.c_str(), record.Type().c_str(), record.Name().c_str(),
                record.Addr().c_str());
      Store(zone, "addr", text->first == "spf" ? SpfFor(record.Name(), text->second) : text->second);
    }
  }
}

StringVector NameServers(Zone& zone) {
  StringVector servers;
  for (zone.First(); !zone.Eof(); zone.Next())
    if (zone.Current().Type() == "NS" && zone.Current().Name() == zone.Name()) servers.push_back(zone.Current().Addr());
  return servers;
}

/// A name server that lies in the zone gets the addresses of its predecessor. Where that lies in it too, and has too
/// few, the zone's own join them.
void GiveAddresses(Zone& zone, const std::string& server, const std::string& predecessor) {
  if (!tvo_dns::IsSubDomainOf(server, zone.Name()) || !AddressesIn(zone, server).empty()) return;
  const bool inside = tvo_dns::IsSubDomainOf(predecessor, zone.Name());
  StringVector addresses = inside ? AddressesIn(zone, predecessor) : AddressesHere(predecessor, zone.Name());
  const StringVector own = AddressesIn(zone, zone.Name());
  if ((inside || addresses.empty()) && addresses.size() < own.size())
    addresses.insert(addresses.end(), own.begin() + std::ssize(addresses), own.end());
  for (const std::string& address : addresses) zone.Append(server, AddressType(address), address);
}

/// Names that the zone delegates keep their servers, unless their zones are here too. The former servers keep their
/// addresses: registrars name them until somebody has changed that for each domain.
void FixNameServers(Zone& zone, const StringVector& wanted) {
  StringVector going = NameServers(zone), coming;
  for (const std::string& name : wanted)
    if (const std::string server = tvo_dns::toFQDN(name, zone.Name()); !std::ranges::count(coming, server))
      coming.push_back(server);
  std::erase_if(going, [&](const std::string& server) { return std::erase(coming, server) > 0; });

  StringSet names = {zone.Name()};
  const auto lower = tvo_db::GetCache()->Get<dns_db::DomainTable>();
  for (zone.First(); !zone.Eof(); zone.Next())
    if (const auto record = zone.Current(); record.Type() == "NS" && std::ranges::count(going, record.Addr()) &&
                                            lower->FindByName(tvo_dns::DropLastDot(record.Name())))
      names.insert(record.Name());
  for (const std::string& name : names) {
    // The new ones first, for they take the old ones' TTL.
    for (const std::string& server : coming) zone.Append(name, "NS", server);
    for (const std::string& server : going)
      if (zone.Find(name + " NS  " + server)) zone.Delete();
  }

  going.resize(std::max(going.size(), coming.size()));
  for (size_t i = 0; i < coming.size(); ++i) GiveAddresses(zone, coming[i], going[i]);
}

Settings SentSettings(const Session& ses) {
  Settings settings{.mailbox = ses.Param("email").empty() ? "" : ToMailbox(ses.Param("email")),
                    .dmarc = ses.Param("dmarc"),
                    .spf = ses.Param("spf")};
  for (const std::string& word : str::Words(ses.Param("ns"))) {
    std::string server = ToNameServer(word);
    if (!test::SubDomain(server)) throw axo_err::Value("ns", word);
    settings.name_servers.push_back(server);
  }
  return settings;
}

struct FixAll : tvo_api::Action {
  FixAll() : Action("fixall", axo_access::AccessAdmin, &tvo_api::GetAction("dnsparam")) {}

  void Validate(Session& ses) const override { tvo_api::RequireAllSeen(ses); }

  void Execute(Session& ses) const override {
    const Settings settings = SentSettings(ses);
    const auto names = str::Split<StringVector>(ses.Param("domains"), ", ");
    auto view = OpenView();
    LockZones();
    for (const std::string& name : names) {
      auto zone = view.GetZone(name);
      FixSoaAndTexts(zone, settings);
      if (!settings.name_servers.empty()) FixNameServers(zone, settings.name_servers);
      zone.Commit();
    }
    ses.Ok();
  }
};

struct EventDnsTurnoff : tvo_api::Event {
  EventDnsTurnoff() : Event("feature.suspend.one", "dns_after_turnoff", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (axo_cf::FindOption("DNSSEC") && ses.Param("elid") == "dns") tvo_dns::Connect("").DisableDnssec();
  }
};

TVO_MODULE(dnsfixall, "dnsparam") {
  new FixAll;
  new EventDnsTurnoff;
}

}  // namespace
}  // namespace tvopriv_action_dnsparam
