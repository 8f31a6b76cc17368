#include <conf/config.h>
#include <libaxo/axonet.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>

#include "config.h"
#include "link.h"

namespace debian_net {
namespace {

constexpr char File[] = "/etc/network/interfaces";

/// Interfaces that come up with the server.
struct Auto : LineDataSet {
  Auto() : LineDataSet("auto") {}
  dd::Field name{this, "name"};
};

/// Further IPv6 addresses of a stanza, each added by a command.
struct IfaceNet6Alias : ConfDataSet {
  IfaceNet6Alias(ConfDataSet* parent, const dd::Field& interface) : ConfDataSet(parent), interface_(interface) {}
  dd::Field ip{this, "ip"};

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
  std::string NewRecordTemplate() const override {
    return "\tup ip addr add __ip__/128 dev " + interface_.Str() + "\n";
  }

 private:
  const dd::Field& interface_;
};

struct Iface : HeadDataSet {
  dd::Field name{this, "name"}, type{this, "type"}, address{this, "address"}, netmask{this, "netmask"},
      gateway{this, "gateway"};
  IfaceNet6Alias aliases{this, name};

  static std::string Key(const std::string& interface, int family) {
    return interface + (family == AF_INET ? " inet" : " inet6");
  }
  bool Create(const std::string& key) override {
    if (Find(key)) return false;
    New();
    name.Set(str::CGetWord(key, ' '));
    type.Set(str::CRGetWord(key, ' '));
    return true;
  }

 protected:
  bool Parse(Cf& cf) const override {
    if (cf.token() != "iface" || !cf.NextInLine()) return false;
    cf.CacheField(name);
    if (cf.NextInLine()) cf.CacheField(type);
    cf.SkipLine();
    while (cf.Next()) {
      const std::string& word = cf.token();
      if (word == "auto" || word == "iface" || word == "mapping" || str::StartsWith(word, "source") ||
          str::StartsWith(word, "allow-")) {
        cf.BackToken();
        break;
      }
      if (!cf.ParseSlaves() && !cf.CacheLine()) cf.SkipLine();
    }
    return true;
  }
  std::string NewRecordTemplate() const override { return "iface __name__ __type__ static\n"; }
  std::string KeyVal(const RecordPtr& record) const override { return record.Get(0) + " " + record.Get(1); }
};

struct Conf : AxoCachedConfig<Conf> {
  Conf() : AxoCachedConfig({.new_file = axo_file::Attrs(0644)}) { Add<Auto>(), Add<Iface>(); }
};

class DebianIpController : public ippool::NetConfig {
 public:
  bool IsEmpty(const std::string& interface, int family) override {
    return !Conf::Get<Iface>(File, false)->Find(Iface::Key(interface, family));
  }

  bool IsFurther(const std::string& interface, const std::string& ip) override {
    const int family = axo_net::Ip(ip).Family();
    const auto stanza = Conf::Get<Iface>(File, false);
    if (!stanza->Find(Iface::Key(interface, family))) return false;
    if (family == AF_INET6) return stanza->aliases.Find(ip);
    return interface.find(':') != std::string::npos && str::CGetWord(stanza->address.Str(), '/') == ip;
  }

  std::string PlaceForNext(const std::string& interface) override { return ippool::link::NextLabel(interface); }

  void AddFirst(const std::string& interface, const std::string& ip, int prefix, const std::string& gateway) override {
    const auto autos = Conf::Get<Auto>(File, false);
    if (autos->Create(interface)) autos->Post();
    const int family = axo_net::Ip(ip).Family();
    const auto stanza = Conf::Get<Iface>(File, false);
    stanza->Create(Iface::Key(interface, family));
    stanza->address.Set(ip);
    stanza->netmask.Set(family == AF_INET ? axo_net::Ip("255.255.255.255").SetMask(prefix).Str() : str::Str(prefix));
    if (!gateway.empty()) stanza->gateway.Set(gateway);
    stanza->Post();
  }

  void Add(const std::string& interface, const std::string& ip) override {
    const int family = axo_net::Ip(ip).Family();
    const auto stanza = Conf::Get<Iface>(File, false);
    if (family == AF_INET || !stanza->Find(Iface::Key(interface, family)))
      return AddFirst(interface, ip, family == AF_INET ? 32 : 128, "");
    if (stanza->aliases.Create(ip)) stanza->aliases.Post();
  }

  // A label's stanza holds one address.
  void Drop(const std::string& interface, const std::string& ip) override {
    const int family = axo_net::Ip(ip).Family();
    const auto stanza = Conf::Get<Iface>(File, false);
    if (!stanza->Find(Iface::Key(interface, family))) return;
    if (family == AF_INET6) {
      if (stanza->aliases.Find(ip)) stanza->aliases.Delete();
      return;
    }
    stanza->Delete();
    const auto autos = Conf::Get<Auto>(File, false);
    if (!stanza->Find(Iface::Key(interface, AF_INET6)) && autos->Find(interface)) autos->Delete();
  }
};

}  // namespace
}  // namespace debian_net

std::unique_ptr<ippool::NetConfig> ippool::MakeDebianConfig() {
  return std::make_unique<debian_net::DebianIpController>();
}
