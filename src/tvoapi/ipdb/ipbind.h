#pragma once
#include <list>
#include <string>

/// The addresses on this server's network interfaces. A change holds at once, stays after a restart of the server, and
/// is taken back when the request fails.
///
/// Failures are errors of type "ipbind". A server whose way to configure its network is unknown gives
/// "unknown_ip_mgmt".
namespace ip_bind {

void Init();

/// False in a container whose host gives out the addresses.
bool CanManageIp();
/// Appends this server's addresses, to an emptied list if so wanted.
void GetIpList(bool clear, std::list<std::string>& ips);
/// The first of them; empty when there is none.
std::string GetDefaultIP();

/// An empty interface stands for the server's main one. An address that is there already is no error. The first address
/// of an interface needs a net mask and a gateway: when the pool doesn't know them, the error leads to their form.
void AddIp(const std::string& ip, const std::string& interface);

enum DropResult {
  Dropped = 0,  // or it wasn't there
  Kept = 1,     // it belongs to the server's own settings
  Failed = 2
};
int DropIp(const std::string& ip, const std::string& interface);

}  // namespace ip_bind
