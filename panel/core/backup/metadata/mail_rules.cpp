#include <core/backup/metadata/kinds.h>
#include <libaxo/axostr.h>

namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

const char List[] = "email.sorter", Taker[] = "addsorter";

/// Adds the fields of a form, with "_n" behind their names unless `n` is 0.
void AddForm(Query& query, const std::string& func, const std::string& elid, const std::string& plid,
             const XmlNode& rule, int n) {
  const Xml form = query.Read(func + ".edit", {{"elid", elid}, {"plid", plid}, {"p_disable", "on"}});
  for (const auto& [name, value] : FormValues(form)) AddParam(rule, n ? name + "_" + std::to_string(n) : name, value);
}

/// Adds one rule of a box to `list`, with its conditions and actions, so that one call makes it again: all or nothing.
void SaveRule(Query& query, const std::string& id, const std::string& plid, const XmlNode& list) {
  const Xml whole;
  const XmlNode rule = whole.GetRoot().AppendChild("elem").SetProp("name", Taker);
  AddForm(query, List, id, plid, rule, 0);
  for (const std::string part : {"email.sorter.cond", "email.sorter.action"}) {
    const Xml clauses = query.Read(part, {{"elid", id}, {"plid", plid}, {"p_disable", "on"}});
    int n = 0;
    for (const auto& clause : clauses.GetNodes("/doc/elem/id"))
      AddForm(query, part, clause.Str(), Text(clauses, "/doc/plid"), rule, ++n);
  }
  list.AppendChild(rule);
}

class EmailSorterSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    const XmlNode list = node.AppendChild("list").SetProp("name", func);
    Attempt([&] {
      const Xml rules = query.Read(func, {{"elid", elid}, {"plid", plid}, {"p_disable", "on"}});
      for (const auto& id : rules.GetNodes("/doc/elem/id"))
        Attempt([&] {
          SaveRule(query, id.GetProp("orig").empty() ? id.Str() : id.GetProp("orig"), Text(rules, "/doc/plid"), list);
        });
    });
  }
};

/// Each rule comes last, so that the saved order is kept. It takes the place of the one that has its name.
class EmailSorterRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;

  bool RestoreElem(const std::string&, const std::string& plid, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    const std::string name = ParamText(elem, "name"), box = str::CRGetWord(plid, '/');
    const Xml present = query.Call(List, {{"elid", box}, {"p_disable", "on"}});
    const std::string id = Text(present, "/doc/elem[name=" + axo_xml::EscapePropValue(name) + "]/id");
    // A script that a program has written lies in the owner's home, and only its place among the rules is the panel's.
    if (!id.empty() && ParamText(elem, "script") == "on") {
      query.Call(std::string(List) + ".edit", {{"elid", id}, {"plid", box}, {"sok", "ok"}, {"pos", "pos_last"}});
      return true;
    }
    const Xml aside;  // the present rule, in case that the saved one isn't taken
    if (!id.empty()) {
      SaveRule(query, id, box, aside.GetRoot());
      query.Call(std::string(List) + ".delete", {{"elid", id}, {"plid", box}});
    }
    const auto add = [&](const XmlNode& rule) {
      DropParam(rule, "pos");
      AddParam(rule, "pos", "pos_last");
      return BaseRestorer::RestoreElem(name, box, rule, false, report);
    };
    const bool made = add(elem);
    if (!made && !id.empty()) add(aside.GetRoot().FirstChild());
    return made;
  }
};

}  // namespace

void AddMailRules(Kinds& kinds) {
  kinds.savers[List] = Make<EmailSorterSaver, DummySaver>;
  kinds.restorers[Taker] = Make<EmailSorterRestorer, DummyRestorer>;
}

}  // namespace tvopriv_action_metadata
