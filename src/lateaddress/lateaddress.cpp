// Lets a daemon start whatever has become of the server's addresses: it loads this library first (LD_PRELOAD). One that
// is late after a boot, or gone for good, would keep a web server down for all sites, and have its test refuse every
// change.
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

namespace {

/// Who only connects asks for no port, and needs an address that answers.
bool HasPort(const sockaddr* address) {
  if (address->sa_family == AF_INET) return reinterpret_cast<const sockaddr_in*>(address)->sin_port != 0;
  return address->sa_family == AF_INET6 && reinterpret_cast<const sockaddr_in6*>(address)->sin6_port != 0;
}

}  // namespace

extern "C" int bind(int fd, const sockaddr* address, socklen_t size) noexcept {
  const auto attempt = [&] { return static_cast<int>(syscall(SYS_bind, fd, address, size)); };
  const int result = attempt();
  if (result == 0 || errno != EADDRNOTAVAIL || !HasPort(address)) return result;
  const int on = 1;
  setsockopt(fd, IPPROTO_IP, IP_FREEBIND, &on, sizeof on);  // also for IPv6
  return attempt();
}
