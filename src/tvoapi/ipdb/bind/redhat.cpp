// The interface files of the Red Hat family. A shell reads them.
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>
#include <tvoapi/misc_cf.h>

#include <algorithm>

#include "../pool.h"
#include "config.h"
#include "link.h"

namespace ippool {
namespace {

constexpr char Folder[] = "/etc/sysconfig/network-scripts", Secondaries[] = "IPV6ADDR_SECONDARIES";
const std::string Prefix = "ifcfg-";

std::string NoQuotes(const std::string& text) {
  const auto first = text.find_first_not_of("'\"");
  return first == std::string::npos ? "" : text.substr(first, text.find_last_not_of("'\"") - first + 1);
}

struct RedHatConfValue : misc_cf::DataSet {
  /// Empty when the key is missing.
  std::string Read(const std::string& key) { return Find(key) ? NoQuotes(value.Str()) : ""; }
  void AddValue(const std::string& key, const std::string& text) { Set(key, text); }
  void Remove(const std::string& key) {
    while (Find(key)) Delete();
  }

 protected:
  std::string NewRecordTemplate() const override { return "__name__=__value__\n"; }
};

struct RedHatIfConfig : AxoCachedConfig<RedHatIfConfig> {
  RedHatIfConfig()
      : AxoCachedConfig({.marks = "=", .quotes = "\"'", .keep_quotes = true, .new_file = axo_file::Attrs(0644)}) {
    Add<RedHatConfValue>();
  }
};

std::string FileOf(const std::string& interface) {
  return axo_file::ConcatPath(Folder, Prefix + interface);
}

Cursor<RedHatConfValue> Open(const std::string& interface, bool create = true) {
  return RedHatIfConfig::Get<RedHatConfValue>(FileOf(interface), create);
}

/// The interfaces and labels that have a file.
StringSet Interfaces() {
  StringSet names;
  for (axo_file::Dir dir(Folder); dir.Read();)
    if (dir.HasPrefix(Prefix)) names.insert(dir.name().substr(Prefix.size()));
  return names;
}

bool IsLabel(const std::string& interface) {
  return interface != link::Device(interface);
}

bool IsV4(const std::string& ip) {
  return axo_net::Ip(ip).Family() == AF_INET;
}

StringVector ReadSecondaries(RedHatConfValue& file) {
  return str::Split<StringVector>(file.Read(Secondaries), " ");
}

void WriteSecondaries(RedHatConfValue& file, const StringVector& entries) {
  file.AddValue(Secondaries, '"' + str::Join(entries, " ") + '"');
}

/// Each further IPv4 address has a label with a file of its own. IPv6 addresses are a list in the interface's file.
class CentosIpController : public NetConfig {
 public:
  bool IsEmpty(const std::string& interface, int family) override {
    const auto file = Open(interface);
    return family == AF_INET ? !file->Find("IPADDR") && !file->Find("IPADDR0") : !file->Find("IPV6ADDR");
  }

  bool IsFurther(const std::string& interface, const std::string& ip) override {
    if (IsV4(ip)) return IsFurtherIp4(interface, ip);
    return std::ranges::count(ReadSecondaries(*Open(interface)), ip + "/128") > 0;
  }

  std::string PlaceForNext(const std::string& interface) override { return link::NextLabel(interface, Interfaces()); }

  void AddFirst(const std::string& interface, const std::string& ip, int prefix, const std::string& gateway) override {
    const auto file = Open(interface);
    file->AddValue("DEVICE", interface);
    if (IsV4(ip)) {
      AddFirstIp4(*file, ip, prefix, gateway);
      file->AddValue("ONBOOT", "yes");
      return;
    }
    file->AddValue("IPV6_AUTOCONF", "no");
    file->AddValue("IPV6INIT", "yes");
    file->AddValue("IPV6ADDR", ip + "/" + str::Str(prefix));
    file->AddValue("IPV6_DEFROUTE", "yes");
    if (!gateway.empty()) file->AddValue("IPV6_DEFAULTGW", gateway);
  }

  void Add(const std::string& interface, const std::string& ip) override {
    if (IsV4(ip)) return AddIp4(interface, ip);
    const auto file = Open(interface, false);
    StringVector entries = ReadSecondaries(*file);
    const auto same = [&](const std::string& entry) { return str::CGetWord(entry, '/') == ip; };
    if (same(file->Read("IPV6ADDR")) || std::ranges::any_of(entries, same)) return AlreadyThere();
    entries.push_back(ip + "/128");
    WriteSecondaries(*file, entries);
  }

