/*
 * Refuses rules that contradict each other for the same user: a function that one group allows and
 * another forbids, a field with two different masks, or a list filter with two values. Check
 * gathers the user's own rules and then those of each group that applies to him in one AccessData,
 * which throws Conflict at the first disagreement. CheckConflict starts from a changed user or
 * group and does this for each user it reaches. The rules are read from the store, so a change
 * must be stored before it is checked.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <map>

namespace tvo_api::userrights {
namespace {

class Conflict : public axo_err::Error {
 public:
  Conflict(const std::string& object, const std::string& value, const std::string& second, const std::string& lang,
           const std::string& func, const std::string& field)
      : Error("conflict", object, value) {
    const Messages texts(lang, func, false);
    // Falls back to the technical name, so the error always has something to show.
    const auto text = [&texts](const std::string& message, const std::string& otherwise) {
      const std::string found = texts.Msg(message);
      return found.empty() ? otherwise : found;
    };
    add_param("second", second);
    add_param("function", func);
    add_param("function_name", PlainTitle(text("title", func)));
    // A conflict over a whole function passes no field, and the error then carries no field
    // parameters.
    if (field.empty()) return;
    add_param("field", field);
    add_param("field_name", text(field, field));
  }
};

/// All that holds for one user, and who said it. What nobody is named for is his own rule, which goes before those of
/// his groups.
class AccessData {
 public:
  explicit AccessData(const std::string& lang) : lang_(lang) {}

  // The user himself must be added first and with an empty label, because the first entry for a
  // function stays and an empty origin silences later ones. If he is denied a function that group
  // "a" allows, his denial stands. If "a" allows it, "b" forbids it and he has no rule, adding "b"
  // throws and names "a" as the second party.
  void Add(const std::string& name, const std::string& label) {
    const auto subject = GetSubject(name);
    for (const auto& [func, rule] : subject->functions) {
      const bool allowed = subject->Grants(rule);
      const auto [known, is_new] = functions_.try_emplace(func, FuncAccess{allowed, label, {}});
      auto& first = known->second;
      if (!is_new && !first.origin.empty() && first.allowed != allowed)
        throw Conflict("function", label, first.origin, lang_, func, "");
      for (const auto& [field, access] : rule.fields) {
        // Fields are settled apart from their function. Even where the function is the user's own
        // rule, two groups can still clash over a field that he has no rule for.
        const auto entry = first.fields.try_emplace(field, FieldAccess{access, label}).first->second;
        if (!entry.origin.empty() && entry.access != access)
          throw Conflict("field", label, entry.origin, lang_, func, field);
      }
    }
    for (const auto& [list, filter] : subject->filters) {
      for (const auto& [field, value] : filter.fields) {
        // A filter of the user himself doesn't outrank those of his groups: any other value is a
        // conflict. His name stands in for the empty label, so that the error can say where the
        // first value came from.
        const auto& entry =
            filters_.try_emplace({list, field}, Filter{value, label.empty() ? name : label}).first->second;
        if (entry.value != value) throw Conflict("filter", label, entry.origin, lang_, list, field);
      }
    }
  }

 private:
  struct FieldAccess {
    int access;
    std::string origin;
  };
  struct FuncAccess {
    bool allowed;
    std::string origin;
    std::map<std::string, FieldAccess> fields;
  };
  struct Filter {
    std::string value;
    std::string origin;
  };

  const std::string lang_;
  std::map<std::string, FuncAccess> functions_;
  std::map<std::pair<std::string, std::string>, Filter> filters_;
};

void Check(const std::string& user, int level, const std::string& lang) {
  AXO_LOG(logger, TRACE, "%s user = '%s'", "CheckUserConflict", user.c_str());
  AccessData all(lang);
  // Own rules go in before the groups, which is what gives them precedence.
  all.Add(user, "");
  const auto groups = GetGroups();
  for (const auto& group : *groups)
    if (group.Applies(user, level)) all.Add(group.subject(), group.name);
}

}  // namespace

void CheckUserConflict(const std::string& user, const std::string& lang) {
  Check(user, GetLevel(user), lang);
}

void CheckConflict(const std::string& subject, const std::string& lang) {
  if (!subject.starts_with('#')) return CheckUserConflict(subject, lang);
  const auto groups = GetGroups();
  const auto group = std::find_if(groups->begin(), groups->end(), [&](auto& it) { return it.subject() == subject; });
  // An unknown group reaches nobody, so there is nothing to contradict.
  if (group == groups->end()) return;
  AXO_LOG(logger, TRACE, "%s group = '%s'", "CheckGroupConflict", group->name.c_str());
  // A group that isn't given by default has its users listed. They can be of different levels, so
  // each level is looked up.
  if (!group->by_default) {
    for (const auto& member : group->members) CheckUserConflict(member, lang);
    return;
  }
  // A default group has to be matched against all users of its level. That level is known, so
  // Check is called directly, without looking it up for each user.
  const auto users = InternalCall("userrights.user", "level=" + str::Str(group->level));
  for (const auto& name : users.GetNodes("/doc/elem/name"))
    if (group->Applies(name.Str(), group->level)) Check(name.Str(), group->level, lang);
}

}  // namespace tvo_api::userrights
