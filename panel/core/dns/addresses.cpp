// The addresses to which a zone points: from the form into its records, and back.
#include <libaxo/axonet.h>
#include <libaxo/axotest.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <functional>

#include "action_domain.h"
#include "event_dns.h"
#include "reverse.h"

namespace tvopriv_action_dns {
namespace {

/// As records have them, each once.
StringVector Addresses(const std::string& list) {
  StringVector addresses;
  for (const std::string& word : str::Words(list))
    if (const std::string address = axo_net::Ip(word).Str(); !std::ranges::count(addresses, address))
      addresses.push_back(address);
  return addresses;
}

/// Without a successor the records go.
void Replace(tvo_dns::Zone& zone, const std::string& address, const std::string& successor,
             const StringSet& staying = {}) {
  StringSet served;  // names that point to the successor already
  for (zone.First(); !zone.Eof(); zone.Next())
    if (IsAddress(zone.Current()) && zone.Current().Addr() == successor) served.insert(zone.Current().Name());

  for (zone.First(); !zone.Eof();) {
    auto record = zone.Current();
    if (!IsAddress(record) || record.Addr() != address || staying.contains(record.Name())) {
      zone.Next();
    } else if (successor.empty() || served.contains(record.Name())) {
      AXO_DEBUG(logger, "Deleting %s", address.c_str());
      zone.Delete();
    } else {
      AXO_DEBUG(logger, "Changing %s to %s", address.c_str(), successor.c_str());
      record.SetAddr(successor);
      zone.Post();
      zone.Next();
    }
  }
}

/// Whether its owner has led the host to other addresses than the zone's own name has.
bool LeadsAway(tvo_dns::Zone& zone, const std::string& host, const std::string& apex) {
  const std::string name = tvo_dns::toFQDN(host, apex);
  StringSet own, there;
  for (zone.First(); !zone.Eof(); zone.Next()) {
    if (!IsAddress(zone.Current())) continue;
    if (zone.Current().Name() == apex) own.insert(zone.Current().Addr());
    if (zone.Current().Name() == name) there.insert(zone.Current().Addr());
  }
  return !there.empty() && std::ranges::none_of(there, [&](const std::string& ip) { return own.contains(ip); });
}

void AddAddress(tvo_dns::Zone& zone, const std::string& apex, const std::string& address, const std::string& hosts,
                const std::string& name_servers, const StringSet& staying) {
  AXO_DEBUG(logger, "Creating %s", address.c_str());
  const std::string type = AddressType(address), suffix = '.' + zone.Name();
  const auto stays = [&](const std::string& host) {
    return staying.contains(tvo_dns::toFQDN(host, apex)) || LeadsAway(zone, host, apex);
  };
  zone.Append(apex, type, address);
  for (const std::string& host : str::Words(hosts))
    if (!stays(host)) zone.Append(host, type, address);

  AXO_DEBUG(logger, "nsitems=%s zonename=%s", name_servers.c_str(), suffix.c_str());
  for (const std::string& word : str::Words(name_servers)) {
    std::string server = ToNameServer(word);
    if (!test::SubDomain(server) || !tvo_dns::toFQDN(server, apex).ends_with(suffix) || stays(server)) continue;
    AXO_DEBUG(logger, "Add ns A(AAAA) record %s -> %s", server.c_str(), address.c_str());
    zone.Append(server, type, address);
  }
}

/// In who may send the mail of its names: `place` gives the successor of an address, or nothing where it goes.
void MoveSenders(tvo_dns::Zone& zone, const std::function<std::string(const std::string&)>& place) {
  for (zone.First(); !zone.Eof();) {
    auto record = zone.Current();
    const std::string text = record.Type() == "TXT" && !record.IsCustom() ? record.Addr() : "";
    const std::string moved = MoveSpf(text, place);
    if (moved == text) {
      zone.Next();
      continue;
    }
    record.SetAddr(moved);
    try {
      zone.Post();
    } catch (const axo_err::Exists&) {  // its owner has added that text himself
      zone.Delete();
    }
  }
}

}  // namespace

std::string DomainManagement::GetMasterDomainIpList(const std::string& name) {
  std::string addresses;
  for (auto zone = OpenView().GetZone(name); !zone.Eof(); zone.Next())
    if (const auto record = zone.Current(); IsAddress(record) && record.Name() == zone.Name())
      str::inpl::Append(addresses, record.Addr(), " ");
  return addresses;
}

void DomainManagement::CreateARecords(tvo_dns::Zone& zone, const std::string& apex, const std::string& new_ips,
                                      const std::string& old_ips, const std::string& hosts,
                                      const std::string& name_servers, const StringSet& staying) {
  StringVector coming = Addresses(new_ips), going = Addresses(old_ips);
  for (std::string& address : coming) address = tvo_api::PublicAddress(address);
  const StringVector wanted = coming;
  std::erase_if(going, [&](const std::string& address) { return std::erase(coming, address) > 0; });
  for (const std::string& address : going) {
    const auto successor = std::ranges::find(coming, AddressType(address), AddressType);
    // Where the new address stood beside the old one for a while, other names still have only that.
    const auto left = std::ranges::find(wanted, AddressType(address), AddressType);
    Replace(zone, address, successor != coming.end() ? *successor : left != wanted.end() ? *left : "", staying);
    if (successor != coming.end()) coming.erase(successor);
  }
  for (const std::string& address : coming) AddAddress(zone, apex, address, hosts, name_servers, staying);
}

}  // namespace tvopriv_action_dns

