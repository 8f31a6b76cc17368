#include <libaxo/axoerr.h>
#include <tvoapi/action/registry.h>
#include <tvoapi/connection.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {

namespace action {
axo_log::Module logger("action", "core");
}
using action::logger;

Action::Action(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : access_(access), name_(parent ? parent->name_ + "." + name : name), parent_(parent) {
  Init();
  // A child lives and dies with its parent.
  if (!parent) guard_ = ModuleGuard(this);
}

Action::Action(const std::string& name, const Action* parent)
    : access_(parent->access()), name_(parent->name_ + "." + name), parent_(parent) {
  Init();
}

void Action::Init() {
  AXO_LOG(logger, EXTINFO, "Register action '%s'", name_.c_str());
  auto& all = ActionPrivate::Get();
  if (all.actions.try_emplace(name_, this).second) {
    all.menu_built = false;
  } else {
    AXO_LOG(logger, WARNING, "Duplicate action '%s'", name_.c_str());
  }
}

Action::~Action() {
  AXO_LOG(logger, EXTINFO, "Drop action '%s'", name_.c_str());
  auto& all = ActionPrivate::Get();
  const auto entry = all.actions.find(name_);
  if (entry == all.actions.end() || entry->second != this) return;  // the name belongs to another one
  all.actions.erase(entry);
  all.menu_built = false;
}

bool Action::IsModify(const Session&) const {
  return true;
}

void Action::Validate(Session&) const {}

axo_access::AccessMask Action::access() const {
  if (!access_unsettled_) return access_;
  axo_thread::SafeSection section(ActionPrivate::Get().lock);
  if (!access_unsettled_) return access_;
  if (!HasPages()) return access_ & 2 ? access_.load() : access_ & axo_access::AccessAdmin;
  AXO_DEBUG(logger, "Try to findout access level for action '%s' from XML", name_.c_str());
  if (const std::string level = GetMetadataLevel(name_); !level.empty()) {
    const auto mask = axo_access::GetAccessByName(level);
    access_ = access_ ? mask & access_ : mask;
  }
  access_unsettled_ = false;
  return access_;
}

void Action::SetInMenu(int level) {
  menu_ |= 1u << (level & 31);
}

bool Action::IsInMenu(int level) const {
  auto& all = ActionPrivate::Get();
  if (!all.menu_built) {
    axo_thread::SafeSection section(all.lock);
    for (int menu = 2; !all.menu_built && menu <= 30; ++menu) {
      for (const auto& node : GetMenu(menu).GetNodes("/mainmenu/node/node[@name]")) {
        const auto action = all.actions.find(node.GetProp("name"));
        if (action != all.actions.end()) action->second->SetInMenu(menu);
      }
    }
    all.menu_built = true;
  }
  return menu_ & 1u << (level & 31);
}

void Action::set_flow_flags(int flags, const std::string& target) {
  flow_flags_ = flags;
  flow_target_ = target.empty() ? name_ : target;
}

std::string Action::FlowId(const BaseConnection& connection) const {
  if (flow_target_.empty() || flow_flags_ == -1) return flow_target_;
  if (!(flow_flags_ & 1)) return {};
  const Authen nobody = Nobody();
  return Session(connection, nobody, *this).IsSubmitted() ? flow_target_ : std::string();
}

bool HasAction(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s name = '%s'", "HasAction", name.c_str());
  return ActionPrivate::Get().actions.contains(name);
}

const Action& GetAction(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const auto& all = ActionPrivate::Get().actions;
  const auto action = all.find(name);
  if (action == all.end()) throw axo_err::Missed("function", name);
  return *action->second;
}

void DropAction(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  delete &GetAction(name);
}

}  // namespace tvo_api
