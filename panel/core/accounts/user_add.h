#pragma once
#include <tvoapi/wizard.h>

#include <string>

namespace tvo_api {

/// The step of the wizard "user.add" in which other modules make things along with the user: a site, a mail domain, an
/// FTP account. They hang events on it, which find in the request what it is about: "internal_useradd_wizget" is "on"
/// when they are to fill their fields, "internal_useradd_action" is "wizset" when they are to check them and "wizdone"
/// when they are to do their work.
class ActionUserAddInfo : public Wizard {
 public:
  using Wizard::Wizard;
  int WizState(Session& ses) const override;
  void WizGet(Session& ses) const override;
  void WizSet(Session& ses) const override;
  void WizDone(Session& ses) const override;
  void SetValues(Session& ses, const std::string& field, const std::string& value) const override;

  /// Whether the new user may have any of it. What he may not have leaves the reply.
  bool UseAdditionalInfo(Session& ses) const;
};

}  // namespace tvo_api
