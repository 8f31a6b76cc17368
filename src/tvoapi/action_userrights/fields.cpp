/*
 * Shows and changes what a user or group may do with the single fields of one function. List gives
 * a row to each field of a form or column of a list; the methods that change a row all end in
 * Target::Store. They are tied together by "plid", which List extends with the function and from
 * which Target later reads the subject as the first step and the function as the last. An access
 * value joins the rights within All with the flags AccessGroup and AccessDefault, which tell where
 * these rights come from.
 */
#include <libaxo/axostr.h>
#include <tvoapi/action_userrights/page.h>
#include <tvoapi/action_userrights/subject.h>
#include <tvoapi/connection.h>
#include <tvoapi/unsent.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api::userrights {
namespace {

/// What the children of the page get as "plid".
struct Target {
  // For requests about one field: "u1/user/user.edit" gives the subject "u1" and the function
  // "user.edit". List names the function itself, because its own "plid" doesn't hold it yet.
  explicit Target(const Session& ses) : Target(ses, str::CRGetWord(ses.Param("plid"), '/')) {}
  Target(const Session& ses, const std::string& func)
      : shown(str::CGetWord(ses.Param("plid"), '/')), subject(GetRealName(ses, shown)), func(func) {}

  FieldAccessList Access() const {
    FieldAccessList list;
    GetFieldAccess(subject, GetLevel(subject), func, list);
    return list;
  }
  /// Stores a rule and makes sure that it agrees with what others say about the same users.
  void Store(const Session& ses, const std::string& field, int access) const {
    // Stored first, because the check reads the rules from the store and would otherwise judge the
    // old state.
    SetFieldAccess(subject, func, field, access);
    CheckConflict(subject, ses.conn.lang());
  }

  std::string shown;  // as the page names it
  // Must stay declared after shown: members are initialized in this order, and this one is
  // computed from shown.
  std::string subject;
  std::string func;
};

void ShowField(Session& ses, const std::string& name, const std::string& caption, int access) {
  ses.NewElem();
  ses.AddChildNode("name", name);
  ses.AddChildNode("caption", caption);
  // The flags are cut off, so that full and empty rights are recognized wherever they come from.
  const int rights = access & All;
  if (rights == All) {
    ses.AddChildNode("active", "on");
  } else if (rights == 0) {
    ses.AddChildNode("active", "off");
  }
  if (access == All) return;
  ses.AddChildNode("inhereted", str::OnOff(access & AccessGroup));
  if (access & AccessDefault) ses.AddChildNode("default", "");
  const bool own = !(access & (AccessGroup | AccessDefault));
  if (rights == All && own) ses.AddChildNode("cantresume", "on");
  if (rights == 0 && own) ses.AddChildNode("cantsuspend", "on");
  // Only a partial set is spelled out. With read alone the row has no "active" at all, just
  // "read".
  if (rights == All || rights == 0) return;
  if (access & AccessCreate) ses.AddChildNode("new", "on");
  if (access & AccessWrite) ses.AddChildNode("write", "on");
  if (access & AccessRead) ses.AddChildNode("read", "on");
}

}  // namespace

void UserRightsAction::UserFieldRightsAction::List(Session& ses) const {
  const std::string func = ses.Param("elid");
  if (func.empty()) throw axo_err::Value("elid", "");
  ses.NewNode("plid", ses.Param("plid") + "/" + func);
  const Target target(ses, func);
  const auto access = target.Access();

  const auto metadata = GetMetadata(func);
  const std::string type = metadata.GetRoot().GetProp("type");
  if (type != "form" && type != "list") throw axo_err::Error("bad_metadata");
  if (type == "list") ses.xml.RemoveNodes("/doc/metadata/toolbar/toolbtn[@name='rights']");
  const Messages texts(ses.conn.lang(), func, true);
  const char* fields = type == "form" ? "/metadata/form//field[@name]" : "/metadata//coldata/col[@name]";
  for (const auto& field : metadata.GetNodes(fields)) {
    const std::string name = field.GetProp("name"), caption = texts.Msg(name);
    // A field without a caption is left out, as the page would have no words for it.
    if (caption.empty()) continue;
    const auto own = access.fields.find(name);
    // A field without its own rule shows the general access of the function.
    ShowField(ses, name, caption, own == access.fields.end() ? access.access : own->second);
  }
  ses.NewNode("plname", target.shown + ": ../" + PlainTitle(texts.Msg("title")));
}

void UserRightsAction::UserFieldRightsAction::Get(Session& ses, const std::string& field) const {
  const Target target(ses);
  const auto list = target.Access();
  int access = list.access;
  if (const auto own = list.fields.find(field); own != list.fields.end()) {
    access = own->second;
  } else if (!field.empty()) {
    // A named field without its own rule shows the function's access and is marked as inherited.
    // With no field named there is nothing to inherit, and the general access is shown as it is.
    access |= AccessGroup;
  }
  const auto show = [&](const char* name, bool on) { ses.NewNode(name, str::OnOff(on)); };
  if (access & AccessGroup) show("inhereted", true);
  if (GetMetadata(target.func).GetRoot().GetProp("type") == "form") {
    show("new", access & AccessCreate);
    show("write", access & AccessWrite);
    show("read", access & AccessRead);
  } else {
    // Matches what Set stores for a column, which is either All or nothing.
    show("read", (access & All) == All);
    ses.xml.RemoveNodes("/doc/metadata/form//field[@name='new' or @name='write']");
  }
}

void UserRightsAction::UserFieldRightsAction::Set(Session& ses, const std::string& field) const {
  const Target target(ses);
  // Whoever sends a right without "inhereted" wants a rule of the field's own. This must be
  // settled before KeepUnsent, which gets the present values from Get: an "on" taken from there
  // would make the code below ignore the rights sent.
  if (const auto sent = [&](const char* right) { return ses.Has(right); };
      !sent("inhereted") && (sent("read") || sent("write") || sent("new")))
    ses.SetParam("inhereted", "off");
  KeepUnsent(ses, [&](Session& form) { Get(form, field); });
  int access = 0;
  // Inheriting goes before the single rights, which are then not looked at. Otherwise a form's
  // mask is put together from the boxes: "read" and "write" give AccessRead | AccessWrite.
  if (ses.Checked("inhereted")) {
    access = AccessGroup;
  } else if (GetMetadata(target.func).GetRoot().GetProp("type") != "form") {
    access = ses.Checked("read") ? All : 0;  // a column can only be seen or not
  } else {
    access = (ses.Checked("read") ? AccessRead : 0) | (ses.Checked("write") ? AccessWrite : 0) |
             (ses.Checked("new") ? AccessCreate : 0);
  }
  target.Store(ses, field, access);
}

void UserRightsAction::UserFieldRightsAction::New(Session& ses) const {
  // The general rule of the function is kept under this name in place of a field's.
  Set(ses, "#default");
}
void UserRightsAction::UserFieldRightsAction::Del(Session& ses, const std::string& field) const {
  // The flag without any rights means that the field inherits again, the same value that Set
  // stores for "inhereted".
  Target(ses).Store(ses, field, AccessGroup);
}
void UserRightsAction::UserFieldRightsAction::Resume(Session& ses, const std::string& field) const {
  Target(ses).Store(ses, field, All);
}
void UserRightsAction::UserFieldRightsAction::Suspend(Session& ses, const std::string& field) const {
  // Zero is a rule of its own that denies everything, unlike the AccessGroup that Del stores.
  Target(ses).Store(ses, field, 0);
}

}  // namespace tvo_api::userrights
