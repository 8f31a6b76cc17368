#pragma once
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/types.h>

#include <climits>
#include <cstring>

/// What the parts of this library share.
namespace homeguard {

/// The system's own: a daemon's is judged.
int Open(const char* path, int flags, mode_t mode = 0);

/// Where a descriptor's file lies. Empty without /proc, as in a folder that the daemon has made its root: nothing leads
/// out of that.
struct Place {
  explicit Place(int fd);
  bool Holds(const Place& other) const {
    const size_t size = std::strlen(path);
    return !std::strncmp(path, other.path, size) && (!size || other.path[size] == '/' || !other.path[size]);
  }
  char path[PATH_MAX];
};

/// Cuts a path after the first folder that is neither root's nor this process's own; false when there is none. Only
/// root can put anything else in that folder's place.
bool CutAfterUsersFolder(char* path);

/// Who owns that folder; 0 when there is none.
uid_t OwnerOf(const char* path);

/// Dovecot says by its standard error what it refuses. And an FTP server that has shut a user into his folder must look
/// up no account: it would read his files for that, as root.
bool IsApache();

/// The panel's users are all in this group.
bool IsPanelUser(uid_t uid);

/// What a daemon starts inherits all that isn't closed for it, and a customer can take over what runs as him. Apache's
/// module for FastCGI leaves him the pipe by which it is told what to start as the web server's own account, and
/// Dovecot the socket on which everybody's mail arrives.
void CloseForPrograms();

/// How many places somebody may have; 0 where the setting doesn't bound them.
int Places(const char* setting);

/// Takes one of somebody's places in a server that has a process for each: nobody takes all of them with requests that
/// hang. A place is a byte of the file, and its lock ends with the returned descriptor. -1 when there is none left; 0
/// where they aren't bounded.
int TakePlace(int count, const char* path, off_t whose);

/// 0 when the peer has none.
in_addr_t Ip4(const sockaddr_in6& peer);

}  // namespace homeguard
