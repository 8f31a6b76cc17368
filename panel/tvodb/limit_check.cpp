#include <libaxo/axoerr.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/session.h>
#include <tvoapi/userrights.h>
#include <tvodb/limit_registry.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_tvolimit {
namespace {

UserCursor GetUser(const std::string& id) {
  return tvo_db::GetCache()->Get<tvo_db::User>(id);
}

/// Gives the server the old value back when the request fails.
class jobSetLimit : public axo_job::Job {
 public:
  jobSetLimit(const std::string& user, const Limit& limit, const std::string& old_value)
      : user_id_(user), limit_(&limit), old_value_(old_value) {}

  void Rollback() noexcept override {
    try {
      limit_->SetLimit(GetUser(user_id_), old_value_);
    } catch (...) {
      AXO_LOG(logger, WARNING, "Failed to restore limit for user '%s'", user_id_.c_str());
    }
  }

 private:
  const std::string user_id_;
  const Limit* limit_;
  const std::string old_value_;
};

// A user may not have more than the value allows.
void CheckAndThrow(const Limit& limit, const UserCursor& user, const std::string& key, const std::string& value) {
  if (value.empty() || value == "on") return;
  AXO_LOG(logger, TRACE, "%s limit = '%s', user = '%s', value = '%s'", "CheckAndThrow", key.c_str(),
          user->Name.AsString().c_str(), value.c_str());
  const std::string used = limit.GetUsed(user);
  AXO_DEBUG(logger, "Used '%s'", used.c_str());
  if (!limit.IsLess(value, used)) return;
  throw axo_err::Error("limit", key, used)
      .add_param("limit", value)
      .add_param("user", user->Name, axo_access::AccessReseller)
      .add_message("level", "limlv-" + user->Level.AsString(), axo_access::AccessReseller);
}

// What an owner's users have been given: the greatest single amount, or all of them together. The values are texts.
std::string Allotted(const Limit& limit, const tvo_db::User& owner, const std::string& key) {
  const auto total = tvo_db::GetCache()->Query(
      std::string("SELECT ") + (limit.IsResource() ? "MAX" : "SUM") +
          "(CAST(p.value AS INTEGER)) FROM userprops p INNER JOIN users u ON p.users=u.id WHERE u.users=? AND p.name=?",
      owner.Id, key);
  return total->Eof() || total->AsString(0).empty() ? "0" : total->AsString(0);
}

[[noreturn]] void RefuseAllotment(const std::string& key, const std::string& total, const std::string& limit,
                                  const tvo_db::User& owner) {
  throw axo_err::Error("limit_owner_alloc", key, total)
      .add_param("limit", limit)
      .add_param("user", owner.Name, axo_access::AccessReseller);
}

[[noreturn]] void RefuseUnlimited(const std::string& key, const std::string& limit, const tvo_db::User& owner) {
  throw axo_err::Error("limit_owner_limited", key, limit).add_param("user", owner.Name, axo_access::AccessReseller);
}

// A user may not get what his owner doesn't have. "on" would let him have any number, too.
void CheckOwnerAndThrow(const Limit& limit, const UserCursor& owner, const std::string& key, const std::string& value) {
  const std::string own = StoredValue(owner->Id, key);
  if (own.empty() || own == "on" || IsNothing(own)) return;
  AXO_LOG(logger, TRACE, "%s check owner limit = '%s', user = '%s', value = '%s'", "CheckOwnerAndThrow", key.c_str(),
          owner->Name.AsString().c_str(), own.c_str());
  if (value.empty() || value == "on") RefuseUnlimited(key, own, *owner);
  const std::string total = Allotted(limit, *owner, key);
  if (limit.IsLess(own, total)) RefuseAllotment(key, total, own, *owner);
}

// A reseller may not lose what his users hold.
void CheckResellerAndThrow(const Limit& limit, const UserCursor& reseller, const std::string& key,
                           const std::string& value) {
  if (value == "off") {
    const auto count = tvo_db::GetCache()->Query(
        "SELECT COUNT(*) FROM userprops p INNER JOIN users u ON p.users=u.id WHERE u.users=? AND p.name=? AND "
        "p.value='on'",
        reseller->Id, key);
    if (count->Int())
      throw axo_err::Error("limit_owner_checkbox", key, count->Str())
          .add_param("user", reseller->Name, axo_access::AccessReseller);
  } else if (!value.empty() && value != "on") {
    const std::string total = Allotted(limit, *reseller, key);
    if (limit.IsLess(value, total)) RefuseAllotment(key, total, value, *reseller);
  }
}

// A user and everybody above him.
template <class Check>
void ForOwners(UserCursor user, Check check) {
  // More owners than this are a circle.
  for (int depth = 0; depth < 32; ++depth) {
    check(user);
    if (user->Owner.IsNull()) return;
    user = GetUser(user->Owner.AsString());
  }
}

void CheckChain(const UserCursor& user, const std::string& key) {
  ForOwners(user, [&](const UserCursor& one) {
    const std::string value = StoredValue(one->Id, key);
    AXO_DEBUG(logger, "Check limit '%s' for user '%s' value '%s'", key.c_str(), one->Name.AsString().c_str(),
              value.c_str());
    for (const auto& [other, limit] : Registry().limits)
      if (other == key && limit->IsValidFor(one->Level)) CheckAndThrow(*limit, one, key, value);
  });
}

/// Stores a value; nothing is granted without a row. Returns the old one, empty when there was none. From here on
/// others who change limits or what they count wait for this request, so what the checks read still holds when it ends.
template <class Props>
std::string Store(int owner, const std::string& key, const std::string& value) {
  const auto props = tvo_db::GetCache()->Get<Props>();
  std::string before;
  if (props->FindForUpdate(PropKey(owner, key))) {
    before = props->Value;
    if (IsNothing(value)) {
      props->Delete();
      return before;
    }
  } else {
    if (IsNothing(value)) return before;
    props->New();
    if constexpr (std::is_same_v<Props, tvo_db::UserProps>)
      props->User = owner;
    else
      props->Preset = owner;
    props->Name = key;
  }
  props->Value = value;
  props->Post();
  return before;
}

std::string Asked(const tvo_api::Session& ses, const std::string& key) {
  return ses.Has(key) ? ses.Param(key) : "0";
}

// Values that look like limits and are stored like them, but that nobody measures.
template <class Props>
void StoreExternal(const tvo_api::Session& ses, int owner) {
  for (const auto& field : ses.xml.GetNodes("/doc/metadata/form//field[@limit='external']"))
    Store<Props>(owner, field.GetProp("name"), Asked(ses, field.GetProp("name")));
}

// A reseller can't give what he doesn't have at all; his form doesn't offer it. What a user has from somebody else
// stays.
void CheckGiver(const tvo_api::Session& ses, const UserCursor& user, const std::string& key, const std::string& value) {
  if (IsNothing(value) || !Registry().Find(key, axo_access::Reseller) || value == StoredValue(user->Id, key)) return;
  const auto reseller = GetUser(ses.auth.ext("id"));
  if (StoredValue(reseller->Id, key) == "0") RefuseUnlimited(key, "0", *reseller);
}

void SetOne(const UserCursor& user, const Limit& limit, const std::string& key, const std::string& value) {
  AXO_DEBUG(logger, "Set limit '%s' to '%s'", key.c_str(), value.c_str());
  const bool stays_nothing = IsNothing(value) && IsNothing(StoredValue(user->Id, key));
  const std::string before = Store<tvo_db::UserProps>(user->Id, key, value);
  const bool owned = !user->Owner.IsNull();
  const auto owner = owned ? GetUser(user->Owner.AsString()) : nullptr;
  const bool binds_owner = owned && limit.IsValidFor(owner->Level);
  if (value == before) {
    if (value.empty() && binds_owner) CheckOwnerAndThrow(limit, owner, key, value);
    return;
  }
  if (!stays_nothing) CheckAndThrow(limit, user, key, value);  // an administrator may have given him some all the same
  if (binds_owner && !IsNothing(value)) {
    CheckOwnerAndThrow(limit, owner, key, value);
    CheckAndThrow(limit, owner, key, StoredValue(owner->Id, key));
  }
  if (user->Level == axo_access::Reseller) CheckResellerAndThrow(limit, user, key, value);
  AXO_DEBUG(logger, "Set limit '%s' for user '%s' to '%s'", key.c_str(), user->Name.AsString().c_str(), value.c_str());
  new jobSetLimit(user->Id.AsString(), limit, before);
  limit.SetLimit(user, value);
  if (owned) CheckChain(GetUser(user->Id.AsString()), key);
}

}  // namespace

}  // namespace tvopriv_tvolimit

