// Addresses that Numarel gives out. The pool's own tables only remember what it has said.
#include "remote.h"

#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <sys/socket.h>
#include <tvoapi/ipdb/ipbind.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>

namespace ippool {
namespace {

// The first bounds the wait for each answer in Send. The second goes with both kinds of problem
// registered here.
constexpr int AnswerSeconds = 60, RetryMinutes = 60;

// Takes the text of Numarel's message as the value of a new error, under the object the caller
// names; type and object of the cause are dropped. It returns the error rather than throwing it,
// so callers write "throw Fail(...)".
axo_err::Error Fail(const std::string& object, const axo_err::Error& cause) {
  return axo_err::Error("ipdb", object, TextAt(cause.xml(), "//msg"));
}

// ---- The end of a request. The remembered rows need no undo: the database takes them back.

/// A release can't be taken back, for another server may get the address at once: so it waits for the commit.
struct RemoveIpOnCommit : axo_job::SafeJob {
  RemoveIpOnCommit(const std::string& address, bool external) : address(address), external(external) {}

  // By now the transaction is through and nothing can be refused any more. A failed release is
  // therefore caught and registered as a problem that carries the address, and the local row is
  // freed either way.
  void onCommit() override {
    AXO_DEBUG(logger, "Removing IP on Commit");
    try {
      // An external address wasn't given out by Numarel, so there is nothing to give back there.
      // The account is read at the commit, not when the job was made.
      if (!external) Numarel::Configured().Release(address);
    } catch (const axo_err::Error& e) {
      tvo_api::RegisterProblem("ipdb_freeip", address, tvo_api::ProblemError, RetryMinutes)
          .add_message("reason", "msg_error_" + e.type())
          .add_param("object", e.object())
          .add_param("value", e.value())
          .add_param("addr", address)
          .Post();
    }
    if (const auto row = GetCache()->Get<IpTable>(); row->Name.Lookup(address)) row->Free();
  }

  const std::string address;
  const bool external;
};

// Gives an address back when the request fails. A commit needs nothing from it, as Numarel already
// counts the address as ours.
struct DeallocateIPOnError : axo_job::SafeJob {
  explicit DeallocateIPOnError(const std::string& address) : address(address) {}

  void onRollback() override {
    AXO_DEBUG(logger, "DeallocateIPOnError::Rollback()");
    Numarel::Configured().Release(address);
  }

  const std::string address;
};

// A changed domain, unlike a release, can be undone. So SetDomain tells Numarel at once and leaves
// this job to put the former name back on a rollback.
struct RestoreDomainOnError : axo_job::SafeJob {
  RestoreDomainOnError(const std::string& address, const std::string& domain) : address(address), domain(domain) {}

  void onRollback() override {
    AXO_DEBUG(logger, "RestoreDomainOnError::Rollback()");
    Numarel::Configured().Ask("func=ip.edit&sok=ok&elid=?&domain=?", {address, domain});
  }

  const std::string address, domain;
};

// ---- Allocations that fail

tvo_api::RegisterProblem AllocationProblem(const std::string& wanted) {
  // Returned before it is posted, so that the callers can add their reasons first. The wanted
  // address is empty when any address would do.
  return {"ipdb_ipallocation", wanted, tvo_api::ProblemWarning, RetryMinutes};
}

// Posts before it throws, since the throw ends the request and with it the last chance to say why.
[[noreturn]] void FailAllocation(const std::string& wanted, const std::string& reason) {
  AllocationProblem(wanted).add_message("reason", reason).Post();
  throw axo_err::Error("ipdb", reason);
}

// A complaint about the value of "family" means that no address of that kind is left: the other
// overload reports it as such and doesn't return. Other refusals are passed on in Numarel's own
// terms, with their parameters.
[[noreturn]] void FailAllocation(const std::string& wanted, const axo_err::Error& refusal) {
  if (refusal.type() == "value" && refusal.object() == "family") FailAllocation(wanted, "remotenofree");
  auto problem = AllocationProblem(wanted);
  problem.add_message("reason", "remotealloc").add_message("msg", "msg_error_" + refusal.type());
  problem.add_param("addr", wanted);
  // A parameter of type "msg" names a message and has to be added as one; the others are plain
  // values.
  for (const auto& param : refusal.xml().GetNodes("//param")) {
    const std::string name = param.GetProp("name");
    param.GetProp("type") == "msg" ? problem.add_message(name, param.Str()) : problem.add_param(name, param.Str());
  }
  problem.Post();
  throw Fail("remotealloc", refusal);
}

/// Of a net mask as Numarel writes it; 0 when it is none.
int PrefixOf(int family, std::string mask) {
  if (family == AF_INET) return test::Ip4(mask) ? StrMaskToIntMask(mask) : 0;
  return test::Numeric(mask) && str::Int(mask) <= 128 ? static_cast<int>(str::Int(mask)) : 0;
}

class IpDbRemote : public IpDb {
 public:
  explicit IpDbRemote(const Numarel& account) : account_(account) {}

