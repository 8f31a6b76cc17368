/*
 * Reads the panel's lists and forms and writes them into the document as nested nodes.
 * BaseSaver::SaveList makes a "list" node, has SaveForm add the rows to it, and hands each row's
 * node to the savers of the lists below, so the nesting follows the panel's own. The present row
 * and its form stay in members, where derived savers can read them.
 */
#include <core/backup/metadata/saver.h>

#include <vector>

namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

/// What belongs to each row and is saved with it.
const char* const SubLists =
    "//toolbtn[(@type='editlist' and @func) or @func='email.responder' or @func='scheduler.prop'"
    " or @func='phpconf.settings']";

}  // namespace

void DummySaver::SaveList(const std::string&, const std::string&, XmlNode) {}

XmlNode DummySaver::SaveForm(const std::string&, const std::string&, XmlNode, const std::string&, bool) {
  return {};
}

// `row` is the key's cell, so the other columns are found through its parent. Empty as long as
// SaveList has set no row.
std::string BaseSaver::Column(const std::string& name) const {
  return row ? row.Parent().Text(name) : "";
}

void BaseSaver::SaveList(const std::string& elid, const std::string& plid, XmlNode node) {
  Attempt([&] {
    Xml list = query.Read(func, {{"plid", plid}, {"elid", elid}, {"p_disable", "on"}});
    const auto metadata = list.GetNode("/doc/metadata");
    const std::string key = metadata ? metadata.GetProp("key") : "";
    if (key.empty()) return;
    const std::string parent = Text(list, "/doc/plid"), edit = func + ".edit";
    const bool has_edit = bool(list.GetNode("//toolbtn[@func=" + axo_xml::EscapePropValue(edit) + "]"));
    std::vector<std::shared_ptr<DummySaver>> below;
    for (const auto& button : list.GetNodes(SubLists)) below.push_back(GetEditAction(query, button.GetProp("func")));
    if (!has_edit && below.empty() && !bare_rows) return;  // it only tells something

    // Key, parent and buttons stay those of the first reply; only the rows come from this one.
    if (list.GetNode("/doc/banner[@id='recordlimit']"))
      list = query.Read(func, {{"plid", parent}, {"elid", elid}, {"p_disable", "on"}, {"out", "xml"}});
    // With "name" as the key and "[user='x']" in `which`, this is /doc/elem[user='x']/name.
    const auto cells = list.GetNodes("/doc/elem" + which + "/" + key);
    if (!cells) return;
    // Made only now, so that a list without matching rows leaves no node.
    const XmlNode saved = node.AppendChild("list").SetProp("name", func);
    for (const auto& cell : cells) {
      const std::string id = cell.GetProp("orig").empty() ? cell.Str() : cell.GetProp("orig");
      // Must be set before SaveForm, whose overrides ask Column() about this row.
      row = cell;
      const XmlNode elem = SaveForm(id, parent, saved, edit, has_edit);
      for (const auto& saver : below) saver->SaveList(id, parent, elem);
    }
  });
}

XmlNode BaseSaver::SaveForm(const std::string& elid, const std::string& plid, XmlNode node,
                            const std::string& edit_func, bool has_edit) {
  const std::string& name = edit_func.empty() ? func : edit_func;
  const XmlNode elem = node.AppendChild("elem").SetProp("name", has_edit ? name : func);
  elem.SetNotEmptyProp("elid", elid);
  // If the read below fails, no earlier row's form is left here.
  form = {};
  if (!has_edit) return elem;
  Attempt([&] {
    form = query.Read(name, {{"plid", plid}, {"elid", elid}, {"userexperience", "expert"}});
    Map2Node(FormValues(form), elem);
    SetStatus(form, elem);
  });
  return elem;
}

}  // namespace tvopriv_action_metadata
