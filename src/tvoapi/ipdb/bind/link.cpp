/*
 * Reads the kernel's present addresses and routes, and changes them by running command-line tools.
 * Address queries walk the list of getifaddrs through EachAddress, while routes are parsed from
 * /proc/net. Changes go through Cli(), which picks "ip" or else "ifconfig" with "route" anew for
 * each call. No interface state is kept between calls, so a caller that reads first and changes
 * afterwards must itself keep other threads out.
 */
#include "link.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <net/if.h>
#include <netdb.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <memory>

#include "../pool.h"

namespace ippool::link {
namespace {

// "fe80::1%eth0" becomes "fe80::1", so that addresses can be compared as plain text.
std::string Text(const sockaddr* address) {
  return str::CGetWord(axo_net::SockAddr(address).ip(), '%');  // without the scope
}

/// Calls use(interface or label, address, prefix) with each address until it returns true.
template <class Use>
void EachAddress(Use use) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) throw axo_err::Error("ipbind", "getifaddrs");
  // Frees the list on each way out, also when the callback ends the walk early or throws.
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(list, freeifaddrs);
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    // An interface without an address can have a null ifa_addr. It gets family 0 and is skipped,
    // as are link-layer entries.
    const int family = entry->ifa_addr ? entry->ifa_addr->sa_family : 0;
    if (family != AF_INET && family != AF_INET6) continue;
    if (use(std::string(entry->ifa_name), Text(entry->ifa_addr), axo_net::Ip(Text(entry->ifa_netmask)).ToPrefix()))
      return;
  }
}

// A failure is logged with the tool's output and returned as false; the caller decides whether it
// is an error.
bool Run(const std::string& tool, StringVector arguments) {
  const std::string program = axo_file::GetFullPath(tool);
  arguments.insert(arguments.begin(), program);
  AXO_LOG(logger, EXTINFO, "Run '%s'", str::Join(arguments, " ").c_str());
  axo_proc::Execute run(arguments, axo_proc::Execute::OutAndErr);
  const std::string answer = run.Str();
  if (run.Result() == 0) return true;
  AXO_LOG(logger, WARNING, "'%s' failed: %s", str::Join(arguments, " ").c_str(), answer.c_str());
  return false;
}

bool IsV4(const std::string& ip) {
  return axo_net::Ip(ip).Family() == AF_INET;
}

std::string WithPrefix(const std::string& ip, const Place& place) {
  return ip + "/" + str::Str(place.prefix);
}

/// The programs that change interfaces. Each call says whether it has worked.
struct LinuxCli {
  virtual ~LinuxCli() = default;
  virtual bool Add(const std::string& ip, const Place& place) const = 0;
  virtual bool Drop(const std::string& ip, const Place& place) const = 0;
  /// The verb is "add" or "del".
  virtual bool Gateway(const std::string& verb, const std::string& gateway) const = 0;
};

struct LinuxCliIp : LinuxCli {
  bool Add(const std::string& ip, const Place& place) const override {
    // "ip" wants the bare device after "dev"; a label is given separately, and only for IPv4.
    const std::string device = Device(place.interface);
    StringVector line = {"addr", "add", WithPrefix(ip, place), "dev", device};
    if (IsV4(ip)) {
      line.insert(line.end(), {"broadcast", axo_net::Ip(ip).LastByMask(place.prefix).Str()});
      if (device != place.interface) line.insert(line.end(), {"label", place.interface});
    }
    return Run("ip", line);
  }

  bool Drop(const std::string& ip, const Place& place) const override {
    // The kernel removes an address only under the prefix it was added with, so the place must
    // carry that one, as Find returns it.
    return Run("ip", {"addr", "del", WithPrefix(ip, place), "dev", Device(place.interface)});
  }

  bool Gateway(const std::string& verb, const std::string& gateway) const override {
    return Run("ip", {"route", verb, "default", "via", gateway});
  }
};

/// ifconfig knows one IPv4 address under each name, the first: whatever it is told about the name happens to that one.
struct LinuxCliIfconfig : LinuxCli {
  bool Add(const std::string& ip, const Place& place) const override {
    if (!IsV4(ip)) return Run("ifconfig", {place.interface, "add", WithPrefix(ip, place)});
    // If eth0 already holds an IPv4 address, setting another under that name would replace it. The
    // new one then goes to the next label, "eth0:0" if there is none yet.
    const std::string name = FirstOf(place.interface).empty() ? place.interface : NextLabel(Device(place.interface));
    return Run("ifconfig", {name, ip, "netmask", GetStringMask(AF_INET, place.prefix), "broadcast",
                            axo_net::Ip(ip).LastByMask(place.prefix).Str()});
  }

  bool Drop(const std::string& ip, const Place& place) const override {
    if (!IsV4(ip)) return Run("ifconfig", {place.interface, "del", WithPrefix(ip, place)});
    // Add may have chosen another label than the place names, so the address is looked up where it
    // is now. If it isn't the first under its name, the command would hit a different address,
    // hence the refusal.
    const auto now = Find(ip);
    if (!now || FirstOf(now->interface) != ip) return false;
    // "down" removes a label, but on the device itself it would switch off the whole interface;
    // "0" clears just the address there.
    return Run("ifconfig", {now->interface, now->interface == Device(now->interface) ? "0" : "down"});
  }

  bool Gateway(const std::string& verb, const std::string& gateway) const override {
    return Run("route", {IsV4(gateway) ? "--inet" : "--inet6", verb, "default", "gw", gateway});
  }

  static std::string FirstOf(const std::string& interface) {
    std::string first;
    EachAddress([&](const std::string& name, const std::string& address, int) {
      if (name == interface && IsV4(address)) first = address;
      return !first.empty();
    });
    return first;
  }
};