  void IpAllocation(const Params& params, std::vector<Address>& list) override;
  void FreeIp(const axo_ipdb::Deleter::Params& params, const std::string& address) override;
  std::string GetDomain(const std::string& address) override;
  void SetDomain(const std::string& address, const std::string& domain) override;
  void NetworkInfo(const std::string& address, std::string& netmask, std::string& gateway) override;
  axo_ipdb::StringPairList GetAvailableNetworks() override;

 private:
  StringVector Request(const Params& params, const std::string& wanted, size_t count);
  void AddIpToCache(const std::string& address, const std::string& domain, const std::string& type, int family);
  // A copy, fixed when the object is made. The jobs and GetDomain take the account from the
  // settings instead.
  const Numarel account_;
};

// Asks for the addresses and returns them unchecked; count and form are left to IpAllocation. For
// one IPv4 address of no particular kind the pattern is
// "func=ip.edit&sok=ok&family=ip4&count=1&domain=?&iptype=?&prefnet=?"; for two, "&subnet=on"
// follows the count.
StringVector IpDbRemote::Request(const Params& params, const std::string& wanted, size_t count) {
  std::string query = "func=ip.edit&sok=ok";
  if (!wanted.empty()) query += "&ip=" + str::url::Encode(wanted);
  query += "&family=" + FamilyWord(params.family) + "&count=" + std::to_string(count) + (count > 1 ? "&subnet=on" : "");
  StringVector given;
  try {
    const auto answer = account_.Ask(query + "&domain=?&iptype=?&prefnet=?",
                                     {params.domain, params.type, params.prefered.empty() ? "any" : params.prefered});
    for (const auto& ip : answer.GetNodes("/doc/ip")) given.push_back(str::Trim(ip.Str()));
  } catch (const axo_err::Error& refusal) {
    // Doesn't return: a refusal ends the request here with its reasons. Other exceptions are only
    // logged below, and the list goes back empty.
    FailAllocation(wanted, refusal);
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "No answer to the allocation: %s", e.what());  // which then fails for want of addresses
  }
  return given;
}

// The list must come with at least one entry. Its length is the number of addresses asked for, and
// only the first entry can name a wanted one. On success each entry is overwritten with an address
// given.
void IpDbRemote::IpAllocation(const Params& params, std::vector<Address>& list) {
  AXO_LOG(logger, TRACE, "%s IP allocation: family = %i, domain = %s, ip_type = %s, count = %d", "IpAllocation",
          params.family, params.domain.c_str(), params.type.c_str(), static_cast<int>(list.size()));
  const std::string wanted = list.front().ip;
  if (std::string ip = wanted; !ip.empty() && !test::Ip(ip)) throw axo_err::Error("ipdb", "badip", wanted);
  // An external address has to be named, for nobody is asked to choose one. It is only remembered,
  // without an allocation or a job to give it back; its network is still looked up at Numarel.
  if (params.external_ip_allocation) {
    if (wanted.empty()) throw axo_err::Error("ipdb", "use_external_ip_alloc");
    return AddIpToCache(wanted, params.domain, params.type, params.family);
  }
  StringVector given = Request(params, wanted, list.size());
  // Whatever goes wrong from here on, Numarel counts all of them as ours.
  for (const auto& ip : given) new DeallocateIPOnError(ip);
  // Too many is as wrong as too few. If one address was asked for and two came, both have their
  // job by now and go back with the rollback.
  if (given.size() != list.size()) FailAllocation(wanted, "remoteipempty");
  for (size_t i = 0; i < given.size(); ++i) {
    // The check comes before the address is used in a further request or stored. It goes by the
    // family asked for, so an IPv6 address is refused where IPv4 was wanted.
    if (!(params.family == AF_INET ? test::Ip4(given[i]) : test::Ip6(given[i])))
      throw axo_err::Error("ipdb", "badip", given[i]);
    AddIpToCache(given[i], params.domain, params.type, params.family);
    list[i] = {given[i], false};
  }
}

// Unbinds first, so an address that is still on an interface isn't given up. The release itself is
// only planned here: Numarel and the local row stay as they are until the commit.
void IpDbRemote::FreeIp(const axo_ipdb::Deleter::Params& params, const std::string& address) {
  AXO_LOG(logger, TRACE, "%s Freeing IP: ip = %s", "FreeIp", address.c_str());
  if (params.unbind && ip_bind::DropIp(address, "") == ip_bind::Failed)
    throw axo_err::Error("ipdb", "ifaceunbind", address);
  new RemoveIpOnCommit(address, params.external_ip_allocation);
}

// A remembered row answers only if it has a domain; an empty one counts as not known, and Numarel
// is asked. Its answer is remembered, so the next call needs no request.
std::string IpDbRemote::GetDomain(const std::string& address) {
  AXO_LOG(logger, TRACE, "%s Getting domain name: ip = %s", "GetDomain", address.c_str());
  if (const auto row = GetCache()->Get<IpTable>(); row->Name.Lookup(address) && !row->Domain.AsString().empty())
    return row->Domain;
  try {
    const auto answer = Numarel::Configured().Ask("func=ip.edit&elid=?", {address});
    const std::string domain = TextAt(answer, "//domain");
    // This asks for the network too. A failure there is caught below and reported as
    // "remotegetdomain" like the others.
    AddIpToCache(address, domain, TextAt(answer, "//type"), axo_net::Ip(address).Family());
    return domain;
  } catch (const axo_err::Error& e) {
    throw Fail("remotegetdomain", e);
  }
}

void IpDbRemote::SetDomain(const std::string& address, const std::string& domain) {
  AXO_LOG(logger, TRACE, "%s Setting domain name: ip = '%s', domain = '%s'", "SetDomain", address.c_str(),
          domain.c_str());
  // Has to be read before the change, because GetDomain may ask Numarel and would then get the new
  // name.
  const std::string former = GetDomain(address);
  try {
    account_.Ask("func=ip.edit&sok=ok&elid=?&domain=?", {address, AppendLastDot(domain)});
  } catch (const axo_err::Error& e) {
    throw Fail("remotesetdomain", e);
  }
  // Made only after Numarel has agreed, so a refused change leaves nothing to restore.
  new RestoreDomainOnError(address, former);
  if (const auto row = GetCache()->Get<IpTable>(); row->Name.Lookup(address)) {
    row->Domain = domain;
    row->Post();
  }
}

void IpDbRemote::NetworkInfo(const std::string& address, std::string& netmask, std::string& gateway) {
  AXO_LOG(logger, TRACE, "%s Getting networkinfo: ip = '%s', netmask = '%s', gateway = '%s'", "NetworkInfo",
          address.c_str(), netmask.c_str(), gateway.c_str());
  std::string answer;
  try {
    answer = TextAt(account_.Ask("func=ip.netinfo&elid=?", {address}), "//netinfo");
  } catch (const axo_err::Error& e) {
    throw Fail("remotenetinfo", e);
  }
  std::string rest = answer;
  gateway = str::GetWord(rest);
  netmask = str::Trim(rest);
  // Both go into commands and into the files of the network.
  const int family = axo_net::Ip(address).Family();
  const bool good_gateway = gateway.empty() || (family == AF_INET ? test::Ip4(gateway) : test::Ip6(gateway));
  if (!good_gateway || (!netmask.empty() && PrefixOf(family, netmask) <= 0))
    throw axo_err::Error("ipdb", "remotenetinfo", answer);
}

axo_ipdb::StringPairList IpDbRemote::GetAvailableNetworks() {
  AXO_LOG(logger, TRACE, "%s Getting list of available networks", "GetAvailableNetworks");
  axo_ipdb::StringPairList networks;
  try {
    for (const auto& network : account_.Ask("func=networkinfo").GetNodes("/doc/elem")) {
      // An element without a name is passed over; one without a type is listed with an empty type.
      const auto name = network.FindNode("name"), type = network.FindNode("type");
      if (name) networks.emplace_back(name.Str(), type ? type.Str() : "");
    }
  } catch (const axo_err::Error& e) {
    // Without a message there is nothing of Numarel's to pass on, so the error says that it didn't
    // respond.
    if (TextAt(e.xml(), "//msg").empty()) throw axo_err::Error("ipdb", "remote_numarel_not_response");
    throw Fail("remoteavailnet", e);
  }
  return networks;
}

void IpDbRemote::AddIpToCache(const std::string& address, const std::string& domain, const std::string& type,
                              int family) {
  std::string netmask, gateway;
  NetworkInfo(address, netmask, gateway);
  // The name of the range can't be worked out without a mask, so what NetworkInfo let pass is
  // refused here.
  if (netmask.empty()) throw axo_err::Error("ipdb", "emptynetinfo", address);
  const axo_net::Ip ip(address);
  const int prefix = PrefixOf(ip.Family(), netmask);
  const std::string network = ip.FirstByMask(prefix).Str() + "/" + str::Str(prefix);
  const auto range = GetCache()->Get<RangeTable>();
  // A range that is already known keeps its type, gateway and mask, even if Numarel now says
  // otherwise.
  if (!range->DbFindForUpdate("name=?", network)) {
    range->New();
    range->Name = network;
    range->Family = family;
    range->Type = type.empty() ? IPDBAccessor::Get().DefaultType() : type;
    range->Gateway = gateway;
    range->Netmask = netmask;
    range->Post();
  }
  const auto row = GetCache()->Get<IpTable>();
  // A known address keeps its row and gets the new range and domain, so it isn't listed twice.
  if (!row->DbFindForUpdate("name=?", address)) {
    row->New();
    row->Name = address;
  }
  row->Range = range->Id;
  row->Special = false;
  row->Domain = domain;
  row->Post();
}

}  // namespace

