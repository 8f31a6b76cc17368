// Keeps a daemon that serves all users' files from being led astray: a path that goes through a user's folder has to
// end in that folder. The daemon loads this library first (LD_PRELOAD), and its own calls go by here.
//
// Apache and the FTP servers look for links before they open a path, or not at all. A user who swaps a folder for a
// link in between would get his neighbour's files from them. Here it is judged what was really opened.
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

#include "apache.h"
#include "dovecot.h"
#include "log.h"
#include "shared.h"

namespace homeguard {
namespace {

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

/// The accounts as which this process has worked, and zeros.
uid_t worked_as[8];

void WorkAs(uid_t uid) {
  uid_t* place = worked_as;
  while (place != std::end(worked_as) && *place && *place != uid) ++place;
  if (place != std::end(worked_as)) *place = uid;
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
  const uid_t owner = OwnerOf(top);
  for (const uid_t uid : worked_as)
    if (uid && uid != owner && !IsAtHome(uid, path) && IsPanelUser(uid)) return true;
  return false;
}

}  // namespace
}  // namespace homeguard

using namespace homeguard;

extern "C" {

int seteuid(uid_t uid) noexcept {
  TakeDelivery(uid);
  WorkAs(uid);
  return StaysWith(uid) ? 0 : setresuid(-1, uid, -1);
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
  const int fd = Judge(path, may_wait ? OpenToRead(path, flags, mode) : OpenByWebServer(path, flags, mode));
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
