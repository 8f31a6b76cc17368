#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <net/if.h>
#include <sys/socket.h>
#include <tvoapi/misc_cf.h>

#include <algorithm>

#include "config.h"
#include "link.h"

namespace {

using misc_cf::INIFile;
using misc_cf::Section;

const std::string Runtime = "/run/systemd/network", Own = "/etc/systemd/network";

bool AppliesTo(const std::string& path, const std::string& device, bool without_match) {
  const auto sections = INIFile::Get<Section>(path, false);
  if (!sections->Find("Match")) return without_match;
  return sections->lines.Find("Name") && sections->lines.value.Str() == device;
}

/// The file that rules a device; empty when there is none. A file of the administrator goes before others of its name.
std::string FileOf(const std::string& device) {
  // Files choose their devices by patterns, hardware addresses, drivers and more: only networkd knows which one won.
  auto state = str::Split<StringMap>(
      axo_file::ReadE("/run/systemd/netif/links/" + str::Str(long{if_nametoindex(device.c_str())})), "\n");
  const bool seen = !state.empty();
  if (const std::string used = state["NETWORK_FILE"]; !used.empty())
    for (const auto& path : {axo_file::ConcatPath(Own, axo_file::Name(used)), used})
      if (axo_file::Exists(path)) return path;

  // One that networkd has not read yet: the first by name.
  StringMap files;
  for (const auto& folder : {Runtime, Own})
    for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
      if (dir.HasExt(".network")) files[dir.name()] = dir.FullName();
  for (const auto& [name, path] : files)
    if (axo_file::Info(path, axo_file::IgnoreMissed).IsFile() && AppliesTo(path, device, !seen)) return path;
  return "";
}

/// Where the panel's own lines for a device stand whose file isn't the administrator's. netplan writes that anew at
/// each start, as for the new addresses of a machine that was made from a snapshot, and a copy would hide it for good.
std::string Addition(const std::string& used) {
  return axo_file::ConcatPath(Own, axo_file::Name(used) + ".d/panvera.conf");
}

/// The device's file where it may be changed. What packages bring and what others keep below /run is copied.
std::string Editable(const std::string& device) {
  const std::string used = FileOf(device);
  if (used.starts_with(Own + "/")) return used;
  if (!used.empty()) {
    const std::string copy = axo_file::ConcatPath(Own, axo_file::Name(used));
    const auto attrs = axo_file::Info(used).GetAttrs();
    new axo_job::CreateFile(copy, axo_file::Read(used), &attrs);
    return copy;
  }
  std::string path = axo_file::ConcatPath(Own, device + ".network");
  if (axo_file::Exists(path)) path = axo_file::ConcatPath(Own, device + "-panel.network");  // that is another device's
  const axo_file::Attrs readable(0644);                                                     // networkd isn't root
  new axo_job::CreateFile(path, "[Match]\nName=" + device + "\n\n[Network]\n", &readable);
  return path;
}

/// The values of a key in all sections of a name.
StringVector Values(const std::string& path, const std::string& section, const std::string& key) {
  StringVector values;
  if (path.empty()) return values;
  const auto sections = INIFile::Get<Section>(path, false);
  auto& lines = sections->lines;
  for (sections->First(); !sections->Eof(); sections->Next())
    if (sections->name.Str() == section)
      for (lines.First(); !lines.Eof(); lines.Next())
        if (lines.name.Str() == key) values.push_back(lines.value.Str());
  return values;
}

/// The addresses that a file gives in its main section, and then those that the panel adds to it.
StringVector Listed(const std::string& path) {
  StringVector listed = Values(path, "Network", "Address");
  if (const std::string addition = Addition(path); !path.empty() && axo_file::Exists(addition))
    for (const auto& value : Values(addition, "Network", "Address")) listed.push_back(value);
  return listed;
}

std::string IpOf(const std::string& value) {
  std::string ip = str::CGetWord(value, '/');
  test::Ip(ip);
  return ip;
}

/// Whether the device gets an address of this family by other means than the listed ones.
bool HasAnother(const std::string& device, const std::string& path, int family, const StringVector& listed) {
  StringSet others = ippool::link::Addresses(device, family);
  for (const auto& value : listed) others.erase(IpOf(value));
  if (others.empty()) return false;
  // An address that somebody has added by hand is gone after the next start.
  const StringVector dhcp = Values(path, "Network", "DHCP");
  return family == AF_INET6 || (!dhcp.empty() && dhcp.back() != "no" && dhcp.back() != "ipv6") ||
         !Values(path, "Address", "Address").empty() || axo_file::Exists(path + ".d");
}

class NetworkdIpController : public ippool::NetConfig {
 public:
  bool IsEmpty(const std::string& interface, int) override { return Listed(FileOf(interface)).empty(); }