namespace tvopriv_event_dns {
namespace {

using namespace tvopriv_action_dns;
using tvo_api::Session;

/// The address fields of a zone's form. The form itself knows only the internal parameter "ips"; without that a zone
/// keeps its addresses.
class EventDomainIps : public tvo_api::Event {
 public:
  EventDomainIps() : Event("domain.edit", "domain_ips", Before, "") {}

  void BeforeExecute(Session& ses) const override {
    if (!ses.IsSubmitted()) return;
    const bool is_new = ses.Param("elid").empty();
    std::string name = ses.Param(is_new ? "name" : "elid");
    if (!test::Trim<&test::Domain>(name) || IsArpa(name) || ses.Param("dtype") == "slave") return;

    StringVector addresses = str::Listed(ses.Param("ip"));
    if (addresses.empty()) addresses = str::Listed(ses.Param("ip_existing"));
    for (std::string& address : addresses)
      if (!test::Ip(address)) throw axo_err::Value("ip", address);
    RefuseMany(name, addresses);
    if (!addresses.empty()) return ses.SetIParam("ips", str::Join(addresses, " "));
    if (is_new || (ses.Has("ip") && !ses.OldValue("ip").empty())) throw axo_err::Error("dns", "noips");
  }

  void AfterExecute(Session& ses) const override {
    if (!ses.IsGet()) return;
    StringList own;
    ip_bind::GetIpList(true, own);
    const auto choices = ses.NewSelect("ip_existing");
    for (const std::string& address : own) choices.AppendChild("val", address).SetProp("key", address);
    if (ses.Param("elid").empty()) return;
    ses.xml.RemoveNodes("/doc/metadata/form/field[@name='ip_existing']");
    if (ses.IHas("ips")) {
      ses.NewNode("ip", ses.IParam("ips"));
    } else {
      ses.xml.RemoveNodes("/doc/metadata/form/field[@name='ip']");
    }
  }
};

/// Returns the zones that can't be changed.
std::string ChangeAll(const std::function<void(tvo_dns::Zone&)>& change) {
  std::string stay;
  LockZones();
  auto view = OpenView();
  for (auto rows = tvo_db::GetCache()->Query("SELECT name FROM domain WHERE dtype='master'"); !rows->Eof();
       rows->Next())
    try {
      auto zone = view.GetZone(rows->AsString(0));
      change(zone);
      zone.Commit();
    } catch (const axo_err::Error& error) {  // one that is damaged keeps nobody else's from the world
      AXO_LOG(logger, WARNING, "'%s' keeps its addresses: %s", rows->AsString(0).c_str(), error.what());
      str::inpl::Append(stay, Readable(rows->AsString(0)), ", ");
    }
  return stay;
}

/// Names follow when another public address leads to one of the server's, or the first one does.
class EventPublicAddress : public tvo_api::Event {
 public:
  EventPublicAddress() : Event("ipaddrlist.edit", "domain_public", After, "") {}

