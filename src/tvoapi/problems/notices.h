#pragma once
#include <tvoapi/action.h>

/// Notices of new problems, and what becomes of problems when their users change.
namespace tvo_api {

/// Puts the caller's notices into the panel's notification area.
class EventNotify : public Event {
 public:
  EventNotify() : Event("notify", "problems", After, "") {}
  void BeforeExecute(Session& ses) const override;
};

/// A notice was closed in the browser.
class ActionBannerDismiss : public Action {
 public:
  ActionBannerDismiss() : Action("dismiss", axo_access::AccessAll) {}
  void Execute(Session& ses) const override;
};

class EventClearNotices : public Event {
 public:
  EventClearNotices() : Event("user.ondelete", "eventclearnotices", After, "#10") {}
  void AfterExecute(Session& ses) const override;
};

class EventMoveNotices : public Event {
 public:
  EventMoveNotices() : Event("user.onrename", "eventmovenotices", After, "#10") {}
  void AfterExecute(Session& ses) const override;
};

class EventBeforeRemove : public Event {
 public:
  EventBeforeRemove() : Event("beforeremove", "problems", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// Multiplies all problems, to try the panel with many.
class ProblemsClone : public Action {
 public:
  ProblemsClone() : Action("problems.clone", 0xE0000000) {}
  void Execute(Session& ses) const override;
};

}  // namespace tvo_api
