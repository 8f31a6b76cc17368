#pragma once
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstring>
#include <string_view>

/// Whether a link, pipe or folder is a customer's. After "chown -R www-data /var/www" an administrator's is the web
/// server's.
inline bool IsCustomers(const struct stat& there) {
  return there.st_uid >= 100;  // below that Debian numbers its own accounts
}

/// How a web server opens a file. Root opens the sites' logs. While an administrator has /var/www open to all, as after
/// "chmod -R 777", a customer can put a link to any file of root's in the place of one, or of their folder, and what he
/// then asks of his site would be written there. Or a pipe or folder, and no site could be changed, nor the server
/// start. An administrator's own link or pipe is used.
inline int OpenByWebServer(const char* path, int flags, mode_t mode) {
  const auto open = [&](int more) { return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags | more, mode)); };
  if (!(flags & O_APPEND) || geteuid() != 0) return open(0);
  struct stat there;
  char other[PATH_MAX];
  const char* const name = std::strrchr(path, '/');
  std::snprintf(other, sizeof other, "%.*s", name ? static_cast<int>(name - path) : 0, path);
  // An administrator's applications elsewhere have such links of their own.
  if (std::string_view(other).ends_with("/httpd-logs") && lstat(other, &there) == 0 && S_ISLNK(there.st_mode) &&
      IsCustomers(there) && unlink(other) == 0)
    mkdir(other, 0711);
  const bool is_odd = lstat(path, &there) == 0 && !S_ISREG(there.st_mode) && !S_ISCHR(there.st_mode);
  if (is_odd && !IsCustomers(there)) return open(0);
  std::snprintf(other, sizeof other, "%s.%d", path, getpid());
  if (is_odd && unlink(path) != 0) rename(path, other);
  return open(O_NOFOLLOW);
}
