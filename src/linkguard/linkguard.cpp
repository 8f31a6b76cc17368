// Keeps nginx from being led astray by a link: it loads this library first (LD_PRELOAD). It follows one only to what
// belongs to the link's owner, but looks at the two one after the other. A user who swaps a link with a file that isn't
// his, such as a log of his sites, would meanwhile get what root or the web server can read.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdarg>

namespace {

int Open(int folder, const char* name, int flags, mode_t mode = 0) {
  return static_cast<int>(syscall(SYS_openat, folder, name, flags, mode));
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
  if (fd < 0 || (!fstat(fd, &target) && target.st_uid == own.st_uid)) return fd;
  close(fd);
  errno = ELOOP;
  return -1;
}

}  // namespace

/// nginx opens each part of a path by it, and nothing else.
extern "C" int openat64(int folder, const char* name, int flags, ...) {
  mode_t mode = 0;
  if (flags & O_CREAT) {
    va_list more;
    va_start(more, flags);
    mode = va_arg(more, mode_t);
    va_end(more);
  }
  const int fd = Open(folder, name, flags | O_NOFOLLOW, mode);
  const bool may_be_link = fd < 0 && (errno == ELOOP || errno == ENOTDIR);
  return may_be_link && !(flags & (O_NOFOLLOW | O_CREAT)) ? Follow(folder, name, flags) : fd;
}
