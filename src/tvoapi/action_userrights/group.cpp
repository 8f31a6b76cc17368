/*
 * Manages named groups of users of one level: the groups themselves, and the on/off list of their
 * members. Levels and users are asked of "userrights.user" for the caller's session, so his
 * choices come from there. Methods that open an existing group go through Find, which checks
 * access and returns a cursor standing on the group. New and Set prepare the record and leave the
 * common fields and the final Post to Store.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <tvoapi/action_userrights/group.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/connection.h>
#include <tvoapi/userrights.h>

#include <algorithm>

namespace tvo_api::userrights {
namespace {

// Forms carry a level as the name of a message, such as "level_16", while the group stores the
// bare "16". Code that passes between the two adds or cuts this prefix.
const std::string LevelPrefix = "level_";

StringVector Texts(const axo_xml::Xml& reply, const std::string& xpath) {
  StringVector texts;
  for (const auto& node : reply.GetNodes(xpath)) texts.push_back(node.Str());
  return texts;
}

StringVector Levels(const Session& ses) {
  return Texts(InternalCall(ses, "userrights.user", "action=levels"), "/doc/elem/level");
}

StringVector Users(const Session& ses, const std::string& level) {
  return Texts(InternalCall(ses, "userrights.user", "level=" + str::url::Encode(level)), "/doc/elem/name");
}

/// The group of that name, which the caller may change.
Cursor<axo_cf::Group> Find(const Session& ses, const std::string& name) {
  auto groups = axo_cf::Main().Get<axo_cf::Group>();
  if (name.empty() || !groups->Name.Locate(name)) throw axo_err::Missed("group", name);
  if (!CheckGroupAccess(ses, *groups)) throw axo_err::Access("group", "");
  CheckOtherGroup(ses, *groups);
  return groups;
}

std::string NameOf(const std::string& elid) {
  return elid.starts_with('#') ? elid.substr(1) : elid;  // a page of its members calls the group by its name
}

/// Throws when the group, once it is for everybody on its level, would be the caller's own too.
void CheckReach(const Session& ses, const axo_cf::Group& group) {
  // Climbs from the caller through his parents and stops at level 31. For a caller of level 16
  // whose parent has level 28, a group without owner is refused at level "16" or "28" but passes
  // at "5". A group that has an owner passes at once.
  for (auto user = ses.auth.data().get(); user && user->level < 31; user = user->parent.get())
    if (group.Owner.Str().empty() && group.Level.Str() == str::Str(user->level)) throw axo_err::Access("self", "");
}

// Counts by walking, so the members' cursor is left at the end.
size_t Count(axo_cf::GroupMember& members) {
  size_t count = 0;
  for (members.First(); !members.Eof(); members.Next()) ++count;
  return count;
}

// Expects the cursor on the group with the level, owner and default flag already set, because the
// Post at the end writes them too. A field missing from the request keeps its stored value, while
// one sent empty is cleared; only the name may not be empty.
void Store(const Session& ses, axo_cf::Group& group) {
  const auto sent = [&](const char* field, const std::string& stored) {
    return ses.Has(field) ? ses.Param(field) : stored;
  };
  const std::string name = sent("name", group.Name.Str());
  if (name.empty()) throw axo_err::Value("name", "");  // nobody could name it again
  // Only a changed name is looked up, or a group saved under its own name would collide with
  // itself. The lookup uses a cursor of its own, so that this one stays on the group.
  if (name != group.Name.Str() && axo_cf::Main().Get<axo_cf::Group>()->Name.Locate(name))
    throw axo_err::Exists("group", name);
  group.Name.Set(name);
  // One line: root's scripts, and the programs that reach storages, read the settings file by its lines, and would take
  // one of a note for a setting.
  group.Desc.Set(str::Replace(sent("desc", group.Desc.Str()), StringMap{{"\r", ""}, {"\n", " "}}));
  group.DefaultUser.Set(sent("user", group.DefaultUser.Str()));
  group.Post();
}

}  // namespace

RightsGroup::RightsGroup() : StdListAction("userrights.group", axo_access::AccessRegistered), users_(this) {}

// Without any kind of users there is nothing to group.
bool RightsGroup::CheckAccess(const Authen&) const {
  return bool(InternalCall("userrights.user", "action=levels").GetNode("/doc/elem/level"));
}

void RightsGroup::List(Session& ses) const {
  const auto groups = axo_cf::Main().Get<axo_cf::Group>();
  for (groups->First(); !groups->Eof(); groups->Next()) {
    // Groups that the caller may not touch are left out silently, where Find would throw.
    if (!CheckGroupAccess(ses, *groups)) continue;
    ses.NewElem();
    ses.AddChildNode("key", "#" + groups->Name.Str());
    ses.AddChildNode("name", groups->Name.Str());
    ses.AddChildNode("level", groups->Level.Str());
    ses.AddChildNode("default", groups->Default.Str());
    ses.AddChildNode("desc", groups->Desc.Str());
    // A default group takes in its whole level, so the word "all" stands in place of a number of
    // members.
    if (groups->Default.Str().empty()) {
      ses.AddChildNode("users", str::Str(static_cast<long>(Count(groups->members))));
    } else if (const auto all = ses.xml.GetNode("/doc/messages/msg[@name='all']")) {
      ses.AddChildNode("users", all.Str()).SetProp("color", "blue");
    }
  }
}

// Without an elid this is the form for a new group, which offers the levels and starts with the
// one sent or else the first. An existing group keeps its level: the input field is taken out of
// the form and the bare value is shown.
void RightsGroup::Get(Session& ses, const std::string& elid) const {
  if (elid.empty()) {
    const auto levels = Levels(ses);
    if (levels.empty()) return;
    ses.NewSelect("level");
    for (const auto& level : levels) ses.AddChildNode("msg", LevelPrefix + level);
    return FormSetValues(ses, "level", ses.Has("level") ? ses.Param("level") : LevelPrefix + levels.front());
  }
  const auto group = Find(ses, NameOf(elid));
  const std::string level = group->Level.Str(), user = group->DefaultUser.Str();
  ses.NewNode("name", group->Name.Str());
  ses.xml.RemoveNodes("/doc/metadata/form//field[@name='level']");
  ses.NewNode("level", level);
  ses.NewNode("desc", group->Desc.Str());
  ses.NewNode("default", group->Default.Str());
  // The default user may have changed his level since he was chosen. If the group has level "16"
  // and he is now at 15, the mode becomes "baduser", which changes the hint, and he isn't
  // preselected.
  const bool fits = user.empty() || GetLevel(user) == str::Int(level);
  FormSetValues(ses, fits ? "level" : "baduser", LevelPrefix + level);
  if (fits && !user.empty()) ses.NewNode("user", user);
}

// Offers the users of a level given as "level_16". A value without the prefix counts as a level
// without users, and then the form gets a notice and "hide_user" in place of the choice.
void RightsGroup::FormSetValues(Session& ses, const std::string& mode, const std::string& level) const {
  const auto users = level.starts_with(LevelPrefix) ? Users(ses, level.substr(LevelPrefix.size())) : StringVector();
  if (users.empty()) {
    ses.NewNode("info", "info_nouser");
    ses.NewNode("hide_user", "on");
    return;
  }
  ses.NewNode("hide_user", "");
  ses.NewNode("info", mode == "baduser" ? "info_baduser" : "hint_user");
  ses.NewSelect("user");
  for (const auto& user : users) ses.AddChildNode("val", user);
}

void RightsGroup::New(Session& ses) const {
  RequireAllSeen(ses);
  // Only levels that the caller may look after: a default group reaches everybody there.
  const std::string choice = ses.Param("level");
  const std::string level = choice.starts_with(LevelPrefix) ? choice.substr(LevelPrefix.size()) : "";
  const auto levels = Levels(ses);
  if (std::find(levels.begin(), levels.end(), level) == levels.end()) throw axo_err::Value("level", choice);

  const auto group = axo_cf::Main().Get<axo_cf::Group>();
  // The key is random and may be taken already; the third failure in a row gives up with an error.
  for (int attempt = 1; !group->Create(str::hex::Encode(str::Random(4))); ++attempt)
    if (attempt == 3) throw axo_err::Error("random");
  group->Level.Set(level);
  // Level and owner have to be set before CheckReach, which reads both. A caller up to level 28
  // becomes the owner and so passes it; one of level 29 makes a group without owner, and is
  // refused a default group for level "29".
  if (ses.auth.level() <= 28) group->Owner.Set(ses.auth.name());
  if (ses.Checked("default")) CheckReach(ses, *group);
  group->Default.Set(ses.Checked("default") ? "on" : "");
  Store(ses, *group);
}

void RightsGroup::Set(Session& ses, const std::string& elid) const {
  const auto group = Find(ses, NameOf(elid));
  const bool by_default = ses.Has("default") ? ses.Checked("default") : group->Default.Str() == "on";
  if (by_default) CheckReach(ses, *group);
  group->Default.Set(by_default ? "on" : "");
  Store(ses, *group);
  // Members go only after Store has succeeded, so a refused name leaves them in place. They aren't
  // needed once the group takes in its whole level.
  if (by_default) group->members.DeleteAll();
}

void RightsGroup::Del(Session& ses, const std::string& elid) const {
  const std::string name = NameOf(elid);
  // Deleting a group that doesn't exist is no error, but one that does exist still has to pass the
  // checks in Find.
  if (axo_cf::Main().Get<axo_cf::Group>()->Name.Locate(name)) Find(ses, name)->Delete();
}

void RightsGroup::ActionUsers::List(Session& ses) const {
  const auto group = Find(ses, NameOf(ses.Param("elid")));
  for (const auto& user : Users(ses, group->Level.Str())) {
    ses.NewElem();
    ses.AddChildNode("name", user);
    ses.AddChildNode("member", str::OnOff(group->members.Find(user)));
  }
  // The group arrives here as "elid", but Resume and Suspend get a user there and read the group
  // from "plid".
  ses.NewNode("plid", group->Name.Str());
}

void RightsGroup::ActionUsers::Resume(Session& ses, const std::string& user) const {
  const auto group = Find(ses, ses.Param("plid"));
  if (!IsOwner(ses.auth, user)) return;
  CheckUser(ses.auth, user);  // the group may allow what he may not do
  // Nothing is left to do when no new entry is made. Otherwise the entry is posted first, so that
  // the conflict check runs with the user already in the group.
  if (!group->members.Create(user)) return;
  group->members.Post();
  CheckUserConflict(user, ses.conn.lang());
}

void RightsGroup::ActionUsers::Suspend(Session& ses, const std::string& user) const {
  const auto group = Find(ses, ses.Param("plid"));
  if (group->members.Find(user)) group->members.Delete();
}

}  // namespace tvo_api::userrights
