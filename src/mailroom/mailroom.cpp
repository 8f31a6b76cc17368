// Leaves everybody room to read his mail: Dovecot's processes for it load this library first (LD_PRELOAD).
#include <dlfcn.h>
#include <homeguard/places.h>

#include <cstdio>

namespace {

/// Dovecot forgets its environment as it begins.
const int sessions = Places("PANVERA_SESSIONS");

}  // namespace

/// A session becomes the box's owner, and takes one of his places until it ends. A box may have only some from an
/// address, but an owner can have hundreds of boxes, and a program here comes from several addresses.
extern "C" int setuid(uid_t uid) noexcept {
  static const auto become = reinterpret_cast<int (*)(uid_t)>(dlsym(RTLD_NEXT, "setuid"));
  if (uid && TakePlace(sessions, "/run/dovecot/panvera-sessions", uid) < 0) {
    dprintf(STDERR_FILENO, "User %u has no more places for sessions (PANVERA_SESSIONS).\n", uid);
    _exit(0);
  }
  return become(uid);
}
