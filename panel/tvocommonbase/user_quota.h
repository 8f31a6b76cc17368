#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/action_kinds.h>
#include <tvodb/limit.h>

#include <string>

/// Users whose disk space is used up. Some work is left out for them, and administrators are told whose.
namespace quota {

bool IsExceeded(const tvo_limit::UserCursor& user);

/// The list of those for whom something was left out, in a file that all programs of the panel share:
///
///   quota::UserExceeded skipped;
///   for (...) if (quota::IsExceeded(user)) skipped.Add(user->Name);
///   skipped.Save();
class UserExceeded {
 public:
  void Add(const std::string& user) { names_.insert(user); }
  /// Writes down who was added. While another program writes it does nothing, and may be called again.
  void Save();
  /// Adds who is in the file.
  void List(StringSet& names) const;
  bool Has() const;
  void Clear();

 private:
  StringSet names_;
};

}  // namespace quota

namespace common_quotaexceeded_actions {

/// Shows the list.
class ActionQuotaExceeded : public tvo_api::ListAction {
 public:
  using ListAction::ListAction;
  void List(tvo_api::Session& ses) const override;
};

}  // namespace common_quotaexceeded_actions

namespace common_quotaexceeded_events {

/// Leads administrators to the list while somebody is in it.
class EventQuotaExceededBanner : public tvo_api::GlobalEvent {
 public:
  using GlobalEvent::GlobalEvent;
  void AfterAction(tvo_api::Session& ses) const override;
};

/// Forgets the list when the banner is closed.
class EventDismissQuotaExceededBanner : public tvo_api::Event {
 public:
  using Event::Event;
  void BeforeExecute(tvo_api::Session& ses) const override;
};

}  // namespace common_quotaexceeded_events
