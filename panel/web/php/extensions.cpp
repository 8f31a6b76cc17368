#include <libaxo/axoerr.h>
#include <web/php/extensions.h>

namespace php {

// No version has a reader of extensions so far: the lists stay empty, and there are no rules between their entries.

void CheckAndFillRootExts(const std::string&, const StringMap&) {}
void CheckAndFillUserExts(const UserCursor&, const std::string&) {}
void GetDependsOn(const std::string&, const std::string&, StringSet&) {}
void GetDepenent(const std::string&, const std::string&, StringSet&) {}
void GetConflicts(const std::string&, Conflicts&) {}
void CheckConflicts(const std::string&, const Extensions&, const Conflicts&, bool) {}

void ThrowOnDeps(const std::string& extension, const Extensions& known, const StringSet& related) {
  for (const auto& name : related)
    if (known.contains(name)) throw axo_err::Error("ext_resume", "user_dep", extension);
}

}  // namespace php
