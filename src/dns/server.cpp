#include <dns/dns.h>
#include <dns/server.h>
#include <dns/statements.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <sys/stat.h>
#include <tvoapi/misc_cf.h>
#include <tvoapi/stdconfig.h>

#include <ctime>

namespace tvo_dns {
namespace {

constexpr int Patience = 120;  // seconds
constexpr char TransfersHead[] =
    "# Who may fetch zones, and who is told of their changes. The panel writes this file.\n";

/// Whether a program has succeeded, and what it said.
std::pair<bool, std::string> Run(StringVector argv) {
  const std::string name = argv[0];
  if (const std::string path = axo_file::GetFullPath(name); !path.empty()) argv[0] = path;
  axo_proc::Execute program(argv, axo_proc::Execute::OutAndErr);
  const std::string said = str::Trim(program.SetUser(AccountOf(name)).SetTimeout(Patience).Str());
  if (program.Result() == 0) return {true, said};
  return {false, said.empty() ? name + " failed" : said};
}

/// Some file systems count in whole seconds: this is later than whatever happened until now there too.
void MakeNewest(const std::string& path) {
  const timespec next{.tv_sec = time(nullptr) + 1, .tv_nsec = 0};
  const timespec times[] = {next, next};
  utimensat(AT_FDCWD, path.c_str(), times, 0);
}

/// What a program that failed has said; empty when it succeeded.
std::string Complaint(const StringVector& argv) {
  const auto [good, said] = Run(argv);
  return good ? "" : said;
}

StringVector SingleAddresses(StringVector peers) {
  std::erase_if(peers, [](const std::string& peer) { return peer.find('/') != std::string::npos; });
  return peers;
}

struct Bind : Server {
  Bind() : Server("named", "bind", "/etc/bind/", "named.conf.local", "panvera-transfers.conf", "/var/cache/bind") {}

  std::string CheckConfig() const override { return Complaint({"named-checkconf"}); }
  StringVector ListenAddresses() const override { return ReadListenOn("/etc/bind/named.conf.options"); }

  std::string TransfersText(const StringVector& peers) const override {
    std::string text = TransfersHead + ("allow-transfer { " + (peers.empty() ? "none;" : AddressList(peers)) + " };\n");
    if (const auto told = SingleAddresses(peers); !told.empty()) text += "also-notify { " + AddressList(told) + " };\n";
    return text;
  }

  void Reconfigure() const override { Order({"rndc", "reconfig"}); }
  void Announce(const ZoneId&) const override {}  // it does so by itself
  // BIND reads a file again only when that is newer than what it has read last.
  void Reload(const ZoneId& zone) const override {
    for (const auto& path : {zone.MasterFile(), zone.SignedFile()}) MakeNewest(path);
    Order({"rndc", "reload", zone.name, "IN", zone.view});
  }
  bool HasRead(const ZoneId& zone, const std::string& serial) const override {
    const std::string said = Run({"rndc", "zonestatus", zone.name, "IN", zone.view}).second;
    return said.find("\nserial: " + serial + '\n') != said.npos;
  }
  void Fetch(const ZoneId& zone) const override { Order({"rndc", "retransfer", zone.name, "IN", zone.view}); }
  void ReadTransfers() const override { Reconfigure(); }
};

struct PowerDns : Server {
  PowerDns()
      : Server("pdns", "pdns", "/etc/powerdns/", "named.conf", "pdns.d/panvera-transfers.conf",
               "/var/lib/powerdns/zones.slave.d") {}

  // The checker is BIND's, and objects to words that PowerDNS understands. Only of doubles it is a judge.
  std::string CheckConfig() const override {
    const std::string said = Complaint({"named-checkconf", statements});
    return said.find("already exists") == std::string::npos ? "" : said;
  }

  StringVector ListenAddresses() const override {
    const auto option = misc_cf::CfgFile::Get<misc_cf::Option>("/etc/powerdns/pdns.conf", true);
    return option->Find("local-address") ? str::Listed(option->value.Str()) : StringVector();
  }

