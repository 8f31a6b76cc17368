// CGI programs, and PHP as CGI or FastCGI: each runs in a process of its own, and one of Apache's waits for it.
#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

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

/// One whose scripts hang, as while a payment provider is silent, would take all of Apache's processes. But a shop with
/// many visitors has a place again a moment later: so as many as have one wait for that, ten seconds at most. False
/// when there is none.
bool TakeScript(uid_t owner) {
  const int places = Places("PANVERA_PLACES") + Places("PANVERA_VISITOR_PLACES");  // only one of them is set
  const auto take = [&] { return script = TakePlace(places, "/var/lock/apache2/scripts", owner); };
  const int waits = take() < 0 ? TakePlace(places, "/var/lock/apache2/waiting", owner) : 0;
  for (int tries = 0; waits > 0 && script < 0 && tries < 50; ++tries) {
    usleep(200'000);
    take();
  }
  if (waits > 0) syscall(SYS_close, waits);
  if (script < 0)
    dprintf(STDERR_FILENO, "The scripts of user %u have no more places in envvars: a request is refused.\n", owner);
  return script >= 0;
}

}  // namespace

int BeginScript(void* request) {
  static const auto root = reinterpret_cast<const char* (*)(void*)>(dlsym(RTLD_DEFAULT, "ap_document_root"));
  constexpr int goes_on = -1, unavailable = 503;
  void* const former = static_cast<void**>(request)[4];                // request_rec::prev
  const char* const handler = static_cast<const char**>(request)[35];  // request_rec::handler
  const char* const here = root(request);
  if (former) KeepRoot(request, here, root(former));
  // With ITK he has places for all that he does.
  const uid_t owner = handler && std::strstr(handler, "cgi") && !is_owner ? OwnerOf(here) : 0;
  if (!owner) return goes_on;
  if (script < 0) return unavailable;  // the page that tells of that error may be a script too
  LeaveScript();
  return TakeScript(owner) ? goes_on : unavailable;
}

void LeaveScript() {
  if (script > 0) syscall(SYS_close, script);
  script = 0;
}

}  // namespace homeguard
