// The ranges from which the pool gives out addresses.
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <sys/socket.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>

#include "pages.h"
#include "pool.h"

namespace ippool {
namespace {

using axo_net::Ip;
using axo_net::IpRange;
using tvo_api::Session;

/// With its addresses as the system writes them.
std::string RangeName(std::string text) {
  // Names are kept unique as text, so different spellings of a range have to end in one name:
  // 2001:DB8:0:0::/48 becomes 2001:db8::/48.
  if (!test::IpRange(text)) throw axo_err::Value("ip", text);
  if (text.find('/') != std::string::npos) return Ip(str::CGetWord(text, '/')).Str() + "/" + str::CRGetWord(text, '/');
  const IpRange range(text);
  return text.find('-') == std::string::npos ? range.first.Str() : range.first.Str() + "-" + range.last.Str();
}

bool Fits(const IpRange& range, int prefix) {
  // The network of that prefix around the range's first address has to reach its last.
  return range.first.LastByMask(prefix) >= range.last;
}

/// The range's own prefix, or that of the usual network, widened until it holds the range.
int GuessPrefix(const std::string& name) {
  const IpRange range(name);
  if (name.find('/') != std::string::npos) return range.prefix;
  int prefix = range.first.Family() == AF_INET ? 24 : 64;
  while (prefix > 0 && !Fits(range, prefix)) --prefix;
  return prefix;
}

/// The prefix of a net mask that was given, whose network must hold the range and the gateway.
int CheckedPrefix(const IpRange& range, std::string mask, const Ip& gateway) {
  const bool v4 = range.first.Family() == AF_INET;
  if (v4 ? !test::Ip4(mask) : !test::Numeric(mask) || str::Int(mask) < 1 || str::Int(mask) > 126)
    throw axo_err::Value("netmask", mask);
  const int prefix = v4 ? StrMaskToIntMask(mask) : static_cast<int>(str::Int(mask));
  const Ip first = range.first.FirstByMask(prefix), last = range.first.LastByMask(prefix);
  if (!(v4 ? first < gateway && gateway < last : first <= gateway && gateway <= last))
    throw axo_err::Error("ipdb", "badgateway");
  if (!Fits(range, prefix)) throw axo_err::Error("ipdb", "badnetmask");
  return prefix;
}

/// Brings net mask and gateway into their normal form, and returns the prefix.
int SettleNetwork(RangeTable& row) {
  const IpRange range(row.Name);
  const Ip gateway(row.Gateway);
  // A gateway that is not set has family 0 and passes this test.
  if (gateway.Family() && gateway.Family() != range.first.Family()) throw axo_err::Error("ipdb", "badgateway");
  const std::string mask = row.Netmask;
  const int prefix = mask.empty() ? GuessPrefix(row.Name) : CheckedPrefix(range, mask, gateway);
  if (prefix <= 0) throw axo_err::Value("netmask", mask);
  // Both are changed in the row but not posted; TableSet does that after its other checks.
  row.Netmask = GetStringMask(range.first.Family(), prefix);
  row.Gateway = gateway.Str();
  return prefix;
}

void CheckOverlap(const RangeTable& row) {
  const IpRange range(row.Name);
  for (auto rows = GetCache()->Query("SELECT name FROM ranges WHERE id != ?", row.Id); !rows->Eof(); rows->Next()) {
    const IpRange other(rows->AsString(0));
    if (other.Has(range.first) || range.Has(other.first))
      throw axo_err::Error("ipdb", "intersection", rows->AsString(0));
  }
}

void DropAddressesOutside(const RangeTable& row) {
  const IpRange range(row.Name);
  // The ids are gathered first, so that no row is deleted while the query still reads.
  StringVector outside;
  for (auto rows = GetCache()->Query("SELECT id, name FROM ips WHERE ranges=?", row.Id); !rows->Eof(); rows->Next())
    if (!range.Has(Ip(rows->AsString(1)))) outside.push_back(rows->AsString(0));
  const auto address = GetCache()->Get<IpTable>();
  for (const auto& id : outside) {
    // Read again under a lock, since the address may have been given out after the query. Free and
    // reserved ones are dropped; one in use stops the whole change.
    address->AssertForUpdate(id);
    if (address->InUse()) throw axo_err::Error("ipdb", "notemptyrange");
    address->Delete();
  }
}

/// Those of the network, and those that some routers take for such: the ones that end in 0 and 255.
void ReserveNetworkAddresses(const RangeTable& row, int prefix) {
  const IpRange range(row.Name);
  if (range.first.Family() != AF_INET || prefix >= 31) return;  // such a network has only hosts
  const auto reserve = [&](const Ip& member, int size) {
    for (const auto& [ip, word] :
         {std::pair(member.FirstByMask(size), "subnet"), {member.LastByMask(size), "broadcast"}})
      if (range.Has(ip)) IPDBAccessor::Get().AddSpecialAddress(ip.Str(), word, row.Id);
  };
  reserve(range.first, prefix);
  Ip block = range.first.FirstByMask(24);
  for (int count = 0; count < 256 && block < range.last; ++count) {
    reserve(block, 24);
    // Moves block to its last address, so that the step below enters the next one.
    if (block.SetLastByMask(24) >= range.last) break;
    ++block;
  }
}

class aRanges : public tvo_api::TableNameListAction<RangeTable> {
 public:
  explicit aRanges(bool network_settings)
      : NameKeyed("ipdb", axo_access::AccessAdmin, *GetCache()), network_settings_(network_settings) {
    new Filter(this);
  }

