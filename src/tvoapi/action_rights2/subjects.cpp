/*
 * Settles whose rights a page is about, a user's or a group's, and whether the caller may see
 * them. ShowTopMenu finds the subject, shows his main menu through ShowMenu and leaves his name in
 * "plid"; on later pages GetUser takes it from the first step of that path and checks the caller.
 * A group travels in the path without its "#", and GetUser puts the mark back, since the rules are
 * looked up with it.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_rights2.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/connection.h>
#include <tvoapi/rights.h>

#include <algorithm>

namespace tvo_api::rights {
namespace {

std::string FirstStep(const Session& ses) {
  return str::CGetWord(ses.Param("plid"), '/');
}

axo_xml::XmlNode BackButton(const Session& ses) {
  const auto back = ses.xml.GetNode("/doc/metadata/toolbar//toolbtn[@name='back']");
  if (back) back.DropProp("sametab");
  return back;
}

/// The main menu of a user, whatever he may do with it.
axo_xml::Xml Desktop(const Session& ses, Authen who) {
  who.set_ext("ext_internal", "on");
  // The call is made in the name of the subject, so the menu is his and not the caller's.
  return InternalCall(ses.conn, who, "desktop", "");
}

}  // namespace

ActionRightsUser::ActionRightsUser() : ActionRights("rights2.user", axo_access::AccessRegistered, nullptr) {}

void ActionRightsUser::ShowTopMenu(Session& ses, const std::string& user) const {
  std::string name = user;
  // What was sent may not be the user's final name. If the answer holds one, it replaces what was
  // sent in all that follows.
  const auto reply = InternalCall(ses, "userrights.user", "user=" + str::url::Encode(user));
  if (const auto known = reply.GetNode("/doc/name")) {
    name = known.Str();
    const auto list = reply.GetNode("/doc/action");
    if (const auto back = BackButton(ses)) back.SetProp("func", list ? list.Str() : "users");
  }
  const Authen who = AuthenByName(ses.conn, name);
  // The check uses the resolved name and comes before the menu is shown.
  CheckUser(ses.auth, who.name());
  ShowMenu(ses, who.name(), who.level(), Desktop(ses, who));
  ses.NewNode("plid", who.name());
}

void ActionRightsUser::CheckUser(const Authen& caller, const std::string& user) const {
  userrights::CheckUser(caller, user);
  // A user with super access is refused here whoever asks.
  if (GetSuperAccess(user)) throw axo_err::Access("super", user);
}

std::string ActionRightsUser::GetUser(Session& ses) const {
  const std::string user = FirstStep(ses);
  CheckUser(ses.auth, user);
  return user;
}

int ActionRightsUser::GetLevel(Session& ses, const std::string& user) const {
  return AuthenByName(ses.conn, user).level();
}

GroupRights::GroupRights(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : ActionRights(name, access, parent) {}

void GroupRights::ShowTopMenu(Session& ses, const std::string& group) const {
  BackButton(ses);
  const std::string subject = "#" + group;
  const Authen who = AuthenByName(ses.conn, GetFilterUser(ses, subject));
  // The level passed here only picks the file of extra functions. The menu itself and the tests in
  // Rows go by the user from GetFilterUser, who is the caller.
  ShowMenu(ses, subject, GetLevel(ses, subject), Desktop(ses, who));
  ses.NewNode("plid", group);
  ses.NewNode("plname", GetUserName(ses, group));
}

void GroupRights::CheckUser(const Authen& caller, const std::string& group) const {
  // Goes from the caller up through his parents, and membership of any of them in the group is a
  // refusal: nobody may change a group that binds himself. One with super access is passed over,
  // but his parents are still looked at.
  for (auto user = caller.data().get(); user; user = user->parent.get()) {
    if (GetSuperAccess(user->name)) continue;
    const auto own = GetGroups(user->name);
    if (std::find(own.begin(), own.end(), group) != own.end()) throw axo_err::Access("self", "");
  }
}

std::string GroupRights::GetUser(Session& ses) const {
  const std::string group = "#" + FirstStep(ses);
  CheckUser(ses.auth, group);
  return group;
}

std::string GroupRights::GetUserName(Session&, const std::string& group) const {
  return "Group " + group;
}
std::string GroupRights::GetFilterUser(Session& ses, const std::string&) const {
  return ses.auth.name();
}
int GroupRights::GetLevel(Session&, const std::string&) const {
  return 29;
}

}  // namespace tvo_api::rights
