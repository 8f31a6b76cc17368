#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <sys/socket.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>
#include <set>

namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

const std::string OfPresentSites =
    " FROM webdomain_ipaddr INNER JOIN webdomain ON webdomain_ipaddr.webdomain=webdomain.id"
    " WHERE webdomain.dropped_down='off'";

// No visitor comes in by the addresses of containers and private networks. A server behind a router has only such ones,
// and the router leads to its first.
StringVector ForVisitors(const StringVector& server) {
  StringVector open;
  std::set<int> families;
  for (const auto& ip : server)
    if (!tvo_api::IsPrivate(tvo_api::PublicAddress(ip))) families.insert(axo_net::Ip(open.emplace_back(ip)).Family());
  for (const auto& ip : server)
    if (families.insert(axo_net::Ip(ip).Family()).second) open.push_back(ip);
  return open;
}

// One of each family: the last that no site uses, else the one with the fewest.
std::string LeastUsed(const StringVector& server) {
  StringVector unused = ForVisitors(server);
  std::string ip4, ip6;
  const auto take = [&](const std::string& ip) { (axo_net::Ip(ip).Family() == AF_INET ? ip4 : ip6) = ip; };
  const auto row = tvo_db::GetCache()->Query("SELECT webdomain_ipaddr.value, COUNT(*) AS val_count" + OfPresentSites +
                                             " GROUP BY webdomain_ipaddr.value ORDER BY val_count DESC");
  for (; !row->Eof(); row->Next())
    if (const std::string ip = row->AsString(0); std::erase(unused, ip)) take(ip);
  std::ranges::for_each(unused, take);
  return str::Append(ip4, ip6, " ");
}

// A site keeps an address that the server has lost, for it may only be late. With `moves` the server's first one of that
// kind takes its place, if there is one: the others may be meant for single customers, or have come with a snapshot from
// another provider.
std::string Chosen(const std::string& list, const StringVector& server, const StringSet& stored, bool moves) {
  StringVector words = str::Listed(list), chosen;
  std::set<int> gone;  // families
  for (std::string& ip : words) {
    const bool is_address = test::Ip(ip), is_here = std::ranges::count(server, ip) != 0;
    if (!is_address || (!is_here && !stored.contains(ip))) throw axo_err::Value("ipaddrs", ip, "site_address", "");
    if (!is_here && moves) {
      gone.insert(axo_net::Ip(ip).Family());
    } else if (!std::ranges::count(chosen, ip)) {
      chosen.push_back(ip);
    }
  }
  if (gone.empty()) return str::Join(chosen, " ");
  for (const std::string& ip : chosen) gone.erase(axo_net::Ip(ip).Family());
  for (const std::string& ip : ForVisitors(server))
    if (gone.erase(axo_net::Ip(ip).Family())) chosen.push_back(ip);
  return chosen.empty() ? LeastUsed(server) : str::Join(chosen, " ");
}

std::string UnusedBinds(std::string addresses, const std::string& port, const std::string& sites) {
  const std::string users = "SELECT 1" + OfPresentSites + sites + " AND webdomain_ipaddr.value=";
  std::string binds;
  while (!addresses.empty()) {
    const std::string ip = str::GetWord(addresses);
    if (!ip.empty() && tvo_db::GetCache()->Query(users + "? LIMIT 1", ip)->Eof())
      str::inpl::Append(binds, ip + ":" + port, " ");
  }
  return binds;
}

}  // namespace

std::string ActionWebDomain::GetIpAddrs(Session& ses) {
  StringVector server;
  tvo_api::GetIpAddrList(server);
  const auto stored = str::Split<StringSet>(ses.OldValue("ipaddrs"), " ");
  const std::string addresses = ses.Param("ipsrc") == "auto" ? LeastUsed(server)
                                                             : Chosen(ses.Param("ipaddrs"), server, stored,
                                                                      ses.Checked("webdomain.lostaddresses"));
  ses.SetParam("ipaddrs", addresses);
  std::string binds = GetUnusedIp(addresses);
  if (ses.Checked("secure")) str::inpl::Append(binds, GetUnusedBind(addresses, ses.Param("ssl_port")), " ");
  if (!binds.empty()) ses.SetIParam("new_bind", binds);
  return addresses;
}

std::string ActionWebDomain::GetUnusedIp(std::string addresses) {
  return UnusedBinds(std::move(addresses), "80", "");
}

std::string ActionWebDomain::GetUnusedBind(std::string addresses, const std::string& port) {
  return UnusedBinds(std::move(addresses), port, Sql(" AND webdomain.secure='on' AND webdomain.ssl_port=?", port));
}

void ActionWebDomain::CheckSslPort(const Record& site, const StringSet& old_addresses, const StringSet& addresses,
                                   const std::string& old_port) {
  const std::string port = site->SslPort;
  if (!site->Secure || port == "443") return;
  AXO_DEBUG(logger, "old addrs '%s'", str::Join(old_addresses, " ").c_str());
  AXO_DEBUG(logger, "new addrs '%s'", str::Join(addresses, " ").c_str());

  StringSet served = port == old_port ? old_addresses : StringSet();  // there the web server itself holds the port
  const auto row = tvo_db::GetCache()->Query(
      "SELECT DISTINCT value FROM webdomain_ipaddr wip INNER JOIN webdomain w ON w.id=wip.webdomain WHERE w.id<>? AND "
      "w.secure='on' AND w.ssl_port=?",
      site->Id, port);
  for (; !row->Eof(); row->Next()) served.insert(row->AsString(0));

  StringVector server;  // nothing is busy at an address that it has lost
  tvo_api::GetIpAddrList(server);
  std::string busy;
  for (const auto& ip : addresses)
    if (!served.contains(ip) && std::ranges::count(server, ip) &&
        axo_net::SockAddr(ip, site->SslPort).IsBusy(axo_net::SockAddr::Tcp))
      str::inpl::Append(busy, ip, " ");
  if (!busy.empty()) throw axo_err::Error("web", "ssl_port_busy", busy).add_param("port", port);
}

}  // namespace tvopriv_action_webdomain
