/*
 * Hooks a module into the wizard that adds a user. After the wizard's function has run, the event
 * either marks the module's block as inaccessible or hands over to the virtual methods, by what
 * the request says.
 */
#include <tvoapi/wizard.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/user_add_event.h>

namespace tvo_api {

UserAddEvent::UserAddEvent(const std::string& name, const std::string& order)
    : Event("user.add.addinfo", "user.add.info." + name, After, order), inaccess_(name + "_inaccess") {}

void UserAddEvent::AfterExecute(Session& ses) const {
  if (WizState(ses) != Wizard::Normal) {
    common_functions::SetNodeAndParam(ses, inaccess_, "on");
    return;
  }
  // Tested apart from the action, so one request can both fill the block and run a step.
  if (ses.IParam("useradd_wizget") == "on") WizGet(ses, ses.Param("elid"));
  const std::string action = ses.IParam("useradd_action");
  if (action == "wizset") WizSet(ses);
  if (action == "wizdone") WizDone(ses);
}

void UserAddEvent::Make(Session& ses, const std::string& func, const StringMap& params) {
  const auto reply = Submit(ses, func, params);
  for (const auto& note : reply.GetNodes("/doc/banner"))
    if (!ses.xml.GetNode("/doc/banner[@id='" + note.GetProp("id") + "']")) ses.xml.GetRoot().AppendChild(note);
}

}  // namespace tvo_api
