#include <libaxo/axofile.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libpsl.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/cert_accept.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/public_dns.h>

#include <algorithm>
#include <future>

namespace tvo_api {
namespace {

using tvopriv_helpers::logger;

constexpr char PublicResolvers[] = "PublicResolvers";
constexpr char PublicAddresses[] = "PublicAddresses";  // "10.0.0.5=203.0.113.5 10.0.0.6=203.0.113.6"

TVO_MODULE(common_network, "") {
  axo_cf::AddParam(PublicResolvers,
                   "8.8.8.8 8.8.4.4 1.1.1.1 1.0.0.1 9.9.9.9 2001:4860:4860::8888 2606:4700:4700::1111");
  axo_cf::AddParam(PublicAddresses, "");
}

StringVector Pieces(const std::string& text, const std::string& delimiter) {
  return str::Split<StringVector>(text, delimiter);
}

struct Reply {
  std::string records;
  bool answered;
  bool refused;  // at once: nobody listens there
};

Reply Ask(const StringVector& argv) {
  axo_proc::Execute dig(argv, axo_proc::Execute::OutAndErr);
  auto lines = Pieces(dig.Str(), "\n");
  constexpr int some_unanswered = 9;
  const int status = dig.Result();
  if (status != 0 && status != some_unanswered) return {"", false, false};
  // Any other reason can be a customer's doing: he fills the server's line, or takes all ports for questions.
  const bool refused = std::ranges::all_of(lines, [](const std::string& line) {
    return line.find("connection refused") != line.npos || line.find("network unreachable") != line.npos ||
           line == ";; no servers could be reached";
  });
  std::erase_if(lines, [](const std::string& line) { return line.starts_with(';'); });
  const std::string records = str::Join(lines, "\n");
  AXO_DEBUG(logger, "dig result '%s'", records.c_str());
  return {records, status == 0, status != 0 && refused};
}

StringVector DigCommand(StringVector argv, const std::string& servers, const std::vector<DnsQuestion>& questions) {
  for (const auto& server : Pieces(servers, " ")) argv.push_back("@" + server);
  // Without -q and -t, a name that begins with "-", "+" or "@" would be an option.
  for (const auto& question : questions) argv.insert(argv.end(), {"-q", question.name, "-t", question.type});
  return argv;
}

}  // namespace

std::string Dig(const std::string& name, const std::string& type, const std::string& servers) {
  AXO_DEBUG(logger, "start diggin '%s', for '%s' records", name.c_str(), type.c_str());
  return Ask(DigCommand({"dig", "+noall", "+answer"}, servers, {{name, type}})).records;
}

PublicDns::PublicDns() : servers_(axo_cf::GetParam(PublicResolvers)) {}

std::optional<std::string> PublicDns::Find(const DnsQuestion& question) {
  // A resolver takes some seconds to see that a domain's name servers are dead.
  const auto ask = [&question](const std::string& servers) {
    return Ask(DigCommand({"timeout", "11", "dig", "+noall", "+answer", "+authority", "+time=5", "+tries=1"}, servers,
                          {question}));
  };
  auto theirs = ask(servers_);
  // Who knows that there is no such record names the zone.
  if (!theirs.records.empty()) return theirs.records;
  if (theirs.answered) {
    // One may fail for a moment, or be asked too much. So a domain is dead only when most of them say so.
    std::vector<std::future<Reply>> replies;
    for (const auto& server : Pieces(servers_, " ")) replies.push_back(std::async(std::launch::async, ask, server));
    size_t reached = 0, agree = 0;  // without IPv6, or IPv4, some are out of reach
    for (auto& coming : replies) {
      const Reply reply = coming.get();
      if (!reply.records.empty()) return reply.records;
      reached += !reply.refused;
      agree += reply.answered;
    }
    theirs.answered = 2 * agree >= reached;
  }
  const auto own = Ask(
      DigCommand({"timeout", "5", "dig", "+noall", "+answer", "+authority", "+time=2", "+tries=1"}, "", {question}));
  if (own.records.empty() && !theirs.answered && !theirs.refused) return std::nullopt;
  if (!theirs.answered) servers_.clear();
  return own.records;
}

std::string PublicDns::Dig(const std::vector<DnsQuestion>& questions) const {
  if (questions.empty()) return {};
  return Ask(DigCommand({"timeout", "5", "dig", "+noall", "+answer", "+time=1", "+tries=1"}, servers_, questions))
      .records;
}

std::string GetNsForDomain(const std::string& domain) {
  std::string names;
  for (auto& record : Pieces(Dig(domain, "NS", axo_cf::GetParam(PublicResolvers)), "\n")) {
    if (!record.ends_with('.')) record += '.';
    AXO_DEBUG(logger, "tmp str '%s'", record.c_str());
    str::inpl::Append(names, str::RGetWord(record), ", ");
  }
  return names;
}

std::set<long> PanelPorts() {
  std::set<long> ports;
  for (auto& line : Pieces(axo_file::ReadE("etc/webgated.conf"), "\n"))
    if (str::GetWord(line) == "port") ports.insert(str::Int(line));
  return ports.empty() ? std::set<long>{1500} : ports;
}

std::string PanelCertificate() {
  // An administrator's own may lack the last line's end.
  const std::string crt = str::Trim(axo_file::ReadE("etc/manager.crt")),
                    key = str::Trim(axo_file::ReadE("etc/manager.key"));
  // It may also have come with another key, or its key may follow a moment later.
  return sslcert::KeyFits(crt, key) == true && sslcert::ServersAccept(crt) ? crt + "\n" + key + "\n" : "";
}

StringVector GetServersNames() {
  const std::string servers = axo_cf::GetParam("NameServers") + ' ' + axo_cf::GetParam("MailServers");
  auto names = str::Split<StringVector>(str::Lower(axo_net::GetHostName() + ' ' + servers), " ");
  for (std::string& name : names)
    if (name.ends_with('.')) name.pop_back();
  return names;
}

bool IsPublicSuffix(const std::string& name) {
  const std::string domain = name.starts_with("*.") ? name.substr(2) : name;
  // A network wider than /24, or /48 of IPv6, is a provider's.
  const auto dots = std::ranges::count(domain, '.');
  if ((domain.ends_with(".in-addr.arpa") && dots < 4) || (domain.ends_with(".ip6.arpa") && dots < 13)) return true;
  // Unlisted names of one word are of a network of its own.
  const int lists = PSL_TYPE_ICANN | PSL_TYPE_PRIVATE | PSL_TYPE_NO_STAR_RULE;
  return psl_is_public_suffix2(psl_builtin(), domain.c_str(), lists);
}

void GetIpAddrList(StringList& list) {
  for (const auto& name : InternalCall("ipaddrlist", "out=xml").GetNodes("/doc/elem/name")) list.push_back(name.Str());
}

void GetIpAddrList(StringVector& list) {
  StringList addresses;
  GetIpAddrList(addresses);
  list.insert(list.end(), addresses.begin(), addresses.end());
}

bool IsPrivate(const std::string& ip) {
  const char* const networks[] = {"10.0.0.0/8", "100.64.0.0/10", "172.16.0.0/12", "192.168.0.0/16", "fc00::/7"};
  return std::ranges::any_of(
      networks, [address = axo_net::Ip(ip)](const char* network) { return axo_net::IpRange(network).Has(address); });
}

std::string PublicAddress(const std::string& address) {
  for (std::string pair : str::Words(axo_cf::GetParam(PublicAddresses)))
    if (str::GetWord(pair, '=') == address && test::Ip(pair)) return pair;
  return address;
}

void SetPublicAddress(const std::string& address, const std::string& public_address) {
  StringVector pairs = str::Words(axo_cf::GetParam(PublicAddresses));
  std::erase_if(pairs, [&](const std::string& pair) { return str::CGetWord(pair, '=') == address; });
  if (!public_address.empty() && public_address != address) pairs.push_back(address + '=' + public_address);
  const std::string text = str::Join(pairs, " ");
  if (text != axo_cf::GetParam(PublicAddresses)) axo_cf::SetParam(PublicAddresses, text);
}

}  // namespace tvo_api
