#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// What each user has chosen for himself, in the file var/userconf/MANAGER.USER.
namespace user_cf {

/// How many rows a list shows him at most.
std::string GetRecordLimit(const std::string& user, const std::string& func);

// Advice that he has closed.
bool HasTip(const std::string& user, const std::string& tip);
void AddTip(const std::string& user, const std::string& tip);

/// The addresses from which he may log in, as good ranges; none means any.
StringVector GetAccessIps(const std::string& user);

/// A personal switch. SetOption says whether something changed.
bool FindOption(const std::string& user, const std::string& option);
bool SetOption(const std::string& user, const std::string& option, bool on);

}  // namespace user_cf
