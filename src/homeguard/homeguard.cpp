// Keeps a daemon that serves all users' files from being led astray: a path that goes through a user's folder has to
// end in that folder. The daemon loads this library first (LD_PRELOAD), and its own calls go by here.
//
// Apache and the FTP servers look for links before they open a path, or not at all. A user who swaps a folder for a
// link in between would get his neighbour's files from them. Here it is judged what was really opened.
#include <arpa/inet.h>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <grp.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <malloc.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <pthread.h>
#include <pwd.h>
#include <stdio_ext.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>
#include <utility>
#include <vector>

#include "htaccess.h"

namespace {

int Open(const char* path, int flags, mode_t mode = 0) {
  return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

/// Where a descriptor's file lies. Empty without /proc, as in a folder that the daemon has made its root: nothing leads
/// out of that.
struct Place {
  explicit Place(int fd) {
    char link[32];
    std::snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
    const ssize_t size = readlink(link, path, sizeof path - 1);
    path[size > 0 ? size : 0] = '\0';
  }
  bool Holds(const Place& other) const {
    const size_t size = std::strlen(path);
    return !std::strncmp(path, other.path, size) && (!size || other.path[size] == '/' || !other.path[size]);
  }
  char path[PATH_MAX];
};

/// Cuts a path after the first folder that is neither root's nor this process's own; false when there is none. Only
/// root can put anything else in that folder's place.
bool CutAfterUsersFolder(char* path) {
  for (char* end = path + 1; path[0] == '/' && (end = std::strchr(end, '/')); *end++ = '/') {
    *end = '\0';
    struct stat status;
    if (stat(path, &status) == 0 && status.st_uid != 0 && status.st_uid != geteuid()) return true;
  }
  return false;
}

/// Apache with ITK has become a site's owner for good, and the system itself judges what he opens: PHP opens hundreds
/// of files for a page.
bool is_owner = false;

bool LeadsAstray(const char* path, int fd) {
  char top[PATH_MAX];
  std::strncpy(top, path, sizeof top - 1)[sizeof top - 1] = '\0';
  if (!CutAfterUsersFolder(top)) return false;
  const int folder = Open(top, O_PATH | O_DIRECTORY | O_CLOEXEC);
  const bool astray = folder < 0 || !Place(folder).Holds(Place(fd));
  if (folder >= 0) close(folder);
  return astray;
}

/// Passes a new descriptor on, or refuses it.
int Judge(const char* path, int fd) {
  if (fd < 0 || is_owner) return fd;
  const int error = errno;
  const bool astray = LeadsAstray(path, fd);
  if (astray) close(fd);
  errno = astray ? EACCES : error;
  return astray ? -1 : fd;
}

/// Opens a file for reading without waiting for a user: nobody may ever write into his pipe, and Apache opens a
/// .htaccess before it looks what it is. Other pipes are waited for as ever.
int OpenToRead(const char* path, int flags, mode_t mode) {
  const int fd = Open(path, flags | O_NONBLOCK, mode);
  struct stat status;
  if (fd < 0 || fstat(fd, &status)) return fd;
  if (!S_ISFIFO(status.st_mode)) {
    fcntl(fd, F_SETFL, flags);
    return fd;
  }
  char same[32];
  std::snprintf(same, sizeof same, "/proc/self/fd/%d", fd);
  errno = EACCES;
  const int pipe = status.st_uid == 0 ? Open(same, flags & ~O_NOFOLLOW) : -1;
  const int error = errno;
  close(fd);
  errno = error;
  return pipe;
}

/// Dovecot says by its standard error what it refuses. And an FTP server that has shut a user into his folder must look
/// up no account: it would read his files for that, as root.
bool IsApache() {
  return !std::strcmp(program_invocation_short_name, "apache2");
}

constexpr char Locks[] = "/var/lock/apache2/lockdb";

/// Apache has one file of WebDAV locks, and opens it as each user. He gets one in his home in its place: whoever spoils
/// that keeps only himself from uploading. The web server's own account has no place for one.
bool IsLocks(const char* path) {
  return geteuid() != 0 && !std::strncmp(path, Locks, sizeof Locks - 1) && IsApache();
}

/// Apache writes the first pages of an empty one before it so much as deletes a file, which a full home needs most.
bool HasRoom(int fd) {
  struct stat status;
  if (fstat(fd, &status) || status.st_size > 0 || !fallocate(fd, FALLOC_FL_KEEP_SIZE, 0, 1 << 14)) return true;
  return errno != ENOSPC && errno != EDQUOT;
}

int OpenOwnLocks(const char* path, int flags) {
  const passwd* const user = getpwuid(geteuid());
  char own[PATH_MAX];
  std::snprintf(own, sizeof own, "%s/.webdavlocks%s", user ? user->pw_dir : "", path + sizeof Locks - 1);
  const int fd = Open(own, flags | O_CREAT, 0600);
  // Apache's own lock is this process's alone (LeaveSharedMemory), and his others may write there too.
  if (fd >= 0) flock(fd, LOCK_EX);
  if (fd >= 0 && HasRoom(fd)) return fd;
  if (fd >= 0) close(fd);
  return Open(path, flags);
}

/// The accounts as which this process has worked, and zeros.
uid_t worked_as[8];

void WorkAs(uid_t uid) {
  uid_t* place = worked_as;
  while (place != std::end(worked_as) && *place && *place != uid) ++place;
  if (place != std::end(worked_as)) *place = uid;
}

/// The panel's users are all in this group.
bool IsPanelUser(uid_t uid) {
  const passwd* const user = getpwuid(uid);
  const group* const closed = user ? getgrnam("axosecure") : nullptr;
  for (char** name = closed ? closed->gr_mem : nullptr; name && *name; ++name)
    if (!std::strcmp(*name, user->pw_name)) return true;
  return false;
}

/// Whether a path begins in his home, wherever that lies and whoever owns it.
bool IsAtHome(uid_t uid, const char* path) {
  const passwd* const user = getpwuid(uid);
  const size_t size = user ? std::strlen(user->pw_dir) : 0;
  return size > 1 && !std::strncmp(path, user->pw_dir, size) && (path[size] == '/' || !path[size]);
}

/// Whether a user is to be shut into a folder that isn't his. ProFTPD goes by the path to which a link has led it.
bool IsStrangers(const char* path) {
  char top[PATH_MAX + 1];
  std::snprintf(top, sizeof top, "%s/", path);
  struct stat status;
  const bool owned = CutAfterUsersFolder(top) && stat(top, &status) == 0;
  for (const uid_t uid : worked_as)
    if (uid && (!owned || status.st_uid != uid) && !IsAtHome(uid, path) && IsPanelUser(uid)) return true;
  return false;
}

/// How many places somebody may have; 0 where the setting doesn't bound them.
int Places(const char* setting) {
  const char* const places = std::getenv(setting);
  return places ? std::atoi(places) : 0;
}

/// Takes one of somebody's places in a server that has a process for each: nobody takes all of them with requests that
/// hang. A place is a byte of the file, and its lock ends with the returned descriptor. -1 when there is none left; 0
/// where they aren't bounded.
int TakePlace(int count, const char* path, off_t whose) {
  const int file = count ? Open(path, O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600) : -1;
  if (file < 0) return 0;
  for (int place = 0; place < count; ++place) {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    lock.l_start = whose * count + place;
    lock.l_len = 1;
    if (!fcntl(file, F_OFD_SETLK, &lock)) return file;
  }
  close(file);
  return -1;
}

/// A user's place lasts as long as the process. What he loads into that could lock the whole file, so each has his own.
bool HasPlace(uid_t uid) {
  static uid_t served = 0;
  char path[64];
  std::snprintf(path, sizeof path, "/var/lock/apache2/places.%u", uid);
  if (served != uid && TakePlace(Places("PANVERA_PLACES"), path, 0) < 0) return false;
  served = uid;
  return true;
}

/// How many seconds of a processor's time this process may take.
void BoundTime(rlim_t seconds) {
  rlimit time{};
  getrlimit(RLIMIT_CPU, &time);
  time.rlim_cur = std::min(seconds, time.rlim_max);
  setrlimit(RLIMIT_CPU, &time);
}

/// With ITK, Apache follows a .htaccess before it becomes the site's owner. One that keeps it busy for hours would take
/// all processes, which no suspension ends: so that takes a place of his too, and has its time.
void BeginForOwner(const char* path) {
  static const bool has_itk = IsApache() && dlsym(RTLD_DEFAULT, "mpm_itk_module");
  char folder[PATH_MAX];
  std::snprintf(folder, sizeof folder, "%s", path);
  struct stat status;
  if (!has_itk || !CutAfterUsersFolder(folder) || stat(folder, &status) || !IsPanelUser(status.st_uid)) return;
  if (!HasPlace(status.st_uid)) {
    dprintf(STDERR_FILENO, "User %u has no more places (PANVERA_PLACES): a request is refused.\n", status.st_uid);
    _exit(0);
  }
  BoundTime(20);
}

/// Dovecot forgets its environment as it begins.
const int deliveries = Places("PANVERA_DELIVERIES");

/// The process that delivers, and not what that has started.
pid_t delivering = 0;

void EndDelivery(int signal) {
  if (getpid() != delivering) return;
  constexpr char words[] = "This delivery has crashed.\n";
  _exit(signal && write(STDERR_FILENO, words, sizeof words - 1) < 0);
}

/// Dovecot bears only some deliveries that end with an error, and then lets everybody's mail wait. What an owner has in
/// his box can make all of its own fail: a damaged index, or a rule that takes the whole stack. They end without one,
/// and the mail server tries the letter again.
void EndWithoutErrors() {
  if (delivering) return;
  delivering = getpid();
  static char room[1 << 16];
  const stack_t stack{room, 0, sizeof room};
  sigaltstack(&stack, nullptr);
  struct sigaction end {};
  end.sa_handler = EndDelivery;
  end.sa_flags = SA_ONSTACK | static_cast<int>(SA_RESETHAND);
  for (const int signal : {SIGABRT, SIGBUS, SIGFPE, SIGSEGV}) sigaction(signal, &end, nullptr);
  std::atexit([] { EndDelivery(0); });
}

/// Whether the user as whom Dovecot works may use enough of the disk for an ordinary letter. While the disk itself is
/// full, letters wait with the mail server.
bool LetterFits() {
  const passwd* const user = getpwuid(geteuid());
  const int file = Open(user ? user->pw_dir : "", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600);
  const bool full = (file < 0 || fallocate(file, 0, 0, 1 << 17)) && errno == EDQUOT;
  if (file >= 0) syscall(SYS_close, file);
  return !full;
}

/// Known from the beginning, for Dovecot gives its processes other names.
const bool is_delivery =
    !std::strcmp(program_invocation_short_name, "lmtp") || !std::strcmp(program_invocation_short_name, "dovecot-lda");

/// It delivers mail as each box's owner, who can make that wait: by a lock, or by a lease on the box's files. Such
/// deliveries leave the others places, and one too many ends. The panel waits for them by their places; what looks for
/// room in a box has its own, and keeps them for a minute.
void TakeDelivery(uid_t uid) {
  if (deliveries && uid) EndWithoutErrors();
  static int place = 0;
  if (place > 0) syscall(SYS_close, place);
  const char* const places = is_delivery ? "/run/dovecot/panvera-deliveries" : "/run/dovecot/panvera-questions";
  place = uid ? TakePlace(deliveries, places, uid) : 0;
  if (place < 0) _exit(0);
}

/// What a delivery doesn't find. Dovecot follows the compiled form of a box's sorting rules blindly, and can become
/// root again: by one that the owner has made himself he would lead it anywhere. Without it the rules are compiled for
/// each letter. And for its statistics it would be root for a moment when a letter is saved, and lose its place to
/// another delivery: the mail server would send the letter once more.
bool IsHidden(const char* path) {
  const std::string_view file = is_delivery ? path : "";
  return file.ends_with(".svbin") || file == "/proc/self/io";
}

/// Apache has the logs of all sites open, and a pipe whose every byte ends one of its processes. What a user loads into
/// his process could write there, and empty the logs, so it keeps only his own. Where they wait for visitors, as root,
/// he could add an event whose pointer they would follow. And for the files whose locks all take in turn he gets one
/// that nobody waits for.
void LeaveOthersFiles(int nowhere) {
  constexpr int longest_gap = 64;
  struct stat status;
  ino_t ending = 0;
  for (int fd = STDERR_FILENO + 1, gap = 0; gap < longest_gap; ++fd) {
    gap = fstat(fd, &status) ? gap + 1 : 0;
    if (gap) continue;
    const bool is_pipe = S_ISFIFO(status.st_mode);
    // Logs may go to other pipes, which are waited for.
    if (is_pipe && fcntl(fd, F_GETFL) & O_NONBLOCK) ending = status.st_ino;
    // The server's own have another mode, and no quota bounds them. One that an administrator has for all sites stays.
    const auto is_at = [fd](std::string_view path) { return Place(fd).path == path; };
    const bool is_log =
        S_ISREG(status.st_mode) && ((status.st_mode & 0777) == 0660 || is_at("/var/log/apache2/access.log") ||
                                    is_at("/var/log/apache2/other_vhosts_access.log"));
    const bool is_waiting = !(status.st_mode & S_IFMT);  // what the kernel makes without a file, as by epoll_create
    if ((is_pipe && status.st_ino == ending) || (is_log && status.st_gid != getegid()) || is_waiting)
      dup3(nowhere, fd, O_CLOEXEC);
    const bool is_lock = !status.st_nlink && std::strstr(Place(fd).path, "/lock/apache2/");
    const int own = is_lock ? memfd_create("lock", MFD_CLOEXEC) : -1;
    if (own >= 0) dup3(own, fd, O_CLOEXEC);
    if (own >= 0) close(own);
  }
}

/// Whether this process of Apache's takes visitors.
bool takes_visitors = false;

/// The memory that this process shares. With all its modules the kernel takes more than a millisecond to tell. So each
/// of Apache's processes asks before it takes its first visitor, and those that it starts for them know it.
struct {
  bool is_known = false;
  std::vector<std::pair<void*, size_t>> parts;
} shared;

void FindSharedMemory() {
  FILE* const maps = std::fopen("/proc/self/maps", "re");
  shared.is_known = maps;
  shared.parts.clear();
  char line[PATH_MAX + 128];
  while (maps && std::fgets(line, sizeof line, maps)) {
    void *begin = nullptr, *end = nullptr;
    char rights[5] = "";
    std::sscanf(line, "%p-%p %4s", &begin, &end, rights);
    if (!std::strcmp(rights, "rw-s") && std::strstr(line, " /dev/zero "))
      shared.parts.emplace_back(begin, static_cast<char*>(end) - static_cast<char*>(begin));
  }
  if (maps) std::fclose(maps);
}

/// Apache's processes share memory. By a list there the first one starts and ends the others. And by offsets and
/// pointers among the visitors' TLS sessions and digest log-ins they all find their way, while they are still root, or
/// as other users: whoever writes there rules them. So a user's process gets copies of its own.
///
/// Only what Apache's own library shares begins with its length, or is the one page of a lock. The rest is that of
/// PHP's extensions.
bool LeaveSharedMemory(bool of_php) {
  if (!takes_visitors || !shared.is_known) FindSharedMemory();
  const auto page = static_cast<size_t>(getpagesize());
  bool left = shared.is_known;
  for (const auto& [begin, size] : shared.parts) {
    if (!left) break;
    const size_t length = *static_cast<const size_t*>(begin);
    const bool is_lock = length > size || size - length >= page;
    if (of_php != (is_lock && size != page)) continue;
    void* const copy = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    left = copy != MAP_FAILED;
    // A lock begins anew: who holds it now would never give the copy back.
    if (left && !is_lock) std::memcpy(copy, begin, size);
    // Most of a new store is empty, and reading that would take memory for it.
    for (size_t at = 0; left && of_php && at < size; at += page) {
      char* const from = static_cast<char*>(begin) + at;
      unsigned char is_written = 0;
      if (!mincore(from, page, &is_written) && is_written & 1) std::memcpy(static_cast<char*>(copy) + at, from, page);
    }
    left = left && mremap(copy, size, size, MREMAP_MAYMOVE | MREMAP_FIXED, begin) != MAP_FAILED;
  }
  return left;
}

/// PHP's extension APCu has one store for all sites. There a customer would read a neighbour's passwords, and put
/// objects that run what he likes as that neighbour. So with ITK each request has an empty one: Apache's first process
/// makes the store its own before it starts the others.
[[maybe_unused]] const int parts_store = pthread_atfork(
    [] {
      if (!takes_visitors && !geteuid() && IsApache() && dlsym(RTLD_DEFAULT, "mpm_itk_module")) LeaveSharedMemory(true);
    },
    nullptr, nullptr);

/// A function of OpenSSL's. FTP servers load that so that only their module for TLS finds it.
template <class Function>
Function* OfOpenSsl(const char* name) {
  void* const library = dlopen("libssl.so.3", RTLD_LAZY | RTLD_NOLOAD);
  return reinterpret_cast<Function*>(dlsym(library ? library : RTLD_NEXT, name));
}

/// What Apache has for TLS, with the keys of all sites' certificates. It is still needed when this library ends.
std::vector<SSL_CTX*>& Tls() {
  static auto& all = *new std::vector<SSL_CTX*>;
  return all;
}

/// What a customer loads into his process would find them in its memory. OpenSSL clears what it frees, and his
/// connection holds its own. By those of the tickets he could answer returning visitors in a neighbour's place, too.
void LeaveKeys() {
  if (Tls().empty()) return;
  static const auto set = OfOpenSsl<decltype(SSL_CTX_ctrl)>("SSL_CTX_ctrl");
  static const auto key = OfOpenSsl<decltype(SSL_CTX_get0_privatekey)>("SSL_CTX_get0_privatekey");
  static const auto free = OfOpenSsl<decltype(EVP_PKEY_free)>("EVP_PKEY_free");
  char others[80];  // the size that OpenSSL asks for
  if (getrandom(others, sizeof others, 0) != sizeof others) return;
  for (SSL_CTX* const site : Tls()) {
    set(site, SSL_CTRL_SET_TLSEXT_TICKET_KEYS, sizeof others, others);
    for (long which = SSL_CERT_SET_FIRST; set(site, SSL_CTRL_SET_CURRENT_CERT, which, nullptr) == 1;
         which = SSL_CERT_SET_NEXT)
      free(key(site));
  }
}

/// What a daemon starts inherits all that isn't closed for it, and a customer can take over what runs as him. Apache's
/// module for FastCGI leaves him the pipe by which it is told what to start as the web server's own account, and
/// Dovecot the socket on which everybody's mail arrives.
void CloseForPrograms() {
  constexpr int longest_gap = 64;
  for (int fd = STDERR_FILENO + 1, gap = 0; gap < longest_gap; ++fd) gap = fcntl(fd, F_SETFD, FD_CLOEXEC) ? gap + 1 : 0;
}

/// Whom this process of Apache's serves: his connection, and his place until that is closed.
struct Visitor {
  int socket = -1, place = -1;
  off_t first = 0, count = 0;  // the places of his address
} visitor;

constexpr char VisitorsPlaces[] = "/var/lock/apache2/visitors";

/// The process that waits for a customer's keeps the visitor's place. With the same descriptor he could take those of
/// all visitors. By one with this mode he can't read, write or lock, only ask.
void LeavePlaces() {
  constexpr int neither = O_RDWR | O_WRONLY;
  if (visitor.place < 0) return;
  const int asks = Open(VisitorsPlaces, neither | O_CLOEXEC);
  if (asks >= 0) dup3(asks, visitor.place, O_CLOEXEC);
  syscall(SYS_close, asks >= 0 ? asks : visitor.place);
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

/// Asks that function of ours before all others.
template <class Answer>
void Hook(const char* name, Answer* ours) {
  using Function = void (*)(Answer*, const char* const*, const char* const*, int);
  if (const auto hook = reinterpret_cast<Function>(dlsym(RTLD_DEFAULT, name))) hook(ours, nullptr, nullptr, 0);
}

/// 0 when the peer has none.
in_addr_t Ip4(const sockaddr_in6& peer) {
  in_addr address{};
  if (peer.sin6_family == AF_INET) address = reinterpret_cast<const sockaddr_in&>(peer).sin_addr;
  if (peer.sin6_family == AF_INET6 && IN6_IS_ADDR_V4MAPPED(&peer.sin6_addr))
    std::memcpy(&address, peer.sin6_addr.s6_addr + 12, sizeof address);
  return ntohl(address.s_addr);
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

/// mod_fcgid keeps its table in /dev/shm, which a customer's program can fill: Apache would end at its next reload. Its
/// processes inherit the table, so it needs no name.
int shm_open(const char* name, int flags, mode_t mode) {
  static const auto share = reinterpret_cast<int (*)(const char*, int, mode_t)>(dlsym(RTLD_NEXT, "shm_open"));
  const int fd = IsApache() && geteuid() == 0 && flags & O_CREAT ? memfd_create(name, MFD_CLOEXEC) : -1;
  return fd < 0 ? share(name, flags, mode) : fd;  // the kernels of some containers have no such memory
}

/// PHP-FPM's package advises a module at each upgrade by which any .htaccess would have Apache run scripts in the pools
/// of all customers, and in that of the web servers' account. Only nginx speaks to them. A link can lead there, so it
/// is judged what was reached.
int connect(int socket, const sockaddr* address, socklen_t size) {
  const int result = static_cast<int>(syscall(SYS_connect, socket, address, size));
  if (result || address->sa_family != AF_UNIX || !IsApache()) return result;
  sockaddr_un peer{};
  socklen_t room = sizeof peer - 1;
  if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &room)) return result;
  const std::string_view path = peer.sun_path;
  // With ITK it asks as the site's owner, whom the system itself keeps out. Sites that an administrator has written by
  // hand can have their pools there.
  const bool is_shared = path.starts_with("/run/php/") && !dlsym(RTLD_DEFAULT, "mpm_itk_module");
  if (!is_shared && !path.starts_with("/var/www/php-fpm/")) return result;
  shutdown(socket, SHUT_RDWR);
  errno = EACCES;
  return -1;
}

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
  if (place > 0) visitor = {fd, place, number * count, count};
  if (place >= 0) return fd;
  close(fd);
  errno = ECONNABORTED;
  return -1;
}

int close(int fd) {
  if (fd >= 0 && fd == visitor.socket) {
    syscall(SYS_close, visitor.place);
    visitor = {};
  }
  return static_cast<int>(syscall(SYS_close, fd));
}

/// Here Apache waits for what a visitor sends. A school or a mobile network has one address for many people, whose
/// browsers keep six connections each for their next request.
int poll(pollfd* files, nfds_t count, int timeout) {
  static const auto wait = reinterpret_cast<int (*)(pollfd*, nfds_t, int)>(dlsym(RTLD_NEXT, "poll"));
  const bool is_visitor = count == 1 && visitor.socket >= 0 && files->fd == visitor.socket && files->events & POLLIN;
  if (!is_visitor || timeout < 0) return wait(files, count, timeout);
  // For the body of a request, which may have a long way too, Apache waits 10 seconds; for a next request 5.
  if (timeout > 5'000 && timeout < 15'000) return wait(files, count, timeout);
  // Whoever has yet to ask for a first page may have a long way. For him Apache waits 20 seconds or more.
  const int silence = timeout < 15'000 ? 300 : 2'000;
  while (true) {
    const int ready = wait(files, 1, std::min(timeout, silence));
    timeout -= silence;
    if (ready || timeout <= 0 || IsToMakeRoom()) return ready;
  }
}

/// Apache bounds a script before suexec makes it the owner's. With a small RLimitMEM in his .htaccess that can't read
/// who is in the large group which keeps him from the message bus, and so from all memory, and it doesn't say so.
int setrlimit(int resource, const rlimit* limit) noexcept {
  constexpr rlim_t least = 64 << 20;
  rlimit bound = *limit;
  if (IsApache() && (resource == RLIMIT_AS || resource == RLIMIT_DATA))
    bound = {std::max(bound.rlim_cur, least), std::max(bound.rlim_max, least)};
  return static_cast<int>(syscall(SYS_prlimit64, 0, resource, &bound, nullptr));
}

/// Apache finds its modules' functions here. Behind nginx it has no HTTPS of its own, and the .htaccess that leads
/// everybody there would lead them in a circle.
void* apr_dynamic_fn_retrieve(const char* name) {
  static const auto find = reinterpret_cast<void* (*)(const char*)>(dlsym(RTLD_NEXT, "apr_dynamic_fn_retrieve"));
  if (std::strcmp(name, "ssl_is_https") || !std::getenv("PANVERA_PLACES")) return find(name);
  if (const auto sort = reinterpret_cast<void (*)()>(dlsym(RTLD_DEFAULT, "apr_hook_sort_all"))) {
    Hook("ap_hook_default_port", HttpsPort);
    Hook("ap_hook_http_scheme", HttpsScheme);
    sort();
  }
  return reinterpret_cast<void*>(AsksByHttps);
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

SSL_CTX* SSL_CTX_new(const SSL_METHOD* method) {
  static const auto make = OfOpenSsl<decltype(SSL_CTX_new)>("SSL_CTX_new");
  SSL_CTX* const made = make(method);
  if (made && IsApache() && !takes_visitors) Tls().push_back(made);
  return made;
}

/// Those without their keys stay until the process ends. A visitor's connection only lets go of them here.
void SSL_CTX_free(SSL_CTX* old) {
  static const auto free = OfOpenSsl<decltype(SSL_CTX_free)>("SSL_CTX_free");
  const bool is_apaches = IsApache() && std::find(Tls().begin(), Tls().end(), old) != Tls().end();
  if (is_apaches && is_owner) return;
  if (is_apaches && !takes_visitors) std::erase(Tls(), old);
  free(old);
}

/// Apache's processes inherit what the first one has freed, such as the text of the keys that it has read last.
void CRYPTO_free(void* memory, const char* /*file*/, int /*line*/) {
  if (memory && IsApache() && !takes_visitors) explicit_bzero(memory, malloc_usable_size(memory));
  std::free(memory);
}

int fclose(FILE* file) {
  static const auto end = reinterpret_cast<int (*)(FILE*)>(dlsym(RTLD_NEXT, "fclose"));
  if (IsApache() && !takes_visitors && __freading(file)) explicit_bzero(file->_IO_buf_base, __fbufsize(file));
  return end(file);
}

/// Here a process becomes somebody else for good: one of Apache's a site's owner, or before that the web server's
/// account.
int setuid(uid_t uid) noexcept {
  static const auto become = reinterpret_cast<int (*)(uid_t)>(dlsym(RTLD_NEXT, "setuid"));
  const bool begins = IsApache() && uid != geteuid() && IsPanelUser(uid);
  if (begins && !(HasPlace(uid) && LeaveSharedMemory(false))) {
    errno = EAGAIN;
    return -1;
  }
  if (begins) LeavePlaces();
  if (become(uid)) return -1;
  if (IsApache()) BoundTime(RLIM_INFINITY);
  CloseForPrograms();
  is_owner = begins;
  if (begins) LeaveKeys();
  if (begins) unsetenv("LD_PRELOAD");  // what his scripts start is no server, and may read pipes
  // What his scripts start would write into the server's own log, which no quota bounds.
  const int nowhere = begins ? Open("/dev/null", O_WRONLY | O_CLOEXEC) : -1;
  if (nowhere >= 0) {
    dup2(nowhere, STDERR_FILENO);
    LeaveOthersFiles(nowhere);
    close(nowhere);
  }
  return 0;
}

/// Dovecot leaves a program that an owner's rule starts only his own group, and so would let him reach the message bus:
/// he can take over what runs as him. Who is kept from that stays so.
int setgroups(size_t count, const gid_t* groups) noexcept {
  static const auto set = reinterpret_cast<int (*)(size_t, const gid_t*)>(dlsym(RTLD_NEXT, "setgroups"));
  constexpr size_t most = 64;
  gid_t present[most], wanted[most + 1];
  const int had = getgroups(most, present);
  const group* const closed = had > 0 ? getgrnam("axosecure") : nullptr;
  const auto has = [closed](const gid_t* list, size_t size) {
    return std::find(list, list + size, closed->gr_gid) != list + size;
  };
  if (!closed || count > most || !has(present, static_cast<size_t>(had)) || has(groups, count))
    return set(count, groups);
  std::copy_n(groups, count, wanted);
  wanted[count] = closed->gr_gid;
  return set(count + 1, wanted);
}

/// Dovecot tells the mail server here whether a box is full. It can't while there is a letter that only root may read,
/// and would have all others wait for that. It does deliver them. And it doesn't ask whether the owner has used up his
/// disk space: then the letter would be returned later.
void o_stream_nsend_str(void* stream, const char* text) {
  static const auto send = reinterpret_cast<void (*)(void*, const char*)>(dlsym(RTLD_NEXT, "o_stream_nsend_str"));
  const std::string_view answer = text;
  if (answer.starts_with("action=DEFER_IF_PERMIT")) text = "action=DUNNO\n\n";
  if (answer.starts_with("action=OK") && !LetterFits()) text = "action=552 5.2.2 Not enough disk space\n\n";
  send(stream, text);
}

int seteuid(uid_t uid) noexcept {
  TakeDelivery(uid);
  WorkAs(uid);
  return setresuid(-1, uid, -1);
}

/// So vsftpd becomes an account's owner, enters the folder, and is root again to shut him in there.
int setreuid(uid_t real, uid_t effective) noexcept {
  WorkAs(effective);
  return static_cast<int>(syscall(SYS_setreuid, real, effective));
}

int open(const char* path, int flags, ...) {
  mode_t mode = 0;
  if ((flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE) {
    va_list more;
    va_start(more, flags);
    mode = va_arg(more, mode_t);
    va_end(more);
  }
  if (IsLocks(path)) return OpenOwnLocks(path, flags);
  if (IsHidden(path)) {
    errno = ENOENT;
    return -1;
  }
  const bool may_wait = (flags & (O_ACCMODE | O_NONBLOCK | O_PATH)) == O_RDONLY;
  const int fd = Judge(path, may_wait ? OpenToRead(path, flags, mode) : Open(path, flags, mode));
  if (fd >= 0 && !is_owner && std::string_view(path).ends_with("/.htaccess")) BeginForOwner(path);
  return fd;
}

DIR* opendir(const char* path) {
  const int folder = Judge(path, Open(path, O_RDONLY | O_DIRECTORY | O_NONBLOCK | O_CLOEXEC));
  return folder < 0 ? nullptr : fdopendir(folder);
}

int chdir(const char* path) {
  const int folder = Judge(path, Open(path, O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (folder < 0) return -1;
  const int result = fchdir(folder), error = errno;
  close(folder);
  errno = error;
  return result;
}

int chroot(const char* path) noexcept {
  char here[PATH_MAX];
  const bool is_here = !std::strcmp(path, ".") && getcwd(here, sizeof here);
  if (IsStrangers(is_here ? here : path)) {
    errno = EACCES;
    return -1;
  }
  return chdir(path) == 0 ? static_cast<int>(syscall(SYS_chroot, ".")) : -1;
}

}  // extern "C"
