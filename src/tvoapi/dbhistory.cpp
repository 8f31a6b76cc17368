/*
 * Builds the history page of a list, with one element for each changed field that has a sentence
 * and that the caller may know of. List first has Describe put the description and messages into
 * the reply, because the sentences are looked up there. It then goes through the rows of
 * GetHistory and has GetHumanDesc make each sentence, by the field's own reader or by DefReader
 * with the field's converter. Address and user name of a change are shown only to those entitled
 * to them.
 */
#include <libaxo/axostr.h>
#include <tvoapi/connection.h>
#include <tvoapi/dbhistory.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {
namespace {

axo_xml::XmlNode Message(const axo_xml::Xml& xml, const std::string& name) {
  return xml.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
}

}  // namespace

BaseHistory::BaseHistory(const Action* parent) : ListAction("history", parent->access(), parent) {}

std::string BaseHistory::DefConverter(Session&, const std::string& value) {
  return value;
}

bool BaseHistory::FieldAccessible(Session&, const std::string&) const {
  return true;
}

// The page looks the same for every list: its description, and the list's own words for its fields.
void BaseHistory::Describe(Session& ses) const {
  // What the reply already has is kept, so a description or messages put there earlier aren't
  // added twice.
  if (!ses.xml.GetNode("/doc/metadata")) ses.xml.GetRoot().AppendChild(GetMetadata("history").GetRoot());
  if (!ses.xml.GetNode("/doc/messages")) {
    auto messages = GetMessages(ses.conn.lang(), parent()->name());
    MergeXml(messages, GetMessages(ses.conn.lang(), "history"));
    ses.xml.GetRoot().AppendChild(messages.GetRoot());
  }
  // A "back" button without a function of its own leads to the list from which the history was
  // opened.
  if (const auto back = ses.xml.GetNode("/doc/metadata/toolbar//toolbtn[@name='back' and not(@func)]"))
    back.SetProp("func", parent()->name());
}

void BaseHistory::List(Session& ses) const {
  Describe(ses);
  const bool shows_all = ses.auth.level() > 28;
  bool shown = shows_all;
  // Remembers the answer of IsOwner for each user, so that it is asked once however many rows the
  // user has. The caller counts as his own owner.
  std::map<std::string, bool> owned = {{ses.auth.name(), true}};
  StringMap actions;

  const auto row = GetHistory(ses);
  for (row->First(); !row->Eof(); row->Next()) {
    const std::string func = row->AsString("request_action");
    auto action = actions.find(func);
    // The title of a function is looked up once and reused for its other rows.
    if (action == actions.end()) action = actions.emplace(func, GetHumanAction(ses.conn.lang(), func)).first;
    const std::string user = row->AsString("username");

    // One row can name several fields: "name,email" gives two elements with the same dates and
    // action. A field that is hidden or has no sentence is left out before its element is begun.
    for (std::string changed = row->AsString("changedfields"); !changed.empty();) {
      const std::string field = str::GetWord(changed, ',');
      if (!FieldAccessible(ses, field)) continue;
      const std::string desc = GetHumanDesc(ses, field, row);
      if (desc.empty()) continue;
      ses.NewElem();
      ses.AddChildNode("fromdate", row->AsString("fromdate"));
      ses.AddChildNode("changedate", row->AsString("changedate"));
      ses.AddChildNode("action", action->second);
      ses.AddChildNode("desc", desc);
      if (!shows_all && !owned.contains(user)) owned[user] = IsOwner(ses.auth, user);
      // The change itself stays in the list; only its address and user are held back.
      if (!shows_all && !owned[user]) continue;
      ses.AddChildNode("ip", row->AsString("request_ip"));
      ses.AddChildNode("user", user);
      shown = true;
    }
  }
  // When no element got an address or user, both columns would be empty and go from the page.
  if (!shown) ses.xml.RemoveNodes("/doc/metadata/coldata/col[@name='ip' or @name='user']");
  if (ses.Has("elname")) ses.NewNode("plid", ses.Param("elname"));
}

std::string BaseHistory::GetHumanDesc(Session& ses, const std::string& field, const Row& row) const {
  const auto reader = readers_.find(field);
  return reader == readers_.end() ? DefReader(ses, field, row) : reader->second(ses, field, row);
}

// The old value is in the column of the field's name, the new one in that name with "_new". For
// "email" the message is "desc_email", or "desc_set_email" when the old value is NULL; failing
// that, "desc__default" or "desc__set_default".
std::string BaseHistory::DefReader(Session& ses, const std::string& field, const Row& row) const {
  const std::string kind = row->IsNull(row->ColId(field)) ? "set_" : "";
  auto sentence = Message(ses.xml, "desc_" + kind + field);
  if (!sentence) sentence = Message(ses.xml, "desc__" + kind + "default");
  if (!sentence) return {};

  const auto known = converters_.find(field);
  const Converter& convert = known == converters_.end() ? Converter(DefConverter) : known->second;
  const auto label = Message(ses.xml, field);
  return str::Replace(sentence.Str(), StringMap{{"__name__", label ? label.Str() : std::string()},
                                                {"__old__", convert(ses, row->AsString(field))},
                                                {"__new__", convert(ses, row->AsString(field + "_new"))}});
}

// A function without a title is shown by its own name.
std::string BaseHistory::GetHumanAction(const std::string& lang, const std::string& func) const {
  const auto title = GetMessages(lang, func).GetNode("/messages/msg[@name='title']");
  return title ? PlainTitle(title.Str()) : func;
}

}  // namespace tvo_api
