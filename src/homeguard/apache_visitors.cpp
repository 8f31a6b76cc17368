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
#include "htaccess.h"
#include "shared.h"

namespace homeguard {
namespace {

/// Whom this process of Apache's serves: his connection, and his place until that is closed.
struct Visitor {
  int socket = -1, place = -1;
  off_t first = 0, count = 0;  // the places of his address
} visitor;

constexpr char VisitorsPlaces[] = "/var/lock/apache2/visitors";

/// The connection that this process serves, and its place among those that wait for the customer's scripts.
int served = -1, script = -1;

void LeaveScript() {
  if (script > 0) syscall(SYS_close, script);
  script = -1;
}

/// Whether his connection is only kept for a next request, while more than a quarter of his address's places, which are
/// taken in turn, is in use.
bool IsToMakeRoom() {
  tcp_info info{};
  socklen_t size = sizeof info;
  if (getsockopt(visitor.socket, IPPROTO_TCP, TCP_INFO, &info, &size)) return false;
  struct flock lock {};
  lock.l_type = F_WRLCK;
  lock.l_start = visitor.first + visitor.count / 4;
  lock.l_len = visitor.count - visitor.count / 4;
  return info.tcpi_last_data_sent <= info.tcpi_last_data_recv && !fcntl(visitor.place, F_OFD_GETLK, &lock) &&
         lock.l_type != F_UNLCK;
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

/// PHP as CGI or FastCGI runs by a redirect to its own program, for which Apache forgets an automatic subdomain's
/// folder: scripts would take the main site's for theirs. The site's own name leads to that by a link, and keeps its
/// path.
///
/// And one whose scripts hang, as while a payment provider is silent, would take all processes from the others' sites.
int BeginScript(void* request) {
  static const auto root = reinterpret_cast<const char* (*)(void*)>(dlsym(RTLD_DEFAULT, "ap_document_root"));
  static const auto set = reinterpret_cast<void (*)(void*, const char*)>(dlsym(RTLD_DEFAULT, "ap_set_document_root"));
  constexpr int goes_on = -1, unavailable = 503;
  void* const redirected = static_cast<void**>(request)[4];  // request_rec::prev
  struct stat site {
  }, folder{};
  if (!redirected || stat(root(request), &site)) return goes_on;
  if (!stat(root(redirected), &folder) && site.st_ino != folder.st_ino) set(request, root(redirected));
  LeaveScript();
  if (is_owner) return goes_on;  // with ITK he has places for all that he does
  const int places = Places("PANVERA_PLACES") + Places("PANVERA_VISITOR_PLACES");  // only one of them is set
  script = TakePlace(places, "/var/lock/apache2/scripts", site.st_uid);
  if (script >= 0) return goes_on;
  dprintf(STDERR_FILENO, "The scripts of user %u have no more places in envvars: a request is refused.\n", site.st_uid);
  return unavailable;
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
  if (visitor.place < 0) return;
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
  served = fd;
  came_by_https = Ip4(from) == HttpsSource;
  const off_t number = VisitorsNumber(from);
  const int count = Places("PANVERA_VISITOR_PLACES");
  const int place = TakePlace(count, VisitorsPlaces, number);
  if (place > 0) visitor = {fd, place, number * count, count};
  if (place >= 0) return fd;
  close(fd);
  errno = ECONNABORTED;
  return -1;
}

int close(int fd) {
  if (fd >= 0 && fd == served) {
    LeaveScript();
    served = -1;
  }
  if (fd >= 0 && fd == visitor.socket) {
    syscall(SYS_close, visitor.place);
    visitor = {};
  }
  return static_cast<int>(syscall(SYS_close, fd));
}

/// Here Apache waits for what a visitor sends. A school or a mobile network has one address for many people, whose
/// browsers keep six connections each for their next request.
int poll(pollfd* files, nfds_t count, int timeout) {
  static const auto wait_once = reinterpret_cast<int (*)(pollfd*, nfds_t, int)>(dlsym(RTLD_NEXT, "poll"));
  // A reload's signal ends the wait for a next request. It would also break off an upload, a visit that just begins by
  // HTTPS, and what another server is yet to answer.
  const bool goes_on = takes_visitors && (timeout < 0 || timeout > 5'000);
  const auto wait = [&](int time) {
    int ready;
    do ready = wait_once(files, count, time);
    while (ready < 0 && errno == EINTR && goes_on);
    return ready;
  };
  const bool is_visitor = count == 1 && visitor.socket >= 0 && files->fd == visitor.socket && files->events & POLLIN;
  if (!is_visitor || timeout < 0) return LookUp(wait(timeout), files);
  // For the body of a request, which may have a long way too, Apache waits 10 seconds; for a next request 5.
  if (timeout > 5'000 && timeout < 15'000) return wait(timeout);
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

/// Apache reads its settings line by line here; once it takes visitors, those of a .htaccess.
int apr_file_gets(char* line, int room, void* file) {
  static const auto get = reinterpret_cast<int (*)(char*, int, void*)>(dlsym(RTLD_NEXT, "apr_file_gets"));
  const int error = get(line, room, file);
  if (!error && takes_visitors) {
    static const auto name = reinterpret_cast<int (*)(const char**, void*)>(dlsym(RTLD_DEFAULT, "apr_file_name_get"));
    const char* path = nullptr;
    name(&path, file);
    FitSetting(line, static_cast<size_t>(room), path ? path : "");
  }
  return error;
}

/// By "exec:" a .htaccess names a program that tells a password, as for a log-in by LDAP. It would run as the server's
/// own account, which reads all sites. Others start here too: the hooks of an administrator's Subversion, and what
/// mod_md tells of its certificates.
int apr_proc_create(void* process, const char* program, const char* const* arguments, const char* const* environment,
                    void* attributes, void* pool) {
  static const auto create = reinterpret_cast<decltype(apr_proc_create)*>(dlsym(RTLD_NEXT, "apr_proc_create"));
  Dl_info caller{};
  if (takes_visitors && dladdr(__builtin_return_address(0), &caller) && caller.dli_sname &&
      !std::strcmp(caller.dli_sname, "ap_get_exec_line"))
    return EACCES;
  return create(process, program, arguments, environment, attributes, pool);
}

}  // extern "C"
