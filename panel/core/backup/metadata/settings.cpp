/*
 * Carries a user's list set-up and his access rights into the document and back. SaveSettings goes
 * through the panel's actions and stores columns and filters as nodes, which RestoreSettings turns
 * into calls of the same pages. Saving filters changes the live state, since each saved one is
 * made current to be read, so the present one has to be put back afterwards. The user's own file
 * travels as base64 text beside his groups; TakeOwnFile puts it in place and, unless it was
 * sealed, sends the imposed filters through the panel instead.
 */
#include <core/backup/metadata/restorer.h>
#include <core/backup/metadata/settings.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig_file.h>
#include <tvoapi/userconf_file.h>

namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

// These are also the names of nodes in the document: with another name here, what was saved under
// the old one is no longer found.
const char Page[] = "tsetting", OwnFile[] = "userconf", OwnGroup[] = "usergroup";

/// What differs from the list's own set-up.
void SaveColumns(const XmlNode& root, const std::string& list, Query& query) {
  StringMap chosen = FormValues(query.Call(Page, {{"elid", list}}));
  if (chosen.empty()) return;
  // Chosen a=1, b=2 against defaults a=1, b=3 leaves only b=2. A field that is empty by default is
  // dropped too.
  for (const auto& [name, value] : FormValues(query.Call(Page, {{"elid", list}, {"sv_field", "by_default"}})))
    if (const auto own = chosen.find(name); own != chosen.end() && (value.empty() || value == own->second))
      chosen.erase(own);
  if (!chosen.empty()) Map2Node(chosen, root.AppendChild(Page).SetProp("name", list));
}

void RestoreColumns(const XmlNode& node, Query& query) {
  Children none;
  FillParams(node, query, none);
  query.params.insert({{"clicked_button", "ok"}, {"elid", node.GetProp("name")}, {"sok", "ok"}});
  query.Call(Page);
}

/// Whether a filter's field restricts nothing.
bool IsDefault(const Xml& form, const XmlNode& input, const std::string& name, const std::string& value) {
  // A select counts as unrestricted at its first choice: with "all", "x", "y" the value "all" is
  // left out and "x" is kept.
  if (value.empty() || (input.GetProp("type") == "checkbox" && value == "off")) return true;
  const StringVector choices = input.Name() == "select" ? Choices(form, name) : StringVector();
  return !choices.empty() && choices.front() == value;
}

/// Adds the filter that a form shows, unless it restricts nothing.
XmlNode AddFilter(const XmlNode& root, const std::string& func, const Xml& form) {
  XmlNode filter = root.AppendChild("filter").SetProp("name", func);
  axo_session::XmlFormInputEnumerator inputs(
      form, [&](axo_session::BaseSession& ses, const std::string& name, XmlNode& input, bool) {
        const std::string value = ses.Param(name);
        if (!IsDefault(form, input, name, value)) AddParam(filter, name, value);
        return true;
      });
  inputs.Run();
  // The empty node returned otherwise tells SaveFilters that there is nothing to apply again.
  if (filter.FirstChild()) return filter;
  filter.Unlink();
  return {};
}

// Handles three kinds of node. One marked as current names a saved filter, which is just chosen by
// that name. One with an "elid" is saved under it. One with neither is only applied.
void RestoreFilter(const XmlNode& node, Query& query) {
  const std::string func = node.GetProp("name"), saved = node.GetProp("elid");
  if (node.GetProp("current") == "yes") {
    query.Call(func, {{"faction", "set"}, {"fname", node.Str()}});
    return;
  }
  Children none;
  FillParams(node, query, none);
  query.params["sok"] = "ok";
  if (!saved.empty()) query.params.insert({{"faction", "save"}, {"fname", saved}});
  query.Call(func);
  // Saving is not meant to leave the filter applied; only the present one, which stands last in
  // the document, may stay.
  if (!saved.empty()) query.Call(func, {{"drop", "on"}, {"sok", "ok"}});
}

/// A saved filter only shows its fields while it is the current one. The present one comes last, and is applied again.
void SaveFilters(const XmlNode& root, const std::string& func, Query& query) {
  const Xml form = query.Call(func);
  const auto saved = form.GetNodes("/doc/saved_filters/filter");
  XmlNode current = form.GetNode("/doc/saved_filters/filter[@current]");
  // If a saved filter is the current one, its name is enough. Otherwise the fields have to be read
  // now, before the loop below makes other filters current.
  if (current)
    current.SetProp("name", func);
  else
    current = AddFilter(root, func, form);
  if (saved) {
    // A failure ends the loop, but the user's own state is still put back below.
    Attempt([&] {
      for (const auto& filter : saved) {
        query.Call(func, {{"faction", "set"}, {"fname", filter.Str()}});
        if (const auto node = AddFilter(root, func, query.Call(func))) node.SetProp("elid", filter.Str());
      }
    });
    // Takes off the last filter that the loop has set. A user who had none is then left with none.
    query.Call(func, {{"drop", "on"}, {"sok", "ok"}});
    if (current) RestoreFilter(current, query);
  }
  // A node from AddFilter already stands under `root`, before those of the loop, and is moved
  // behind them. The order matters: a current filter that is chosen by name must have been saved
  // again first.
  if (current) root.AppendChild(current.GetProp("current").empty() ? current.Unlink() : current);
}

}  // namespace

