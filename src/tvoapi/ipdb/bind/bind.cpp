/*
 * Binds addresses to the running server and takes them off again, keeping the live interfaces and
 * the configuration for the next start in step. AddIp and DropIp hold one lock, read the present
 * state through link, let ConfigOf choose the NetConfig for the device, then change the interface
 * first and the files after it. Live changes are made in the constructors of job objects whose
 * onRollback does the reverse, so an error further on can be taken back.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <sys/socket.h>
#include <tvoapi/error.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/misc_cf.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>

#include "../pool.h"
#include "config.h"
#include "link.h"

namespace ip_bind {
namespace {

using ippool::logger;
using ippool::link::Place;
namespace link = ippool::link;

// One change of the interfaces at a time.
axo_thread::SafeLock& Turn() {
  // Created at the first call and never deleted, so a thread that still runs while the program
  // exits can't meet a destroyed lock.
  static auto lock = new axo_thread::SafeLock;
  return *lock;
}

bool NetworkdRuns() {
  if (axo_file::GetFullPath("systemctl").empty()) return false;
  axo_proc::Execute status({"systemctl", "status", "systemd-networkd"}, axo_proc::Execute::OutAndErr);
  status.Str();
  return status.Result() == 0;
}

// How this server keeps the addresses of a device. networkd may run for other devices only: a file for one that gets
// its addresses elsewhere would make networkd take it over, and throw those away.
std::unique_ptr<ippool::NetConfig> ConfigOf(const std::string& device) {
  // Asked once per process: a networkd that is started or stopped later isn't noticed before the
  // program restarts.
  static const bool networkd = NetworkdRuns();
  const bool unused = !link::HasAddress(device, AF_INET) && !link::HasAddress(device, AF_INET6);
  if (networkd && (unused || ippool::HasNetworkdFile(device))) return ippool::MakeNetworkdConfig();
  if (axo_file::Exists("/etc/network/interfaces")) return ippool::MakeDebianConfig();
  // Version "7.9" gives "7" and so numbered keys; any other major version gets labels.
  if (axo_file::Exists("/etc/sysconfig/network-scripts"))
    return ippool::MakeRedHatConfig(str::CGetWord(axo_env::GetOsVersion(), '.') == "7");
  throw axo_err::Error("unknown_ip_mgmt");
}

// In an OpenVZ container without the option AllowOpenVZBind, AddIp refuses a new address and
// DropIp answers Kept for a bound one.
bool IsGuest() {
  return axo_env::IsOpenVZChild() && !axo_cf::FindOption("AllowOpenVZBind");
}

std::list<std::string> Addresses() {
  std::list<std::string> ips;
  axo_net::GetIpList(ips);
  return ips;
}

bool Has(const std::list<std::string>& ips, const std::string& ip) {
  return std::find(ips.begin(), ips.end(), ip) != ips.end();
}

// ---- Changes that a failed request takes back. Each is registered once it is made.

struct AssignIPJob : axo_job::SafeJob {
  // If link::Add throws, the constructor doesn't finish and no job object remains for an address
  // that was never bound.
  AssignIPJob(const std::string& ip, const Place& place) : ip(ip), place(place) { link::Add(ip, place); }
  void onRollback() override { link::Drop(ip, place); }
  const std::string ip;
  const Place place;
};

struct UnassignIPJob : axo_job::SafeJob {
  UnassignIPJob(const std::string& ip, const Place& place) : ip(ip), place(place) { link::Drop(ip, place); }
  void onRollback() override { link::Add(ip, place); }
  const std::string ip;
  const Place place;
};

struct AddGatewayJob : axo_job::SafeJob {
  explicit AddGatewayJob(const std::string& gateway) : gateway(gateway) { link::AddGateway(gateway); }
  void onRollback() override { link::DropGateway(gateway); }
  const std::string gateway;
};

// ---- The names of the server's own addresses

void AddToEtcHosts(const std::string& ip) {
  const auto hosts = misc_cf::HostsFile::Get<misc_cf::HostEnt>("/etc/hosts", true);
  if (!hosts->Create(ip)) return;
  hosts->host = {axo_net::GetHostName()};
  hosts->Post();
}

// An address may stand in several entries, so the search starts again after each deletion.
void RemoveFromEtcHosts(const std::string& ip) {
  const auto hosts = misc_cf::HostsFile::Get<misc_cf::HostEnt>("/etc/hosts", true);
  while (hosts->Find(ip)) hosts->Delete();
}

int ToPrefix(const std::string& mask) {
  return mask.find('.') == std::string::npos ? static_cast<int>(str::Int(mask)) : ippool::StrMaskToIntMask(mask);
}

}  // namespace

void Init() {
  axo_cf::AddParam("DefaultInterface", "");
}

bool CanManageIp() {
  return !IsGuest();
}

void GetIpList(bool clear, std::list<std::string>& ips) {
  if (clear) ips.clear();
  ips.splice(ips.end(), Addresses());
}

std::string GetDefaultIP() {
  const auto ips = Addresses();
  return ips.empty() ? std::string() : ips.front();
}

void AddIp(const std::string& ip, const std::string& interface) {
  AXO_LOG(logger, TRACE, "%s ip = '%s' interface = '%s'", "AddIp", ip.c_str(), interface.c_str());
  // Held to the end: the present addresses, the next free label and the files are read first and
  // relied on later.
  axo_thread::SafeSection turn(Turn());
  const auto present = Addresses();
  if (Has(present, ip)) {
    AXO_LOG(logger, EXTINFO, "Address '%s' is already binded. Will do nothing", ip.c_str());
    return;
  }
  if (link::IsGateway(ip)) throw axo_err::Error("ipbind", "gateway", ip);  // nobody could reach the server any more
  const std::string device = interface.empty() ? link::Main() : interface;
  if (IsGuest()) throw axo_err::Error("ipbind", "bind_address", ip).add_param("iface", device).set_report();

  const auto config = ConfigOf(device);
  const int family = axo_net::Ip(ip).Family();
  // A further address stands alone, with the full prefix. Only the first of its family on a device
  // gets the prefix of its network, below.
  Place place{device, family == AF_INET ? 32 : 128};
  std::string gateway;
  // An interface that got its address elsewhere isn't empty, though its file may say nothing.
  const bool first = config->IsEmpty(device, family) && !link::HasAddress(device, family);
  if (first) {
    std::string mask;
    axo_ipdb::NetworkInfo(ip, mask, gateway);
    if (mask.empty() || gateway.empty()) tvo_api::NotConfigured("ipbind_first_ip", "ipdb_set_gateway", "elid=" + ip);
    place.prefix = ToPrefix(mask);
    // The server has one way out for each family.
    const auto same = [family](const std::string& other) { return axo_net::Ip(other).Family() == family; };
    // If eth0 already has an IPv4 address and this one goes to an empty eth1, eth1 gets its
    // network's prefix but no default route.
    if (std::any_of(present.begin(), present.end(), same)) gateway.clear();
  } else if (family == AF_INET) {
    // The place may become a label such as "eth0:1", or stay the device, as with networkd. IPv6
    // addresses go to the device itself.
    place.interface = config->PlaceForNext(device);
  }

  new AssignIPJob(ip, place);
  if (!link::Works(ip))
    throw axo_err::Error("ipbind", "bind_noresult", ip).add_param("iface", place.interface).set_report();
  // The route follows the address, since the kernel takes a gateway only if it can be reached
  // through a network it already knows.
  if (!gateway.empty()) new AddGatewayJob(gateway);
  AddToEtcHosts(ip);
  first ? config->AddFirst(device, ip, place.prefix, gateway) : config->Add(place.interface, ip);
}

// An address that isn't bound counts as Dropped, and the files aren't looked at. The interface
// argument is only logged: the place comes from the live state.
int DropIp(const std::string& ip, const std::string& interface) {
  AXO_LOG(logger, TRACE, "%s ip = '%s' interface = '%s'", "DropIp", ip.c_str(), interface.c_str());
  axo_thread::SafeSection turn(Turn());
  if (!Has(Addresses(), ip)) return Dropped;
  const auto place = link::Find(ip);
  if (!place || IsGuest()) return Kept;
  // The configuration is chosen by device but asked by label, because some kinds keep a separate
  // entry for each label.
  const auto config = ConfigOf(link::Device(place->interface));
  if (!config->IsFurther(place->interface, ip)) return Kept;
  new UnassignIPJob(ip, *place);
  RemoveFromEtcHosts(ip);
  config->Drop(place->interface, ip);
  return Dropped;
}

}  // namespace ip_bind
