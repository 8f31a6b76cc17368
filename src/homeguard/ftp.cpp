// Sessions of FTP servers: who is at the other end, and by which address he has come.
#include <arpa/inet.h>
#include <dlfcn.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstddef>
#include <cstdio>
#include <cstring>

#include "shared.h"

namespace homeguard {
namespace {

constexpr uid_t Elsewhere = UINT_MAX;

/// Whose program on this server is at the other end of a connection. One that has closed it is nobody's any more.
uid_t CallerOf(int fd) {
  sockaddr_in6 peer{}, own{};
  socklen_t room = sizeof peer, own_room = sizeof own;
  if (getpeername(fd, reinterpret_cast<sockaddr*>(&peer), &room) || syscall(SYS_getsockname, fd, &own, &own_room) ||
      peer.sin6_family == AF_UNIX)
    return Elsewhere;
  struct {
    nlmsghdr head;
    inet_diag_req_v2 wanted;
  } question{{sizeof question, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 0, 0}, {}};
  question.wanted.sdiag_family = static_cast<unsigned char>(peer.sin6_family);
  question.wanted.sdiag_protocol = IPPROTO_TCP;
  const size_t address =
      peer.sin6_family == AF_INET ? offsetof(sockaddr_in, sin_addr) : offsetof(sockaddr_in6, sin6_addr);
  inet_diag_sockid& id = question.wanted.id;
  std::memcpy(id.idiag_src, reinterpret_cast<char*>(&peer) + address, sizeof id.idiag_src);
  std::memcpy(id.idiag_dst, reinterpret_cast<char*>(&own) + address, sizeof id.idiag_dst);
  id.idiag_sport = peer.sin6_port;
  id.idiag_dport = own.sin6_port;
  id.idiag_if = peer.sin6_scope_id;
  id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
  struct {
    nlmsghdr head;
    inet_diag_msg found;
  } answer{};
  const int kernel = socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
  if (kernel >= 0 && send(kernel, &question, sizeof question, 0) > 0) recv(kernel, &answer, sizeof answer, 0);
  if (kernel >= 0) syscall(SYS_close, kernel);
  const bool is_here = answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY && answer.found.idiag_inode;
  return is_here && answer.found.idiag_state != TCP_LISTEN ? answer.found.idiag_uid : Elsewhere;
}

/// Whom a session of an FTP server serves, and the process that took his connection and then began the session.
struct Guest {
  pid_t taken_by = 0;
  sockaddr_in6 address{};
  in_addr_t reached = 0, known = 0;  // behind NAT, the address here, and the public one by which he comes
  uid_t caller = Elsewhere;
} guest;

bool IsSession() {
  return guest.taken_by && guest.taken_by != getpid();
}

/// Such addresses mean nothing outside their network.
bool IsPrivate(in_addr_t ip) {
  return ip >> 24 == 10 || ip >> 20 == 0xac1 || ip >> 16 == 0xc0a8 || ip >> 22 == 0x191 || ip >> 24 == IN_LOOPBACKNET;
}

/// Whoever comes from outside knows an address of this server by the one that the panel notes here; 0 for the same.
in_addr_t PublicAddress(in_addr_t ip) {
  char text[4096];
  const int file = Open("/etc/panvera-public-addresses", O_RDONLY | O_CLOEXEC);
  const ssize_t size = file < 0 ? 0 : read(file, text, sizeof text - 1);
  if (file >= 0) syscall(SYS_close, file);
  text[std::max<ssize_t>(size, 0)] = '\0';
  char own[16], other[16];
  int length = 0;
  for (const char* line = text; std::sscanf(line, "%15s %15s%n", own, other, &length) == 2; line += length)
    if (ntohl(inet_addr(own)) == ip) return ntohl(inet_addr(other));
  return 0;
}

void Exchange(sockaddr* address, in_addr_t ip, in_addr_t successor) {
  if (!IsSession() || Ip4(*reinterpret_cast<sockaddr_in6*>(address)) != ip) return;
  successor = htonl(successor);
  void* const place = address->sa_family == AF_INET
                          ? static_cast<void*>(&reinterpret_cast<sockaddr_in*>(address)->sin_addr)
                          : reinterpret_cast<sockaddr_in6*>(address)->sin6_addr.s6_addr + 12;
  std::memcpy(place, &successor, sizeof successor);
}

/// Only a program on this server comes from an address that can be taken here.
bool IsFromHere(sockaddr_in6 peer) {
  peer.sin6_port = 0;  // also that of an IPv4 address
  const int probe = socket(peer.sin6_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  const bool is_here = probe >= 0 && !syscall(SYS_bind, probe, &peer, sizeof peer);
  if (probe >= 0) syscall(SYS_close, probe);
  return is_here;
}

}  // namespace
}  // namespace homeguard

using namespace homeguard;

extern "C" {

/// The FTP servers leave each address a few places. A program on this server has 16 million addresses, and gets none by
/// any other than 127.0.0.1. Nor does it get a file of another user's program here by coming first to the port for it:
/// whoever is next may be the right one.
int accept(int listener, sockaddr* peer, socklen_t* size) {
  static const auto take = reinterpret_cast<int (*)(int, sockaddr*, socklen_t*)>(dlsym(RTLD_NEXT, "accept"));
  pollfd next{listener, POLLIN, 0};
  do {
    const int fd = take(listener, peer, size);
    sockaddr_in6 from{};
    socklen_t room = sizeof from;
    if (fd < 0 || getpeername(fd, reinterpret_cast<sockaddr*>(&from), &room)) return fd;
    const in_addr_t number = Ip4(from);
    if (!IsSession()) {
      sockaddr_in6 here{};
      room = sizeof here;
      syscall(SYS_getsockname, fd, &here, &room);
      guest = {getpid(), from, Ip4(here), 0, CallerOf(fd)};
      guest.known = IsPrivate(number) ? 0 : PublicAddress(guest.reached);
    }
    const bool is_right = guest.caller == Elsewhere || guest.caller == CallerOf(fd);
    if (is_right && (number >> 24 != IN_LOOPBACKNET || number == INADDR_LOOPBACK)) return fd;
    close(fd);
  } while (IsSession() && poll(&next, 1, 10'000) > 0);
  errno = ECONNABORTED;
  return -1;
}

/// An FTP server tells its guest where to send and fetch files: at the address of this connection. Behind NAT whoever
/// comes from outside needs the public one, and whoever is inside may not get through to that.
int getsockname(int socket, sockaddr* address, socklen_t* size) noexcept {
  const int result = static_cast<int>(syscall(SYS_getsockname, socket, address, size));
  if (!result && guest.known) Exchange(address, guest.reached, guest.known);
  return result;
}

int bind(int socket, const sockaddr* address, socklen_t size) noexcept {
  static const auto take = reinterpret_cast<int (*)(int, const sockaddr*, socklen_t)>(dlsym(RTLD_NEXT, "bind"));
  sockaddr_storage own{};
  if (!guest.known || size > sizeof own) return take(socket, address, size);
  std::memcpy(&own, address, size);
  Exchange(reinterpret_cast<sockaddr*>(&own), guest.known, guest.reached);
  return take(socket, reinterpret_cast<const sockaddr*>(&own), size);
}

/// An FTP session opens a port for each file. Every program on this server sees that, and could come before a guest
/// from elsewhere, who would get nothing. By this mark etc/features/guests.nft knows where none of them gets an answer.
/// Before a guest from here they would take all places.
int listen(int socket, int backlog) noexcept {
  constexpr int for_elsewhere = 5;
  if (IsSession() && !IsFromHere(guest.address))
    setsockopt(socket, SOL_SOCKET, SO_PRIORITY, &for_elsewhere, sizeof for_elsewhere);
  return static_cast<int>(syscall(SYS_listen, socket, IsSession() ? SOMAXCONN : backlog));
}

}  // extern "C"
