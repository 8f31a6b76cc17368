// The server's addresses.
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axotest.h>
#include <sys/socket.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/ipdb/ipdb.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/objbusy.h>

#include <algorithm>

namespace tvopriv_action_ipaddrlist {
namespace {

using tvo_api::Session;

// The list is asked for anew at each call, so Del sees with it whether FreeIp really took the
// address away. Plain text is compared, so another spelling of the same address isn't found.
bool HasIp(const std::string& ip) {
  std::list<std::string> ips;
  ip_bind::GetIpList(true, ips);
  return std::find(ips.begin(), ips.end(), ip) != ips.end();
}

// New and Del call this before they change anything. Set doesn't, so a public address can be set
// even where the server's addresses can't be managed.
void AssertManageable(const char* func) {
  if (!ip_bind::CanManageIp()) throw axo_err::Access("function", func);
}

/// That of the address's own kind which was sent, or nothing.
std::string SentPublic(const Session& ses, const std::string& ip) {
  std::string address = str::Trim(ses.Param("public"));
  if (address.empty()) return address;
  if (!(test::Const<&test::Ip6>(ip) ? test::Ip6(address) : test::Ip4(address))) throw axo_err::Value("public", address);
  std::list<std::string> others;
  ip_bind::GetIpList(true, others);
  // Without this, saving an address again with the public address it already has would count as a
  // duplicate.
  others.remove(ip);
  for (const auto& other : others)  // nobody could tell its names from this one's
    if (address == other || address == tvo_api::PublicAddress(other)) throw axo_err::Exists("public", address);
  return address;
}

class ActionIpList : public tvo_api::StdListAction {
 public:
  ActionIpList() : StdListAction("ipaddrlist", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    if (!ip_bind::CanManageIp()) ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='new' or @name='delete']");
    std::list<std::string> ips;
    ip_bind::GetIpList(true, ips);
    const std::string main = ip_bind::GetDefaultIP();
    bool has_public = false;
    for (const auto& ip : ips) {
      ses.NewElem();
      ses.AddChildNode("name", ip);
      if (ip == main) ses.AddChildNode("default", "yes");
      const std::string address = tvo_api::PublicAddress(ip);
      // PublicAddress gives back the address itself when no other is set, so equal means there is
      // nothing to show.
      if (address == ip) continue;
      ses.AddChildNode("public", address);
      has_public = true;
    }
    if (!has_public) ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='public']");
  }

  void New(Session& ses) const override {
    AssertManageable("ipaddrlist.edit");
    std::string ip = ses.Param("name");
    // This must come before HasIp, as the check may bring ip into its normal form. Whatever isn't
    // IPv6 goes on as AF_INET; nothing is refused here.
    const int family = test::Ip6(ip) ? AF_INET6 : AF_INET;
    if (HasIp(ip)) throw axo_err::Exists("name", ip);
    if (axo_net::Ip(ip).IsSpecial()) throw axo_err::Value("name", ip);
    // A wrong or taken public address throws in SentPublic, before AllocIp has touched the pool.
    tvo_api::SetPublicAddress(ip, SentPublic(ses, ip));
    axo_ipdb::AllocIp(family, axo_net::GetHostName(), "", ip, true);
    ses.NewNode("id", ip);
  }

  void Get(Session& ses, const std::string& elid) const override {
    if (elid.empty()) return;
    const std::string ip = Known(elid), address = tvo_api::PublicAddress(ip);
    ses.NewNode("name", ip);
    if (address != ip) ses.NewNode("public", address);
    if (const auto name = ses.xml.GetNode("/doc/metadata//input[@name='name']")) name.SetProp("readonly", "yes");
  }

  void Set(Session& ses, const std::string& elid) const override {
    // A missing parameter changes nothing, while an empty one removes the public address.
    if (!ses.Has("public")) return;
    const std::string ip = Known(elid), before = tvo_api::PublicAddress(ip);
    tvo_api::SetPublicAddress(ip, SentPublic(ses, ip));
    const std::string now = tvo_api::PublicAddress(ip);
    ses.SetIParam("former_public", now == before ? ip : before);  // saved again, also names follow that failed to
    ses.SetIParam("now_public", now);
  }

  void Del(Session& ses, const std::string& elid) const override {
    AssertManageable("ipaddrlist.delete");
    std::string ip = elid;
    // Unlike Known, this passes over an empty or malformed elid without an error.
    if (ip.empty() || !test::Ip(ip)) return;
    std::list<objbusy::ObjectDesc> users;
    objbusy::GetDetailedOccupy(objbusy::ipaddr, ip, users);
    if (!users.empty())
      throw axo_err::Error("ipaddrlist", "inuse", objbusy::Localize(users, ses.conn.lang())).add_param("addr", ip);
    axo_ipdb::FreeIp(ip, true);
    // An address that is still there after FreeIp is reported, and the throw keeps its public
    // address from being cleared below.
    if (HasIp(ip)) throw axo_err::Error("ipaddrlist", "kept", ip);
    tvo_api::SetPublicAddress(ip, "");
  }

 private:
  /// In its normal form.
  static std::string Known(const std::string& elid) {
    std::string ip = elid;
    if (!test::Ip(ip)) throw axo_err::Value("elid", elid);
    if (!HasIp(ip)) throw axo_err::Missed("elid", elid);
    return ip;
  }
};

class ActionPublicIp : public tvo_api::ConstAction {
 public:
  ActionPublicIp() : ConstAction("publicip", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override { ses.NewNode("publicip", common_functions::GetPublicIp()); }
};

TVO_MODULE(ipaddrlist, "") {
  axo_ipdb::Init("alias", axo_ipdb::AnyAddress);
  // This is settled once at the start, whereas List and AssertManageable ask again at each call.
  apistat::ModuleProperty("ipaddrlist", ip_bind::CanManageIp() ? "canmanageip" : "cannotmanageip");
  new ActionIpList;
  new ActionPublicIp;
}

}  // namespace
}  // namespace tvopriv_action_ipaddrlist
