#pragma once
#include <libaxo/axotypes.h>

#include <list>
#include <string>
#include <utility>
#include <vector>

/// The addresses that the panel may hand out, in ranges, and the domain to which each is given. All changes belong to
/// the thread's transaction.
///
/// Failures are errors of type "ipdb": "nofreeip", "busyip", "badip", "baddomain", "badprefnet", "ifaceunbind", and
/// "remote..." when the addresses come from Numarel.
namespace axo_ipdb {

enum InitFlags : int {
  HasGateways = 1,  // ranges know their net mask and gateway, and show them
  AnyAddress = 2,   // an address that is asked for by name may lie in no range
};

/// Opens the pool, once, in a module's constructor. Anything else here is an assertion before. `types` names the kinds
/// of addresses, with blanks between them; the first one is what requests mean that name none.
void Init(const std::string& types, int flags);

/// 1 when addresses come from Numarel, 0 when from the pool's own ranges.
int GetCurrentType();
/// Takes over the addresses of the previous version's "zonabel", and gives those of the map to their domains. What
/// can't be taken is logged and passed over. Does nothing for another source, or with Numarel.
void Import4(const std::string& source, const StringMap& addresses);

/// Asks for addresses:
///
///   std::string ip = axo_ipdb::Allocator("shop.example", AF_INET).SetBind().Ip("");
class Allocator {
 public:
  struct Params {
    int family;
    std::string domain;    // with its last dot
    std::string prefered;  // the name of a range
    std::string type;
    bool bind = false;
    bool external_ip_allocation = false;
  };

  Allocator(const std::string& domain, int family);
  /// The address is to work on this server at once.
  Allocator& SetBind();
  Allocator& SetType(const std::string& type);
  Allocator& SetExternalIpAllocation(bool on);
  /// From this range only. An empty name changes nothing.
  Allocator& SetPrefered(const std::string& network);

  /// That address, or any one when it is empty.
  std::string Ip(const std::string& address) const;
  /// Fills the list, for which its size says how many are wanted.
  void IpBlock(std::vector<std::string>* addresses) const;

 private:
  Params params_;
};

/// Gives addresses back.
class Deleter {
 public:
  struct Params {
    bool unbind = false;
    bool external_ip_allocation = false;
  };

  Deleter();
  /// The server no longer answers under it.
  Deleter& SetUnBind();
  Deleter& SetExternalIpAllocation(bool on);
  /// An address that the pool doesn't know is no error.
  void Free(const std::string& address) const;

 private:
  Params params_;
};

// The same in one call. An empty type is the default one, an empty address any.

std::string AllocIp(int family, const std::string& domain, const std::string& type, const std::string& address,
                    bool bind);
void AllocIpBlock(const std::string& prefered, int family, const std::string& domain,
                  std::vector<std::string>* addresses, const std::string& type, bool bind);
void FreeIp(const std::string& address, bool unbind);

void SetDomain(const std::string& address, const std::string& domain);
/// Of the range with this address. Throws axo_err::Missed.
void NetworkInfo(const std::string& address, std::string& netmask, std::string& gateway);

using StringPairList = std::list<std::pair<std::string, std::string>>;
/// The ranges with free addresses, and the type of each.
StringPairList GetAvailableNetworks();

// For modules outside: nothing in this repository calls these.

/// Records the server's own addresses as ranges of that type; the pool never binds or unbinds them. Fails when it knows
/// one of them already.
void RegisterLocal(const std::string& type);
std::string AllocIpPrefNet(const std::string& prefered, const std::string& domain, const std::string& type, bool bind);
/// Empty when it is free or unknown.
std::string GetDomain(const std::string& address);

}  // namespace axo_ipdb
