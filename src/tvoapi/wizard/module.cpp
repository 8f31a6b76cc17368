#include <tvoapi/ses_connection.h>
#include <tvoapi/wizard/action.h>

namespace tvo_api {

using wizard::logger;

// ---- A form as a step

ActionForm2Wizard::ActionForm2Wizard(const std::string& wizard, const std::string& form, Priority priority,
                                     const std::string& after)
    : ActionForm2Wizard(wizard, GetAction(form), priority, after) {}

ActionForm2Wizard::ActionForm2Wizard(const std::string& wizard, const Action& form, Priority priority,
                                     const std::string& after)
    : Wizard(wizard, wizard + "." + form.name(), form.access(), priority, after), form_action_(form) {}

void ActionForm2Wizard::ChangeValues(Session&) const {}

void ActionForm2Wizard::ChangeValue(Session& ses, const std::string& name, const std::string& value) const {
  if (const auto node = ses.xml.GetRoot().FindNode(name)) {
    node.SetContent(value);
  } else {
    ses.NewNode(name, value);
  }
}

void ActionForm2Wizard::ShowForm(Session& ses) const {
  ses.xml = InternalCall(SessionConnection(ses), ses.auth, form_action_);
  ses.xml.GetRoot().SetProp("func", name());  // what is sent comes to this step, not to the form
}

void ActionForm2Wizard::WizGet(Session& ses) const {
  ShowForm(ses);
  ChangeValues(ses);
}

void ActionForm2Wizard::SetValues(Session& ses, const std::string&, const std::string&) const {
  ShowForm(ses);
}

void ActionForm2Wizard::WizDone(Session& ses) const {
  Submit(SessionConnection(ses), ses.auth, form_action_.name());
}

namespace {

/// Offers another function, with a description; who may not use it is told so.
class AutoWizard : public FormAction {
 public:
  AutoWizard() : FormAction("wizard.auto", axo_access::AccessAll) {}

  void Get(Session& ses, const std::string&) const override {
    if (GetAction(ses.Param("action")).Authorize(ses.auth)) {
      // A link would show a stranger's words as the panel's, to somebody who is about to type his password.
      ses.NewNode("desc", ses.auth.level() > 1 || ses.conn.isInternal() ? ses.Param("desc") : "");
      ses.NewNode("action", ses.Param("action"));
      ses.xml.RemoveNodes("/doc/metadata/form//field[@name='fnotavailable']");
    } else {
      ses.xml.RemoveNodes("/doc/metadata/form//field[not(@name='fnotavailable')]");
      if (const auto form = ses.xml.GetNode("/doc/metadata/form")) form.SetProp("nosubmit", "yes");
    }
  }
};

bool IsWizard(const Session& ses) {
  return dynamic_cast<const WizardAction*>(&ses.action);
}

/// Only the wizard knows what a sent page means: for everybody else it is no sent form.
struct WizardEventBefore : GlobalEvent {
  WizardEventBefore() : GlobalEvent("wizard", Before, "metadata") {}
  void BeforeAction(Session& ses) const override {
    if (!IsWizard(ses) || !ses.IsSubmitted()) return;
    AXO_LOG(logger, TRACE, "%s Drop sok param for wizard", "BeforeAction");
    ses.SetIParam("sok", ses.Param("sok"));
    ses.DelParam("sok");
  }
};

/// The page is a form like others for those who finish it.
struct WizardEventAfter : GlobalEvent {
  WizardEventAfter() : GlobalEvent("wizard", Before, "decoration") {}
  void AfterAction(Session& ses) const override {
    if (!IsWizard(ses) || ses.IsSubmitted()) return;
    const auto metadata = ses.xml.GetNode("/doc/metadata[@type='wizard']");
    if (!metadata) return;
    AXO_LOG(logger, TRACE, "%s Set metadata type back", "AfterAction");
    metadata.SetProp("type", "form");
  }
};

TVO_MODULE(wizard, "") {
  new AutoWizard;
  new WizardEventBefore;
  new WizardEventAfter;
}

}  // namespace
}  // namespace tvo_api
