#pragma once
#include <tvoapi/action.h>

#include <string>

/// What tells people that disk space runs out.
namespace common_user_space_events {

/// Warns on the page when at most so many per cent of the space are free. All are numbers; an empty one, and a total of
/// 0, means that there is nothing to warn of.
void ShowDiskSpaceBanner(tvo_api::Session& ses, const std::string& total, const std::string& used,
                         const std::string& threshold);

/// False for a day after the caller has closed the warning. Super administrators close it for each other.
bool CheckBannerHideDate(const tvo_api::Session& ses);

/// Remembers that it was closed.
class EventHideDiskSpace : public tvo_api::Event {
 public:
  using Event::Event;
  void AfterExecute(tvo_api::Session& ses) const override;
};

/// Tells the function that mails notices which users have nearly used up their disk space.
class EventDiskSpaceEmailNotify : public tvo_api::Event {
 public:
  using Event::Event;
  void BeforeExecute(tvo_api::Session& ses) const override;
};

/// The same for mailboxes.
class EventEmailBoxFreeSpaceNotify : public tvo_api::Event {
 public:
  using Event::Event;
  void BeforeExecute(tvo_api::Session& ses) const override;
};

}  // namespace common_user_space_events

namespace common_user_database_events {

/// On "menu": takes the web interfaces of databases away from users and resellers who may have no database.
class EventRemoveMyAdmin : public tvo_api::Event {
 public:
  using Event::Event;
  void AfterExecute(tvo_api::Session& ses) const override;
};

}  // namespace common_user_database_events
