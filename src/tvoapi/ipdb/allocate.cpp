#include <libaxo/axonet.h>
#include <libaxo/axotest.h>
#include <sys/socket.h>
#include <tvoapi/stdconfig.h>

#include "pool.h"

namespace axo_ipdb {

using ippool::Canonical;
using ippool::IpDb;
using ippool::IPDBAccessor;

// ---- Allocator

Allocator::Allocator(const std::string& domain, int family)
    : params_{family, ippool::AppendLastDot(domain), "", IPDBAccessor::Get().DefaultType()} {
  params_.external_ip_allocation = axo_cf::FindOption("ExternalIpAllocation");
}

Allocator& Allocator::SetBind() {
  params_.bind = true;
  return *this;
}

Allocator& Allocator::SetType(const std::string& type) {
  params_.type = type;
  return *this;
}

Allocator& Allocator::SetExternalIpAllocation(bool on) {
  params_.external_ip_allocation |= on;
  return *this;
}

Allocator& Allocator::SetPrefered(const std::string& network) {
  if (network.empty()) return *this;
  std::string range = network;
  if (!test::IpRange(range)) throw axo_err::Error("ipdb", "badprefnet", network);
  params_.prefered = network;
  params_.family = axo_net::IpRange(network).first.Family();
  return *this;
}

std::string Allocator::Ip(const std::string& address) const {
  axo_err::Assert(params_.prefered.empty() || address.empty(), "You can't specify IP with SetPrefered");
  return IPDBAccessor::Get().With([&](IpDb& source) { return source.AllocIp(params_, Canonical(address)); });
}

void Allocator::IpBlock(std::vector<std::string>* addresses) const {
  IPDBAccessor::Get().With([&](IpDb& source) { source.AllocIpBlock(params_, addresses); });
}

// ---- Deleter

Deleter::Deleter() {
  IPDBAccessor::Get();
  params_.external_ip_allocation = axo_cf::FindOption("ExternalIpAllocation");
}

Deleter& Deleter::SetUnBind() {
  params_.unbind = true;
  return *this;
}

Deleter& Deleter::SetExternalIpAllocation(bool on) {
  params_.external_ip_allocation |= on;
  return *this;
}

void Deleter::Free(const std::string& address) const {
  IPDBAccessor::Get().With([&](IpDb& source) { source.FreeIp(params_, Canonical(address)); });
}

// ---- In one call

namespace {

Allocator Make(int family, const std::string& domain, const std::string& type, bool bind) {
  Allocator request(domain, family);
  if (bind) request.SetBind();
  if (!type.empty()) request.SetType(type);
  return request;
}

}  // namespace

std::string AllocIp(int family, const std::string& domain, const std::string& type, const std::string& address,
                    bool bind) {
  return Make(family, domain, type, bind).Ip(address);
}

void AllocIpBlock(const std::string& prefered, int family, const std::string& domain,
                  std::vector<std::string>* addresses, const std::string& type, bool bind) {
  Make(family, domain, type, bind).SetPrefered(prefered).IpBlock(addresses);
}

std::string AllocIpPrefNet(const std::string& prefered, const std::string& domain, const std::string& type, bool bind) {
  return Make(AF_INET, domain, type, bind).SetPrefered(prefered).Ip("");
}

void FreeIp(const std::string& address, bool unbind) {
  Deleter request;
  if (unbind) request.SetUnBind();
  request.Free(address);
}

std::string GetDomain(const std::string& address) {
  return IPDBAccessor::Get().With([&](IpDb& source) { return source.GetDomain(Canonical(address)); });
}

void SetDomain(const std::string& address, const std::string& domain) {
  IPDBAccessor::Get().With([&](IpDb& source) { source.SetDomain(Canonical(address), domain); });
}

void NetworkInfo(const std::string& address, std::string& netmask, std::string& gateway) {
  IPDBAccessor::Get().With([&](IpDb& source) { source.NetworkInfo(Canonical(address), netmask, gateway); });
}

StringPairList GetAvailableNetworks() {
  return IPDBAccessor::Get().With([](IpDb& source) { return source.GetAvailableNetworks(); });
}

}  // namespace axo_ipdb
