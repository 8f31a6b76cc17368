/*
 * Builds the rows of a rights page, one for each function that a user or group can reach, showing
 * whether it is on, off or partly on and whether it leads further. List serves one opened function
 * by walking its toolbar; with an empty path it hands over to ShowTopMenu, which goes through
 * ShowMenu and the main menu. Both feed a Rows object, which holds the subject and the functions
 * opened so far and writes into the session's answer. The path in "plid" begins with the subject
 * and grows by one function per page, so it is both the address of a page and the guard against
 * walking in circles.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_rights2.h>
#include <tvoapi/action_userrights/page.h>
#include <tvoapi/connection.h>
#include <tvoapi/error.h>
#include <tvoapi/rights/store.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <optional>

namespace tvo_api::rights {
namespace {

/// A rule that doesn't reach the functions below is only a part of the access.
const char* State(const AccessRule& rule) {
  // This test has to come first: a rule with both read and write but without the inherit flag is
  // "part", not "on".
  if (!rule.hasInherit()) return rule.isNone() ? "off" : "part";
  if (rule.hasRead() && rule.hasWrite()) return "on";
  return rule.hasRead() || rule.hasWrite() ? "part" : "off";
}

/// The rows of one page.
class Rows {
 public:
  Rows(Session& ses, const ActionRights& page, const std::string& subject, StringSet path)
      : ses_(ses), page_(page), subject_(subject), path_(std::move(path)), only_active_(ses.Checked("onlyactive")) {}

  /// An empty node when the function isn't shown.
  axo_xml::XmlNode Show(const std::string& caption, const std::string& func, const std::string& type) {
    // The name comes from menus, toolbars, reports or a file, so it is looked up with HasAction
    // before GetAction is asked for it.
    if (caption.empty() || !HasAction(func)) return {};
    const Action& action = GetAction(func);
    // Bit 1 keeps an action off the page at any level. Otherwise the bit numbered by the level
    // must be set, so level 29 tests 1u << 29. The & 31 keeps the shift within the width of the
    // type, past which it would be undefined.
    if (action.access() & 2 || !(action.access() & 1u << (Level() & 31))) return {};
    const auto rule = GetFuncAccess(subject_, func);
    if (only_active_ && rule.isNone()) return {};
    AXO_LOG(logger, EXTINFO, "Show action '%s (%s)' for user '%s'", caption.c_str(), func.c_str(), subject_.c_str());

    // A type given by the caller goes before the action's own, and it also decides how
    // "hassubitems" is found below.
    const std::string kind = type.empty() ? action.type() : type;
    // Begin opens the element that the later AddChildNode calls write into, so no other row may be
    // started before this one is complete.
    const auto row = Begin(func, caption, rule, State(rule), kind.c_str());
    const auto metadata = GetMetadata(func);
    ShowFilter(func, metadata);
    const Messages texts(ses_.conn.lang(), func, true);
    // A titled form can be opened whatever its toolbar holds, because List adds a read and a write
    // row to it. Those rows take the title as their caption, and without one ShowRight writes
    // nothing. Other kinds depend on their buttons.
    if (kind != "form") {
      ses_.AddChildNode("hassubitems", str::OnOff(LeadsOn(func, metadata, texts)));
    } else if (texts.Has("title")) {
      ses_.AddChildNode("hassubitems", "on");
    }
    return row;
  }

  /// A single right of a form: "create", "read" or "write".
  void ShowRight(const std::string& func, const std::string& caption, const std::string& right, const char* type) {
    if (caption.empty()) return;
    const auto rule = GetFuncAccess(subject_, func);
    const bool granted = right == "create" ? rule.hasCreate() : right == "read" ? rule.hasRead() : rule.hasWrite();
    // Only a missing right to create drops the row here. The read and write rows of a form stay
    // even when they are off.
    if (only_active_ && !granted && right == "create") return;
    // The right becomes part of the name, as in "user.edit#read", so that several rows of one
    // function stay apart.
    Begin(func + "#" + right, caption, rule, str::OnOff(granted), type);
  }

  /// The title of the rows that begin with this one.
  void ShowSection(const axo_xml::XmlNode& first, const std::string& name, const std::string& caption,
                   const char* type) {
    // Whether a section needs a title is known only after one of its rows has been shown. So the
    // title is made late, cut from where NewElem has put it and set before that row.
    const auto row = ses_.NewElem();
    ses_.AddChildNode("name", name);
    ses_.AddChildNode("caption", caption);
    ses_.AddChildNode("type", type);
    first.AddPrevSibling(row.Unlink());
  }

 private:
  int Level() {
    // Looked up on first need and then kept, which holds because one Rows serves one subject.
    // GroupRights answers GetFilterUser with the caller, so the rows of a group are tested against
    // the caller's level.
    if (!level_) level_ = AuthenByName(ses_.conn, page_.GetFilterUser(ses_, subject_)).level();
    return *level_;
  }

  axo_xml::XmlNode Begin(const std::string& name, const std::string& caption, const AccessRule& rule,
                         const std::string& active, const char* type) {
    const auto row = ses_.NewElem();
    ses_.AddChildNode("name", name);
    ses_.AddChildNode("caption", caption);
    if (rule.isGroup()) ses_.AddChildNode("group", GroupNames(rule.groups()));
    ses_.AddChildNode("active", active);
    ses_.AddChildNode("type", type);
    return row;
  }

  // Taken by value, because GetWord eats the list word by word until it is empty.
  std::string GroupNames(std::string groups) const {
    std::string names;
    while (!groups.empty()) str::inpl::Append(names, page_.GroupName(ses_, str::GetWord(groups)), ", ");
    return names;
  }

  void ShowFilter(const std::string& func, const axo_xml::Xml& metadata) {
    const auto button = metadata.GetNode("/metadata[@type='list']/toolbar//toolbtn[@name='filter']");
    if (!button || !HasAction(button.GetProp("func"))) return;
    // Only the subject's own filter marks the row as "filtered". Failing that, the first group
    // with a filter to show is used and the rest are not asked. "hasfilter" is set either way,
    // since it only says that the list can be filtered.
    if (userrights::ShowFilter(ses_, "filter_user", subject_, func)) {
      ses_.AddChildNode("filtered", "on");
    } else {
      for (const auto& group : GetGroups(subject_))
        if (userrights::ShowFilter(ses_, "filter_group", group, func)) break;
    }
    ses_.AddChildNode("hasfilter", "on");
  }

  // Looks ahead with nearly the same tests as List, so that a row is offered for opening only if
  // something would be found there. A button back to the function itself or to one opened earlier
  // doesn't count, nor does one without a caption, which List would not show.
  bool LeadsOn(const std::string& func, const axo_xml::Xml& metadata, const Messages& texts) const {
    for (const auto& button : metadata.GetNodes("/metadata/toolbar//toolbtn[@func and @type!='back']")) {
      const std::string target = button.GetProp("func");
      if (target != func && !path_.contains(target) && !texts.Msg("short_" + button.GetProp("name")).empty())
        return true;
    }
    return false;
  }

  Session& ses_;
  const ActionRights& page_;
  const std::string subject_;
  const StringSet path_;
  const bool only_active_;
  std::optional<int> level_;
};

void ShowReports(Session& ses, Rows& rows) {
  const auto reports = InternalCall(ses, "reportlist", "out=devel");
  for (const auto& report : reports.GetNodes("/doc/elem[id]")) {
    // A report without this node gets an empty caption, and Show then leaves it out.
    const auto caption = report.FindNode("report");
    rows.Show(caption ? caption.Str() : std::string(), "report." + report.Text("id"), "report");
  }
}

}  // namespace

void ActionRights::List(Session& ses) const {
  const std::string func = ses.Param("elid"), path = ses.Param("plid");
  // Without a path the page has just been opened, and "elid" names the user or group instead of a
  // function.
  if (path.empty()) {
    try {
      return ShowTopMenu(ses, func);
    } catch (const axo_err::Access&) {
      // A refusal goes on as it is. Only other errors are taken to mean that the subject can't be
      // shown and are handed to NotConfigured.
      throw;
    } catch (const axo_err::Error&) {
      NotConfigured("rights_nouser", "userrights.group.edit", "elid=" + str::url::Encode(func));
    }
  }
  // The path for the next page: "u1/user" with the function "user.edit" becomes
  // "u1/user/user.edit".
  ses.NewNode("plid", path + "/" + func);
  // In ActionRightsUser and GroupRights this also checks the caller's right to the subject, so it
  // must come before anything about him is written.
  const std::string subject = GetUser(ses);
  AXO_LOG(logger, TRACE, "%s user = '%s', func = '%s'", "ShowList", subject.c_str(), func.c_str());
  const auto metadata = GetMetadata(func);
  const Messages texts(ses.conn.lang(), func, true);
  const std::string title = PlainTitle(texts.Msg("title"));
  ses.NewNode("plname", GetUserName(ses, subject) + ": ../" + title);

  StringSet opened;
  std::string rest = path;
  // The first step is the subject and not a function, so it is dropped: "u1/user/user.edit" leaves
  // "user" and "user.edit" as opened.
  str::GetWord(rest, '/');
  str::Split(rest, "/", opened);
  Rows rows(ses, *this, subject, opened);
  for (const auto& button : metadata.GetNodes("/metadata/toolbar//toolbtn[@func and @type!='back']")) {
    const std::string target = button.GetProp("func"), caption = texts.Msg("short_" + button.GetProp("name"));
    // Toolbars can point at each other. Leaving out what has been opened on the way here keeps the
    // path from growing without end.
    if (opened.contains(target) || !HasAction(target)) continue;
    // A button that creates a record stands for the single right to create in its target, not for
    // a page to open.
    if (button.GetProp("type") == "new") {
      rows.ShowRight(target, caption, "create", "form");
    } else {
      rows.Show(caption, target, "");
    }
  }
  if (func == "reportlist") ShowReports(ses, rows);
  // What follows is only for forms, whose reading and writing are granted separately under the
  // form's own name.
  if (metadata.GetRoot().GetProp("type") != "form") return;
  ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='hardfilter']");
  rows.ShowRight(func, title, "read", "form_read");
  rows.ShowRight(func, title, "write", "form_write");
}

void ActionRights::ShowMenu(Session& ses, const std::string& subject, int level, const axo_xml::Xml& menu) const {
  Rows rows(ses, *this, subject, {});
  StringMap captions;
  // These captions come with the menu's answer and keep their "menu_" prefix as the key. An item
  // without a message gets an empty caption from the map, and so no row.
  for (const auto& msg : menu.GetNodes("/doc/messages/msg[substring(@name, 1, 5)='menu_']"))
    captions[msg.GetProp("name")] = msg.Str();
  for (const auto& section : menu.GetNodes("/doc/mainmenu/node")) {
    bool first = true;
    for (auto item = section.FirstChild(); item; item = item.Next()) {
      if (!item.IsNode() || item.Name() != "node") continue;
      const std::string func = item.GetProp("name");
      const auto row = rows.Show(captions["menu_" + func], func, item.GetProp("type"));
      // The title is set before the first row that is really shown. A section whose items are all
      // left out gets none.
      if (!row || !first) continue;
      first = false;
      const std::string name = section.GetProp("name");
      rows.ShowSection(row, name, captions["menu_" + name], "section");
    }
  }

  // Functions that no menu or toolbar reaches.
  const std::string file = "etc/xml/" + GetAxoName() + "_userrights_" + str::Str(level) + ".xml";
  // The extra list is optional and belongs to one level: for level 29 the name ends in
  // "_userrights_29.xml".
  if (!axo_file::Exists(file)) return;
  const Messages texts(ses.conn.lang(), "#spec#", true);
  const auto text = [&texts](const std::string& message, const std::string& otherwise) {
    const std::string found = texts.Msg(message);
    return found.empty() ? otherwise : found;
  };
  for (const auto& section : axo_xml::XmlFile(file).GetNodes("/*/node")) {
    bool first = true;
    for (auto item = section.FirstChild(); item; item = item.Next()) {
      if (!item.IsNode() || item.Name() != "func") continue;
      const std::string func = item.GetProp("name");
      // Unlike a menu item, a function without a message falls back to its own name, so it isn't
      // lost for want of a caption.
      const auto row = rows.Show(text("action_" + func, func), func, "");
      if (!row || !first) continue;
      first = false;
      const std::string name = section.GetProp("name");
      rows.ShowSection(row, name, text(name, name), "spec");
    }
  }
}

}  // namespace tvo_api::rights
