// Has cron run its jobs whatever customers do to /tmp: it loads this library first (LD_PRELOAD).
#include <dlfcn.h>
#include <security/pam_appl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>

/// What a job prints waits in a temporary file, without which no job begins. Who has taken all names there would stop
/// the nightly backups, too.
extern "C" FILE* tmpfile() {
  static const auto usual = reinterpret_cast<FILE* (*)()>(dlsym(RTLD_NEXT, "tmpfile"));
  if (FILE* const file = usual()) return file;
  char path[] = "/var/spool/cron/output.XXXXXX";
  const int fd = mkstemp(path);
  if (fd < 0) return nullptr;
  unlink(path);
  return fdopen(fd, "w+");
}

/// The environment of a job, which is its owner's process by now. Many a program runs what it has kept in /tmp under a
/// name that everybody knows, and a neighbour can be there first. So a customer's jobs have the folder that his sites
/// have (phpmasters.sh), unless his table names another.
extern "C" char** pam_getenvlist(pam_handle_t* pam) {
  static const auto usual = reinterpret_cast<char** (*)(pam_handle_t*)>(dlsym(RTLD_NEXT, "pam_getenvlist"));
  const void* user = nullptr;
  if (pam_get_item(pam, PAM_USER, &user) == PAM_SUCCESS && user && !pam_getenv(pam, "TMPDIR")) {
    char variable[PATH_MAX];
    const int name = std::snprintf(variable, sizeof variable, "TMPDIR=");
    std::snprintf(variable + name, sizeof variable - name, "/var/www/php-bin-tmp/%s", static_cast<const char*>(user));
    struct stat folder;
    if (!stat(variable + name, &folder) && folder.st_uid == geteuid()) pam_putenv(pam, variable);
  }
  return usual(pam);
}
