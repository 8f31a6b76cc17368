#include <dlfcn.h>
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "dovecot.h"
#include "shared.h"

namespace homeguard {
namespace {

/// Dovecot forgets its environment as it begins.
const int deliveries = Places("PANVERA_DELIVERIES");

/// The process that delivers, and not what that has started.
pid_t delivering = 0;

/// Another mail server than the panel's may name several for one letter.
int recipients = 0;

void EndDelivery(int signal) {
  if (getpid() != delivering) return;
  constexpr char words[] = "This delivery has crashed.\n";
  _exit(signal && write(STDERR_FILENO, words, sizeof words - 1) < 0);
}

/// Dovecot bears only some deliveries that end with an error, and then lets everybody's mail wait. What an owner has in
/// his box can make all of its own fail: a damaged index, or a rule that takes the whole stack. They end without one,
/// and the mail server tries the letter again.
void EndWithoutErrors() {
  if (delivering) return;
  delivering = getpid();
  static char room[1 << 16];
  const stack_t stack{room, 0, sizeof room};
  sigaltstack(&stack, nullptr);
  struct sigaction end {};
  end.sa_handler = EndDelivery;
  end.sa_flags = SA_ONSTACK | static_cast<int>(SA_RESETHAND);
  for (const int signal : {SIGABRT, SIGBUS, SIGFPE, SIGSEGV}) sigaction(signal, &end, nullptr);
  std::atexit([] { EndDelivery(0); });
}

/// Whether the user as whom Dovecot works may use enough of the disk for an ordinary letter. While the disk itself is
/// full, letters wait with the mail server.
bool LetterFits() {
  const passwd* const user = getpwuid(geteuid());
  const int file = Open(user ? user->pw_dir : "", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600);
  const bool full = (file < 0 || fallocate(file, 0, 0, 1 << 17)) && errno == EDQUOT;
  if (file >= 0) syscall(SYS_close, file);
  return !full;
}

/// Known from the beginning, for Dovecot gives its processes other names.
const bool is_delivery =
    !std::strcmp(program_invocation_short_name, "lmtp") || !std::strcmp(program_invocation_short_name, "dovecot-lda");

}  // namespace

void TakeDelivery(uid_t uid) {
  if (deliveries && uid) EndWithoutErrors();
  if (getuid()) return;  // it keeps its owner's place: he can halt what runs as him
  static int place = 0;
  if (place > 0) syscall(SYS_close, place);
  const char* const places = is_delivery ? "/run/dovecot/panvera-deliveries" : "/run/dovecot/panvera-questions";
  place = uid ? TakePlace(deliveries, places, uid) : 0;
  if (place < 0) _exit(0);
}

bool StaysWith(uid_t uid) {
  if (!delivering || recipients > 1) return false;
  if (uid && setresuid(uid, uid, uid)) return false;  // it ends with this letter
  LeaveSettings();
  CloseForPrograms();
  return true;
}

void LeaveSettings() {
  constexpr int all = 64;
  for (int fd = STDERR_FILENO + 1; fd < all; ++fd) {
    sockaddr_un peer{};
    socklen_t size = sizeof peer - 1;
    const bool connected = !getpeername(fd, reinterpret_cast<sockaddr*>(&peer), &size) && peer.sun_family == AF_UNIX;
    if (connected && std::string_view(peer.sun_path).ends_with("/dovecot/config")) shutdown(fd, SHUT_RDWR);
  }
}

bool IsHidden(const char* path) {
  const std::string_view file = is_delivery ? path : "";
  const bool is_roots = file.starts_with("/etc/") || file.starts_with("/var/lib/dovecot/");
  return (file.ends_with(".svbin") && !is_roots) || file == "/proc/self/io";
}

}  // namespace homeguard

using namespace homeguard;

extern "C" {

int mail_storage_service_lookup(void* service, const void* input, void** user, const char** error) {
  static const auto look = reinterpret_cast<int (*)(void*, const void*, void**, const char**)>(
      dlsym(RTLD_NEXT, "mail_storage_service_lookup"));
  ++recipients;
  return look(service, input, user, error);
}

/// Dovecot leaves a program that an owner's rule starts only his own group, and so would let him reach the message bus:
/// he can take over what runs as him. Who is kept from that stays so.
int setgroups(size_t count, const gid_t* groups) noexcept {
  static const auto set = reinterpret_cast<int (*)(size_t, const gid_t*)>(dlsym(RTLD_NEXT, "setgroups"));
  constexpr size_t most = 64;
  gid_t present[most], wanted[most + 1];
  const int had = getgroups(most, present);
  const group* const closed = had > 0 ? getgrnam("axosecure") : nullptr;
  const auto has = [closed](const gid_t* list, size_t size) {
    return std::find(list, list + size, closed->gr_gid) != list + size;
  };
  if (!closed || count > most || !has(present, static_cast<size_t>(had)) || has(groups, count))
    return set(count, groups);
  std::copy_n(groups, count, wanted);
  wanted[count] = closed->gr_gid;
  return set(count + 1, wanted);
}

/// Dovecot tells the mail server here whether a box is full. It can't while there is a letter that only root may read,
/// and would have all others wait for that. It does deliver them. And it doesn't ask whether the owner has used up his
/// disk space: then the letter would be returned later.
void o_stream_nsend_str(void* stream, const char* text) {
  static const auto send = reinterpret_cast<void (*)(void*, const char*)>(dlsym(RTLD_NEXT, "o_stream_nsend_str"));
  const std::string_view answer = text;
  if (answer.starts_with("action=DEFER_IF_PERMIT")) text = "action=DUNNO\n\n";
  if (answer.starts_with("action=OK") && !LetterFits()) text = "action=552 5.2.2 Not enough disk space\n\n";
  send(stream, text);
}

}  // extern "C"
