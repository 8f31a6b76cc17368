// bin/run_as UID GID GROUPS FOLDER PROGRAM NAME [ARGUMENT...]
//
// Becomes the user, enters the folder with his rights, and becomes the program. GROUPS have "," between them; an empty
// FOLDER is the present one. libaxo starts a user's programs by it: whoever started it waits until it runs, and it is
// root's for so long, so the user can't halt it and what waits with it.
#include <errno.h>
#include <fcntl.h>
#include <grp.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/uio.h>
#include <unistd.h>

namespace {

constexpr int MostGroups = 65536;  // the kernel's own limit
gid_t groups[MostGroups];

bool BecomeUser(uid_t uid, gid_t gid, char* list) {
  int count = 0;
  for (char* end; *list && count < MostGroups; list = *end ? end + 1 : end)
    groups[count++] = static_cast<gid_t>(strtoul(list, &end, 10));
  return !setgroups(count, groups) && !setgid(gid) && !setuid(uid);
}

/// Root may have started all this from a terminal. Its shell would obey what the user's program types into that.
void LeaveTerminal() {
  const int terminal = open("/dev/tty", O_RDWR | O_NOCTTY | O_CLOEXEC);
  if (terminal < 0) return;
  ioctl(terminal, TIOCNOTTY);
  close(terminal);
}

int Fail(const char* program, const char* step) {
  const char* const words[] = {program, " did not start: failed to ", step, ": ", strerrordesc_np(errno), "\n"};
  iovec parts[6];
  for (int i = 0; i < 6; ++i)
    parts[i] = {const_cast<char*>(words[i] ? words[i] : "?"), strlen(words[i] ? words[i] : "?")};
  return writev(2, parts, 6) < 0 ? 2 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 7) return 1;
  const char *const folder = argv[4], *const program = argv[5];
  const auto number = [](const char* text) { return static_cast<unsigned>(strtoul(text, nullptr, 10)); };
  LeaveTerminal();
  if (!BecomeUser(number(argv[1]), number(argv[2]), argv[3])) return Fail(program, "change the user");
  if (*folder && chdir(folder)) return Fail(program, "enter the working directory");
  execv(program, argv + 6);
  return Fail(program, "run the program");
}
