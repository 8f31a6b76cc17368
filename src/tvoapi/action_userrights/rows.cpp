/*
 * Turns what a subject may do into elements of the session's answer. Show looks up the access to a
 * function and hands it to helpers, which add to the element that NewElem has just opened, so they
 * must come after it. ShowBranch makes a row for a group of functions that has no access of its
 * own.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action_userrights/page.h>
#include <tvoapi/action_userrights/rows.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/connection.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api::userrights {

const std::string Rows::Spec = "#spec#";

Rows::Rows(Session& ses, const std::string& subject, const StringSet& seen)
    : ses_(ses), subject_(subject), level_(GetLevel(subject)), seen_(seen) {}

// A group has level 0, so its file ends in "_userrights_0.xml".
std::string Rows::SpecFile() const {
  return "etc/xml/" + GetAxoName() + "_userrights_" + str::Str(level_) + ".xml";
}

void Rows::Show(const std::string& caption, const std::string& func, const std::string& kind) {
  if (caption.empty()) return;
  const auto metadata = GetMetadata(func);
  const int access = GetFuncAccess(subject_, level_, func);
  ses_.NewElem();
  ses_.AddChildNode("name", func);
  ses_.AddChildNode("caption", caption);
  ShowAccess(access);
  ShowFields(func, kind == "list" || kind == "form");
  ses_.AddChildNode("type", !kind.empty() ? kind : HasAction(func) ? "action" : "unknown");
  ShowFilter(func, metadata, access & All);
  ses_.AddChildNode("hassubitems", str::OnOff(LeadsOn(func, metadata)));
}

void Rows::ShowAccess(int access) {
  const bool granted = access & All, direct = access & AccessDirect;
  // With a direct rule, the step that would repeat its result is ruled out: resuming what is
  // granted, suspending what is denied.
  if (direct) ses_.AddChildNode(granted ? "cantresume" : "cantsuspend", "on");
  if (!(access & AccessDefault)) ses_.AddChildNode("inhereted", str::OnOff(access & AccessGroup));
  ses_.AddChildNode("direct", str::OnOff(direct));
  ses_.AddChildNode("active", str::OnOff(granted));
}

void Rows::ShowFields(const std::string& func, bool has_fields) {
  if (has_fields) {
    FieldAccessList list;
    GetFieldAccess(subject_, level_, func, list);
    ses_.AddChildNode("limited", str::OnOff(list.fields.empty() && !(list.access & ~All)));
  }
  ses_.AddChildNode("hasfields", str::OnOff(has_fields));
}

void Rows::ShowFilter(const std::string& func, const axo_xml::Xml& metadata, bool granted) {
  const auto button = metadata.GetNode("/metadata[@type='list']/toolbar//toolbtn[@name='filter']");
  if (!granted || !button || !HasAction(button.GetProp("func"))) {
    ses_.AddChildNode("hasfilter", "off");
    return;
  }
  // The subject's own filter hides those of his groups, and the first group that has one ends the
  // search. With neither, "hasfilter" still becomes on, for the list has a filter form.
  if (!userrights::ShowFilter(ses_, "filter_direct", subject_, func)) {
    const auto groups = GetGroupsOf(subject_, level_);
    for (const auto& group : *groups)
      if (userrights::ShowFilter(ses_, "filter_group", group, func)) break;
  }
  ses_.AddChildNode("hasfilter", "on");
}

/// Whether the function's own page has more rows.
bool Rows::LeadsOn(const std::string& func, const axo_xml::Xml& metadata) const {
  const Messages texts(ses_.conn.lang(), func, false);
  for (const auto& button : metadata.GetNodes("/metadata/toolbar//toolbtn")) {
    const std::string target = button.GetProp("func");
    // Functions opened on the way don't count: when A leads to B and B only back to A, B reached
    // through A has no more rows. A button without a "short_" text doesn't count either.
    if (target != func && !seen_.contains(target) && !texts.Msg("short_" + button.GetProp("name")).empty()) return true;
  }
  return false;
}

void Rows::ShowBranch(const std::string& name, const std::string& caption) {
  ses_.NewElem();
  ses_.AddChildNode("name", Spec + name);
  ses_.AddChildNode("caption", caption).SetProp("color", "blue");
  ses_.AddChildNode("type", "spec");
  for (const char* without : {"hasfields", "hasfilter"}) ses_.AddChildNode(without, "off");
  // Neither resuming nor suspending applies to a branch; it can only be opened.
  for (const char* with : {"cantresume", "cantsuspend", "hassubitems"}) ses_.AddChildNode(with, "on");
}

}  // namespace tvo_api::userrights
