#include <arpa/inet.h>
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "shared.h"

namespace homeguard {

int Open(const char* path, int flags, mode_t mode) {
  return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

Place::Place(int fd) {
  char link[32];
  std::snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
  const ssize_t size = readlink(link, path, sizeof path - 1);
  path[size > 0 ? size : 0] = '\0';
}

bool CutAfterUsersFolder(char* path) {
  for (char* end = path + 1; path[0] == '/' && (end = std::strchr(end, '/')); *end++ = '/') {
    *end = '\0';
    struct stat status;
    if (stat(path, &status) == 0 && status.st_uid != 0 && status.st_uid != geteuid()) return true;
  }
  return false;
}

uid_t OwnerOf(const char* path) {
  char folder[PATH_MAX];
  std::snprintf(folder, sizeof folder, "%s", path);
  struct stat status;
  return CutAfterUsersFolder(folder) && !stat(folder, &status) ? status.st_uid : 0;
}

bool IsApache() {
  return !std::strcmp(program_invocation_short_name, "apache2");
}

bool IsPanelUser(uid_t uid) {
  const passwd* const user = getpwuid(uid);
  const group* const closed = user ? getgrnam("axosecure") : nullptr;
  for (char** name = closed ? closed->gr_mem : nullptr; name && *name; ++name)
    if (!std::strcmp(*name, user->pw_name)) return true;
  return false;
}

void CloseForPrograms() {
  constexpr int longest_gap = 64;
  for (int fd = STDERR_FILENO + 1, gap = 0; gap < longest_gap; ++fd) gap = fcntl(fd, F_SETFD, FD_CLOEXEC) ? gap + 1 : 0;
}

int Places(const char* setting) {
  const char* const places = std::getenv(setting);
  return places ? std::atoi(places) : 0;
}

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

in_addr_t Ip4(const sockaddr_in6& peer) {
  in_addr address{};
  if (peer.sin6_family == AF_INET) address = reinterpret_cast<const sockaddr_in&>(peer).sin_addr;
  if (peer.sin6_family == AF_INET6 && IN6_IS_ADDR_V4MAPPED(&peer.sin6_addr))
    std::memcpy(&address, peer.sin6_addr.s6_addr + 12, sizeof address);
  return ntohl(address.s_addr);
}

}  // namespace homeguard
