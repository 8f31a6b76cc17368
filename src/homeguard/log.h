#pragma once
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

/// How a web server opens a file. Root opens the sites' logs. While an administrator has /var/www open to all, as after
/// "chmod -R 777", a customer can put a link to any file of root's in the place of one, and what he then asks of his
/// site would be written there. An administrator's own link is followed.
inline int OpenByWebServer(const char* path, int flags, mode_t mode) {
  const auto open = [&](int more) { return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags | more, mode)); };
  if (!(flags & O_APPEND) || geteuid() != 0) return open(0);
  const int log = open(O_NOFOLLOW);
  if (log >= 0 || errno != ELOOP) return log;
  struct stat link;
  if (lstat(path, &link) == 0 && link.st_uid == 0) return open(0);
  unlink(path);
  return open(O_NOFOLLOW);
}
