#pragma once
#include <tvoapi/session.h>
#include <tvoapi/stdconfig_file.h>

#include <string>

/// Whom the rights pages are about. A page names a group "#" and its name, the files "#" and its id.
namespace tvo_api::userrights {

/// Throws axo_err::Access unless the caller owns the user: nobody changes his own rights, nor as somebody else.
void CheckUser(const Authen& caller, const std::string& name);
/// A user's level; 0 for a group, and for a user who isn't known any more.
int GetLevel(const std::string& subject);
/// The subject as the files name it, if the caller may change its rights.
std::string GetRealName(const Session& ses, const std::string& subject);
/// The same of the subject with which the path "plid" of a page begins.
std::string SubjectOf(const Session& ses);

/// Administrators share their groups; all others see only their own.
bool CheckGroupAccess(const Session& ses, const axo_cf::Group& group);
/// Throws axo_err::Access when the group applies to the caller, for its rights are his own, or to administrators while
/// he has limits himself; and when he is shown only some users, and would change it.
void CheckOtherGroup(const Session& ses, const axo_cf::Group& group);

// Who applies to the same user must agree: a function, a field or a filter that one of his groups allows can't be
// denied by another one, unless his own rules decide. These throw an error of type "conflict", which undoes the
// request.
/// For a group: of all to whom it applies.
void CheckConflict(const std::string& subject, const std::string& lang);
void CheckUserConflict(const std::string& user, const std::string& lang);

}  // namespace tvo_api::userrights
