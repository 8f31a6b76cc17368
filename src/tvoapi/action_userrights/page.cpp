/*
 * Shows which functions a user or group may use, as pages that lead from the menu down through
 * toolbars, and stores changes to those rights. List chooses the page: without "plid" it is the
 * menu, otherwise the functions behind a function's buttons or a branch of the spec file. "plid"
 * grows by one step per page and begins with the subject. Menus are fetched as the subject, or as
 * a group's default user, and Rows puts out the rows.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_userrights/page.h>
#include <tvoapi/action_userrights/rows.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/connection.h>
#include <tvoapi/error.h>
#include <tvoapi/unsent.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api::userrights {
namespace {

/// Shows the title that fits the kind of subject.
void SetTitle(const Session& ses, const std::string& suffix) {
  const auto title = ses.xml.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue("title_" + suffix) + "]");
  if (!title) return;
  // The old title has to go before the other message takes its name, or the removal would hit
  // both. When no message fits, the old title stays.
  ses.xml.RemoveNodes("/doc/messages/msg[@name='title']");
  title.SetProp("name", "title");
}

axo_xml::XmlNode BackButton(const Session& ses) {
  return ses.xml.GetNode("/doc/metadata/toolbar//toolbtn[@name='back']");
}

// The policy form takes "plid" as a user's name. That holds only on a user's first page: for a
// group it is "#name", and further down it is a path.
void DropPolicyButton(const Session& ses) {
  ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='policy']");
}

/// The user's name, for whom the caller may have picked another key; "back" then leads to the list that he is in.
std::string FindUser(const Session& ses, const std::string& elid) {
  const auto reply = InternalCall(ses, "userrights.user", "user=" + str::url::Encode(elid));
  const auto name = reply.GetNode("/doc/name");
  // Without a name in the reply, the elid is taken to be the name already.
  if (!name) return elid;
  const auto list = reply.GetNode("/doc/action");
  if (const auto back = BackButton(ses)) back.SetProp("func", list ? list.Str() : "users");
  return name.Str();
}

/// The user whose menu shows what the members of a group have.
std::string FindGroupUser(const Session& ses, const std::string& name) {
  const auto groups = axo_cf::Main().Get<axo_cf::Group>();
  // The search goes on past a group of that name that the caller may not access. The result can be
  // empty, when the group has no default user.
  for (groups->First(); !groups->Eof(); groups->Next())
    if (groups->Name.Str() == name && CheckGroupAccess(ses, *groups)) return groups->DefaultUser.Str();
  throw axo_err::Missed("group", name);
}

/// The whole menu of the user, whatever he may do with it.
axo_xml::Xml GetMainMenu(const Session& ses, const std::string& user, bool group) {
  Authen who = AuthenByName(ses.conn, user);
  who.set_ext("ext_internal", "on");
  // The title depends on the user's level, which is known once he is loaded: level 16 asks for the
  // message "title_16".
  SetTitle(ses, group ? "group" : str::Str(who.level()));
  return InternalCall(ses.conn, who, GetAction("menu"));
}

void ShowMenu(Session& ses, const std::string& elid) {
  const bool group = elid.starts_with('#');
  const std::string subject = group ? elid : FindUser(ses, elid);
  const std::string user = group ? FindGroupUser(ses, elid.substr(1)) : subject;
  if (group) DropPolicyButton(ses);
  const auto not_configured = [&] {
    NotConfigured("rights_nouser", "userrights.group.edit", "elid=" + str::url::Encode(subject));
  };
  if (user.empty()) not_configured();
  // This has to come before GetMainMenu, which acts with the user's own identity.
  CheckUser(ses.auth, user);
  axo_xml::Xml menu;
  try {
    menu = GetMainMenu(ses, user, group);
  } catch (const axo_err::Error&) {
    not_configured();
  }
  // Starts the path: the next page receives this as its "plid" and adds its own elid.
  ses.NewNode("plid", subject);
  Rows rows(ses, GetRealName(ses, subject), {});
  if (!menu.GetNode("/doc/mainmenu/*")) return;

  StringMap captions;
  const auto desktop = InternalCall(ses, "desktop");
  for (const auto& msg : desktop.GetNodes("/doc/messages/msg[substring(@name, 1, 5)='menu_']"))
    captions[msg.GetProp("name")] = msg.Str();
  // Takes the entries inside the menu's sections, not the sections themselves. Their captions come
  // from the caller's desktop, since the menu was fetched as somebody else.
  for (const auto& item : menu.GetNodes("/doc/mainmenu/*/*")) {
    const std::string name = item.GetProp("name");
    rows.Show(captions["menu_" + name], name, item.GetProp("type"));
  }
  // The spec file is optional. Its row has an empty branch name, which stands for the top of the
  // tree.
  if (axo_file::Exists(rows.SpecFile())) {
    const auto title = GetMessages(ses.conn.lang(), "#spec#").GetNode("/messages/msg[@name='title']");
    rows.ShowBranch("", title ? title.Str() : std::string());
  }
}

