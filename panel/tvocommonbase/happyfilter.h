#pragma once
#include <tvoapi/action.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

/// "Show all of this owner": one click on a row filters the lists of all modules by the row's owner. A list that takes
/// part makes one of each class.
namespace tvo_api {

/// The list's child "happyfilter", for resellers and above. A reseller may ask only for his own users.
class HappyFilterAction : public Action {
 public:
  explicit HappyFilterAction(const Action* list);
  void Execute(Session& ses) const override;

  /// The owner of an element of the list; a cursor without a record when there is none.
  virtual std::shared_ptr<tvo_db::User> GetOwnerByElid(Session& ses, const std::string& elid) const = 0;
};

/// Replaces the list's filter when an owner was chosen: its field gets that column of his row in "users".
class EventHappyFilter : public Event {
 public:
  EventHappyFilter(const std::string& list, const std::string& filter_field, const std::string& user_column);
  void AfterExecute(Session& ses) const override;

 private:
  std::string list_;
  std::string filter_field_;
  std::string user_column_;
};

}  // namespace tvo_api
