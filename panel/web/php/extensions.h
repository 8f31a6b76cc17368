#pragma once
#include <web/php/config.h>
#include <web/php/php.h>

#include <string>

/// What readers and writers ask about the extensions of a version.
namespace php {

/// Fill the lists of cache.h when they are empty.
void CheckAndFillRootExts(const std::string& version, const StringMap& modes);
void CheckAndFillUserExts(const UserCursor& user, const std::string& version);

/// Add what an extension needs, and what needs it; directly or through others.
void GetDependsOn(const std::string& version, const std::string& extension, StringSet& result);
void GetDepenent(const std::string& version, const std::string& extension, StringSet& result);

/// For each extension those that can't be loaded with it.
using Conflicts = std::map<std::string, StringSet>;
void GetConflicts(const std::string& version, Conflicts& conflicts);
/// Throws the error "php", "enable_ext_conflict" when one of `others` is such.
void CheckConflicts(const std::string& extension, const Extensions& others, const Conflicts& conflicts,
                    bool only_enabled);

/// Throws the error "ext_resume", "user_dep" when one of `related` is known.
void ThrowOnDeps(const std::string& extension, const Extensions& known, const StringSet& related);

}  // namespace php
