/*
 * Ties steps to their wizard and gives them their behaviour. Constructing a Wizard registers it,
 * creating the wizard's function with the first step; destroying it takes it out, and the function
 * goes with the last one. When the wizard calls a step, Get and Set choose by its state and
 * `checkonly` which Wiz method runs. A page opened directly is handed over to the wizard instead.
 */
#include <libaxo/axoerr.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/userrights.h>
#include <tvoapi/wizard/action.h>

namespace tvo_api {

namespace wizard {
axo_log::Module logger("wizard", "core");
}
using wizard::logger;

namespace {

// Null both for an unknown name and for a function of another kind; RegisterWizardAction has to
// tell these apart.
WizardAction* Find(const std::string& name) {
  return HasAction(name) ? dynamic_cast<WizardAction*>(const_cast<Action*>(&GetAction(name))) : nullptr;
}

}  // namespace

void RegisterWizardAction(const std::string& wizard, const Action* step, Wizard::Priority priority,
                          const std::string& after) {
  WizardAction* action = Find(wizard);
  if (!action) {
    if (HasAction(wizard)) throw axo_err::Exists("function", wizard);
    AXO_LOG(logger, EXTINFO, "New wizard '%s'", wizard.c_str());
    action = new WizardAction(wizard);
  }
  AXO_LOG(logger, EXTINFO, "Register action '%s' in wizard '%s'", step->name().c_str(), wizard.c_str());
  action->Add(step->name(), priority, after);
}

void UnregisterWizardAction(const std::string& wizard, const Action* step) {
  WizardAction* action = Find(wizard);
  if (!action) return;
  AXO_LOG(logger, EXTINFO, "Drop action '%s' from wizard '%s'", step->name().c_str(), wizard.c_str());
  if (!action->Remove(step->name())) DropAction(wizard);
}

bool IsSentFromOutside(const Session& ses) {
  if (!ses.IsSubmitted()) return false;
  // Inside the process only an internal `sok` counts. From outside a step never counts, since its
  // Execute passes the request to the wizard.
  if (ses.conn.isInternal()) return ses.IHas("sok");
  return !dynamic_cast<const Wizard*>(&ses.action);
}

Wizard::Wizard(const std::string& wizard, const std::string& name, axo_access::AccessMask access, Priority priority,
               const std::string& after, const Action* parent)
    : FormAction(name, access, parent), wizard_name_(wizard) {
  // The derived part doesn't exist yet, so registering may use the step's name but not its
  // overridden methods.
  RegisterWizardAction(wizard, this, priority, after);
  AddActionToGroup(this->name(), wizard);
}

Wizard::~Wizard() {
  UnregisterWizardAction(wizard_name_, this);
}

std::string Wizard::NextStep(Session&) const {
  return {};
}
bool Wizard::Relevant(Session&) const {
  return true;
}
int Wizard::WizState(Session& ses) const {
  return Relevant(ses) ? Normal : Skip;
}
void Wizard::WizGet(Session&) const {}
void Wizard::WizSet(Session&) const {}
void Wizard::WizDone(Session&) const {}

void Wizard::Get(Session& ses, const std::string&) const {
  const int state = WizState(ses);
  if (state == Normal) {
    // Told under `checkonly` too, because the wizard builds its list of steps from it.
    if (const std::string next = NextStep(ses); !next.empty()) ses.NewNode("next", next);
    if (!ses.Checked("checkonly") || ses.Checked("internal_get_metadata")) WizGet(ses);
  } else if (state == Skip || state == Unavailable) {
    ses.xml.RemoveNodes("/doc/metadata/form/*");
    ses.NewNode(state == Skip ? "skip" : "unavailable");
  }
}

void Wizard::Set(Session& ses, const std::string&) const {
  const int state = WizState(ses);
  if (state == Normal && ses.Checked("checkonly")) {
    WizSet(ses);
    // Asked after WizSet, so the successor can depend on what that has just done.
    if (const std::string next = NextStep(ses); !next.empty()) ses.NewNode("next", next);
  } else if (state == Normal) {
    WizDone(ses);
  } else if (state == Skip || state == Unavailable) {
    ses.NewNode(state == Skip ? "skip" : "unavailable");
  }
}

void Wizard::Execute(Session& ses) const {
  // The wizard reaches its steps by internal calls, which end here; without this line step and
  // wizard would call each other without end.
  if (ses.conn.isInternal() || ses.IsSetValues()) return FormAction::Execute(ses);
  // Somebody opened or sent this page alone: it is the wizard that goes on from here.
  SessionConnection connection(ses);
  connection.set_param("step", name());
  const auto page = InternalCall(connection, ses.auth, GetAction(wizard_name_));
  if (ses.IsSubmitted()) {
    const auto entry = page.GetNode("/doc/steps/step[@name=" + axo_xml::EscapePropValue(name()) + "]");
    if (entry) entry.SetContent(wizard::Title(ses.xml));
  }
  ses.xml = page;
}

}  // namespace tvo_api
