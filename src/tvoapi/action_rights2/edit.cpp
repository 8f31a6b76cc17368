#include <libaxo/axostr.h>
#include <tvoapi/action_rights2.h>
#include <tvoapi/action_userrights/page.h>
#include <tvoapi/connection.h>
#include <tvoapi/rights/store.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>

namespace tvo_api::rights {
namespace {

/// A row: a function, or one right of a form.
struct Row {
  explicit Row(const std::string& elid) : right(elid) { func = str::GetWord(right, '#'); }
  bool IsWhole() const { return right.empty(); }
  std::string func;
  std::string right;
};

/// The functions that were opened on the way to the page, from the top.
StringVector Path(const Session& ses) {
  std::string path = ses.Param("plid");
  str::GetWord(path, '/');
  return str::Split<StringVector>(path, "/");
}

AccessRule Default() {
  AccessRule rule;
  rule.setDefault();
  return rule;
}

AccessRule Full(bool inherit) {
  AccessRule rule;
  rule.setFull();
  if (inherit) rule.setInherit();
  return rule;
}

/// The same rights, for one function alone or for all below it too.
AccessRule Same(const AccessRule& other, bool inherit) {
  AccessRule rule;
  if (other.hasRead()) rule.setRead(true);
  if (other.hasWrite()) rule.setWrite(true);
  if (other.hasCreate()) rule.setCreate(true);
  if (inherit) rule.setInherit();
  return rule;
}

/// Calls `use` for each function that this one leads to.
template <class Use>
void ForTargets(const std::string& func, Use use) {
  const auto metadata = GetMetadata(func);
  for (const auto& button : metadata.GetNodes("/metadata/toolbar//toolbtn[@func and @type!='back']"))
    use(button.GetProp("func"));
}

/// Ends a rule that reaches down from a function: it and its neighbours get the same rights by rules of their own.
void BreakRule(const std::string& subject, const std::string& func, const AccessRule& rule, const StringVector& path,
               StringSet& done) {
  StringVector targets;
  const auto take = [&](const std::string& target) {
    if (!HasAction(target) || done.contains(target)) return;
    // Those on the way down are broken up in their turn. A rule of its own stays as it is.
    if (std::find(path.begin(), path.end(), target) == path.end()) done.insert(target);
    if (!GetFuncAccess(subject, target).isDirect()) targets.push_back(target);
  };
  ForTargets(func, take);
  if (func == "reportlist") {
    const auto reports = InternalCall(func);
    for (const auto& id : reports.GetNodes("/doc/elem/id")) take("report." + id.Str());
  }
  SetFuncAccess(subject, func, Same(rule, false));
  for (const auto& target : targets) SetFuncAccess(subject, target, Same(rule, true));
}

/// Tells the caller that the function is still allowed, and by what.
void AddWarning(Session& ses, const std::string& func, const std::string& source) {
  axo_xml::Xml report;
  if (ses.IHas("group_error")) report = axo_xml::XmlString(ses.IParam("group_error"));
  const std::string lang = ses.conn.lang();
  const auto error = report.GetRoot().AppendChild("warning").SetProp("elid", func).AppendChild("error");
  error.SetProp("type", "suspend_failed").SetProp("lang", lang);
  error.AppendChild("param", func).SetProp("name", "group_id");
  error.AppendChild("param", source).SetProp("name", "action").SetProp("type", "msg");
  const std::string title = source.empty() ? "" : PlainTitle(Messages(lang, source, false).Msg("title"));
  error.AppendChild("msg", str::Replace(Messages(lang, "rights2.user", false).Msg("msg_error_suspend_failed"),
                                        "__func__", title.empty() ? source : title));
  ses.SetIParam("group_error", report.Str());
}

}  // namespace

ActionRights::ActionRights(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : ExtListAction(name, access, parent), hard_filter_(this), filter_(this) {}

std::string ActionRights::GetUserName(Session&, const std::string& subject) const {
  return subject;
}
std::string ActionRights::GetFilterUser(Session&, const std::string& subject) const {
  return subject;
}
std::string ActionRights::GroupName(Session&, const std::string& group) const {
  return group;
}

void ActionRights::Suspend(Session& ses, const std::string& elid) const {
  const std::string subject = GetUser(ses);
  const Row row(elid);
  AccessRule rule = GetFuncAccess(subject, row.func);
  if (rule.isNone() || rule.isGroup()) return;

  StringSet done = {row.func};
  const auto path = Path(ses);
  for (const auto& above : path) {
    if (!done.insert(above).second) continue;
    const auto inherited = GetFuncAccess(subject, above);
    if (inherited.hasInherit()) BreakRule(subject, above, inherited, path, done);
  }
  if (row.IsWhole()) {
    DropFilter(ses, subject, row.func);
    SetFuncAccess(subject, row.func, Default());
  } else if (row.right == "create" || row.right == "read" || row.right == "write") {
    if (row.right == "create") rule.setCreate(false);
    if (row.right == "read") rule.setRead(false);
    if (row.right == "write") rule.setWrite(false);
    SetFuncAccess(subject, row.func, rule);
  }
  DropAccess(ses, subject, done, row.func);

  const auto now = GetFuncAccess(subject, row.func);
  const bool still = row.IsWhole()           ? now.hasRead() || now.hasWrite()
                     : row.right == "create" ? now.hasCreate()
                     : row.right == "read"   ? now.hasRead()
                                             : row.right == "write" && now.hasWrite();
  if (still && !now.isGroup()) AddWarning(ses, row.func, now.source());
}

void ActionRights::Resume(Session& ses, const std::string& elid) const {
  const std::string subject = GetUser(ses);
  const Row row(elid);
  AccessRule rule = GetFuncAccess(subject, row.func);

  StringSet done = {row.func};
  StringVector closed;
  for (const auto& above : Path(ses)) {
    if (!done.insert(above).second) continue;
    const auto inherited = GetFuncAccess(subject, above);
    if (inherited.isNone()) {
      closed.push_back(above);
    } else if (inherited.hasInherit()) {
      return;  // the function is reached from there
    }
  }
  for (const auto& above : closed) SetFuncAccess(subject, above, Full(false));
  if (row.IsWhole()) {
    SetFuncAccess(subject, row.func, Full(true));
  } else if (row.right == "create" || row.right == "read" || row.right == "write") {
    if (row.right == "create") rule.setCreate(true);
    if (row.right == "read") rule.setRead(true);
    if (row.right == "write") rule.setWrite(true);
    rule.setInherit();
    SetFuncAccess(subject, row.func, rule);
  }
  DropAccess(ses, subject, done, row.func);
}

void ActionRights::Del(Session& ses, const std::string& elid) const {
  const std::string subject = GetUser(ses);
  SetFuncAccess(subject, elid, Default());
  DropFilter(ses, subject, elid);
}

// All below the function follows it again.
void ActionRights::DropAccess(Session& ses, const std::string& subject, StringSet& done,
                              const std::string& func) const {
  AXO_LOG(logger, TRACE, "%s func = %s", "DropAccess", func.c_str());
  ForTargets(func, [&](const std::string& target) {
    if (!HasAction(target) || !done.insert(target).second) return;
    SetFuncAccess(subject, target, Default());
    DropFilter(ses, subject, target);
    DropAccess(ses, subject, done, target);
  });
}

// ---- Imposed filters

void ActionRights::DropFilter(Session& ses, const std::string& subject, const std::string& func) const {
  const std::string form = func + ".filter";
  if (!HasAction(form)) return;
  SessionConnection connection(ses);
  const Authen who = AuthenByName(connection, GetFilterUser(ses, subject));
  if (who.level() <= 1) return;
  connection.set_param("internal_drop", "on");
  connection.set_param("sok", "ok");
  userrights::CallFilterForm(connection, who, form, subject);
}

ActionRights::UserFilter::UserFilter(const ActionRights* owner)
    : FormAction("hardfilter", owner->access(), owner), owner_(owner) {}

void ActionRights::UserFilter::Get(Session& ses, const std::string& list) const {
  const std::string form = list + ".filter";
  if (!HasAction(form)) return;
  const std::string subject = owner_->GetUser(ses);
  SessionConnection connection(ses);
  const Authen who = AuthenByName(connection, owner_->GetFilterUser(ses, subject));
  if (who.level() <= 1) return;
  ses.xml = userrights::CallFilterForm(connection, who, form, subject);
  ses.xml.GetRoot().SetProp("func", name());
}

void ActionRights::UserFilter::Set(Session& ses, const std::string& list) const {
  const std::string form = list + ".filter";
  if (!HasAction(form)) return;
  const std::string subject = owner_->GetUser(ses);
  SessionConnection connection(ses);
  userrights::CallFilterForm(connection, AuthenByName(connection, owner_->GetFilterUser(ses, subject)), form, subject);
}

}  // namespace tvo_api::rights
