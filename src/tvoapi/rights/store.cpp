/*
 * Stores rights in three tables, for subjects, their rules for functions and their memberships,
 * and works out what a subject may do. A group is a record in the same table as the users, with
 * "#" before its name, so one set of functions serves both. Code that changes rights writes the
 * records first and then calls DropUserAccess; in the other order a question in between could
 * bring the old rights back into memory. Two events keep the records in step when a user is
 * deleted or renamed.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/rights/store.h>
#include <tvoapi/stddb.h>

#include <memory>

namespace tvo_api::rights {

axo_log::Module logger("rights", "core");

TableUserAccess::TableUserAccess()
    : Table("core_users", 255), Super(this, "super"), Policy(this, "policy"), Level(this, "level") {
  Super.info().nullable = Policy.info().nullable = Level.info().nullable = false;
  // A new record thus allows by default, just as a name without a record does under PolicyFiles
  // and PolicySubject.
  Policy.info().default_value = "on";
  Level.info().has_default = true;
  Level.info().default_value = "0";
}

// User and function together are the key, so a subject has at most one rule for a function. The
// cascade removes the rules along with their subject.
TableFuncAccess::TableFuncAccess()
    : CustomTable("core_funcs"),
      User(this, "users", "core_users", axo_db::ReferenceType::Cascade),
      Name(this, "name", 255),
      Access(this, "access") {
  User.info().primary = Name.info().primary = true;
  User.info().nullable = Name.info().nullable = Access.info().nullable = false;
}

// Both columns point to core_users, since groups live there too. The group comes first, as in the
// calls of Insert and Find below.
TableGroupMembers::TableGroupMembers() : Many2Many("core_members", "core_users", "core_users", "group_id", "user_id") {}

namespace {

using UserPtr = std::shared_ptr<TableUserAccess>;

/// The subject's record; a new one, not stored yet, when it has none.
UserPtr Subject(const std::string& name) {
  auto user = GetDb()->Get<TableUserAccess>();
  if (!user->Name.Lookup(name)) {
    user->New();
    user->Name = name;
  }
  return user;
}

std::string Group(const std::string& name) {
  return "#" + name;
}

const char* Word(bool value) {
  return value ? "true" : "false";
}

}  // namespace

bool GetAccessPolicy(const std::string& subject) {
  AXO_LOG(logger, TRACE, "%s user = '%s'", "GetAccessPolicy", subject.c_str());
  if (subject.starts_with('#')) return true;
  const auto policy = GetGlobalAccessPolicy();
  if (policy != PolicyFiles && policy != PolicySubject) return policy == PolicyAllow;
  const auto user = GetDb()->Get<TableUserAccess>();
  // A user without a record is allowed, as in Load.
  return !user->Name.Lookup(subject) || user->Policy;
}

void SetAccessPolicy(const std::string& user, bool allow) {
  AXO_LOG(logger, TRACE, "%s user = '%s', policy = %s", "SetAccessPolicy", user.c_str(), Word(allow));
  // Under any other policy the call leaves the record as it is.
  if (GetGlobalAccessPolicy() != PolicySubject) return;
  const auto subject = Subject(user);
  subject->Policy = allow;
  subject->Post();
  AccessPrivate::DropUserAccess(user);
}

bool GetSuperAccess(const std::string& subject) {
  return AccessPrivate::GetUserAccess(subject)->super;
}

void SetSuperAccess(const std::string& name, bool on) {
  const auto subject = Subject(name);
  subject->Super = on;
  subject->Post();
  AccessPrivate::DropUserAccess(name);
}

// The first of these decides: super access, a rule of the subject's own that isn't default, the
// sum of its groups' rules, and last its own default or the policy.
AccessRule GetFuncAccess(const std::string& subject, const std::string& func) {
  const auto access = AccessPrivate::GetUserAccess(subject);
  AccessRule answer;
  if (access->super) {
    answer.setDefault(true);
    return answer;
  }
  if (const auto own = access->rules.find(func); own != access->rules.end()) {
    answer = own->second;
    // A stored rule that is merely default doesn't end the search; it is the fallback if the
    // groups give nothing.
    if (!answer.isDefault()) {
      answer.setUser();
      return answer;
    }
  } else {
    answer.setDefault(access->policy);
  }

  AccessRule merged;
  for (const auto& name : access->groups) {
    const auto group = AccessPrivate::GetUserAccess(name);
    AccessRule rule;
    // A super group has no rules in memory, so its full access is made up here.
    if (group->super) {
      rule.setFull();
    } else if (const auto stored = group->rules.find(func); stored != group->rules.end()) {
      rule = stored->second;
    } else {
      continue;  // a group's default says nothing about its members
    }
    if (rule.isDefault()) continue;
    // Cuts the "#": the group "#ops" is named as "ops" in the answer.
    merged.addGroup(name.substr(1));
    merged += rule;
  }
  // Reached with nothing merged when there are no groups or none has a rule for this function.
  if (merged.isNone()) return answer;
  merged.setGroup();
  return merged;
}

void SetFuncAccess(const std::string& subject, const std::string& func, const AccessRule& rule) {
  AXO_LOG(logger, TRACE, "%s user = '%s', func = '%s', access = '%s'", "SetFuncAccess", subject.c_str(), func.c_str(),
          rule.serialize().c_str());
  // A record is created only when there is a rule to store. Resetting an unknown subject to
  // default gives an empty id, and there is nothing to do.
  const std::string id = CheckUser(subject, !rule.isDefault());
  if (id.empty()) return;
  const auto stored = GetDb()->Get<TableFuncAccess>();
  // The key is written in the order of the primary fields: id "7" and function "user" give
  // "7,user".
  const bool found = stored->Find(id + "," + func);
  // Default is expressed by having no row, so setting it deletes the rule.
  if (rule.isDefault()) {
    if (!found) return;
    stored->Delete();
  } else {
    if (!found) {
      stored->New();
      stored->User.Set(id);
      stored->Name = func;
    }
    stored->Access.Set(rule.serialize());
    stored->Post();
  }
  AccessPrivate::DropUserAccess(subject);
}

void GetFieldAccess(const std::string&, int, const std::string&, FieldAccessList& list) {
  list.access.setFull();
}

void SetFieldAccess(const std::string&, const std::string&, const std::string&, const AccessRule&) {}

// Returns the record's id, or an empty string if there is none and it may not be created. Callers
// must test for that when they pass false.
std::string CheckUser(const std::string& name, bool create) {
  const auto subject = GetDb()->Get<TableUserAccess>();
  if (!subject->Name.Lookup(name)) {
    if (!create) return {};
    subject->New();
    subject->Name = name;
    subject->Post();
  }
  return subject->Id;
}

std::string CheckGroup(const std::string& group, bool create) {
  return CheckUser(Group(group), create);
}

StringVector GetGroups(const std::string& subject) {
  return AccessPrivate::GetUserAccess(subject)->groups;
}

// An existing group keeps its record and gets the new level. Nothing is dropped from memory, as
// UserAccess doesn't hold the level.
void GroupAdd(const std::string& group, int level) {
  const auto subject = Subject(Group(group));
  subject->Level = level;
  subject->Post();
}

void GroupDelete(const std::string& group) {
  const auto subject = GetDb()->Get<TableUserAccess>();
  if (subject->Name.Lookup(Group(group))) subject->Delete();
  // The entries of members list their groups by name, so it isn't enough to drop the group's own
  // entry.
  AccessPrivate::DropUserAccess("");
}

void GroupRename(const std::string& group, const std::string& new_name) {
  const auto subject = GetDb()->Get<TableUserAccess>();
  if (subject->Name.Lookup(Group(group))) {
    // Rules and memberships refer to the record by id, so they stay with the group under its new
    // name.
    subject->Name = Group(new_name);
    subject->Post();
  }
  AccessPrivate::DropUserAccess("");
}

// Creates the user and the group if they are missing. Only the user's entry is dropped, because
// memberships are remembered with the member.
void GroupAddMember(const std::string& group, const std::string& user) {
  const std::string user_id = CheckUser(user, true);
  GetDb()->Get<TableGroupMembers>()->Insert(CheckGroup(group, true), user_id);
  AccessPrivate::DropUserAccess(user);
}

void GroupDropMember(const std::string& group, const std::string& user) {
  // Nothing is created here: if either record is missing, there can be no membership to end.
  const std::string group_id = CheckGroup(group, false), user_id = CheckUser(user, false);
  if (group_id.empty() || user_id.empty()) return;
  const auto member = GetDb()->Get<TableGroupMembers>();
  if (member->Find(group_id, user_id)) member->Delete();
  AccessPrivate::DropUserAccess(user);
}

namespace {

// Rights follow their user: whoever gets his name later must not inherit them.
struct EventUserDelete : Event {
  EventUserDelete() : Event("user.ondelete", "rights", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("user");
    const auto user = GetDb()->Get<TableUserAccess>();
    if (!user->Name.Lookup(name)) return;
    // The user's rules in core_funcs go with the record through the cascade.
    user->Delete();
    AccessPrivate::DropUserAccess(name);
  }
};

struct EventUserRename : Event {
  EventUserRename() : Event("user.onrename", "rights", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("user"), new_name = ses.Param("newname");
    const auto user = GetDb()->Get<TableUserAccess>();
    if (!user->Name.Lookup(name)) return;
    // Only the name changes; the rules hang on the id and so follow the user.
    user->Name = new_name;
    user->Post();
    AccessPrivate::DropUserAccess(name);
    AccessPrivate::DropUserAccess(new_name);  // it may be known as a name without rights
  }
};

TVO_MODULE(rights2, "axo:last") {
  GetDb()->Register<TableUserAccess>();
  GetDb()->Register<TableFuncAccess>();
  GetDb()->Register<TableGroupMembers>();
  new EventUserDelete;
  new EventUserRename;
}

}  // namespace
}  // namespace tvo_api::rights
