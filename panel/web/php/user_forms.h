#pragma once
#include <tvoapi/action.h>

#include <map>
#include <string>

// PHP on the pages of users and presets.
namespace tvopriv_action_php {

/// Offers as the mode of new sites what the form's boxes allow, and gives a new user the server's first mode. Whoever
/// moves in gets it too if he has only modes that this server lacks: else his sites would be down.
class PhpFormEvent : public tvo_api::Event {
 public:
  explicit PhpFormEvent(const std::string& func);
  void BeforeExecute(tvo_api::Session& ses) const override;
  void AfterExecute(tvo_api::Session& ses) const override;

 private:
  /// Says whether any mode is allowed.
  bool FillSelect(tvo_api::Session& ses) const;
  void OnChange(tvo_api::Session& ses) const;

  StringSet limits_;
  bool user_form_;
};

/// Marks the users who may run PHP.
class UserListEvent : public tvo_api::Event {
 public:
  UserListEvent();
  void AfterExecute(tvo_api::Session& ses) const override;

 private:
  StringVector limits_;
};

}  // namespace tvopriv_action_php

namespace tvo_api {

/// Chooses the mode of the preset that the request names. `modes` says which ones the `select` offers; one that only
/// the preset allows is added to it, and `any` is set then.
void ProcessPreset(Session& ses, const StringSet& limits, const std::map<std::string, bool>& modes,
                   const axo_xml::XmlNode& select, bool& any);

}  // namespace tvo_api