void SaveSettings(const XmlNode& root, Query& query) {
  if (!tvo_api::HasAction(Page)) return;
  for (const auto& entry : Query().Call("actionlist").GetNodes("/doc/elem/action")) {
    const std::string func = entry.Str();
    Attempt([&] {
      const auto& action = tvo_api::GetAction(func);
      // The shift binds tighter than the &, so this tests the bit whose number is User. If that
      // were 2, an access of 4 or 6 would pass and 3 would not.
      if (!(action.access() >> axo_access::User & 1)) return;
      // "userrights.filter" has the same ending, but it is the form by which TakeOwnFile imposes
      // filters on a user.
      if (func.ends_with(".filter") && func != "userrights.filter")
        SaveFilters(root, func, query);
      else if (action.type() == "list")
        SaveColumns(root, func, query);
    });
  }
}

void RestoreSettings(const XmlNode& node, Query& query) {
  if (!tvo_api::HasAction(Page)) return;
  // Whatever isn't named "tsetting" is taken for a filter, so callers must pass no other nodes.
  Attempt([&] { node.Name() == Page ? RestoreColumns(node, query) : RestoreFilter(node, query); });
}

void SaveOwnFile(const XmlNode& root, const std::string& user) {
  // Base64 lets the file's text stand in XML whatever it contains. A user without a file gets no
  // node.
  if (const std::string path = user_cf::UserConf::PathOf(user); axo_file::Exists(path))
    root.AppendChild(OwnFile, str::base64::Encode(axo_file::Read(path)));
  for (const auto& group : GroupsOf(user)) root.AppendChild(OwnGroup, group);
}

StringVector GroupsOf(const std::string& user) {
  StringVector names;
  const auto groups = axo_cf::Main().Get<axo_cf::Group>();
  for (groups->First(); !groups->Eof(); groups->Next())
    if (groups->members.Find(user)) names.push_back(groups->Name.Str());
  return names;
}

// A document that has only groups doesn't count.
bool HasOwnFile(const Xml& document) {
  return bool(document.GetNode(std::string("/doc/") + OwnFile));
}

std::map<std::string, Xml> TakeOwnFile(const std::string& user, const std::string& text, bool sealed) {
  const std::string path = user_cf::UserConf::PathOf(user);
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(axo_file::SplitPath(path).first, &closed);
  // The work is done on a copy, so the user's file is replaced in one step by the finished text.
  const axo_file::Tmp copy(path);
  axo_file::Write(copy.path, text);
  const Xml imposed;
  if (!sealed) {
    const auto filters = user_cf::UserConf::Get<user_cf::HardTableFilter>(copy.path, false);
    // Collects the conditions first, as DeleteAll removes them from the copy afterwards.
    for (filters->First(); !filters->Eof(); filters->Next()) {
      const XmlNode filter = imposed.GetRoot().AppendChild("filter").SetProp("name", filters->name.Str());
      auto& fields = filters->conditions;
      for (fields.First(); !fields.Eof(); fields.Next()) AddParam(filter, fields.name.Str(), fields.value.Str());
    }
    if (imposed.GetRoot().FirstChild()) {
      filters->DeleteAll();
      axo_job::Commit();  // each call below is a request of its own
    }
  }
  // What goes live is the copy after that deletion, not `text`. This has to come before the calls
  // below: the filters that they write would be lost with the replaced file.
  axo_file::Replace(path, axo_file::Read(copy.path));
  std::map<std::string, Xml> replies;
  for (const auto& filter : imposed.GetNodes("/doc/filter")) {
    const std::string list = filter.GetProp("name");
    // A new one for each filter, so that no field of one gets into the next.
    Query panel;
    Children none;
    FillParams(filter, panel, none);
    // Assigned over the filter's own fields, so that a condition named "plid" or "elid" can't turn
    // the call to another user or list.
    for (const auto& [name, value] : StringMap{{"plid", user}, {"elid", list}, {"sok", "ok"}})
      panel.params[name] = value;
    // If a list has several filters, the reply to the last one remains.
    replies[list] = panel.Call("userrights.filter");
  }
  return replies;
}

void RestoreOwnFile(const Xml& document, const std::string& user, bool sealed, backup2::BackupReport& report) {
  if (const std::string text = str::base64::Decode(Text(document, std::string("/doc/") + OwnFile)); !text.empty())
    for (const auto& [list, reply] : TakeOwnFile(user, text, sealed))
      report.SaveMetadataReport(reply, list, "userrights");
  for (const auto& group : document.GetNodes(std::string("/doc/") + OwnGroup))
    report.SaveMetadataReport(Query().Call("userrights.group.users.resume", {{"plid", group.Str()}, {"elid", user}}),
                              group.Str(), "userrights.group");
  // Asked once the file is in place, so rights that came with it count as well as groups.
  // TakeOwnFile takes only filters out of an unsealed text; the rights in it stay, and so the
  // report names the user.
  const bool has_rights =
      document.GetNode(std::string("/doc/") + OwnGroup) || user_cf::CursorByUser<user_cf::TableRights>(user)->First();
  if (!sealed && has_rights) AddError(report, user, "userrights", "backup2_rights_unsealed");
}

}  // namespace tvopriv_action_metadata
