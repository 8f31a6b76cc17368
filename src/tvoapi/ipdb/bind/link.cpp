#include "link.h"

#include <ifaddrs.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <net/if.h>
#include <netdb.h>
#include <tvoapi/stdconfig.h>

#include <memory>

#include "../pool.h"

namespace ippool::link {
namespace {

std::string Device(const std::string& interface) {
  return str::CGetWord(interface, ':');
}

std::string Text(const sockaddr* address) {
  return str::CGetWord(axo_net::SockAddr(address).ip(), '%');  // without the scope
}

/// Calls use(interface or label, address, prefix) with each address until it returns true.
template <class Use>
void EachAddress(Use use) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) throw axo_err::Error("ipbind", "getifaddrs");
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(list, freeifaddrs);
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    const int family = entry->ifa_addr ? entry->ifa_addr->sa_family : 0;
    if (family != AF_INET && family != AF_INET6) continue;
    if (use(std::string(entry->ifa_name), Text(entry->ifa_addr), axo_net::Ip(Text(entry->ifa_netmask)).ToPrefix()))
      return;
  }
}

bool Ip(std::vector<std::string> arguments) {
  const std::string program = axo_file::GetFullPath("ip");
  if (program.empty()) throw axo_err::Missed("cli", "ip");
  arguments.insert(arguments.begin(), program);
  AXO_LOG(logger, EXTINFO, "Run '%s'", str::Join(arguments, " ").c_str());
  axo_proc::Execute run(arguments, axo_proc::Execute::OutAndErr);
  const std::string answer = run.Str();
  if (run.Result() == 0) return true;
  AXO_LOG(logger, WARNING, "'%s' failed: %s", str::Join(arguments, " ").c_str(), answer.c_str());
  return false;
}

}  // namespace

std::string Main() {
  if (const std::string wanted = axo_cf::GetParam("DefaultInterface"); !wanted.empty()) return wanted;
  const std::unique_ptr<struct if_nameindex, void (*)(struct if_nameindex*)> list(if_nameindex(), if_freenameindex);
  for (const struct if_nameindex* entry = list.get(); entry && entry->if_name; ++entry)
    if (std::string(entry->if_name) != "lo") return entry->if_name;
  return "eth0";
}

std::string NextLabel(const std::string& interface) {
  long last = -1;
  EachAddress([&](std::string name, const std::string&, int) {
    if (str::StartsWith(name, interface + ":")) last = std::max(last, str::Int(str::CRGetWord(name, ':')));
    return false;
  });
  return interface + ":" + str::Str(last + 1);
}

std::optional<Place> Find(const std::string& ip) {
  std::optional<Place> found;
  EachAddress([&](const std::string& name, const std::string& address, int prefix) {
    if (address == ip) found = Place{name, prefix};
    return found.has_value();
  });
  return found;
}

bool HasAddress(const std::string& interface, int family) {
  bool found = false;
  EachAddress([&](const std::string& name, const std::string& address, int) {
    const axo_net::Ip ip(address);
    found = Device(name) == interface && ip.Family() == family && !ip.IsLocal();
    return found;
  });
  return found;
}

bool Works(const std::string& ip) {
  const axo_net::SockAddr address(ip, 0);
  for (int i = 0; i < 100; ++i) {
    if (!address.IsBusy(axo_net::SockAddr::Tcp)) return true;
    axo_proc::Sleep(100);
  }
  return false;
}

void Add(const std::string& ip, const Place& place) {
  const std::string device = Device(place.interface);
  std::vector<std::string> line = {"addr", "add", ip + "/" + str::Str(place.prefix), "dev", device};
  if (axo_net::Ip(ip).Family() == AF_INET) {
    line.insert(line.end(), {"broadcast", axo_net::Ip(ip).LastByMask(place.prefix).Str()});
    if (device != place.interface) line.insert(line.end(), {"label", place.interface});
  }
  if (!Ip(line)) throw axo_err::Error("ipbind", "bind_address", ip).add_param("iface", place.interface).set_report();
}

void Drop(const std::string& ip, const Place& place) {
  Ip({"addr", "del", ip + "/" + str::Str(place.prefix), "dev", Device(place.interface)});
}

void AddGateway(const std::string& gateway) {
  if (!Ip({"route", "add", "default", "via", gateway}))
    throw axo_err::Error("ipbind", "bind_gateway", gateway).set_report();
}

void DropGateway(const std::string& gateway) {
  Ip({"route", "del", "default", "via", gateway});
}

}  // namespace ippool::link
