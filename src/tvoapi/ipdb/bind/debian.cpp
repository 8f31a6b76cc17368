#include <conf/config.h>
#include <glob.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <net/if.h>
#include <sys/socket.h>

#include <algorithm>

#include "../pool.h"
#include "config.h"
#include "link.h"

namespace debian_net {
namespace {

constexpr char File[] = "/etc/network/interfaces";

/// Interfaces that come up with the server.
struct Auto : LineDataSet {
  Auto() : LineDataSet("auto") {}
  dd::ArrayField names{this, "name", ' '};
};

/// Further IPv6 addresses of a stanza, each added by a command.
struct IfaceNet6Alias : ConfDataSet {
  explicit IfaceNet6Alias(ConfDataSet* parent) : ConfDataSet(parent) {}
  dd::Field ip{this, "ip"};
  std::string device;  // for new lines

 protected:
  // "up ip addr add ADDRESS/128 dev eth0", and as older tools are called: "up ifconfig eth0 inet6 add ADDRESS/128".
  bool Parse(Cf& cf) const override {
    if (cf.token() != "up") return false;
    bool add = false;
    while (cf.NextInLine()) {
      const auto slash = cf.token().find('/');
      if (add && slash != std::string::npos && cf.token().find(':') < slash) {
        cf.CacheField(ip, 0, slash);
        cf.SkipLine();
        return true;
      }
      add = cf.token() == "add";
    }
    return false;
  }
  std::string NewRecordTemplate() const override { return "\tup ip addr add __ip__/128 dev " + device + "\n"; }
};

struct Iface : HeadDataSet {
  dd::Field name{this, "name"}, type{this, "type"}, method{this, "method"}, address{this, "address"},
      netmask{this, "netmask"}, gateway{this, "gateway"};
  IfaceNet6Alias aliases{this};

  static std::string Key(const std::string& interface, int family) {
    return interface + (family == AF_INET ? " inet" : " inet6");
  }
  bool Create(const std::string& key) override {
    if (Find(key)) return false;
    Begin(key);
    return true;
  }
  /// A new stanza, also beside others of that key.
  void Begin(const std::string& key) {
    New();
    name.Set(str::CGetWord(key, ' '));
    type.Set(str::CRGetWord(key, ' '));
    method.Set("static");
  }

 protected:
  bool Parse(Cf& cf) const override {
    if (cf.token() != "iface" || !cf.NextInLine()) return false;
    cf.CacheField(name);
    if (cf.NextInLine()) cf.CacheField(type);
    if (cf.NextInLine()) cf.CacheField(method);
    cf.SkipLine();
    while (cf.Next()) {
      const std::string& word = cf.token();
      if (word == "auto" || word == "iface" || word == "mapping" || word == "rename" ||
          str::StartsWith(word, "source") || str::StartsWith(word, "allow-")) {
        cf.BackToken();
        break;
      }
      if (!cf.ParseSlaves() && !cf.CacheLine()) cf.SkipLine();
    }
    return true;
  }
  std::string NewRecordTemplate() const override { return "iface __name__ __type__ __method__\n"; }
  std::string KeyVal(const RecordPtr& record) const override { return record.Get(0) + " " + record.Get(1); }
};

struct Conf : AxoCachedConfig<Conf> {
  Conf() : AxoCachedConfig({.new_file = axo_file::Attrs(0644)}) { Add<Auto>(), Add<Iface>(); }
};

StringVector Lines(const std::string& text) {
  return str::Split<StringVector>(text, "\n");
}

StringVector Glob(const std::string& pattern) {
  glob_t found{};
  const std::unique_ptr<glob_t, void (*)(glob_t*)> owner(&found, globfree);
  if (glob(pattern.c_str(), 0, nullptr, &found) != 0) return {};
  return {found.gl_pathv, found.gl_pathv + found.gl_pathc};
}

/// The stanzas of the file and of all that it includes. Those are only read: their makers write them anew.
class Stanzas {
 public:
  Stanzas() { Read(File); }
  StringSet names, keys;

 private:
  void Read(const std::string& path) {
    if (!seen_.insert(axo_file::RealPath(path)).second) return;
    for (std::string line : Lines(axo_file::ReadE(path))) {
      const std::string word = str::GetWord(line), value = str::GetWord(line);
      if (word == "iface") {
        names.insert(value);
        keys.insert(value + " " + str::GetWord(line));
      } else if (word == "source" || word == "source-directory") {
        Include(value.starts_with('/') ? value : axo_file::ConcatPath(axo_file::SplitPath(path).first, value),
                word == "source-directory");
      }
    }
  }

  // Of a folder only files with plain names count: no "eth0.bak".
  void Include(const std::string& pattern, bool folder) {
    const auto plain = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-'; };
    for (const auto& path : Glob(folder ? pattern + "/*" : pattern))
      if (!folder || std::ranges::all_of(axo_file::Name(path), plain)) Read(path);
  }