/// What a function's buttons lead to, by the function. One that several buttons lead to is one row.
void ShowFunction(Session& ses, std::string path, const std::string& func) {
  // Cuts the subject off the path, so that only functions remain: "u1/user/user.edit" becomes "u1"
  // and "user/user.edit".
  const std::string shown = str::GetWord(path, '/');
  AXO_LOG(logger, TRACE, "%s user = '%s', func = '%s'", "ShowList", shown.c_str(), func.c_str());
  const Messages texts(ses.conn.lang(), func, false);
  ses.NewNode("plname", shown + ": ../" + PlainTitle(texts.Msg("title")));

  static const StringMap kinds = {{"group", "group"}, {"groupdownload", "group"}, {"new", "form"},
                                  {"edit", "form"},   {"groupform", "form"},      {"groupformnosel", "form"},
                                  {"list", "list"},   {"editlist", "list"},       {"refresh", "list"}};
  struct Reached {
    std::string caption;
    std::string kind;
  };
  // Two buttons that lead to "user.edit", with the captions "Edit" and "Open", become one row
  // "Edit,Open". The last button of a known type decides the kind, and rows follow the order of
  // the function names, not of the toolbar.
  std::map<std::string, Reached> functions;
  for (const auto& button : GetMetadata(func).GetNodes("/metadata/toolbar//toolbtn")) {
    Reached& reached = functions[button.GetProp("func")];
    str::inpl::Append(reached.caption, texts.Msg("short_" + button.GetProp("name")), ",");
    const auto kind = kinds.find(button.GetProp("type"));
    if (kind != kinds.end()) reached.kind = kind->second;
  }

  const auto seen = str::Split<StringSet>(path, "/");
  const std::string subject = GetRealName(ses, shown);
  SetTitle(ses, subject.starts_with('#') ? "group" : str::Str(GetLevel(subject)));
  Rows rows(ses, subject, seen);
  for (const auto& [name, reached] : functions)
    if (!seen.contains(name)) rows.Show(reached.caption, name, reached.kind);
}

/// Functions that no menu or toolbar reaches, as a file for each level lists them.
void ShowSpec(Session& ses, std::string path, const std::string& entry) {
  const std::string shown = str::GetWord(path, '/');
  AXO_LOG(logger, TRACE, "%s user = '%s', plid = '%s' func = '%s'", "ShowSpec", shown.c_str(), path.c_str(),
          entry.c_str());
  Rows rows(ses, GetRealName(ses, shown), {});
  const axo_xml::XmlFile tree(rows.SpecFile());
  const Messages texts(ses.conn.lang(), "#spec#", false);
  // Entries are the Spec prefix followed by the branch name, and the prefix alone means the top.
  // The min keeps substr within range for an entry shorter than the prefix.
  const std::string name = entry.substr(std::min(entry.size(), Rows::Spec.size()));
  ses.NewNode("plname", shown + ": ../" + texts.Msg(path.empty() ? "title" : name));

  const auto step = [](const std::string& branch) { return "/node[@name=" + axo_xml::EscapePropValue(branch) + "]"; };
  std::string chain = path.empty() ? "" : step(name);
  // Rebuilds the way down the tree from its end, putting each outer branch in front. With S for
  // the prefix, the path "S/SA" and the entry "SB" give first the step B, then A before it, so the
  // XPath selects what is in B within A. The walk ends at the bare prefix, which is the top.
  while (!path.empty() && path != Rows::Spec) {
    const std::string branch = str::RGetWord(path, "/" + Rows::Spec);
    if (branch.empty()) break;
    chain = step(branch) + chain;
  }
  const std::string xpath = "/axodata" + chain + "/*";
  AXO_DEBUG(logger, "XPath '%s'", xpath.c_str());
  for (const auto& node : tree.GetNodes(xpath)) {
    const std::string child = node.GetProp("name");
    const auto caption = [&](const std::string& message) {
      const std::string text = texts.Msg(message);
      return text.empty() ? child : text;
    };
    if (node.Name() == "node") {
      rows.ShowBranch(child, caption(child));
    } else if (node.Name() == "func" && HasAction(child)) {
      rows.Show(caption("action_" + child), child, GetAction(child).type());
    }
  }
}

