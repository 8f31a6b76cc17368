#include <libaxo/axostr.h>
#include <tvoapi/action/registry.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/xmlcache.h>

#include <map>

namespace tvo_api {
namespace {

const Action* every_function = nullptr;

/// What this panel can do.
class ActionActionList : public Action {
 public:
  ActionActionList() : Action("actionlist", axo_access::AccessAdmin) {}
  bool IsModify(const Session&) const override { return false; }

  void Execute(Session& ses) const override {
    const bool html = ses.conn.format().IsHtml();
    if (html) ses.xml.GetRoot().AppendChild(GetMessages(ses.conn.lang(), "actionlist").GetRoot());
    std::map<std::string, Page> listed;
    for (const auto& [name, action] : ActionPrivate::Get().actions) {
      ses.NewNode("elem");
      ses.AddChildNode("action", name);
      if (html || ses.conn.format().name() == "devel") Describe(ses, *action, listed);
    }
  }

 private:
  struct Page {
    axo_xml::Xml metadata;
    axo_xml::Xml messages;
  };

  static std::string Text(const Page& page, const std::string& name) {
    const auto msg = page.messages.GetNode("/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
    return msg ? msg.Str() : std::string();
  }

  static void Describe(Session& ses, const Action& action, std::map<std::string, Page>& listed) {
    const std::string name = action.name();
    const Page& page = listed[name] = {GetMetadata(name), GetMessages(ses.conn.lang(), name)};
    ses.AddChildNode("type", action.type());
    ses.AddChildNode("access", str::Str(action.access()));
    if (page.metadata.GetNode("/metadata")) ses.AddChildNode("axo", page.metadata.GetRoot().GetProp("axo"));
    if (const std::string title = Text(page, "title"); !title.empty()) ses.AddChildNode("titlemsg", title);

    // A child is mostly a button of its parent's page, which has the words for it.
    std::string parent = name;
    str::RGetWord(parent, '.');
    const auto above = listed.find(parent);
    if (parent == name || above == listed.end()) return;
    const auto button = above->second.metadata.GetNode("//toolbtn[@func=" + axo_xml::EscapePropValue(name) + "]");
    if (!button) return;
    ses.AddChildNode("hint", Text(above->second, "hint_" + button.GetProp("name")));
    ses.AddChildNode("short", Text(above->second, "short_" + button.GetProp("name")));
  }
};

/// Which hooks a function has, in the order in which they run.
class ActionEventList : public Action {
 public:
  ActionEventList() : Action("eventlist", axo_access::AccessAdmin) {}
  bool IsModify(const Session&) const override { return false; }

  void Execute(Session& ses) const override {
    auto& all = ActionPrivate::Get();
    const auto list = all.events.find(ses.Param("action"));
    if (list == all.events.end()) return;
    EventList hooks;  // of our own: the function's are in use
    {
      axo_thread::SafeSection section(all.lock);
      hooks = list->second;
    }
    Event::Sort(hooks);
    for (const Event* event : hooks) {
      if (event->name().empty()) continue;
      ses.NewElem();
      ses.AddChildNode("event", event->name());
      ses.AddChildNode("priority", event->priority());
    }
  }
};

TVO_MODULE(action, "") {
  every_function = new EventEntry("*");
  new ActionActionList;
  new ActionEventList;
}

}  // namespace

const EventList& action::GlobalEvents() {
  static const EventList none;
  return every_function ? every_function->events() : none;
}

}  // namespace tvo_api
