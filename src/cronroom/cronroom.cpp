// Has cron run its jobs whatever customers do to /tmp: it loads this library first (LD_PRELOAD). What a job prints
// waits in a temporary file, without which no job begins. Who has taken all names there would stop the nightly backups,
// too.
#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

extern "C" FILE* tmpfile() {
  static const auto usual = reinterpret_cast<FILE* (*)()>(dlsym(RTLD_NEXT, "tmpfile"));
  if (FILE* const file = usual()) return file;
  char path[] = "/var/spool/cron/output.XXXXXX";
  const int fd = mkstemp(path);
  if (fd < 0) return nullptr;
  unlink(path);
  return fdopen(fd, "w+");
}
