#include <libaxo/axoerr.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <tvoapi/filter.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/wizard.h>

#include "page.h"

// What the panel does around the forms and lists of all modules, for requests from outside.
namespace core {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;
using tvo_api::Session;

bool IsForm(const Session& ses) {
  const std::string type = ses.action.type();
  return type == "form" || type == "report";
}

bool IsFilter(const Session& ses) {
  return dynamic_cast<const tvo_api::FilterAction*>(&ses.action);
}

/// A form with what was sent in place of its own values.
class Sent : public axo_session::BaseSession {
 public:
  Sent(const Session& ses, const Xml& form) : ses_(ses) { xml = form; }
  std::string Param(const std::string& name) const override { return ses_.Param(name); }

 private:
  const Session& ses_;
};

/// Programs also send "yes", "true" or 1 for a check box that is ticked. Functions know "on", and take all else for the
/// opposite.
void ReadBox(Session& ses, const std::string& name) {
  const std::string sent = str::Lower(str::Trim(ses.Param(name)));
  const std::string value = sent.substr(sent.rfind(' ') + 1);  // of two, the later one counts, as on a page
  if (value == "on" || value == "yes" || value == "true" || value == "1") ses.SetParam(name, "on");
}

/// A sent form gets along what it looked like: what there was to choose from, and what its fields held.
struct EventForm : tvo_api::GlobalEvent {
  EventForm() : GlobalEvent("form", After, "metadata") {}

  void BeforeAction(Session& ses) const override {
    // A filter for somebody else comes through the page of his rights.
    const bool imposed = ses.IHas("filter_user") && ses.IsSubmitted();
    // One that a function sends for the user tells him in words what is chosen, like his own.
    const bool filter = IsFilter(ses) && ses.IsSubmitted() && ses.auth.level() != 31 && !ses.Checked("drop");
    if (!IsForm(ses) || !(imposed || filter || tvo_api::IsSentFromOutside(ses))) return;
    const Xml form = Form(ses);
    Check(ses, form);
    for (auto node = form.GetRoot().FirstChild(); node; node = node.Next())
      if (const auto text = node.FirstChild(); text && text.IsText() && !text.Next())
        ses.SetIParam("oldvalue_" + node.Name(), text.Str());
    ses.xml.GetRoot().AppendChild(form.GetRoot());
  }

  void AfterAction(Session& ses) const override { ses.xml.RemoveNodes("/doc/doc"); }

 private:
  static Xml Form(Session& ses) {
    tvo_api::SessionConnection connection(ses);
    connection.del_param("sok");
    connection.set_param("internal_get_metadata", "on");
    const Xml form = tvo_api::InternalCall(connection, ses.auth, ses.action);
    NameChoices(form, ses.conn.lang());
    return form;
  }

  // The browser checks fields as well, but a request can be made by hand.
  static void Check(Session& ses, const Xml& form) {
    Sent sent(ses, form);
    const auto metadata = form.GetNode("/doc/metadata");
    const std::string page = metadata ? metadata.GetProp("name") : std::string();
    const auto check = [&](Sent&, const std::string& name, XmlNode& input, bool hidden) {
      if (input.GetProp("type") == "checkbox") ReadBox(ses, name);
      if (hidden || input.GetProp("readonly") == "yes" || !ses.Has(name)) return true;
      const std::string value = ses.Param(name);
      if (value.empty() && input.GetProp("required") == "yes") throw axo_err::Error("required", name, "");
      const std::string checker = "check." + input.GetProp("check");
      if (value.empty() || !input.GetProp("zoom").empty() || !tvo_api::HasAction(checker)) return true;
      const auto reply = tvo_api::InternalCall(
          ses, checker, {{"name", name}, {"value", value}, {"args", input.GetProp("checkargs")}, {"funcname", page}});
      if (const auto normal = reply.GetNode("/doc/value")) ses.SetParam(name, normal.Str());
      return true;
    };
    axo_session::FormInputEnumerator(sent, check).Run();
  }
};

/// Keeps what a user has restricted his lists to, for as long as he is logged in.
struct EventFilter : tvo_api::GlobalEvent {
  EventFilter() : GlobalEvent("filter", After, "form") {}

  void BeforeAction(Session& ses) const override {
    if (IsFilter(ses) && ses.IsSubmitted()) {
      // The days of a period that the user has chosen himself.
      for (const auto& period : ses.xml.GetNodes("/doc/metadata/form//select[@period='yes']"))
        for (const char* end : {"start", "end"})
          ses.SetIParam(period.GetProp("name") + end, ses.Param(period.GetProp("name") + end));
    } else if (!ses.conn.isInternal() && ses.action.type() == "list" && !ses.Has("filter")) {
      const Xml filter = Stored(ses, ses.action.name());
      if (!filter.GetNode("/filter")) return;
      ses.SetParam("filter", "on");
      for (const auto& param : filter.GetNodes("/filter/param")) ses.SetParam(param.GetProp("name"), param.Str());
      for (const std::string part : {"data", "human"})
        ses.SetIParam("filter_" + part, filter.GetNode("/filter/" + part).Str());
    }
  }

  void AfterAction(Session& ses) const override {
    // A function that leads a user to some rows of a list sends the list's filter for him.
    if (IsFilter(ses) && ses.IsSubmitted() && ses.auth.level() != 31) return Store(ses, ses.action.parent()->name());
    if (ses.conn.isInternal()) return;
    if (ses.action.type() == "list") {
      if (ses.IHas("filter_human")) ses.NewNode("filter").AppendChild("human", ses.IParam("filter_human"));
    } else if (IsFilter(ses)) {
      for (const auto& param : Stored(ses, ses.action.parent()->name()).GetNodes("/filter/param"))
        ses.NewNode(param.GetProp("name"), param.Str());
    }
  }

 private:
  static Xml Stored(const Session& ses, const std::string& list) {
    const std::string text = ses.auth.ext("filter_" + list);
    return text.empty() ? Xml() : axo_xml::XmlString(text);
  }
  static void Store(const Session& ses, const std::string& list) {
    Xml filter;
    const auto restricts = ses.xml.GetNode("/doc/filter[param]");
    if (restricts) filter.SetRoot(restricts.Clone());
    tvo_api::Authen(ses.auth).set_ext("filter_" + list, restricts ? filter.Str() : std::string());
    if (!restricts || !ses.auth.ext("filter_" + list).empty()) return;
    XmlNode longest;
    for (const auto& param : filter.GetNodes("/filter/param"))
      if (!longest || param.Str().size() > longest.Str().size()) longest = param;
    throw axo_err::Error("filter", "too_long").add_param("input", longest.GetProp("name"));
  }
};

TVO_MODULE(core_forms, "core_page") {
  new EventForm;
  new EventFilter;
}

}  // namespace
}  // namespace core