  void Drop(const std::string& interface, const std::string& ip) override {
    if (IsV4(ip)) return DropIp4(interface, ip);
    const auto file = Open(interface, false);
    StringVector entries = ReadSecondaries(*file);
    if (std::erase(entries, ip + "/128")) WriteSecondaries(*file, entries);
  }

 protected:
  static void AlreadyThere() { AXO_DEBUG(logger, "already found in config"); }

  virtual bool IsFurtherIp4(const std::string& interface, const std::string& ip) {
    return IsLabel(interface) && Open(interface)->Read("IPADDR") == ip;
  }

  virtual void AddFirstIp4(RedHatConfValue& file, const std::string& ip, int prefix, const std::string& gateway) {
    file.AddValue("IPADDR", ip);
    file.AddValue("NETMASK", GetStringMask(AF_INET, prefix));
    if (!gateway.empty()) file.AddValue("GATEWAY", gateway);
  }

  virtual void AddIp4(const std::string& label, const std::string& ip) {
    for (const auto& other : Interfaces())
      if (Open(other)->Read("IPADDR") == ip) return AlreadyThere();
    const axo_file::Attrs readable(0644);
    new axo_job::CreateFile(
        FileOf(label),
        "DEVICE=" + label + "\nIPADDR=" + ip + "\nNETMASK=255.255.255.255\nBOOTPROTO=static\nONBOOT=yes\n", &readable);
  }

  virtual void DropIp4(const std::string& label, const std::string& ip) {
    if (CentosIpController::IsFurtherIp4(label, ip)) new axo_job::RemoveFile(FileOf(label));
  }
};

/// Further IPv4 addresses are IPADDR1, IPADDR2 and so on, without a gap, in the interface's file.
class Centos7IpController : public CentosIpController {
 public:
  std::string PlaceForNext(const std::string& interface) override { return interface; }

 protected:
  bool IsFurtherIp4(const std::string& interface, const std::string& ip) override {
    return CentosIpController::IsFurtherIp4(interface, ip) || NumberOf(*Open(link::Device(interface)), ip) > 0;
  }

  void AddFirstIp4(RedHatConfValue& file, const std::string& ip, int prefix, const std::string& gateway) override {
    file.AddValue("IPADDR0", ip);
    file.AddValue("PREFIX0", str::Str(prefix));
    if (!gateway.empty()) file.AddValue("GATEWAY0", gateway);
  }

  void AddIp4(const std::string& interface, const std::string& ip) override {
    const auto file = Open(interface);
    if (NumberOf(*file, ip) >= 0) return AlreadyThere();
    long last = 0;
    for (file->First(); !file->Eof(); file->Next()) last = std::max(last, Number(*file));
    file->AddValue("IPADDR" + str::Str(last + 1), ip);
    file->AddValue("PREFIX" + str::Str(last + 1), "32");
  }

  void DropIp4(const std::string& interface, const std::string& ip) override {
    CentosIpController::DropIp4(interface, ip);
    const auto file = Open(link::Device(interface));
    long gap = NumberOf(*file, ip);
    if (gap <= 0) return;
    const char* const keys[] = {"IPADDR", "PREFIX", "NETMASK", "GATEWAY"};
    for (const char* key : keys) file->Remove(key + str::Str(gap));
    for (; file->Find("IPADDR" + str::Str(gap + 1)); ++gap)
      for (const char* key : keys) {
        if (!file->Find(key + str::Str(gap + 1))) continue;
        file->name.Set(key + str::Str(gap));
        file->Post();
      }
  }

 private:
  /// Of the current line; -1 when that is no address.
  static long Number(const RedHatConfValue& line) {
    const std::string key = line.name.Str();
    return key.starts_with("IPADDR") ? str::Int(key.substr(6)) : -1;
  }

  static long NumberOf(RedHatConfValue& file, const std::string& ip) {
    for (file.First(); !file.Eof(); file.Next())
      if (Number(file) >= 0 && NoQuotes(file.value.Str()) == ip) return Number(file);
    return -1;
  }
};

}  // namespace

std::unique_ptr<NetConfig> MakeRedHatConfig(bool numbered) {
  if (numbered) return std::make_unique<Centos7IpController>();
  return std::make_unique<CentosIpController>();
}

}  // namespace ippool