namespace tvo_limit {

using namespace tvopriv_tvolimit;

void CheckLimit(const UserCursor& user, const std::string& name) {
  Registry();
  AXO_LOG(logger, TRACE, "%s user = '%s' limit_name = '%s'", "CheckLimit", user->Name.AsString().c_str(), name.c_str());
  CheckChain(user, "limit_" + name);
}

void CheckLimit(const tvo_api::Session& ses, const UserCursor& user, const std::string& name) {
  if (!tvo_api::HasAllRights(ses.auth)) CheckLimit(user, name);
}

void CheckLimits(const UserCursor& user) {
  const auto& registry = Registry();
  AXO_LOG(logger, TRACE, "%s user = '%s'", "CheckLimits", user->Name.AsString().c_str());
  ForOwners(user, [&](const UserCursor& one) {
    for (const auto& [key, limit] : registry.limits)
      if (limit->IsValidFor(one->Level)) CheckAndThrow(*limit, one, key, StoredValue(one->Id, key));
  });
}

bool SendsLimits(const tvo_api::Session& ses) {
  StringVector params;
  ses.GetParams(params);
  return std::ranges::any_of(params, [](const std::string& name) { return name.starts_with("limit_"); });
}

void SetLimits(const UserCursor& user, tvo_api::Session& ses) {
  const auto& registry = Registry();
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  StoreExternal<tvo_db::UserProps>(ses, user->Id);
  if (ses.auth.level() <= axo_access::User) return;  // nobody raises his own limits
  for (const auto& [key, limit] : registry.limits) {
    if (!limit->IsValidFor(user->Level)) continue;
    const std::string value = Asked(ses, key);
    if (ses.auth.level() == axo_access::Reseller) CheckGiver(ses, user, key, value);
    SetOne(user, *limit, key, value);
  }
}

void KeepUnknown(const UserCursor& user, const tvo_api::Session& ses) {
  StringVector names;
  ses.GetParams(names);
  for (const auto& key : names) {
    const std::string value = ses.Param(key);
    const bool is_limit = key.starts_with("limit_") && !key.ends_with("_enabled") && value.size() < 100;
    // A customer may have written it, and the list of users has a field of that name.
    const bool is_plain = std::ranges::all_of(key, [](char c) { return c == '_' || test::isAlphaDigit(c); });
    if (is_limit && is_plain && !Registry().Find(key, user->Level)) Store<tvo_db::UserProps>(user->Id, key, value);
  }
}

void SetLimits(const PresetCursor& preset, tvo_api::Session& ses) {
  const auto& registry = Registry();
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  for (const auto& [key, limit] : registry.limits)
    if (limit->IsValidFor(preset->Level)) Store<tvo_db::PresetProps>(preset->Id, key, Asked(ses, key));
  StoreExternal<tvo_db::PresetProps>(ses, preset->Id);
}

}  // namespace tvo_limit
