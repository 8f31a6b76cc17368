/*
 * Gives out addresses from ranges kept in the pool's own database, takes them back, and holds the
 * allocation step that the sources share. A request enters through AllocIp or AllocIpBlock, which
 * pass a list to the source's IpAllocation and then bind what it chose. A row with an empty domain
 * is free, and storing a domain takes it. A range can be far larger than its stored rows, so
 * IncreaseIPCount adds free ones in portions. The rows are reached through GetCache(), which is
 * null until axo_ipdb::Init has run.
 */
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/ipdb/ipbind.h>

#include "pool.h"

namespace ippool {

// ---- What all sources have in common

void IpDb::IncreaseIPCount(const std::string&, const std::string&) {}

// The list is a copy that the source fills in place. Interfaces are touched only after the source
// is done with the whole list, so a refusal of one address binds none.
std::vector<std::string> IpDb::Allocate(const Params& params, std::vector<Address> list) {
  IpAllocation(params, list);
  std::vector<std::string> addresses;
  for (const auto& [ip, persistent] : list) {
    if (params.bind && !persistent && !ip.empty()) ip_bind::AddIp(ip, "");
    addresses.push_back(ip);
  }
  return addresses;
}

std::string IpDb::AllocIp(const Params& params, const std::string& address) {
  return Allocate(params, {{address}}).front();
}

// Only the length of the vector counts: three strings, whatever they hold, are replaced by
// addresses of the source's choice. An empty vector never reaches the source.
void IpDb::AllocIpBlock(const Params& params, std::vector<std::string>* addresses) {
  if (!addresses->empty()) *addresses = Allocate(params, std::vector<Address>(addresses->size()));
}

namespace {

/// Ranges and addresses in the pool's own database.
class IpDbLocal : public IpDb {
 public:
  explicit IpDbLocal(bool any_address) : any_address_(any_address) {}

  void IpAllocation(const Params& params, std::vector<Address>& list) override;
  void FreeIp(const axo_ipdb::Deleter::Params& params, const std::string& address) override;
  std::string GetDomain(const std::string& address) override;
  void SetDomain(const std::string& address, const std::string& domain) override;
  void NetworkInfo(const std::string& address, std::string& netmask, std::string& gateway) override;
  axo_ipdb::StringPairList GetAvailableNetworks() override;
  void IncreaseIPCount(const std::string& range_id, const std::string& range_name) override;

