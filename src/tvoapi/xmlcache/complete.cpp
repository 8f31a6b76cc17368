/*
 * Fills the gaps in a page's message document. List and Form walk the metadata and put into
 * missing_ the names that the page asks for and the document lacks. Inherit then looks these up in
 * the parent modules and in "common" and appends what it finds. Periods and Confirmations come
 * last because they derive texts from those present by then, inherited ones included. The steps
 * share existing_, the names already there, so that a text of the page's own is kept. A name found
 * nowhere is dropped without an error.
 */
#include <libaxo/axostr.h>
#include <tvoapi/xmlcache/cache.h>

namespace tvo_api::pages {
namespace {

/// One page whose texts are being completed.
class Completion {
 public:
  Completion(const axo_xml::Xml& messages, const axo_xml::Xml& metadata, const std::string& lang,
             const std::string& module)
      : messages_(messages), metadata_(metadata), root_(messages.GetRoot()), lang_(lang), module_(module) {
    for (auto msg = root_.FirstChild(); msg; msg = msg.Next())
      if (msg.IsNode()) Note(msg);
  }

  void List();
  void Form();
  void Inherit();
  void Periods();
  void Confirmations();

 private:
  // Also called for a message that TakeFrom appends, so that an inherited "periodstart" or
  // "periodend" serves Periods just as the page's own would.
  void Note(const axo_xml::XmlNode& msg) {
    const std::string name = msg.GetProp("name");
    existing_.insert(name);
    if (name == "periodstart") period_start_ = msg;
    if (name == "periodend") period_end_ = msg;
  }
  // Has an effect only before Inherit; a name required later would not be looked up.
  void Require(const std::string& name) {
    if (!existing_.contains(name)) missing_.insert(name);
  }
  /// Requires the prefix with the name of each element.
  void RequireAll(const char* path, std::initializer_list<const char*> prefixes) {
    // For a button "save" the prefixes "hint_" and "short_" ask for "hint_save" and "short_save";
    // an empty prefix asks for the name itself.
    for (const auto& node : metadata_.GetNodes(path))
      for (const char* prefix : prefixes) Require(prefix + node.GetProp("name"));
  }
  void TakeFrom(const std::string& other);
  void CopyButtonText(const axo_xml::XmlNode& button, const char* prefix, const std::string& name);

