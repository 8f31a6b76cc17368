#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>
#include <tvoapi/action_kinds.h>

#include "pages.h"
#include "pool.h"

namespace ippool {
namespace {

using tvo_api::Session;

/// Asks for the net mask and the gateway of an address, which the first one of an interface needs.
class aSetGateway : public tvo_api::FormAction {
 public:
  aSetGateway() : FormAction("ipdb_set_gateway", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string& elid) const override {
    const bool v4 = ParseIp("elid", elid).Family() == AF_INET;
    const auto range = RangeOf(elid);
    std::string mask = range->Eof() ? std::string() : range->Netmask.AsString();
    if (mask.empty()) mask = v4 ? "255.255.255.0" : "64";
    ses.NewNode("netmask", mask);
    SetValues(ses, "netmask", mask);
    if (const auto input = ses.xml.GetNode("/doc/metadata//input[@name='gateway']"))
      input.SetProp("checkargs", v4 ? "v4" : "v6");
    if (const auto input = ses.xml.GetNode("/doc/metadata//input[@name='netmask']"))
      input.SetProp("check", v4 ? "ip" : "int").SetProp("checkargs", v4 ? "v4" : "0,126");
  }

  // Networks mostly have their gateway at the first address, or at the last one.
  void SetValues(Session& ses, const std::string&, const std::string& mask) const override {
    const axo_net::Ip ip = ParseIp("elid", ses.Param("elid"));
    const int prefix = ToPrefix(ip, mask);
    std::string gateway;
    if (prefix < (ip.Family() == AF_INET ? 31 : 127)) {
      axo_net::Ip proposal = ip.FirstByMask(prefix);
      if (++proposal == ip) --(proposal = ip.LastByMask(prefix));
      gateway = proposal.Str();
    }
    ses.NewNode("gateway", gateway);
  }

  void Set(Session& ses, const std::string& elid) const override {
    const axo_net::Ip ip = ParseIp("elid", elid), gateway = ParseIp("gateway", ses.Param("gateway"));
    const std::string mask = ses.Param("netmask");
    const int prefix = ToPrefix(ip, mask);
    if (gateway == ip || !(ip.FirstByMask(prefix) < gateway) || !(gateway < ip.LastByMask(prefix)))
      throw axo_err::Value("gateway", ses.Param("gateway"));
    const auto range = RangeOf(elid);
    if (range->Eof()) {
      range->New();
      range->Name = ip.Str();
      range->Family = ip.Family();
      range->Type = IPDBAccessor::Get().DefaultType();
    }
    const std::string former = range->Gateway;
    range->Netmask = GetStringMask(ip.Family(), prefix);
    range->Gateway = gateway.Str();
    range->Post();
    ReserveGateway(*range, former);
  }

 private:
  static int ToPrefix(const axo_net::Ip& ip, const std::string& mask) {
    const int prefix =
        ip.Family() == AF_INET ? StrMaskToIntMask(ParseIp("netmask", mask).Str()) : static_cast<int>(str::Int(mask));
    if (prefix < 1 || prefix > (ip.Family() == AF_INET ? 32 : 128)) throw axo_err::Value("netmask", mask);
    return prefix;
  }

  /// Stands on the range with the address, or nowhere.
  static std::shared_ptr<RangeTable> RangeOf(const std::string& address) {
    const auto range = GetCache()->Get<RangeTable>();
    const axo_net::Ip ip(address);
    for (auto rows = GetCache()->Query("SELECT id, name FROM ranges"); !rows->Eof(); rows->Next())
      if (axo_net::IpRange(rows->AsString(1)).Has(ip)) {
        range->Assert(rows->AsString(0));
        return range;
      }
    return range;
  }
};

}  // namespace

void MakeGatewayPage() {
  new aSetGateway;
}

}  // namespace ippool