// The right is written first, so the conflict check runs on the new state.
void Store(const Session& ses, const std::string& func, int access) {
  const std::string subject = SubjectOf(ses);
  SetFuncAccess(subject, func, access);
  CheckConflict(subject, ses.conn.lang());
}

}  // namespace

UserRightsAction::UserRightsAction()
    : ExtListAction("userrights", axo_access::AccessRegistered), policy_(this), fields_(this), filter_(this) {}

void UserRightsAction::List(Session& ses) const {
  const std::string elid = ses.Param("elid"), path = ses.Param("plid");
  if (path.empty()) return ShowMenu(ses, elid);
  DropPolicyButton(ses);
  if (const auto back = BackButton(ses)) back.SetProp("func", name());
  // Extends the path for the rows of this page, while the functions below still get the path
  // without the current elid.
  ses.NewNode("plid", path + "/" + elid);
  elid.find(Rows::Spec) == std::string::npos ? ShowFunction(ses, path, elid) : ShowSpec(ses, path, elid);
}

void UserRightsAction::Get(Session& ses, const std::string& func) const {
  const std::string subject = SubjectOf(ses);
  const int access = GetFuncAccess(subject, GetLevel(subject), func);
  // Either flag means that the subject has no right of his own for this function. AccessInherit is
  // different: it goes with a right of his own, so All with AccessInherit shows "inhereted" off,
  // "access" allow and "inherit" on.
  const bool inherited = access & (AccessGroup | AccessDefault);
  ses.NewNode("inhereted", str::OnOff(inherited));
  ses.NewNode("access", access & All ? "allow" : "deny");
  ses.NewNode("inherit", str::OnOff(inherited || access & AccessInherit));
  ses.NewSelect("access");
  ses.AddChildNode("msg", "allow");
  ses.AddChildNode("msg", "deny");
}

void UserRightsAction::Set(Session& ses, const std::string& func) const {
  // Who sends a right means one that isn't inherited.
  if (!ses.Has("inhereted") && (ses.Has("access") || ses.Has("inherit"))) ses.SetParam("inhereted", "off");
  // Has to follow the line above: the stored "inhereted" could otherwise be filled in as "on", and
  // the access that was sent would be ignored.
  KeepUnsent(ses, [&](Session& form) { Get(form, func); });
  int access = AccessGroup;
  if (!ses.Checked("inhereted")) {
    // A denial with "inherit" checked gives just AccessInherit, and without it 0. Any value but
    // "allow" counts as a denial.
    access = (ses.Param("access") == "allow" ? All : 0) | (ses.Checked("inherit") ? AccessInherit : 0);
  }
  Store(ses, func, access);
}

void UserRightsAction::Del(Session& ses, const std::string& func) const {
  // AccessGroup is also what Set stores for an inherited right, so deleting gives up the subject's
  // own setting.
  SetFuncAccess(SubjectOf(ses), func, AccessGroup);
}
void UserRightsAction::Resume(Session& ses, const std::string& func) const {
  // Resume and Suspend pass a bare All or 0, without the AccessInherit that the form can add.
  Store(ses, func, All);
}
void UserRightsAction::Suspend(Session& ses, const std::string& func) const {
  Store(ses, func, 0);
}

void UserRightsAction::ActionPolicy::Get(Session& ses, const std::string&) const {
  const std::string user = ses.Param("plid");
  CheckUser(ses.auth, user);
  ses.NewNode("policy", GetAccessPolicy(user) ? "allowall" : "denyall");
  ses.NewSelect("policy");
  ses.AddChildNode("msg", "allowall");
  ses.AddChildNode("msg", "denyall");
}

void UserRightsAction::ActionPolicy::Set(Session& ses, const std::string&) const {
  const std::string user = ses.Param("plid");
  CheckUser(ses.auth, user);
  // A request without the field changes nothing; any value other than "allowall" sets the denying
  // policy.
  if (ses.Has("policy")) SetAccessPolicy(user, ses.Param("policy") == "allowall");
}

}  // namespace tvo_api::userrights
