#pragma once
#include <tvoapi/action.h>

#include <string>

namespace tvo_api {

/// Whom rights can be given to. A module that has a kind of users tells the rights pages about it:
///
///   new tvo_api::RightsCallback(16, "user", "name", "", "/doc/elem/");
///
/// The function "userrights.user" answers: which levels there are, who has a level ("level=16"), and what somebody's
/// name is ("user=...").
class RightsCallback : public Event {
 public:
  /// `list` is the function that lists these users, `rows` the XPath of their rows in its answer. `key` is the element
  /// that names a user, `name` another one by which he may be asked for.
  RightsCallback(int level, const std::string& list, const std::string& key, const std::string& name,
                 const std::string& rows);

  void BeforeExecute(Session& ses) const override;
  void AfterExecute(Session& ses) const override;

  virtual void GetLevels(Session& ses) const;
  /// Empty when the user isn't of this kind.
  virtual std::string GetNameById(Session& ses, const std::string& id) const;
  virtual void GetList(Session& ses) const;

 private:
  int level_;
  std::string list_;
  std::string key_;
  std::string name_column_;
  std::string rows_;
};

}  // namespace tvo_api
