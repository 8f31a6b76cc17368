/*
 * Two panel actions that remember a list's row count and a text filter, for the test of backups to
 * save and bring back. Everything is kept in static members and is lost when the process ends.
 * Both answer through Show, which adds a form with one input and the value under the same name.
 */
#include <tvoapi/action.h>

namespace {

using tvo_api::Session;

void Show(Session& ses, const std::string& field, const std::string& value) {
  const auto form = ses.NewNode("metadata").SetProp("type", "form").AppendChild("form");
  form.AppendChild("field").AppendChild("input").SetProp("name", field);
  ses.NewNode(field, value);
}

/// How many rows a list shows.
struct Columns : tvo_api::Action {
  Columns() : Action("tsetting", axo_access::AccessUser) {}
  void Execute(Session& ses) const override {
    const std::string place = ses.auth.name() + " " + ses.Param("elid");
    if (ses.Checked("sok") || ses.Param("sok") == "ok") rows[place] = ses.Param("rows");
    // A request with sv_field gets the default 10 even when another number is kept.
    Show(ses, "rows", rows.contains(place) && !ses.Has("sv_field") ? rows[place] : "10");
  }
  static inline StringMap rows;
};

/// A filter of one field, with saved ones.
struct Filter : tvo_api::Action {
  Filter() : Action("kept.filter", axo_access::AccessUser) {}
  void Execute(Session& ses) const override {
    const std::string name = ses.Param("fname"), wanted = ses.Param("faction");
    if (wanted == "set") {
      // The assignment inside the index applies the filter and marks it as current in one step; an
      // unknown name adds an empty entry to saved.
      text = saved[current = name];
    } else if (ses.Param("sok") == "ok") {
      text = ses.Param("text");
      current = wanted == "save" ? name : "";
      if (wanted == "save") saved[name] = text;
    }
    Show(ses, "text", text);
    const auto list = ses.NewNode("saved_filters");
    for (const auto& [key, value] : saved)
      list.AppendChild("filter", key).SetNotEmptyProp("current", key == current ? "yes" : "");
  }
  static inline StringMap saved;
  static inline std::string text, current;
};

TVO_MODULE(listkeeper, "") {
  new Columns;
  new Filter;
}

}  // namespace
