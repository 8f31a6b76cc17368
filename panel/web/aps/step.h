#pragma once
#include <tvoapi/wizard.h>
#include <web/aps/action_aps.h>

#include <source_location>

namespace tvopriv_action_aps {

/// A step of the wizard "aps.install". It checks the same when it is left and when the wizard ends.
class Step : public tvo_api::Wizard {
 public:
  Step(const std::string& name, const std::string& after)
      : Wizard("aps.install", name, axo_access::AccessUser, After, after) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return CheckWizAccess(who); }
  void WizSet(Session& ses) const override { EndOfStep(ses); }
  void WizDone(Session& ses) const override { EndOfStep(ses); }

 protected:
  static void Trace(const std::source_location& caller = std::source_location::current()) {
    AXO_LOG(logger, TRACE, "%s", caller.function_name());
  }
  virtual void EndOfStep(Session& ses) const = 0;
};

}  // namespace tvopriv_action_aps
