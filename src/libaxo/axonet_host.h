#pragma once
#include <sys/socket.h>

#include <list>
#include <map>
#include <string>
#include <vector>

/// This machine on the network.
namespace axo_net {

/// An address to connect or bind a socket to.
class SockAddr {
 public:
  enum Proto { Tcp = 0, Udp = 1 };

  // Each throws axo_err::Value, with the object "port", "ip", "path" or "sockaddr", for an address that cannot be.
  SockAddr(const std::string& ip, int port);
  /// A unix socket.
  explicit SockAddr(const std::string& path);
  explicit SockAddr(const sockaddr* addr);

  /// For connect, bind and sendto.
  sockaddr* addr() const { return reinterpret_cast<sockaddr*>(&storage_); }
  socklen_t addrsize() const;
  int port() const;
  int family() const { return addr()->sa_family; }
  std::string ip() const;

  /// Whether a socket cannot be bound to it, for whatever reason.
  bool IsBusy(Proto proto) const;

 private:
  mutable sockaddr_storage storage_{};
};

/// The full name if the system knows one, else the short one.
std::string GetHostName();

/// Changes the name now and for the next start. Throws when the kernel refuses it; nothing has changed then.
void SetHostName(const std::string& name);

/// Appends the addresses under which this server can be reached, and those of etc/iplist.conf.
void GetIpList(std::list<std::string>& ips);

/// Sets the interface of each address.
void GetIpIfaceMap(std::map<std::string, std::string>& interfaces);

/// Appends the addresses of a name in one family; none when it has none or is unknown.
void GetHostIp(const std::string& host, int family, std::vector<std::string>& ips);
/// IPv6 addresses first.
std::vector<std::string> GetHostIp(const std::string& host);

}  // namespace axo_net
