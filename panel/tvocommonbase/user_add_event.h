#pragma once
#include <tvoapi/action.h>

#include <string>

namespace tvo_api {

/// A module's block of fields in the wizard that makes a user: what is made along with him, such as a site.
class UserAddEvent : public Event {
 public:
  /// `name` is the module's word, such as "web". `order` is "#" and a number: the greater one runs first.
  UserAddEvent(const std::string& name, const std::string& order);
  void AfterExecute(Session& ses) const final;

  /// A Wizard::State. Unless it is Normal, NAME_inaccess is "on" in request and reply, and none of the others is
  /// called.
  virtual int WizState(Session&) const { return 0; }
  /// Fills the block's fields.
  virtual void WizGet(Session&, const std::string& /*elid*/) const {}
  /// Refuses what was entered, by throwing, or adds values for the following steps to the reply.
  virtual void WizSet(Session&) const {}
  /// Makes the module's objects. The user exists by then.
  virtual void WizDone(Session&) const {}

  /// Saves the form of what is made along. What that has to tell, the wizard tells: once, where several say it.
  static void Make(Session& ses, const std::string& func, const StringMap& params);

 private:
  std::string inaccess_;
};

}  // namespace tvo_api