  void AfterExecute(Session& ses) const override {
    const std::string former = ses.IParam("former_public"), now = ses.IParam("now_public");
    if (former == now) return;
    const std::string stay = ChangeAll([&](tvo_dns::Zone& zone) {
      Replace(zone, former, now);
      MoveSenders(zone, [&](const std::string& ip) { return ip == former ? now : ip; });
    });
    if (!stay.empty()) ses.NewBanner("names_stay", Session::Banner::Warning).SetParam("names", stay);
  }
};

/// Whoever gets an address that the server has given up must not send in the names of its domains.
struct EventAddressesGone : tvo_api::Event {
  EventAddressesGone() : Event("ipaddrlist.delete", "domain_senders", After, "") {}

  void BeforeExecute(Session& ses) const override { ses.SetIParam("former_own", str::Join(ServerAddresses(), " ")); }

  void AfterExecute(Session& ses) const override {
    StringSet gone = str::Split<StringSet>(ses.IParam("former_own"), " ");
    for (const std::string& address : ServerAddresses()) gone.erase(address);
    if (gone.empty()) return;
    ChangeAll([&](tvo_dns::Zone& zone) {
      MoveSenders(zone, [&](const std::string& ip) { return gone.contains(ip) ? "" : ip; });
    });
  }
};

/// Once no site or mail domain has a lost address any more, the names go that nothing else brings along, such as those
/// of the name servers.
struct EventLostAddresses : tvo_api::Event {
  explicit EventLostAddresses(const std::string& problem) : Event(problem, "domain_lost", After, "") {}

  void BeforeExecute(Session& ses) const override { ses.SetIParam("former_lost", str::Join(Lost(), " ")); }

  void AfterExecute(Session& ses) const override {
    StringSet gone = str::Split<StringSet>(ses.IParam("former_lost"), " ");
    StringVector server = ServerAddresses();
    for (const std::string& address : Lost()) gone.erase(address);
    for (const std::string& address : server) gone.erase(address);  // it was only late
    if (gone.empty()) return;
    // Nobody outside comes in by a private network's.
    std::ranges::stable_partition(server, [](const std::string& ip) { return !tvo_api::IsPrivate(ip); });
    const auto place = [&](const std::string& ip) {
      if (!gone.contains(ip)) return ip;
      const auto successor = std::ranges::find(server, AddressType(ip), AddressType);
      return successor == server.end() ? "" : *successor;
    };
    ChangeAll([&](tvo_dns::Zone& zone) {
      for (const std::string& ip : gone) Replace(zone, ip, place(ip));
      MoveSenders(zone, place);
    });
  }

 private:
  static StringSet Lost() {
    StringSet lost;
    for (const std::string query : {"SELECT value FROM webdomain_ipaddr", "SELECT ipsrc FROM emaildomain"})
      if (tvo_api::HasAction(query.ends_with("emaildomain") ? "emaildomain" : "webdomain"))
        for (auto rows = tvo_db::GetCache()->Query(query); !rows->Eof(); rows->Next())
          if (std::string ip = rows->AsString(0); test::Ip(ip)) lost.insert(NormalAddress(ip));
    for (const std::string& address : ServerAddresses()) lost.erase(address);
    return lost;
  }
};

TVO_MODULE(dnsaddresses, "dnsdomain") {
  if (!tvo_api::HasFeature("dns")) return;
  new EventDomainIps;
  new EventPublicAddress;
  new EventAddressesGone;
  for (const char* problem : {"webdomain.lostaddresses", "emaildomain.lostaddresses"}) new EventLostAddresses(problem);
}

}  // namespace
}  // namespace tvopriv_event_dns
