#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/xmlcache.h>

#include "page.h"

namespace core {

void NameChoices(const axo_xml::Xml& page, const std::string& lang) {
  const auto texts = page.GetNodes("/doc/slist/msg");
  if (!texts) return;
  const tvo_api::Messages common(lang, "common", true);
  const auto text = [&page](const std::string& name) {
    const auto msg = page.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
    return msg ? msg.Str() : std::string();
  };
  for (const auto& msg : texts) {
    const std::string name = msg.Str(), key = msg.GetProp("key");
    std::string words = text(msg.Parent().GetProp("name") + "_" + name);
    if (words.empty()) words = text(name);
    if (words.empty()) words = common.Msg(name);
    const auto choice = msg.Parent().AppendChild("val", words.empty() ? name : words).Unlink();
    msg.AddPrevSibling(choice.SetProp("key", key.empty() ? name : key));
    msg.Unlink();
  }
}

namespace {

/// Puts the page's description and texts into the reply before the function runs, so that it can change them.
struct EventMetadata : tvo_api::GlobalEvent {
  EventMetadata() : GlobalEvent("metadata", Before, "") {}

  void BeforeAction(tvo_api::Session& ses) const override {
    const std::string name = ses.action.name();
    const auto metadata = tvo_api::GetMetadata(name);
    if (metadata.GetNode("/metadata")) {
      ses.xml.GetRoot().AppendChild(metadata.GetRoot());
    } else if (ses.action.type() != "form") {
      return;
    }
    // A sent form may describe in words what was chosen.
    if (ses.conn.format().WantMessages() || ses.IsSubmitted())
      ses.xml.GetRoot().AppendChild(tvo_api::GetMessages(ses.conn.lang(), name).GetRoot());
  }
};

/// Offers nobody a button that he may not press, or that leads to a module that isn't there.
struct EventButtons : tvo_api::GlobalEvent {
  EventButtons() : GlobalEvent("buttons", After, "") {}

  void AfterAction(tvo_api::Session& ses) const override {
    if (ses.conn.isInternal()) return;
    for (const auto& button : ses.xml.GetNodes("/doc/metadata/toolbar//toolbtn[@func and not(@type='url')]")) {
      const std::string func = button.GetProp("func");
      if (!tvo_api::HasAction(func) || !tvo_api::GetAction(func).Authorize(ses.auth)) button.Unlink();
    }
  }
};

TVO_MODULE(core_page, "action") {
  new EventMetadata;
  new EventButtons;
}

}  // namespace
}  // namespace core
