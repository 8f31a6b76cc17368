#pragma once
#include <tvoapi/misc_cf.h>

#include <string>

/// The password with which root's MySQL client logs in, in /root/.my.cnf, and the case of names in databases.
namespace dbms {

/// A value as that file holds it: in single quotes, with a backslash before quotes and backslashes, "\n" for a line
/// end.
std::string Escape(const std::string& value);
/// The way back. What doesn't stand in single quotes stays as it is.
std::string Unescape(const std::string& stored);

/// Puts the cursor on the section "client", and its lines on "password". False when the file or either is missing, as
/// on a server that lets root in by its socket.
bool FindPasswordCursor(Cursor<misc_cf::Section>& cursor);
/// Empty when there is none.
std::string GetMycnfPassword();
/// Replaces the password, if there is one; a failed request takes that back.
void SetMycnfPassword(const std::string& password);

/// In lower case, unless the option DbAllowUpperCase is on.
std::string NameInAllowedCase(const std::string& name);

}  // namespace dbms
