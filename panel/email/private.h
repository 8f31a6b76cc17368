#pragma once
#include <email/email.h>

#include <string>

/// What the files of the mail module share among themselves.
namespace tvopriv_email {

/// The first column of a query.
StringVector Column(const std::string& sql);
/// The id of the user who has that name in another module's table; empty also where that module isn't loaded.
std::string OwnerIn(const std::string& table, const std::string& name);

/// A check: a mail address that means nothing else in a server's table or on a shell's line.
bool IsAddress(std::string& value);

}  // namespace tvopriv_email
