/*
 * After a function has run, goes through the buttons of its page and removes those the caller
 * lacks the rights for. A toolbar button is judged by the rights to the function it calls, an ok
 * button by those to the function that is running.
 */
#include <tvoapi/action.h>
#include <tvoapi/rights.h>
#include <tvoapi/userrights.h>

namespace tvo_api::rights {
namespace {

/// Takes buttons away that the caller may not use. Their requests would be refused anyway.
struct EventUserRightsDecorate : GlobalEvent {
  EventUserRightsDecorate() : GlobalEvent("rights2.decorate", After, "buttons") {}

  void AfterAction(Session& ses) const override {
    if (ses.auth.level() > 29 || ses.action.access() & 2 || HasAllRights(ses.auth)) return;
    const auto buttons = ses.xml.GetNodes("/doc/metadata/toolbar//toolbtn[@func and @type!='url']");
    const auto ok = ses.xml.GetNodes("/doc/metadata/form/buttons/button[@type='ok']");
    if (buttons.empty() && ok.empty()) return;
    const std::string user = ses.auth.name();
    const auto rule = GetFuncAccess(user, ses.action.name());
    // With "elid" the form needs the right to write; without it the right to create will do. A
    // caller who may only create keeps the ok button on a new form and loses it with elid=5.
    if (!rule.hasWrite() && (ses.Has("elid") || !rule.hasCreate()))
      for (const auto& button : ok) button.Unlink();
    for (const auto& button : buttons)
      if (!IsUseful(GetFuncAccess(user, button.GetProp("func")), button.GetProp("type"))) button.Unlink();
  }

 private:
  // Reading is enough for "edit" and "groupform". Types not named here keep their button whatever
  // the rule says.
  static bool IsUseful(const AccessRule& rule, const std::string& type) {
    if (type == "new") return rule.hasCreate();
    if (type == "group") return rule.hasWrite();
    if (type == "edit" || type == "groupform") return rule.hasWrite() || rule.hasRead();
    return true;
  }
};

TVO_MODULE(userrights, "") {
  new EventUserRightsDecorate;
}

}  // namespace
}  // namespace tvo_api::rights
