// Keeps nginx from being led astray by a link: it loads this library first (LD_PRELOAD). It follows one only to what
// belongs to the link's owner, but looks at the two one after the other. A user who swaps a link with a file that isn't
// his, such as a log of his sites, would meanwhile get what root or the web server can read.
#include <fcntl.h>
#include <grp.h>
#include <homeguard/log.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace {

int Open(int folder, const char* name, int flags, mode_t mode = 0) {
  return static_cast<int>(syscall(SYS_openat, folder, name, flags, mode));
}

/// Where a descriptor's file lies, with a slash at the end; empty when that is too deep for the kernel to tell.
struct Place {
  explicit Place(int fd) {
    char link[32];
    std::snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
    const ssize_t size = readlink(link, path, PATH_MAX - 1);
    std::strcpy(path + (size > 0 ? size : 0), size > 0 ? "/" : "");
  }
  char path[PATH_MAX + 1];
};

/// How long the beginning of an absolute path is that ends with a folder which isn't root's; 0 when there is none.
size_t UsersFolder(char* path) {
  struct stat status;
  for (char* end = path; (end = std::strchr(end + 1, '/'));) {
    *end = '\0';
    const bool is_users = stat(path, &status) == 0 && status.st_uid != 0;
    *end = '/';
    if (is_users) return end + 1 - path;
  }
  return 0;
}

/// Whether a user can have led one of root's links out of his folder. He can move it from where an administrator has
/// made it, and put a link of his own in its way: by "public_html -> www" he would get all that is root's, and through
/// that his neighbours' files.
bool IsLedAstray(int folder, char* target, int fd) {
  Place link(folder);
  if (!*link.path) return true;
  const size_t size = UsersFolder(link.path);
  const bool is_fixed = *target == '/' && !UsersFolder(target);
  return size && !is_fixed && std::strncmp(link.path, Place(fd).path, size) != 0;
}

gid_t GroupOf(const char* name) {
  const group* const found = getgrnam(name);
  return found ? found->gr_gid : static_cast<gid_t>(-1);
}

/// The group that customers' homes have, and that of an earlier version's; read before nginx begins.
const gid_t HomesGroup = GroupOf("axohomes"), EarlierGroup = GroupOf("axosecure");

/// Whether a user's link leads into somebody else's home. He can have a folder of his own in there, from when the two
/// worked together, and would be shown whatever that one has put into it since.
bool IsInOthersHome(int folder, uid_t owner, int fd) {
  Place link(folder), target(fd);
  const size_t size = UsersFolder(target.path);
  if (!size) return !*target.path;
  if (!std::strncmp(link.path, target.path, size)) return false;
  target.path[size - 1] = '\0';
  struct stat home;
  if (stat(target.path, &home) != 0) return true;
  return (home.st_gid == HomesGroup || home.st_gid == EarlierGroup) && home.st_uid != owner;
}

/// Whatever stands there by now: this very link is read, and judged by its own owner.
int Follow(int folder, const char* name, int flags) {
  const int link = Open(folder, name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
  if (link < 0) return -1;
  struct stat own, target;
  char path[PATH_MAX];
  const bool is_link = !fstat(link, &own) && S_ISLNK(own.st_mode);
  const ssize_t size = is_link ? readlinkat(link, "", path, sizeof path) : -1;
  close(link);
  if (size <= 0 || size == sizeof path) {
    errno = is_link ? ELOOP : ENOTDIR;  // nginx logs the first as critical
    return -1;
  }
  path[size] = '\0';
  const int fd = Open(folder, path, flags);
  if (fd < 0) return fd;
  const bool is_own = !fstat(fd, &target) && target.st_uid == own.st_uid;
  if (is_own && !(own.st_uid ? IsInOthersHome(folder, own.st_uid, fd) : IsLedAstray(folder, path, fd))) return fd;
  close(fd);
  errno = ELOOP;
  return -1;
}

/// At each reload nginx frees the settings that it had, half a megabyte for each site, and then starts its new
/// processes. The C library would keep that memory, for all of them.
[[maybe_unused]] const int gives_back = pthread_atfork([] { malloc_trim(0); }, nullptr, nullptr);

mode_t ModeIn(int flags, va_list more) {
  return flags & O_CREAT ? va_arg(more, mode_t) : 0;
}

}  // namespace

/// nginx opens each part of a path by it, from the home on, and nothing else.
extern "C" int openat64(int folder, const char* name, int flags, ...) {
  va_list more;
  va_start(more, flags);
  const int fd = Open(folder, name, flags | O_NOFOLLOW, ModeIn(flags, more));
  va_end(more);
  const bool may_be_link = fd < 0 && (errno == ELOOP || errno == ENOTDIR);
  return may_be_link && !(flags & (O_NOFOLLOW | O_CREAT)) ? Follow(folder, name, flags) : fd;
}

/// All else, such as its logs.
extern "C" int open64(const char* path, int flags, ...) {
  va_list more;
  va_start(more, flags);
  const int fd = OpenByWebServer(path, flags, ModeIn(flags, more));
  va_end(more);
  return fd;
}