  StringSet seen_;
};

/// What the stanzas of an interface are called: "auto eth0=uplink" and patterns give them another name.
std::string StanzaName(const std::string& interface) {
  for (std::string line : Lines(axo_file::ReadE("/run/network/ifstate")))
    if (str::GetWord(line, '=') == interface && !line.empty()) return line;
  return interface;
}

/// Whether the stanza does nothing but add single addresses.
bool OnlyAddsAddresses(const Iface& stanza) {
  return std::ranges::all_of(Lines(stanza.RawRead()), [](const std::string& line) {
    return line.empty() || line == "netmask 128" || line == "netmask 255.255.255.255" || line.starts_with("iface ") ||
           line.starts_with("address ") || line.starts_with("up ip addr add ");
  });
}

/// Leaves the cursor at the stanza that adds this address to the interface's own, and its aliases at the line, if any.
bool FindFurther(Iface& stanza, const std::string& interface, const std::string& ip) {
  const bool v4 = axo_net::Ip(ip).Family() == AF_INET;
  const std::string name = StanzaName(interface);
  for (stanza.First(); !stanza.Eof(); stanza.Next()) {
    if (stanza.name.Str() != name) continue;
    if (!v4 && stanza.aliases.Find(ip)) return true;
    if (str::CGetWord(stanza.address.Str(), '/') != ip) continue;
    if (!v4) return stanza.netmask.Str() == "128" && OnlyAddsAddresses(stanza);
    if (interface != ippool::link::Device(interface)) return true;
    StringSet others = ippool::link::Addresses(interface, AF_INET);
    others.erase(ip);
    return !others.empty() && stanza.netmask.Str() == "255.255.255.255" && OnlyAddsAddresses(stanza);
  }
  return false;
}

/// An interface that has a stanza comes up in the way that the administrator chose.
void StartIfNew(const std::string& name) {
  if (Stanzas().names.contains(name)) return;
  const auto autos = Conf::Get<Auto>(File, false);
  if (autos->Create(name)) autos->Post();
}

/// A name without a stanza would make the start of the network fail.
void DoNotStart(const std::string& name) {
  const auto autos = Conf::Get<Auto>(File, false);
  for (autos->First(); !autos->Eof(); autos->Next()) {
    if (!autos->names.Has(name)) continue;
    if (autos->names.Size() == 1) return autos->Delete();
    autos->names.Delete(name);
    return autos->Post();
  }
}

class DebianIpController : public ippool::NetConfig {
 public:
  bool IsEmpty(const std::string& interface, int family) override {
    return !Stanzas().keys.contains(Iface::Key(StanzaName(interface), family));
  }

  bool IsFurther(const std::string& interface, const std::string& ip) override {
    return FindFurther(*Conf::Get<Iface>(File, false), interface, ip);
  }

  std::string PlaceForNext(const std::string& interface) override {
    // The kernel takes no label that is longer than a name may be, and "enx001122334455" is that long already.
    const std::string label = ippool::link::NextLabel(interface, Stanzas().names);
    return label.size() < IFNAMSIZ ? label : interface;
  }

  void AddFirst(const std::string& interface, const std::string& ip, int prefix, const std::string& gateway) override {
    const std::string name = StanzaName(interface);
    StartIfNew(name);
    const int family = axo_net::Ip(ip).Family();
    const auto stanza = Conf::Get<Iface>(File, false);
    stanza->Create(Iface::Key(name, family));
    stanza->address.Set(ip);
    stanza->netmask.Set(ippool::GetStringMask(family, prefix));
    if (!gateway.empty()) stanza->gateway.Set(gateway);
    stanza->Post();
  }

  void Add(const std::string& interface, const std::string& ip) override {
    const std::string name = StanzaName(interface);
    StartIfNew(name);
    const auto stanza = Conf::Get<Iface>(File, false);
    if (axo_net::Ip(ip).Family() == AF_INET) {
      stanza->Begin(Iface::Key(name, AF_INET));
      stanza->address.Set(ip);
      stanza->netmask.Set("255.255.255.255");
      return stanza->Post();
    }
    // An interface may have several stanzas. A static one would switch off the addresses that it gets from routers.
    if (stanza->Create(Iface::Key(name, AF_INET6))) {
      stanza->method.Set("manual");
      stanza->Post();
    }
    stanza->aliases.device = interface;
    if (stanza->aliases.Create(ip)) stanza->aliases.Post();
  }

  void Drop(const std::string& interface, const std::string& ip) override {
    const auto stanza = Conf::Get<Iface>(File, false);
    if (!FindFurther(*stanza, interface, ip)) return;
    const std::string name = stanza->name.Str();
    if (axo_net::Ip(ip).Family() == AF_INET) {
      stanza->Delete();  // it holds only this address
      if (!Stanzas().names.contains(name)) DoNotStart(name);
      return;
    }
    if (stanza->aliases.Find(ip)) {
      stanza->aliases.Delete();
    } else {
      stanza->method.Set("manual");
      stanza->address.Erase();
      stanza->netmask.Erase();
      stanza->Post();
    }
    const bool idle = str::Trim(stanza->RawRead()) == "iface " + name + " inet6 manual";
    if (idle && Stanzas().keys.contains(Iface::Key(name, AF_INET))) stanza->Delete();
  }
};

}  // namespace
}  // namespace debian_net

std::unique_ptr<ippool::NetConfig> ippool::MakeDebianConfig() {
  return std::make_unique<debian_net::DebianIpController>();
}
