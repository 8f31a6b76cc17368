// What Apache keeps from the customer whose site a process serves: he can take over what runs as him.
#include <dlfcn.h>
#include <malloc.h>
#include <openssl/ssl.h>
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
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "apache.h"
#include "dovecot.h"
#include "shared.h"

namespace homeguard {
namespace {

constexpr char Locks[] = "/var/lock/apache2/lockdb";

/// Apache writes the first pages of an empty one before it so much as deletes a file, which a full home needs most.
bool HasRoom(int fd) {
  struct stat status;
  if (fstat(fd, &status) || status.st_size > 0 || !fallocate(fd, FALLOC_FL_KEEP_SIZE, 0, 1 << 14)) return true;
  return errno != ENOSPC && errno != EDQUOT;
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

/// The memory that this process shares. With all its modules the kernel takes more than a millisecond to tell. So each
/// of Apache's processes asks before it takes its first visitor, and those that it starts for them know it.
struct {
  bool is_known = false;
  std::vector<std::pair<void*, size_t>> parts;
} shared;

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

}  // namespace

bool is_owner = false;

bool takes_visitors = false;

bool IsLocks(const char* path) {
  return geteuid() != 0 && !std::strncmp(path, Locks, sizeof Locks - 1) && IsApache();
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

void BeginForOwner(const char* path) {
  static const bool has_itk = IsApache() && dlsym(RTLD_DEFAULT, "mpm_itk_module");
  const uid_t owner = has_itk ? OwnerOf(path) : 0;
  if (!owner || !IsPanelUser(owner)) return;
  if (!HasPlace(owner)) {
    dprintf(STDERR_FILENO, "User %u has no more places (PANVERA_PLACES): a request is refused.\n", owner);
    _exit(0);
  }
  BoundTime(20);
}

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

}  // namespace homeguard

using namespace homeguard;

extern "C" {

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

/// Apache bounds a script before suexec makes it the owner's. With a small RLimitMEM in his .htaccess that can't read
/// who is in the large group which keeps him from the message bus, and so from all memory, and it doesn't say so.
int setrlimit(int resource, const rlimit* limit) noexcept {
  constexpr rlim_t least = 64 << 20;
  rlimit bound = *limit;
  if (IsApache() && (resource == RLIMIT_AS || resource == RLIMIT_DATA))
    bound = {std::max(bound.rlim_cur, least), std::max(bound.rlim_max, least)};
  return static_cast<int>(syscall(SYS_prlimit64, 0, resource, &bound, nullptr));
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
  IsApache() ? BoundTime(RLIM_INFINITY) : LeaveSettings();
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

}  // extern "C"
