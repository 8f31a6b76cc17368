#pragma once
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <cstdio>

/// How a web server opens a file. Root opens the sites' logs. While an administrator has /var/www open to all, as after
/// "chmod -R 777", a customer can put a link to any file of root's in the place of one, and what he then asks of his
/// site would be written there. Or a pipe or folder, and no site could be changed, nor the server start. An
/// administrator's own link or pipe is used.
inline int OpenByWebServer(const char* path, int flags, mode_t mode) {
  const auto open = [&](int more) { return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags | more, mode)); };
  if (!(flags & O_APPEND) || geteuid() != 0) return open(0);
  struct stat there;
  const bool is_odd = lstat(path, &there) == 0 && !S_ISREG(there.st_mode) && !S_ISCHR(there.st_mode);
  if (is_odd && there.st_uid == 0) return open(0);
  char aside[PATH_MAX];
  std::snprintf(aside, sizeof aside, "%s.%d", path, getpid());
  if (is_odd && unlink(path) != 0) rename(path, aside);
  return open(O_NOFOLLOW);
}
