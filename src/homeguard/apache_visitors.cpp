// How Apache takes its visitors: nobody has all its places, and who has come by HTTPS to nginx has come so.
#include <dlfcn.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "apache.h"
#include "shared.h"

namespace homeguard {
namespace {

/// Whom this process of Apache's serves: his connection, and his place until that is closed, if places are bounded.
struct Visitor {
  int listener = -1, socket = -1, place = 0;
  off_t first = 0, count = 0;  // the places of his address
} visitor;

constexpr char VisitorsPlaces[] = "/var/lock/apache2/visitors";

/// Whether his connection is only kept for a next request, while somebody waits for a process, or more than a quarter
/// of his address's places, which are taken in turn, is in use.
bool IsToMakeRoom() {
  tcp_info info{}, door{};
  socklen_t size = sizeof info;
  if (getsockopt(visitor.socket, IPPROTO_TCP, TCP_INFO, &info, &size)) return false;
  if (info.tcpi_last_data_sent > info.tcpi_last_data_recv) return false;
  // Of a port this is how many have yet to be taken.
  if (!getsockopt(visitor.listener, IPPROTO_TCP, TCP_INFO, &door, &size) && door.tcpi_unacked) return true;
  struct flock lock {};
  lock.l_type = F_WRLCK;
  lock.l_start = visitor.first + visitor.count / 4;
  lock.l_len = visitor.count - visitor.count / 4;
  return !fcntl(visitor.place, F_OFD_GETLK, &lock) && lock.l_type != F_UNLCK;
}

/// Whether the request has come by HTTPS to nginx, which passes it on from this address then.
constexpr in_addr_t HttpsSource = INADDR_LOOPBACK + 1;
bool came_by_https = false;

int AsksByHttps(void*) {
  return came_by_https;
}

/// 0 and null leave the answer to Apache's own modules.
unsigned short HttpsPort(const void*) {
  return came_by_https ? 443 : 0;
}
const char* HttpsScheme(const void*) {
  return came_by_https ? "https" : nullptr;
}

/// Asks that function of ours before all others.
template <class Answer>
void Hook(const char* name, Answer* ours) {
  using Function = void (*)(Answer*, const char* const*, const char* const*, int);
  if (const auto hook = reinterpret_cast<Function>(dlsym(RTLD_DEFAULT, name))) hook(ours, nullptr, nullptr, 0);
}

/// Of IPv6 a visitor has a whole network, often a /56, and a program on this server has all addresses that begin with
/// 127. The number leaves room for thousands of places each in a file.
off_t VisitorsNumber(const sockaddr_in6& peer) {
  off_t number = Ip4(peer);
  if (number >> 24 == IN_LOOPBACKNET) return INADDR_LOOPBACK;
  if (!number)
    for (int byte = 0; byte < 7; ++byte) number = number << 8 | peer.sin6_addr.s6_addr[byte];
  return number % (off_t{1} << 48);
}

}  // namespace

void LeavePlaces() {
  constexpr int neither = O_RDWR | O_WRONLY;
  if (!visitor.place) return;
  const int asks = Open(VisitorsPlaces, neither | O_CLOEXEC);
  if (asks >= 0) dup3(asks, visitor.place, O_CLOEXEC);
  syscall(SYS_close, asks >= 0 ? asks : visitor.place);
}

}  // namespace homeguard

using namespace homeguard;

extern "C" {

/// Apache takes its visitors here.
int accept4(int listener, sockaddr* peer, socklen_t* size, int flags) {
  const int fd = static_cast<int>(syscall(SYS_accept4, listener, peer, size, flags));
  sockaddr_in6 from{};
  socklen_t room = sizeof from;
  if (fd < 0 || !IsApache() || getpeername(fd, reinterpret_cast<sockaddr*>(&from), &room)) return fd;
  if (!takes_visitors) FindSharedMemory();
  takes_visitors = true;
  came_by_https = Ip4(from) == HttpsSource;
  const off_t number = VisitorsNumber(from);
  const int count = Places("PANVERA_VISITOR_PLACES");
  const int place = TakePlace(count, VisitorsPlaces, number);
  if (place < 0) {
    close(fd);
    errno = ECONNABORTED;
    return -1;
  }
  visitor = {listener, fd, place, number * count, count};
  return fd;
}

int close(int fd) {
  if (fd >= 0 && fd == visitor.socket) {
    LeaveScript();
    if (visitor.place) syscall(SYS_close, visitor.place);
    visitor = {};
  }
  return static_cast<int>(syscall(SYS_close, fd));
}

/// Here Apache waits for what a visitor sends. A school or a mobile network has one address for many people, whose
/// browsers keep six connections each for their next request.
int poll(pollfd* files, nfds_t count, int timeout) {
  static const auto wait_once = reinterpret_cast<int (*)(pollfd*, nfds_t, int)>(dlsym(RTLD_NEXT, "poll"));
  if (!takes_visitors) return LookUp(wait_once(files, count, timeout), files);
  // A reload's signal ends the wait for a next request. It would also break off an upload, a visit that just begins by
  // HTTPS, and what another server is yet to answer.
  const bool goes_on = timeout < 0 || timeout > 5'000;
  const auto wait = [&](int time) {
    int ready;
    do ready = wait_once(files, count, time);
    while (ready < 0 && errno == EINTR && goes_on);
    return ready;
  };
  const bool has_place = count == 1 && visitor.place && files->fd == visitor.socket && files->events & POLLIN;
  // For the body of a request, which may have a long way too, Apache waits 10 seconds; for a next request 5.
  if (!has_place || timeout < 0 || (timeout > 5'000 && timeout < 15'000)) return wait(timeout);
  LeaveScript();
  // Whoever has yet to ask for a first page may have a long way. For him Apache waits 20 seconds or more.
  const int silence = timeout < 15'000 ? 300 : 2'000;
  while (true) {
    const int ready = wait(std::min(timeout, silence));
    timeout -= silence;
    if (ready || timeout <= 0 || IsToMakeRoom()) return ready;
  }
}

/// Apache finds its modules' functions here. Behind nginx it has no HTTPS of its own, and the .htaccess that leads
/// everybody there would lead them in a circle.
void* apr_dynamic_fn_retrieve(const char* name) {
  static const auto find = reinterpret_cast<void* (*)(const char*)>(dlsym(RTLD_NEXT, "apr_dynamic_fn_retrieve"));
  if (std::strcmp(name, "ssl_is_https")) return find(name);
  const bool behind_nginx = std::getenv("PANVERA_PLACES");
  if (const auto sort = reinterpret_cast<void (*)()>(dlsym(RTLD_DEFAULT, "apr_hook_sort_all"))) {
    Hook("ap_hook_fixups", BeginScript);
    if (behind_nginx) {
      Hook("ap_hook_default_port", HttpsPort);
      Hook("ap_hook_http_scheme", HttpsScheme);
    }
    sort();
  }
  return behind_nginx ? reinterpret_cast<void*>(AsksByHttps) : find(name);
}

}  // extern "C"
