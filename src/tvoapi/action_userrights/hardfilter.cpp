#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_userrights/events.h>
#include <tvoapi/action_userrights/sight.h>
#include <tvoapi/connection.h>
#include <tvoapi/filter.h>
#include <tvoapi/rights.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/userconf_file.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api::userrights {
namespace {

/// What names a user, in requests and in answers.
constexpr const char* UserParams[] = {"owner", "old_owner", "new_owner", "user", "user_name", "username", "dbowner"};

bool IsFilterForm(const Session& ses) {
  return dynamic_cast<const FilterAction*>(&ses.action);
}

/// Keeps a filter form's answer for somebody else, in place of the caller's own filter.
struct EventImpose : GlobalEvent {
  EventImpose() : GlobalEvent("hardfilter.form", After, "form") {}

  void BeforeAction(Session& ses) const override {
    if (!IsFilterForm(ses) || ses.IParam("filter_again") != "on") return;
    const auto filter = Stored(ses);
    for (filter->conditions.First(); !filter->conditions.Eof(); filter->conditions.Next())
      ses.SetParam(filter->conditions.name.Str(), filter->conditions.value.Str());
  }

  void AfterAction(Session& ses) const override {
    if (!ses.IHas("filter_user") || !IsFilterForm(ses)) return;
    const auto filter = Stored(ses);
    if (!ses.IsSubmitted()) {
      for (filter->conditions.First(); !filter->conditions.Eof(); filter->conditions.Next())
        ses.NewNode(filter->conditions.name.Str(), filter->conditions.value.Str());
      return;
    }
    const auto answer = ses.xml.GetNode("/doc/filter[param]");
    if (ses.IParam("filter_again") == "on") {  // only its words are wanted, in another language
      if (answer && !filter->Eof()) Describe(ses, *filter, answer);
      return;
    }
    if (!filter->Eof()) filter->Delete();
    if (!answer || ses.IParam("drop") == "on") return;
    // It is kept in a line of a file.
    for (const auto& param : ses.xml.GetNodes("/doc/filter/param"))
      if (param.Str().find('\n') != std::string::npos) throw axo_err::Value(param.GetProp("name"), param.Str());
    filter->Create(ses.action.parent()->name());
    std::string data;
    for (const auto& condition : SplitConditions(answer.Text("data")))
      str::inpl::Append(data, "(" + condition + ")", " AND ");
    filter->Data.Set(data);
    filter->Post();
    Describe(ses, *filter, answer);
    for (auto param = answer.FirstChild(); param; param = param.Next()) {
      if (param.Name() != "param") continue;
      filter->conditions.Create(param.GetProp("name"));
      filter->conditions.value.Set(param.Str());
      filter->conditions.Post();
    }
  }

 private:
  static void Describe(const Session& ses, user_cf::HardTableFilter& filter, const axo_xml::XmlNode& answer) {
    filter.human.Create(ses.conn.lang());
    filter.human.value.Set(answer.Text("human"));
    filter.human.Post();
  }
  static Cursor<user_cf::HardTableFilter> Stored(const Session& ses) {
    auto filters = user_cf::UserConf::ByUser(ses.IParam("filter_user")).Get<user_cf::HardTableFilter>();
    filters->Find(ses.action.parent()->name());
    return filters;
  }
};

/// Shows and gives the caller only the records that his filters leave him.
struct EventRestrict : GlobalEvent {
  EventRestrict() : GlobalEvent("hardfilter", After, "filter") {}

  void BeforeAction(Session& ses) const override {
    if (ses.action.type() == "list") Restrict(ses);
    // A wizard hands its request on to the forms that are its steps.
    const bool outside = !ses.conn.isInternal() || dynamic_cast<const SessionConnection*>(&ses.conn);
    if (!outside) return;
    CheckElements(ses);
    CheckUsers(ses);
  }

  // Who is hidden is offered nowhere, and what he has is shown nowhere.
  void AfterAction(Session& ses) const override {
    if (ses.conn.isInternal()) return;
    HiddenUsers hidden(ses);
    if (!hidden.Any()) return;
    for (const std::string name : UserParams) {
      for (const auto& cell : ses.xml.GetNodes("//elem/" + name))
        if (hidden.Has(cell.Str())) cell.Parent().Unlink();
      for (const auto& choice : ses.xml.GetNodes("//slist[@name='" + name + "']/val"))
        if (hidden.Has(choice.Str())) choice.Unlink();
    }
  }

 private:
  static void Restrict(Session& ses) {
    std::string data = ses.IParam("filter_data");
    for (const auto& filter : FiltersOf(ses, ses.action.name())) {
      ses.SetParam("filter", "on");
      for (const auto& [name, value] : filter.fields) ses.SetParam(name, value);
      str::inpl::Append(data, filter.data, "\n");
    }
    if (!data.empty()) ses.SetIParam("filter_data", data);
  }

  // A request can name a record that its sender doesn't see; or one of what belongs to such a record.
  static void CheckElements(const Session& ses) {
    const Action* list = ListAbove(ses.action);
    if (!list || IsFilterForm(ses)) return;
    const std::string elids = ses.Param("elid"), plid = ses.Param("plid");
    for (const Action* outer = ListAbove(*list); outer; outer = ListAbove(*outer)) {
      // Some lists only have such a name, and nothing to do with the records of the other one.
      const bool belongs = list->parent() || !plid.empty();
      if (belongs && !FiltersOf(ses, outer->name()).empty()) Require(ses, *outer, "", plid);
    }
    if (!elids.empty() && !FiltersOf(ses, list->name()).empty()) Require(ses, *list, plid, elids);
  }

  /// By the names: few functions have the list to which they belong for a parent.
  static const Action* ListAbove(const Action& action) {
    for (std::string name = action.name(); name.find('.') != std::string::npos;) {
      str::RGetWord(name, '.');
      if (HasAction(name) && GetAction(name).type() == "list") return &GetAction(name);
    }
    return nullptr;
  }

  /// Throws unless all elements are rows of the list that the caller sees. Of a way through several lists, such as
  /// "box@example.com/3", the first step counts.
  static void Require(const Session& ses, const Action& list, const std::string& plid, const std::string& elids) {
    const StringSet seen = KeysIn(ses, list.name(), plid);
    StringVector wanted;
    axo_session::SplitElid(elids, wanted);
    for (const auto& elid : wanted)
      if (!seen.contains(elid) && !seen.contains(str::CGetWord(elid, '/'))) throw axo_err::Missed("elid", elid);
    if (wanted.empty()) throw axo_err::Missed("elid", "");
  }

  // Nor does he make anything for users whom he doesn't see, or take it from them.
  static void CheckUsers(const Session& ses) {
    HiddenUsers hidden(ses);
    for (const char* param : UserParams)
      if (hidden.Has(ses.Param(param))) throw axo_err::Missed("users", ses.Param(param));
  }
};

}  // namespace

void MakeFilterEvents() {
  new EventImpose;
  new EventRestrict;
}

}  // namespace tvo_api::userrights
