// Lets Apache start though somebody has removed the account of a site's owner by hand: it loads this library first
// (LD_PRELOAD). A name that the server doesn't know would keep it down for all sites. This one is nobody's then.
#include <dlfcn.h>
#include <grp.h>
#include <pwd.h>
#include <unistd.h>

namespace {

/// Customers' scripts get the true answer, for they don't run as root.
template <class Entry>
Entry* Find(const char* function, const char* name, const char* nobody) {
  const auto usual = reinterpret_cast<Entry* (*)(const char*)>(dlsym(RTLD_NEXT, function));
  Entry* const found = usual(name);
  return found || getuid() != 0 ? found : usual(nobody);
}

}  // namespace

extern "C" passwd* getpwnam(const char* name) {
  return Find<passwd>("getpwnam", name, "nobody");
}

extern "C" group* getgrnam(const char* name) {
  return Find<group>("getgrnam", name, "nogroup");
}