  std::string TransfersText(const StringVector& peers) const override {
    return TransfersHead + ("allow-axfr-ips=" + str::Join(peers, ",")) +
           "\nalso-notify=" + str::Join(SingleAddresses(peers), ",") + '\n';
  }

  void Reconfigure() const override {
    Order({"pdns_control", "rediscover"});
    Order({"pdns_control", "purge"});  // or it goes on giving the answers that it gave before
  }
  // To slaves whose addresses are known. Those that it has to look up hear of the next change, within a minute: by the
  // order "notify" it would take no other one meanwhile, and where their names lead nowhere that takes minutes.
  void Announce(const ZoneId& zone) const override {
    const auto option = misc_cf::CfgFile::Get<misc_cf::Option>(transfers, true);
    if (!option->Find("also-notify")) return;
    for (const auto& slave : str::Listed(option->value.Str())) Order({"pdns_control", "notify-host", zone.name, slave});
  }
  // It remembers a zone's keys, and that there are none, for half a minute, whatever it reads again.
  void Reload(const ZoneId& zone) const override {
    Order({"pdns_control", "purge", zone.name});
    Order({"pdns_control", "bind-reload-now", zone.name});
    Announce(zone);
  }
  bool HasRead(const ZoneId&, const std::string&) const override { return true; }  // the order to reload waits for it
  void Fetch(const ZoneId& zone) const override { Order({"pdns_control", "retrieve", zone.name}); }

  // It reads its settings only when it starts.
  void ReadTransfers() const override {
    const bool systemd = axo_file::Exists("/run/systemd/system");
    Order(systemd ? StringVector{"systemctl", "try-restart", "pdns"} : StringVector{"pdns_control", "cycle"});
  }
};

/// Zones of two views can have one name.
std::string PathOf(const ZoneId& zone, const std::string& below) {
  const std::string view = zone.view == DefaultViewName ? "" : "/@" + FileName(zone.view);
  return zone.server->zones + view + below + '/' + FileName(zone.name);
}

}  // namespace

std::string AccountOf(const std::string& tool) {
  return axo_file::Name(tool) == "pdnsutil" ? "pdns" : "";
}

std::string Order(StringVector argv) {
  const auto [good, said] = Run(std::move(argv));
  if (!good) throw Fail("server", said);
  return said;
}

Server::Server(const char* kind, const char* group, const std::string& folder, const char* statements,
               const char* transfers, const char* slaves)
    : kind(kind),
      group(group),
      statements(folder + statements),
      transfers(folder + transfers),
      zones(folder + "zones"),
      slaves(slaves) {}

axo_file::Attrs Server::FileAttrs() const {
  return axo_file::Attrs(0640, 0, axo_user::GroupGid(group));
}

axo_file::Attrs Server::FolderAttrs() const {
  return axo_file::Attrs(0750, 0, axo_user::GroupGid(group));
}

const Server& FindServer(const std::string& kind) {
  static const Bind bind;
  static const PowerDns power_dns;
  if (kind == "named") return bind;
  if (kind == "pdns") return power_dns;
  throw Fail("no_server", kind);
}

const Server& CurrentServer() {
  return FindServer(axo_cf::GetParam("DNS"));
}

std::string ZoneId::MasterFile() const {
  return PathOf(*this, "");
}

std::string ZoneId::WaitingFile() const {
  return PathOf(*this, "/.waiting");
}

std::string ZoneId::SignedFile() const {
  return PathOf(*this, "/signed");
}

std::string ZoneId::KeyFolder() const {
  return PathOf(*this, "/keys");
}

std::string ZoneId::SlaveFile() const {
  return server->slaves + '/' + FileName(view == DefaultViewName ? name : name + '@' + view);
}

std::string ZoneName(const std::string& name) {
  std::string normal = name;
  if (!test::SubDomain(normal) || normal == "@") throw Fail("zone_name", name);
  return DropLastDot(normal);
}

std::string FileName(const std::string& zone) {
  return str::Replace(zone, "/", "%2F");
}

}  // namespace tvo_dns
