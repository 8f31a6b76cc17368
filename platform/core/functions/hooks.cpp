#include <tvoapi/action.h>

namespace core {
namespace {

using tvo_api::Session;

/// What waits for the user's attention; modules add their items.
class ActionNotify : public tvo_api::ConstAction {
 public:
  ActionNotify() : ConstAction("notify", axo_access::AccessRegistered) {}
  void Execute(Session& ses) const override { ses.GetNode("notify"); }
};

/// Runs before the panel is removed from the server: modules take away what they have put there.
class ActionBeforeRemove : public tvo_api::Action {
 public:
  ActionBeforeRemove() : Action("beforeremove", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override { ses.Ok(); }
};

/// Who administers the panel from the start; a module says it.
class ActionDefaultAdmin : public tvo_api::ConstAction {
 public:
  ActionDefaultAdmin() : ConstAction("defaultadmin", axo_access::AccessSuper) {}
  void Execute(Session&) const override {}
};

// Modules that care for the server's own accounts depend on this name.
TVO_MODULE(pam, "") {}

TVO_MODULE(core_hooks, "") {
  new ActionNotify;
  new ActionBeforeRemove;
  new ActionDefaultAdmin;
  // Others clean up behind a user, or follow his new name.
  new tvo_api::EventEntry("user.ondelete");
  new tvo_api::EventEntry("user.onrename");
  new tvo_api::EventEntry("user.ondropauthen");
}

}  // namespace
}  // namespace core
