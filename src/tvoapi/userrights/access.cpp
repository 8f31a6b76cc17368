#include <tvoapi/auth.h>
#include <tvoapi/rights.h>
#include <tvoapi/userconf_file.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>

namespace tvo_api {

using userrights::All;
using userrights::logger;

namespace {

const char* Word(bool value) {
  return value ? "true" : "false";
}

std::string Flag(bool on) {
  return on ? "on" : "";
}

int Answer(const userrights::Subject& subject, bool policy, std::string func) {
  const auto grants = [policy](const userrights::Subject::Function& rule) { return rule.disabled != policy ? All : 0; };
  const auto own = subject.functions.find(func);
  if (own != subject.functions.end())
    return grants(own->second) | AccessDirect | (own->second.inherits ? AccessInherit : 0);
  while (true) {
    const auto dot = func.rfind('.');
    if (dot == std::string::npos || dot == 0) return AccessGroup;
    func.resize(dot);
    const auto above = subject.functions.find(func);
    if (above != subject.functions.end() && above->second.inherits) return grants(above->second);
  }
}

}  // namespace

bool GetAccessPolicy(const std::string& user) {
  AXO_LOG(logger, TRACE, "%s user = '%s'", "GetAccessPolicy", user.c_str());
  return user.starts_with('#') || userrights::GetSubject(user)->allow;
}

void SetAccessPolicy(const std::string& user, bool allow) {
  AXO_LOG(logger, TRACE, "%s user = '%s', policy = %s", "SetAccessPolicy", user.c_str(), Word(allow));
  if (userrights::GetSubject(user)->allow == allow) return;
  const ConfRef file = user_cf::UserConf::ByUser(user);
  const auto params = file.Get<user_cf::Params>();
  params->Create("Policy");
  if (allow) {
    params->Delete();
  } else {
    params->value.Set("DefaultDeny");
    params->Post();
  }
  // The rules were written against the old policy, and would now mean the opposite.
  file.Get<user_cf::TableRights>()->DeleteAll();
}

int _GetAccess(const std::string& user, bool policy, const std::string& func) {
  AXO_LOG(logger, TRACE, "%s user = '%s', enabled = %s, func = '%s'", "_GetAccess", user.c_str(), Word(policy),
          func.c_str());
  return Answer(*userrights::GetSubject(user), policy, func);
}

int GetFuncAccess(const std::string& user, int level, const std::string& func) {
  AXO_LOG(logger, TRACE, "%s user = '%s', func = '%s'", "GetFuncAccess", user.c_str(), func.c_str());
  if (rights::GetGlobalAccessPolicy() != rights::PolicyFiles) {
    if (level > 29 || rights::GetSuperAccess(user)) return All;
    return rights::GetFuncAccess(user, func).isNone() ? AccessDefault : All;
  }
  const bool policy = GetAccessPolicy(user);
  int access = _GetAccess(user, policy, func);
  if (access != AccessGroup) return access;
  if (level != 0) {
    const auto groups = userrights::GetGroupsOf(user, level);
    for (const auto& group : *groups) {
      access = _GetAccess(group, GetAccessPolicy(group), func);
      if (access != AccessGroup) return access | AccessGroup;
    }
  }
  return policy ? AccessDefault | All : AccessDefault;
}

bool HasAllRights(const Authen& who) {
  return who.ext("all_rights") == "on";
}

bool HasFuncAccess(const Authen& who, axo_access::AccessMask levels, const std::string& func) {
  if (HasAllRights(who)) return true;
  for (auto user = who.data().get(); user; user = user->parent.get()) {
    const bool acts_as_another = user != who.data().get();
    const bool concerned = user->level < 31 && (acts_as_another || levels & 1u << user->level);
    if (concerned && (GetFuncAccess(user->name, user->level, func) & All) != All) return false;
  }
  return true;
}

void SetFuncAccess(const std::string& user, const std::string& func, int access) {
  AXO_LOG(logger, TRACE, "%s user = '%s', func = '%s', access =0x%02X", "SetFuncAccess", user.c_str(), func.c_str(),
          access);
  const bool policy = GetAccessPolicy(user);
  const auto rights = user_cf::UserConf::ByUser(user).Get<user_cf::TableRights>();
  if (access == AccessGroup) {
    if (rights->Find(func)) rights->Delete();
    return;
  }
  rights->Create(func);
  rights->Disabled.Set(Flag(policy != bool(access & All)));
  rights->NoInherit.Set(Flag(!(access & AccessInherit)));
  rights->Post();
}

void GetFieldAccess(const std::string& user, int level, const std::string& func, FieldAccessList& list) {
  AXO_LOG(logger, TRACE, "%s user = '%s', func = '%s'", "GetFieldAccess", user.c_str(), func.c_str());
  list.access = 0;
  const auto add = [&](const std::string& name, int origin) {
    const auto subject = userrights::GetSubject(name);
    const auto function = subject->functions.find(func);
    if (function == subject->functions.end()) return;
    for (const auto& [field, access] : function->second.fields) {
      if (field != "#default") {
        list.fields.try_emplace(field, access | origin);
      } else if (origin == AccessDirect || list.access == 0) {
        list.access = access | origin | AccessDefault;
      }
    }
  };
  add(user, AccessDirect);
  if (level != 0) {
    const auto groups = userrights::GetGroupsOf(user, level);
    for (const auto& group : *groups) add(group, AccessGroup);
  }
  if (list.access == 0) list.access = All;
}

void SetFieldAccess(const std::string& user, const std::string& func, const std::string& field, int access) {
  AXO_LOG(logger, TRACE, "%s user = '%s', func = '%s', name = '%s', access = 0x%02X", "SetFieldAccess", user.c_str(),
          func.c_str(), field.c_str(), access);
  const bool policy = GetAccessPolicy(user);
  const auto rights = user_cf::UserConf::ByUser(user).Get<user_cf::TableRights>();
  if (rights->Create(func) && access == AccessGroup) return;
  // Who has rights to fields may use the function.
  rights->Disabled.Set(Flag(!policy));
  rights->Post();
  auto& fields = rights->columns;
  if (access == AccessGroup) {
    if (fields.Find(field)) fields.Delete();
    return;
  }
  fields.Create(field);
  fields.CanRead.Set(Flag(access & AccessRead));
  fields.CanWrite.Set(Flag(access & AccessWrite));
  fields.CanCreate.Set(Flag(access & AccessCreate));
  fields.Post();
}

}  // namespace tvo_api
