#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/session.h>
#include <tvodb/limit_registry.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_tvolimit {

axo_log::Module logger("account", "panvera");

namespace {

LimitPrivate* private_data = nullptr;

TVO_MODULE(tvolimit, "tvodb") {
  const auto registry = std::make_shared<LimitPrivate>();
  private_data = registry.get();
  tvo_api::_RegisterComponent(registry);
}

}  // namespace

LimitPrivate& Registry() {
  axo_err::Assert(private_data, "You should init your module after tvolimit");
  return *private_data;
}

const Limit* LimitPrivate::Find(const std::string& key, int level) const {
  const auto found = std::find_if(limits.begin(), limits.end(), [&](const Entry& entry) {
    return entry.first == key && entry.second->IsValidFor(level);
  });
  return found == limits.end() ? nullptr : found->second;
}

std::string StoredValue(int user, const std::string& key) {
  const auto rows = tvo_db::GetCache()->Query("SELECT value FROM userprops WHERE users=? AND name=?", user, key);
  return rows->Eof() ? "0" : rows->AsString(0);
}

}  // namespace tvopriv_tvolimit

namespace tvo_limit {

using tvopriv_tvolimit::IsNothing;
using tvopriv_tvolimit::logger;
using tvopriv_tvolimit::PropKey;
using tvopriv_tvolimit::Registry;

Limit::Limit(const std::string& name, axo_access::AccessMask access) : access_(access) {
  auto& registry = Registry();
  AXO_LOG(logger, EXTINFO, "Register limit %s", name.c_str());
  registry.limits.emplace_back("limit_" + name, this);
  guard_ = tvo_api::ModuleGuard(this);
}

Limit::~Limit() {
  std::erase_if(Registry().limits, [this](const auto& entry) {
    if (entry.second != this) return false;
    AXO_LOG(logger, EXTINFO, "Drop limit %s", entry.first.c_str());
    return true;
  });
}

void Limit::SetLimit(const UserCursor&, const std::string&) const {}

bool Limit::IsLess(const std::string& limit, const std::string& used) const {
  return str::Int64(limit) < str::Int64(used);
}

std::string GetLimit(const UserCursor& user, const std::string& name) {
  return tvopriv_tvolimit::StoredValue(user->Id, "limit_" + name);
}

std::string GetUsed(const UserCursor& user, const std::string& name) {
  const auto& registry = Registry();
  AXO_LOG(logger, TRACE, "%s user = '%s' limit_name = '%s'", "GetUsed", user->Name.AsString().c_str(), name.c_str());
  const Limit* limit = registry.Find("limit_" + name, user->Level);
  return limit ? limit->GetUsed(user) : std::string();
}

namespace {

// Amounts keep the form's own default while they aren't granted.
bool IsAmount(const std::string& key) {
  static const StringSet amounts = {"limit_quota",       "limit_dbsize",   "limit_traff",
                                    "limit_email_quota", "limit_mailrate", "limit_brand_domain"};
  return amounts.contains(key);
}

/// Puts the limits of a user or a preset into his form.
template <class Props>
class FormFiller {
 public:
  FormFiller(tvo_api::Session& ses, int owner, bool apply_values)
      : ses_(ses), props_(tvo_db::GetCache()->Get<Props>()), owner_(owner), apply_(apply_values) {
    for (const auto& input : ses.xml.GetNodes("/doc/metadata//input[@type='checkbox' and @name]"))
      switches_.insert(input.GetProp("name"));
  }

  void Fill(int level) {
    for (const auto& [key, limit] : Registry().limits)
      if (limit->IsValidFor(level)) Show(key, "0", !IsAmount(key));
    for (const auto& field : ses_.xml.GetNodes("/doc/metadata/form//field[@limit='external']")) {
      const std::string key = field.GetProp("name"), otherwise = field.GetProp("defval");
      Show(key, otherwise.empty() ? "0" : otherwise, !IsUser || !IsAmount(key));
    }
  }

 private:
  static constexpr bool IsUser = std::is_same_v<Props, tvo_db::UserProps>;

  void Show(const std::string& key, const std::string& otherwise, bool show_none) {
    const std::string enabled = key + "_enabled";
    if (apply_ && ses_.Has(key)) {
      const std::string typed = ses_.Param(key);
      AXO_DEBUG(logger, "Value from session '%s'", typed.c_str());
      ses_.NewNode(key, typed);
      ses_.NewNode(enabled, IsUser && ses_.Has(enabled) ? ses_.Param(enabled) : IsNothing(typed) ? "" : "on");
    } else if (props_->Find(PropKey(owner_, key))) {
      const std::string value = props_->Value;
      AXO_LOG(logger, TRACE, "%s limit '%s' = '%s'", "Get", key.c_str(), value.c_str());
      ses_.NewNode(key, value);
      ses_.NewNode(enabled, "on");
    } else {
      AXO_DEBUG(logger, "limited value '%s'", key.c_str());
      if (show_none) ses_.NewNode(key, switches_.contains(key) ? "off" : otherwise);
      ses_.NewNode(enabled, "");
    }
  }

  tvo_api::Session& ses_;
  const std::shared_ptr<Props> props_;
  const int owner_;
  const bool apply_;
  StringSet switches_;
};

}  // namespace

void GetLimits(const UserCursor& user, tvo_api::Session& ses, bool apply_values) {
  Registry();
  AXO_LOG(logger, TRACE, "%s user = '%s' apply_values = %s", "GetLimits", user->Name.AsString().c_str(),
          apply_values ? "true" : "false");
  FormFiller<tvo_db::UserProps>(ses, user->Id, apply_values).Fill(user->Level);
  if (ses.auth.level() == axo_access::Reseller)
    tvopriv_tvolimit::ResFormTune(tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id")), ses);
}

void GetLimits(const PresetCursor& preset, tvo_api::Session& ses, bool apply_values) {
  Registry();
  AXO_LOG(logger, TRACE, "%s preset = '%s' apply_values = %s", "GetLimits", preset->Name.AsString().c_str(),
          apply_values ? "true" : "false");
  FormFiller<tvo_db::PresetProps>(ses, preset->Id, apply_values).Fill(preset->Level);
}

void GetLimits(const UserCursor& user, UserUsages& usages, UserOptions& options) {
  const auto& registry = Registry();
  usages.clear();
  options.clear();
  const auto hold = tvo_db::GetCache()->GetConnection()->HoldReads();  // most limits count rows
  auto rows = tvo_db::GetCache()->Query("SELECT value, name FROM userprops WHERE users=?", user->Id);
  for (; !rows->Eof(); rows->Next()) {
    const std::string name = rows->AsString("name");
    std::string value = rows->AsString("value");
    const Limit* limit = registry.Find(name, user->Level);
    if (!limit) continue;
    if (!test::Numeric(value)) {
      options[name] = value == "on";
      continue;
    }
    Usages& usage = usages[name];
    usage.used += str::Int(limit->GetUsed(user));
    usage.limit += str::Int(value);
    usage.resource = limit->IsResource();
  }
}

}  // namespace tvo_limit
