#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include "../page.h"

namespace core {
namespace {

axo_xml::Xml AllowedMenu(const tvo_api::Authen& who) {
  const auto menu = tvo_api::GetMenu(who.level());
  for (const auto& item : menu.GetNodes("/mainmenu/node/node[@name]")) {
    const std::string func = item.GetProp("name"), host = item.GetProp("host");
    const bool missing = !host.empty() && axo_cf::GetParam(host).empty();  // an outside page that nobody has named
    if (!missing && tvo_api::HasAction(func) && tvo_api::GetAction(func).Authorize(who)) {
      item.SetProp("action", func).SetNotEmptyProp("type", tvo_api::GetAction(func).type());
    } else {
      item.Unlink();
    }
  }
  menu.RemoveNodes("/mainmenu/node[not(node)]");
  // What people manage comes before the means to do it.
  for (const std::string last : {"work", "tools", "status", "personal"})
    if (const auto section = menu.GetNode("/mainmenu/node[@name='" + last + "']"))
      menu.GetRoot().AppendChild(section.Unlink());
  menu.GetRoot().DropProp("checked");
  return menu;
}

/// The first page, with the menu and its words.
class ActionDesktop : public tvo_api::ConstAction {
 public:
  ActionDesktop() : ConstAction("desktop", axo_access::AccessRegistered) {}
  void Execute(tvo_api::Session& ses) const override {
    const auto root = ses.xml.GetRoot();
    root.AppendChild(UserMenu(ses.conn, ses.auth).GetRoot());
    ses.NewNode("user").SetProp("name", ses.auth.name()).SetProp("level", std::to_string(ses.auth.level()));
    if (ses.conn.format().IsHtml())
      for (const auto& block : InternalCall(ses, "dashboard", "out=devel&content=on").GetNodes("/doc/block"))
        root.AppendChild(block);
    ses.NewNode("product", tvo_api::ManagerInfo('F') + " " + tvo_api::ManagerInfo('v'));
    auto messages = root.FindNode("messages");
    if (!messages) messages = root.AppendChild("messages");
    const auto words = tvo_api::GetMessages(ses.conn.lang(), "menu");
    for (const auto& msg : words.GetNodes("/messages/msg[starts-with(@name, 'menu_')]")) messages.AppendChild(msg);
  }
};

class ActionMenu : public tvo_api::ConstAction {
 public:
  ActionMenu() : ConstAction("menu", axo_access::AccessRegistered) {}
  void Execute(tvo_api::Session& ses) const override { ses.xml.GetRoot().AppendChild(AllowedMenu(ses.auth).GetRoot()); }
};

TVO_MODULE(core_desktop, "") {
  new ActionDesktop;
  new ActionMenu;
}

}  // namespace

// Not an InternalCall: a page has its menu whatever rights say about that function, and every page would pay for the
// hooks of a whole call.
axo_xml::Xml UserMenu(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who) {
  const auto& action = tvo_api::GetAction("menu");
  if (action.events().empty()) return AllowedMenu(who);
  const auto request = tvo_api::InternalConnection(connection, action.name(), "");
  tvo_api::Session ses(*request, who, action);
  try {
    action.Run(ses);
  } catch (const axo_err::Error&) {
    return AllowedMenu(who);  // the log has the error, and the page is still of use
  }
  ses.xml.RemoveNodes("/doc/mainmenu/node[not(node)]");
  ses.xml.SetRoot(ses.xml.GetNode("/doc/mainmenu").Unlink());
  return ses.xml;
}

}  // namespace core