// Without "ip" both older tools are required, and a missing one throws before anything is changed.
std::unique_ptr<LinuxCli> Cli() {
  if (!axo_file::GetFullPath("ip").empty()) return std::make_unique<LinuxCliIp>();
  for (const char* tool : {"ifconfig", "route"})
    if (axo_file::GetFullPath(tool).empty()) throw axo_err::Missed("cli", tool);
  return std::make_unique<LinuxCliIfconfig>();
}

/// The interface of the best default route, IPv4 before IPv6; empty when there is none.
std::string WayOut() {
  // The IPv4 table writes metrics in decimal, the IPv6 table in hexadecimal. The IPv6 "mask"
  // column is a prefix length.
  const struct {
    const char* file;
    size_t name, mask, metric;  // columns
    int base;                   // of the metric
  } tables[] = {{"/proc/net/route", 0, 7, 6, 10}, {"/proc/net/ipv6_route", 9, 1, 5, 16}};
  for (const auto& table : tables) {
    std::map<unsigned long, std::string> by_metric;
    for (const auto& line : str::Split<StringVector>(str::Replace(axo_file::ReadE(table.file), "\t", " "), "\n")) {
      const auto words = str::Split<StringVector>(line, " ");
      // Only zeros in the mask, "00000000" or "00", mean a default route; the IPv4 heading drops
      // out here too. At least ten words make column 9 valid to read.
      if (words.size() < 10 || words[table.mask].find_first_not_of('0') != std::string::npos) continue;
      if (words[table.name] == "lo" || words[table.name] == "*") continue;  // routes that refuse
      // The map sorts by metric, so of 100 and 600 the route with 100 wins. Among equal metrics
      // emplace keeps the first one listed.
      by_metric.emplace(std::strtoul(words[table.metric].c_str(), nullptr, table.base), words[table.name]);
    }
    if (!by_metric.empty()) return by_metric.begin()->second;
  }
  return "";
}

}  // namespace

std::string Main() {
  if (const std::string wanted = axo_cf::GetParam("DefaultInterface"); !wanted.empty()) return wanted;
  if (const std::string routed = WayOut(); !routed.empty()) return routed;
  const std::unique_ptr<struct if_nameindex, void (*)(struct if_nameindex*)> list(if_nameindex(), if_freenameindex);
  // The array ends with an entry whose name is null; the list itself is null if the call failed.
  for (const struct if_nameindex* entry = list.get(); entry && entry->if_name; ++entry)
    if (std::string(entry->if_name) != "lo") return entry->if_name;
  return "eth0";
}

bool IsGateway(const std::string& ip) {
  // Two hexadecimal columns of 8 and 4 digits, three tabs and the final zero fill exactly 16
  // bytes.
  char route[16];  // its columns, as the kernel writes them
  std::snprintf(route, sizeof route, "\t%08X\t0003\t", inet_addr(ip.c_str()));
  return IsV4(ip) && axo_file::ReadE("/proc/net/route").find(route) != std::string::npos;
}

std::string Device(const std::string& interface) {
  return str::CGetWord(interface, ':');
}

std::string NextLabel(const std::string& interface, StringSet taken) {
  EachAddress([&](const std::string& name, const std::string&, int) {
    taken.insert(name);
    return false;
  });
  // Gaps aren't filled: with "eth0:1" and "eth0:4" the result is "eth0:5". The colon in the
  // comparison keeps labels of other devices out.
  long last = -1;
  for (const auto& name : taken)
    if (str::StartsWith(name, interface + ":")) last = std::max(last, str::Int(str::CRGetWord(name, ':')));
  return interface + ":" + str::Str(last + 1);
}

// The comparison is textual, so an IPv6 address must be written in the same form that Text
// produces.
std::optional<Place> Find(const std::string& ip) {
  std::optional<Place> found;
  EachAddress([&](const std::string& name, const std::string& address, int prefix) {
    if (address == ip) found = Place{name, prefix};
    return found.has_value();
  });
  return found;
}

// The device must be a bare name: labels in the list are reduced to their device before comparing,
// so a label passed here would match nothing.
StringSet Addresses(const std::string& device, int family) {
  StringSet found;
  EachAddress([&](const std::string& name, const std::string& address, int) {
    const axo_net::Ip ip(address);
    if (Device(name) == device && ip.Family() == family && !ip.IsLocal()) found.insert(address);
    return false;
  });
  return found;
}

bool Works(const std::string& ip) {
  // Port 0 leaves the choice of port to the system, so the test concerns the address. A new IPv6
  // address can't be used while the kernel still looks for duplicates, hence the repeated tries:
  // 100 with pauses of 100 ms.
  const axo_net::SockAddr address(ip, 0);
  for (int i = 0; i < 100; ++i) {
    if (!address.IsBusy(axo_net::SockAddr::Tcp)) return true;
    axo_proc::Sleep(100);
  }
  return false;
}

void Add(const std::string& ip, const Place& place) {
  if (!Cli()->Add(ip, place))
    throw axo_err::Error("ipbind", "bind_address", ip).add_param("iface", place.interface).set_report();
}

// Also runs while a failed request is taken back, where a failure to remove is logged and the
// remaining steps can go on.
void Drop(const std::string& ip, const Place& place) {
  if (!Cli()->Drop(ip, place))
    AXO_LOG(logger, WARNING, "IP-address %s is not binded to interface '%s'", ip.c_str(), place.interface.c_str());
}

void AddGateway(const std::string& gateway) {
  if (!Cli()->Gateway("add", gateway)) throw axo_err::Error("ipbind", "bind_gateway", gateway).set_report();
}

// The result is ignored because Run has already logged a failure.
void DropGateway(const std::string& gateway) {
  Cli()->Gateway("del", gateway);
}

}  // namespace ippool::link
