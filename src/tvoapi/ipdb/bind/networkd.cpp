#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>
#include <tvoapi/misc_cf.h>

#include <algorithm>

#include "config.h"

namespace {

using misc_cf::INIFile;
using misc_cf::Section;

const std::string Runtime = "/run/systemd/network", Own = "/etc/systemd/network";

bool AppliesTo(const std::string& path, const std::string& interface) {
  const auto sections = INIFile::Get<Section>(path, false);
  return !sections->Find("Match") || (sections->lines.Find("Name") && sections->lines.value.Str() == interface);
}

// The file that rules an interface: the first by name; one of the administrator goes before a runtime one of its name.
std::string FileOf(const std::string& interface) {
  StringMap files;
  for (const auto& folder : {Runtime, Own})
    for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();)
      if (dir.HasExt(".network") && AppliesTo(dir.FullName(), interface)) files[dir.name()] = dir.FullName();
  return files.empty() ? axo_file::ConcatPath(Own, interface + ".network") : files.begin()->second;
}

class NetworkdIpController : public ippool::NetConfig {
 public:
  bool IsEmpty(const std::string& interface, int) override {
    const std::string path = FileOf(interface);
    if (!axo_file::Exists(path)) return true;
    const auto sections = INIFile::Get<Section>(path, false);
    return !sections->Find("Network") || !sections->lines.Find("Address");
  }

  bool IsFurther(const std::string& interface, const std::string& ip) override {
    const std::string path = FileOf(interface);
    if (!axo_file::Exists(path)) return false;
    const auto sections = INIFile::Get<Section>(path, false);
    if (!sections->Find("Network")) return false;
    StringVector ips;
    auto& lines = sections->lines;
    for (lines.First(); !lines.Eof(); lines.Next())
      if (lines.name.Str() == "Address") ips.push_back(str::CGetWord(lines.value.Str(), '/'));
    // The first one is the interface's own, unless that comes from the network.
    const bool dhcp = lines.Find("DHCP") && lines.value.Str() != "no";
    return std::find(ips.begin(), ips.end(), ip) != ips.end() && (dhcp || ips.front() != ip);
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
    const std::string path = FileOf(interface);
    if (!axo_file::Exists(path)) return;
    const auto sections = INIFile::Get<Section>(Editable(path), false);
    if (!sections->Find("Network")) return;
    auto& lines = sections->lines;
    for (lines.First(); !lines.Eof();) {
      const bool gone = lines.name.Str() == "Address" && str::CGetWord(lines.value.Str(), '/') == ip;
      gone ? lines.Delete() : void(lines.Next());
    }
  }

 private:
  // What others keep below /run is copied before it is changed.
  static std::string Editable(const std::string& path) {
    if (!str::StartsWith(path, Runtime + "/")) return path;
    const std::string copy = axo_file::ConcatPath(Own, axo_file::Name(path));
    new axo_job::CopyFile(path, copy);
    return copy;
  }

  static void Put(const std::string& interface, const std::string& name, const std::string& value) {
    const std::string path = Editable(FileOf(interface));
    const bool fresh = !axo_file::Exists(path);
    const auto sections = INIFile::Get<Section>(path, true);
    if (fresh) sections->Get("Match").lines.Set("Name", interface);
    auto& lines = sections->Get("Network").lines;
    for (lines.First(); !lines.Eof(); lines.Next())
      if (lines.name.Str() == name && lines.value.Str() == value) return;
    lines.AppendRecord(name);
    lines.value.Set(value);
    lines.Post();
  }
};

}  // namespace

std::unique_ptr<ippool::NetConfig> ippool::MakeNetworkdConfig() {
  return std::make_unique<NetworkdIpController>();
}
