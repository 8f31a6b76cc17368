#pragma once
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>

// For the libraries that daemons load first (LD_PRELOAD).

/// Not by what they may have in the place of open().
inline int Open(const char* path, int flags, mode_t mode = 0) {
  return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

/// How many places somebody may have; 0 where the setting doesn't bound them.
inline int Places(const char* setting) {
  const char* const places = std::getenv(setting);
  return places ? std::atoi(places) : 0;
}

/// Takes one of somebody's places in a server that has a process for each: nobody takes all of them with requests that
/// hang. A place is a byte of the file, and its lock ends with the returned descriptor. -1 when there is none left; 0
/// where they aren't bounded.
inline int TakePlace(int count, const char* path, off_t whose) {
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
