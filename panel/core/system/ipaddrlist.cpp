// The server's addresses.
#include <libaxo/axonet_host.h>
#include <libaxo/axotest.h>
#include <sys/socket.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/ipdb/ipdb.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/objbusy.h>

#include <algorithm>

namespace tvopriv_action_ipaddrlist {
namespace {

using tvo_api::Session;

bool HasIp(const std::string& ip) {
  std::list<std::string> ips;
  ip_bind::GetIpList(true, ips);
  return std::find(ips.begin(), ips.end(), ip) != ips.end();
}

void AssertManageable(const char* func) {
  if (!ip_bind::CanManageIp()) throw axo_err::Access("function", func);
}

class ActionIpList : public tvo_api::StdListAction {
 public:
  ActionIpList() : StdListAction("ipaddrlist", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    if (!ip_bind::CanManageIp()) ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='new' or @name='delete']");
    std::list<std::string> ips;
    ip_bind::GetIpList(true, ips);
    const std::string main = ip_bind::GetDefaultIP();
    for (const auto& ip : ips) {
      ses.NewElem();
      ses.AddChildNode("name", ip);
      if (ip == main) ses.AddChildNode("default", "yes");
    }
  }

  void New(Session& ses) const override {
    AssertManageable("ipaddrlist.edit");
    std::string ip = ses.Param("name");
    const int family = test::Ip6(ip) ? AF_INET6 : AF_INET;
    if (HasIp(ip)) throw axo_err::Exists("name", ip);
    axo_ipdb::AllocIp(family, axo_net::GetHostName(), "", ip, true);
    ses.NewNode("id", ip);
  }

  void Get(Session&, const std::string& elid) const override {
    if (elid.empty()) return;
    std::string ip = elid;
    if (!test::Ip(ip)) throw axo_err::Value("elid", elid);
    if (!HasIp(ip)) throw axo_err::Missed("elid", elid);
  }

  void Del(Session& ses, const std::string& elid) const override {
    AssertManageable("ipaddrlist.delete");
    std::string ip = elid;
    if (ip.empty() || !test::Ip(ip)) return;
    std::list<objbusy::ObjectDesc> users;
    objbusy::GetDetailedOccupy(objbusy::ipaddr, ip, users);
    if (!users.empty())
      throw axo_err::Error("ipaddrlist", "inuse", objbusy::Localize(users, ses.conn.lang())).add_param("addr", ip);
    axo_ipdb::FreeIp(ip, true);
    if (HasIp(ip)) throw axo_err::Error("ipaddrlist", "kept", ip);
  }
};

class ActionPublicIp : public tvo_api::ConstAction {
 public:
  ActionPublicIp() : ConstAction("publicip", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override { ses.NewNode("publicip", common_functions::GetPublicIp()); }
};

TVO_MODULE(ipaddrlist, "") {
  axo_ipdb::Init("alias", axo_ipdb::AnyAddress);
  apistat::ModuleProperty("ipaddrlist", ip_bind::CanManageIp() ? "canmanageip" : "cannotmanageip");
  new ActionIpList;
  new ActionPublicIp;
}

}  // namespace
}  // namespace tvopriv_action_ipaddrlist
