#pragma once
#include <tvoapi/action_kinds.h>

#include <string>

namespace tvo_api::userrights {

/// Groups of users with the same rights. An element is "#" and the group's name.
class RightsGroup : public StdListAction {
 public:
  RightsGroup();

  bool CheckAccess(const Authen& who) const override;
  void List(Session& ses) const override;
  void Get(Session& ses, const std::string& elid) const override;
  void Set(Session& ses, const std::string& elid) const override;
  void New(Session& ses) const override;
  void Del(Session& ses, const std::string& elid) const override;
  /// Which users there are at the level "level_N".
  void FormSetValues(Session& ses, const std::string& mode, const std::string& level) const override;

 private:
  /// Who belongs to the group "plid", among all whom its owner may add.
  class ActionUsers : public ExtListAction {
   public:
    explicit ActionUsers(const Action* parent) : ExtListAction("users", axo_access::AccessRegistered, parent) {}
    void List(Session& ses) const override;
    void Resume(Session& ses, const std::string& user) const override;
    void Suspend(Session& ses, const std::string& user) const override;
  };

  ActionUsers users_;
};

}  // namespace tvo_api::userrights