  bool IsFurther(const std::string& interface, const std::string& ip) override {
    const std::string device = ippool::link::Device(interface), path = FileOf(device);
    const StringVector listed = Listed(path);
    const auto entry = std::ranges::find(listed, ip, IpOf);
    if (entry == listed.end()) return false;
    const int family = axo_net::Ip(ip).Family();
    // The first of each family is the way out. Some clouds give a server only single addresses.
    const auto same = [&](const std::string& value) {
      return (value.find(':') == std::string::npos) == (family == AF_INET);
    };
    if (std::any_of(listed.begin(), entry, same)) return true;
    return entry->ends_with(family == AF_INET ? "/32" : "/128") && HasAnother(device, path, family, listed);
  }

  std::string PlaceForNext(const std::string& interface) override { return interface; }

  void AddFirst(const std::string& interface, const std::string& ip, int prefix, const std::string& gateway) override {
    Put(interface, "Address", ip + "/" + str::Str(prefix));
    if (!gateway.empty()) Put(interface, "Gateway", gateway);
  }

  void Add(const std::string& interface, const std::string& ip) override {
    AddFirst(interface, ip, axo_net::Ip(ip).Family() == AF_INET ? 32 : 128, "");
  }

  void Drop(const std::string& interface, const std::string& ip) override {
    const std::string device = ippool::link::Device(interface), addition = Addition(FileOf(device));
    const bool added =
        axo_file::Exists(addition) && std::ranges::count(Values(addition, "Network", "Address"), ip, IpOf) > 0;
    const auto sections = INIFile::Get<Section>(added ? addition : Editable(device), false);
    auto& lines = sections->lines;
    for (sections->First(); !sections->Eof(); sections->Next()) {
      if (sections->name.Str() != "Network") continue;
      for (lines.First(); !lines.Eof(); lines.Next())
        if (lines.name.Str() == "Address" && IpOf(lines.value.Str()) == ip) lines.Delete();
    }
  }

 private:
  static std::string PlaceForNew(const std::string& device) {
    const std::string used = FileOf(device), addition = Addition(used);
    if (used.empty() || used.starts_with(Own + "/")) return Editable(device);
    const axo_file::Attrs open(0755), readable(0644);  // networkd isn't root
    if (const auto folder = axo_file::SplitPath(addition).first; !axo_file::Exists(folder))
      new axo_job::CreateDir(folder, &open);
    if (!axo_file::Exists(addition)) new axo_job::CreateFile(addition, "[Network]\n", &readable);
    return addition;
  }

  static void Put(const std::string& interface, const std::string& name, const std::string& value) {
    const auto sections = INIFile::Get<Section>(PlaceForNew(interface), false);
    auto& lines = sections->Get("Network").lines;
    for (lines.First(); !lines.Eof(); lines.Next())
      if (lines.name.Str() == name && lines.value.Str() == value) return;
    lines.AppendRecord(name);
    lines.value.Set(value);
    lines.Post();
  }
};

}  // namespace

bool ippool::HasNetworkdFile(const std::string& device) {
  return !FileOf(device).empty();
}

std::unique_ptr<ippool::NetConfig> ippool::MakeNetworkdConfig() {
  return std::make_unique<NetworkdIpController>();
}
