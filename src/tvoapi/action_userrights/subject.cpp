/*
 * Decides whose rights the caller may handle, and turns the name of a subject on a page into the
 * one that the files use. SubjectOf takes the first step of the path and leaves the rest to
 * GetRealName, which checks a user by CheckUser and a group by both group checks. A refusal is an
 * exception, so a name that comes back has passed.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/connection.h>
#include <tvoapi/userrights/store.h>

#include <algorithm>

namespace tvo_api::userrights {

void CheckUser(const Authen& caller, const std::string& name) {
  for (auto user = caller.data().get(); user; user = user->parent.get())
    if (user->name == name) throw axo_err::Access("self", "");
  if (!IsOwner(caller, name)) throw axo_err::Access("user", name);
}

int GetLevel(const std::string& subject) {
  if (subject.starts_with('#')) return 0;
  try {
    return AuthenByName(*InternalConnection("", ""), subject).level();
  } catch (const axo_err::Error&) {
    AXO_LOG(logger, WARNING, "User '%s' found in user list but can't be authorized", subject.c_str());
    return 0;
  }
}

std::string GetRealName(const Session& ses, const std::string& subject) {
  if (!subject.starts_with('#')) {
    CheckUser(ses.auth, subject);
    return subject;
  }
  const std::string name = subject.substr(1);
  const auto groups = axo_cf::Main().Get<axo_cf::Group>();
  for (groups->First(); !groups->Eof(); groups->Next()) {
    // Another owner may have a group of the same name, so the search goes on past it. A group
    // "#staff" with the id 7 comes back as "#7".
    if (groups->Name.Str() != name || !CheckGroupAccess(ses, *groups)) continue;
    CheckOtherGroup(ses, *groups);
    return "#" + groups->id.Str();
  }
  throw axo_err::Missed("group", name);
}

std::string SubjectOf(const Session& ses) {
  return GetRealName(ses, str::CGetWord(ses.Param("plid"), '/'));
}

bool CheckGroupAccess(const Session& ses, const axo_cf::Group& group) {
  return group.Owner.Str() == (ses.auth.level() > 28 ? std::string() : ses.auth.name());
}

void CheckOtherGroup(const Session& ses, const axo_cf::Group& group) {
  if (IsModify(ses)) RequireAllSeen(ses);  // others of its users may be hidden from him
  // Goes through everybody the caller acts for, so switching to another user doesn't open the
  // groups that apply to himself.
  for (auto user = ses.auth.data().get(); user && user->level < 31; user = user->parent.get()) {
    // Freed by him, his equals could free him.
    if (str::Int(group.Level.Str()) >= axo_access::Admin && IsLimited(user->name, user->level))
      throw axo_err::Access("group", "");
    const auto own = GetGroupsOf(user->name, user->level);
    if (std::find(own->begin(), own->end(), "#" + group.id.Str()) != own->end()) throw axo_err::Access("self", "");
  }
}

}  // namespace tvo_api::userrights