  // Ranges serve the pool's own source only, so the page is closed while Numarel gives the
  // addresses.
  bool CheckAccess(const tvo_api::Authen&) const override { return axo_ipdb::GetCurrentType() == 0; }

  std::string TableList(Session& ses, const std::string&) const override {
    if (network_settings_) return "SELECT name AS range, gateway, netmask, type AS iptype FROM ranges";
    ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='gateway' or @name='netmask']");
    ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='edit']");
    return "SELECT name AS range, type AS iptype FROM ranges";
  }

  void TableDefaults(Session& ses) const override {
    ses.NewSelect("iptype");
    for (const auto& type : IPDBAccessor::Get().Types()) ses.AddChildNode("msg", type);
  }

  void TableGet(Session& ses, const Record& range) const override {
    // The type is fixed once a range exists; TableSet sets it for new ones only.
    ses.xml.RemoveNodes("/doc/metadata/form/field[@name='iptype']");
    ses.NewNode("range", range->Name);
  }

  void TableFormTune(Session& ses, const Record&) const override {
    if (!network_settings_) ses.xml.RemoveNodes("/doc/metadata/form/field[@name='gateway' or @name='netmask']");
  }

  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override {
    std::string name = value;
    if (!network_settings_ || field != "range" || name.find('/') == std::string::npos || !test::IpRange(name)) return;
    const IpRange range(name);
    ses.NewNode("netmask", GetStringMask(range.first.Family(), range.prefix));
  }

  void TableSet(Session& ses, const Record& range) const override {
    // Kept for the steps after Post, when the record is no longer new.
    const bool is_new = range->IsNew();
    if (is_new || ses.Has("range")) range->Name = RangeName(ses.Param("range"));
    const bool moved = is_new || range->Name.IsChanged();
    const int family = IpRange(range->Name).first.Family();
    if (is_new) {
      range->Type = ses.Param("iptype").empty() ? IPDBAccessor::Get().DefaultType() : ses.Param("iptype");
      range->Family = family;
    } else if (range->Family != family) {
      throw axo_err::Error("ipdb", "otherfamily", range->Name);
    }
    // Without a gateway the stored mask was a guess, and is guessed anew.
    if (!ses.Has("netmask") && range->Gateway.AsString().empty()) range->Netmask = "";
    const int prefix = SettleNetwork(*range);
    // Before anything is written: an import goes on after a refusal, in the same transaction.
    if (moved) CheckOverlap(*range);

    // Read before Post, after which the former value could no longer be told.
    const std::string former_gateway = range->Gateway.OldValue();
    // Posted before any address is reserved, for those rows refer to the range's id.
    range->Post();
    ReserveGateway(*range, former_gateway);
    if (!moved) return;
    DropAddressesOutside(*range);
    // Comes before the free rows are added, so that these addresses are not among them.
    ReserveNetworkAddresses(*range, prefix);
    IPDBAccessor::Get().With([&](IpDb& source) { source.IncreaseIPCount(range->Id.AsString(), range->Name); });
    if (is_new) ses.NewNode("elid", range->Name);
  }

  void Del(Session&, const std::string& elid) const override {
    const Record range = GetCursor();
    if (!range->DbFindForUpdate("name=?", elid)) throw axo_err::Missed("ranges", elid);
    // Free and reserved addresses do not count; they go with the range through the cascade.
    if (cache().Get<IpTable>()->DbFind("ranges=? AND type='off' AND domain != ''", range->Id))
      throw axo_err::Error("ipdb", "notemptyrange");
    range->Delete();
  }

 private:
  struct Filter : tvo_api::DbFilterAction {
    using DbFilterAction::DbFilterAction;
    bool CheckAccess(const tvo_api::Authen&) const override { return axo_ipdb::GetCurrentType() == 0; }
    void FormTune(Session& ses) const override {
      DbFilterAction::FormTune(ses);
      tvo_api::DbSelect(ses, "iptype", GetCache()->Query("SELECT DISTINCT type, type FROM ranges ORDER BY type"), "*");
    }
  };

  const bool network_settings_;
};

}  // namespace

void ReserveGateway(const RangeTable& range, const std::string& former) {
  const std::string gateway = range.Gateway;
  const auto row = GetCache()->Get<IpTable>();
  // A gateway outside the range needs no row, for the range cannot give it out.
  if (!gateway.empty() && IpRange(range.Name).Has(Ip(gateway))) {
    const bool known = row->DbFindForUpdate("name=?", gateway);
    // Nothing is left to do for a gateway that is unchanged and still has its domain.
    if (known && gateway == former && !row->Domain.AsString().empty()) return;
    if (known && row->InUse()) throw axo_err::Exists("ip", gateway);
    IPDBAccessor::Get().AddSpecialAddress(gateway, "gw", range.Id);
  }
  // Several ranges can share a gateway, whose row is then another range's.
  if (former != gateway && row->Name.Lookup(former) && row->Special && row->Range == range.Id) row->Free();
}

void MakeRangePages(bool network_settings) {
  new aRanges(network_settings);
}

}  // namespace ippool
