// PHP as CGI or FastCGI: a script runs in a process of its own, and one of Apache's waits for it.
#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>

#include "apache.h"
#include "shared.h"

namespace homeguard {
namespace {

/// A script's request is led to PHP's own program, and for that Apache forgets an automatic subdomain's folder: the
/// script would take the main site's for its own. The site's own name leads to that by a link, and keeps its path.
void KeepRoot(void* request, const char* root, const char* former) {
  static const auto set = reinterpret_cast<void (*)(void*, const char*)>(dlsym(RTLD_DEFAULT, "ap_set_document_root"));
  struct stat here, before;
  if (!stat(root, &here) && !stat(former, &before) && here.st_ino != before.st_ino) set(request, former);
}

/// This process's place among those that wait for a customer's scripts; -1 when there was none.
int script = 0;

/// False when there is none for ten seconds: a shop with many visitors has one sooner, but one whose scripts hang, as
/// while a payment provider is silent, would take all of Apache's processes.
bool TakeScript(uid_t owner) {
  const int places = Places("PANVERA_PLACES") + Places("PANVERA_VISITOR_PLACES");  // only one of them is set
  for (int tries = 0; tries < 50; ++tries) {
    script = TakePlace(places, "/var/lock/apache2/scripts", owner);
    if (script >= 0) return true;
    usleep(200'000);
  }
  dprintf(STDERR_FILENO, "The scripts of user %u have no more places in envvars: a request is refused.\n", owner);
  return false;
}

}  // namespace

int BeginScript(void* request) {
  static const auto root = reinterpret_cast<const char* (*)(void*)>(dlsym(RTLD_DEFAULT, "ap_document_root"));
  constexpr int goes_on = -1, unavailable = 503;
  void* const former = static_cast<void**>(request)[4];  // request_rec::prev
  if (!former) return goes_on;
  if (script < 0) return unavailable;  // the page that tells of that error may be a script too
  const uid_t owner = OwnerOf(root(request));
  KeepRoot(request, root(request), root(former));
  LeaveScript();
  // With ITK he has places for all that he does.
  return is_owner || !owner || TakeScript(owner) ? goes_on : unavailable;
}

void LeaveScript() {
  if (script > 0) syscall(SYS_close, script);
  script = 0;
}

}  // namespace homeguard