  const axo_xml::Xml messages_;
  const axo_xml::Xml metadata_;
  // Const only as a handle: the steps append new messages to the document through it.
  const axo_xml::XmlNode root_;
  const std::string lang_;
  const std::string module_;
  StringSet existing_;
  StringSet missing_;
  StringSet periods_;
  axo_xml::XmlNode period_start_;
  axo_xml::XmlNode period_end_;
};

void Completion::List() {
  RequireAll("/metadata/coldata/col[@name]", {"", "hint_"});
  RequireAll("/metadata/toolbar//toolbtn[@name]", {"hint_", "short_"});
  for (const auto& button : metadata_.GetNodes("/metadata/toolbar//toolbtn[@name and @type='group']")) {
    Require("msg_confirm_" + button.GetProp("name"));
    Require("msg_confirm_delimiter");
  }
  for (const auto& prop : metadata_.GetNodes("/metadata/coldata/col/prop|/metadata/coldata/col/xprop")) {
    const std::string name = prop.GetProp("name");
    // An xprop "active" with the value "1" asks for "hint_p_active" and "hint_p_active_1", and
    // with the type "group" also for "msg_confirm_active" and "msg_confirm_active_1".
    const std::string value = prop.Name() == "xprop" ? prop.GetProp("value") : std::string();
    const bool group = prop.GetProp("type") == "group";
    Require("hint_p_" + name);
    if (!value.empty()) Require("hint_p_" + name + "_" + value);
    if (!group) continue;
    Require("msg_confirm_delimiter");
    Require("msg_confirm_" + name);
    if (!value.empty()) Require("msg_confirm_" + name + "_" + value);
  }
}

void Completion::Form() {
  // A field with noname='yes' needs no text under its bare name, but its hint is still asked for.
  RequireAll("/metadata/form//field[@name and not(@noname='yes')]", {""});
  RequireAll("/metadata/form//field[@name]", {"hint_"});
  RequireAll("/metadata/form//input[@name]", {"placeholder_"});
  RequireAll("/metadata/form/page[@name]", {""});
  RequireAll("/metadata/form//field/textdata[@type='msg' and @name]", {""});
  RequireAll("/metadata/form//field/desc[@name]", {""});
  const auto periods = metadata_.GetNodes("/metadata/form//period[@name]");
  AXO_DEBUG(logger, "Periods '%d'", static_cast<int>(periods.size()));
  // Periods uses these two as templates, so they are wanted only when the form has a period.
  if (periods && !period_start_) Require("periodstart");
  if (periods && !period_end_) Require("periodend");
  for (const auto& period : periods) {
    const std::string name = period.GetProp("name");
    AXO_DEBUG(logger, "Period '%s'", name.c_str());
    for (const char* end : {"", "start", "end"}) Require(name + end);
    periods_.insert(name);
  }
  // The names of a list's states are often also the choices of a field.
  for (std::string parent = Parent(module_); !parent.empty(); parent = Parent(parent)) {
    // Loaded without the cache, because MsgByPrefix does nothing on a cached one. It enters the
    // names it adds in existing_, so the nearest parent's text wins.
    const Messages others(lang_, parent, false);
    for (const auto& select : metadata_.GetNodes("/metadata/form//select"))
      others.MsgByPrefix(select.GetProp("name") + "_", root_, existing_);
  }
}

void Completion::TakeFrom(const std::string& other) {
  const Messages messages(lang_, other, true);
  std::erase_if(missing_, [&](const std::string& name) {
    AXO_LOG(logger, EXTINFO, "Messages '%s' missed msg '%s'", module_.c_str(), name.c_str());
    // Has decides, not an empty Msg: a message with an empty text is taken over too.
    if (!messages.Has(name)) return false;
    const auto msg = root_.AppendChild("msg", messages.Msg(name));
    // Texts from a parent module get the mark "common" as well.
    msg.SetProp("name", name).SetProp("added", "common");
    Note(msg);
    return true;
  });
}

// For "user.edit" the order is "user", then "common". Found names leave missing_, so a later
// module is asked only for the rest.
void Completion::Inherit() {
  for (std::string parent = Parent(module_); !parent.empty() && !missing_.empty(); parent = Parent(parent))
    TakeFrom(parent);
  if (!missing_.empty() && module_ != "common") TakeFrom("common");
}

void Completion::Periods() {
  for (const auto& period : periods_) {
    // With "validstart" still absent for a period "valid", a clone of "periodstart" is renamed to
    // it; the template keeps its own name.
    for (const auto& [end, msg] : {std::pair("start", period_start_), std::pair("end", period_end_)})
      if (msg && !existing_.contains(period + end)) root_.AppendChild(msg.Clone()).SetProp("name", period + end);
  }
}

void Completion::CopyButtonText(const axo_xml::XmlNode& button, const char* prefix, const std::string& name) {
  AXO_LOG(logger, EXTINFO, "Messages '%s' missed msg '%s'", module_.c_str(), name.c_str());
  const std::string known = prefix + button.GetProp("name");
  // Names that Inherit has added count here too, and the search below runs over the same document,
  // so an inherited button text can be copied.
  if (!existing_.contains(known)) return;
  const auto msg = messages_.GetNode("//msg[@name=" + axo_xml::EscapePropValue(known) + "]");
  root_.AppendChild(msg.Clone()).SetProp("name", name).SetProp("added", "auto");
}

// An operation in a cell asks and explains like the button of the same function.
void Completion::Confirmations() {
  const char* path =
      "/metadata/coldata/col/prop[@type='group' and @func]|/metadata/coldata/col/xprop[@type='group' and @func]";
  for (const auto& prop : metadata_.GetNodes(path)) {
    const std::string value = prop.Name() == "xprop" ? prop.GetProp("value") : std::string();
    // The general name is used if it has a text or there is no value. Otherwise "active" with the
    // value "1" gives "msg_confirm_active_1".
    const auto wanted = [&](const char* prefix) {
      const std::string name = prefix + prop.GetProp("name");
      return existing_.contains(name) || value.empty() ? name : name + "_" + value;
    };
    const std::string confirm = wanted("msg_confirm_"), hint = wanted("hint_p_");
    if (existing_.contains(confirm) && existing_.contains(hint)) continue;
    // Matched by function, not by name: a button "enable" can lend its "msg_confirm_enable" to
    // "msg_confirm_active_1" and its "hint_enable" to "hint_p_active_1".
    const auto button = metadata_.GetNode(
        "/metadata/toolbar//toolbtn[@func=" + axo_xml::EscapePropValue(prop.GetProp("func")) + " and @name]");
    if (!button) continue;
    if (!existing_.contains(confirm)) CopyButtonText(button, "msg_confirm_", confirm);
    if (!existing_.contains(hint)) CopyButtonText(button, "hint_", hint);
  }
}

}  // namespace

// A report gets the requirements of both kinds but no copied button texts. For other types nothing
// is required, so Inherit and Periods have nothing to do.
void CompleteMessages(const axo_xml::Xml& messages, const axo_xml::Xml& metadata, const std::string& type,
                      const std::string& lang, const std::string& module) {
  Completion page(messages, metadata, lang, module);
  if (type == "list" || type == "report") page.List();
  if (type == "form" || type == "report") page.Form();
  page.Inherit();
  page.Periods();
  if (type == "list") page.Confirmations();
}

}  // namespace tvo_api::pages