 private:
  void TakeAny(const Params& params, Address& address);
  void Take(const Params& params, Address& address);
  const bool any_address_;
};

// Many servers have a name without a domain.
void CheckDomain(const std::string& domain) {
  // A bare name such as web1 is tested as host.web1, and the error names the domain as it was
  // given.
  if (std::string name = "host." + domain; !test::Domain(name)) throw axo_err::Error("ipdb", "baddomain", domain);
}

std::string OfKind(const IpDb::Params& params) {
  return GetCache()->Sql("family=? AND type=?", params.family, params.type);
}

void AddIp(const std::string& ip, int range, const std::string& domain) {
  const auto row = GetCache()->Get<IpTable>();
  row->New();
  row->Name = ip;
  row->Range = range;
  row->Domain = domain;
  row->Post();
}

void IpDbLocal::IpAllocation(const Params& params, std::vector<Address>& list) {
  AXO_LOG(logger, TRACE, "%s IP allocation: family = %i, domain = %s, ip_type = %s, count = %d", "IpAllocation",
          params.family, params.domain.c_str(), params.type.c_str(), static_cast<int>(list.size()));
  CheckDomain(params.domain);
  // Each address is stored as taken before the next is looked for, so one request does not get the
  // same free row twice.
  for (auto& address : list) address.ip.empty() ? TakeAny(params, address) : Take(params, address);
}

void IpDbLocal::TakeAny(const Params& params, Address& address) {
  // A preferred range is found by its name alone, in place of family and type.
  const std::string where = params.prefered.empty() ? OfKind(params) : GetCache()->Sql("name=?", params.prefered);
  const auto row = GetCache()->Get<IpTable>();
  const auto range = GetCache()->Get<RangeTable>();
  // The query locks nothing, so the row it names is read again under a lock, and the search starts
  // over if it has got a domain by then.
  do {
    const auto free =
        GetCache()->Query("SELECT id FROM ips WHERE domain='' AND ranges IN (SELECT id FROM ranges WHERE " + where +
                          ") ORDER BY ranges, id LIMIT 1");
    if (free->Eof()) throw axo_err::Error("ipdb", "nofreeip", params.type);
    row->AssertForUpdate(free->AsString(0));
  } while (!row->Domain.AsString().empty());  // another request was faster
  row->Domain = params.domain;
  row->Post();
  address = {row->Name, row->Persistent};
  range->Assert(row->Range.AsString());
  // The search above finds stored rows only. When the last free one of a range goes, more are
  // added at once, or the next request could be refused while the range still has room.
  if (GetCache()->Query("SELECT 1 FROM ips WHERE domain='' AND ranges=? LIMIT 1", range->Id)->Eof())
    IncreaseIPCount(range->Id.AsString(), range->Name);
}

// Three cases: the address has a row; it has none but lies in a range of the kind asked for; or no
// such range holds it, and then any_address_ decides.
void IpDbLocal::Take(const Params& params, Address& address) {
  const std::string wanted = address.ip;
  if (std::string ip = wanted; !test::Ip(ip)) throw axo_err::Error("ipdb", "badip", wanted);
  const auto row = GetCache()->Get<IpTable>();
  const auto range = GetCache()->Get<RangeTable>();
  if (row->DbFindForUpdate("name=?", wanted)) {
    // A server's own one may have left it past the panel, as when the hoster writes the network's files anew.
    const bool may_be_lost = any_address_ && params.bind && row->InUse();
    // A reserved address, such as a gateway, has a domain as well but is not InUse(), so it is
    // refused here even where any_address_ is set.
    if (!row->Domain.AsString().empty() && !may_be_lost) throw axo_err::Error("ipdb", "busyip", wanted);
    range->Assert(row->Range.AsString());
    if (range->Type != params.type || range->Family != params.family)
      throw axo_err::Error("ipdb", "nofreeip", params.type);
    row->Domain = params.domain;
    row->Post();
    address.persistent = row->Persistent;
    return;
  }
  const axo_net::Ip ip(wanted);
  for (auto ranges = GetCache()->Query("SELECT id, name FROM ranges WHERE " + OfKind(params)); !ranges->Eof();
       ranges->Next())
    if (axo_net::IpRange(ranges->AsString(1)).Has(ip))
      return AddIp(wanted, static_cast<int>(str::Int(ranges->AsString(0))), params.domain);
  if (!any_address_) throw axo_err::Error("ipdb", "nofreeip", params.type);
  // The address becomes a range of its own, named by its text. The range is posted first because
  // the address row refers to its id.
  range->New();
  range->Name = wanted;
  range->Family = params.family;
  range->Type = params.type;
  range->Post();
  AddIp(wanted, range->Id, params.domain);
}

void IpDbLocal::IncreaseIPCount(const std::string& range_id, const std::string& range_name) {
  StringSet known;
  for (auto rows = GetCache()->Query("SELECT name FROM ips WHERE ranges=?", range_id); !rows->Eof(); rows->Next())
    known.insert(rows->AsString(0));
  const axo_net::IpRange range(range_name);
  const auto row = GetCache()->Get<IpTable>();
  // Rows that exist cost nothing of this. A /24 whose ends .0 and .255 are reserved gets .1 to
  // .100, then .101 to .200, then the 54 up to .254. Without the bound a large IPv6 range would be
  // written out address by address.
  int budget = 100;
  for (axo_net::Ip ip = range.first; budget > 0; ++ip) {
    // A network that came from Numarel can overlap a range, and have the row.
    if (!known.contains(ip.Str()) && !row->Name.Lookup(ip.Str())) {
      AddIp(ip.Str(), static_cast<int>(str::Int(range_id)), "");
      --budget;
    }
    // Tested after the address is handled and before the step, so the last one is included and the
    // loop does not run beyond it.
    if (ip == range.last) break;
  }
}

void IpDbLocal::FreeIp(const axo_ipdb::Deleter::Params& params, const std::string& address) {
  AXO_LOG(logger, TRACE, "%s Freeing IP: ip = %s", "FreeIp", address.c_str());
  const auto row = GetCache()->Get<IpTable>();
  if (row->Name.Lookup(address)) {
    row->Free();
    // The server's own address becomes free in the pool but stays on its interface.
    if (row->Persistent) return;
  } else {
    AXO_LOG(logger, WARNING, "IP '%s' wasn't found", address.c_str());
  }
  // Reached for an address without a row too, so that its interface is still cleared.
  if (params.unbind && ip_bind::DropIp(address, "") == ip_bind::Failed)
    throw axo_err::Error("ipdb", "ifaceunbind", address);
}

std::string IpDbLocal::GetDomain(const std::string& address) {
  AXO_LOG(logger, TRACE, "%s Getting domain name: ip = %s", "GetDomain", address.c_str());
  const auto row = GetCache()->Get<IpTable>();
  return row->Name.Lookup(address) ? row->Domain.AsString() : std::string();
}

void IpDbLocal::SetDomain(const std::string& address, const std::string& domain) {
  AXO_LOG(logger, TRACE, "%s Setting domain name: ip = '%s', domain = '%s'", "SetDomain", address.c_str(),
          domain.c_str());
  CheckDomain(domain);
  const auto row = GetCache()->Get<IpTable>();
  if (!row->Name.Lookup(address)) throw axo_err::Missed("ips", address);
  row->Domain = domain;
  row->Post();
}

void IpDbLocal::NetworkInfo(const std::string& address, std::string& netmask, std::string& gateway) {
  AXO_LOG(logger, TRACE, "%s Getting networkinfo: ip = '%s'", "NetworkInfo", address.c_str());
  const auto row = GetCache()->Get<IpTable>();
  if (!row->Name.Lookup(address)) throw axo_err::Missed("ips", address);
  const auto range = GetCache()->Get<RangeTable>();
  range->Assert(row->Range.AsString());
  netmask = range->Netmask.AsString();
  gateway = range->Gateway.AsString();
}

axo_ipdb::StringPairList IpDbLocal::GetAvailableNetworks() {
  AXO_LOG(logger, TRACE, "%s Getting list of available networks", "GetAvailableNetworks");
  axo_ipdb::StringPairList networks;
  // The condition on ips.domain also drops ranges without any row, and grouping leaves one line
  // for each range however many free addresses it has.
  for (auto rows = GetCache()->Query("SELECT ranges.name AS name, ranges.type AS type FROM ranges LEFT JOIN ips ON "
                                     "ranges.id=ips.ranges WHERE ips.domain='' GROUP BY ranges.name, ranges.type");
       !rows->Eof(); rows->Next())
    networks.emplace_back(rows->AsString("name"), rows->AsString("type"));
  return networks;
}

}  // namespace

std::unique_ptr<IpDb> MakeLocal(bool any_address) {
  return std::make_unique<IpDbLocal>(any_address);
}

}  // namespace ippool