Numarel Numarel::Configured() {
  return {axo_cf::GetParam("NumarelURL"), axo_cf::GetParam("NumarelLogin"), axo_cf::GetParam("NumarelPassword")};
}

// Login and password are encoded one by one, so that a colon in either can't be taken for the one
// between them.
std::string Numarel::AuthInfo() const {
  return "authinfo=" + str::url::Encode(login) + ":" + str::url::Encode(password);
}

axo_xml::Xml Numarel::Send(const std::string& query) const {
  return axo_client::Remote(url).SetTimeout(AnswerSeconds).Query(query).xml;
}

axo_xml::Xml Numarel::Ask(const std::string& pattern, const StringVector& values) const {
  std::string query = AuthInfo() + "&", rest = pattern;
  for (const auto& value : values) query += str::GetWord(rest, '?') + str::url::Encode(value);
  return Send(query + rest);
}

std::string TextAt(const axo_xml::Xml& xml, const std::string& xpath) {
  const auto node = xml.GetNode(xpath);
  return node ? node.Str() : "";
}

std::string FamilyWord(int family) {
  return family == AF_INET ? "ip4" : "ip6";
}

std::unique_ptr<IpDb> MakeRemote(const Numarel& account) {
  return std::make_unique<IpDbRemote>(account);
}

}  // namespace ippool
