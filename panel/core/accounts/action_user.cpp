#include <core/accounts/account.h>
#include <core/accounts/forms.h>
#include <core/accounts/sysuser.h>
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/dbhistory.h>
#include <tvoapi/filter.h>
#include <tvoapi/output.h>
#include <tvoapi/rights_subject.h>
#include <tvoapi/stddb.h>
#include <tvoapi/totp.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/specstat.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_user {
namespace {

using account::logger;
using tvo_api::Session;

const std::string Level = "16";
const std::string Import = "sbin/userimport";
const std::string ImportQueue = "userimport";

/// Whether the caller may see or change passwords. A hash does as well as one.
bool MayUsePassword(const Session& ses, int wanted) {
  tvo_api::FieldAccessList rights;
  tvo_api::GetFieldAccess(ses.auth.name(), ses.auth.level(), "user.edit", rights);
  const auto own = rights.fields.find("passwd");
  return (own == rights.fields.end() ? rights.access : own->second) & wanted;
}

/// The hosting users.
class ActionUser : public tvo_api::ExtTableNameListAction<tvo_db::User> {
 public:
  ActionUser()
      : NameKeyed("user", axo_access::AccessAdmin, *tvo_db::GetCache()),
        filter_(this),
        exists_(this),
        history_(this),
        happy_(this) {
    for (const auto& [field, prefix] : {std::pair("active", "hint_p_active_"), {"preset", "preset_"}})
      history_.AddConverter(field, [prefix = std::string(prefix)](Session& ses, const std::string& value) {
        const auto word = ses.xml.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(prefix + value) + "]");
        return word ? word.Str() : value;
      });
  }

  void List(Session& ses) const override;
  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override;
  void TableFormTune(Session& ses, const Record& user) const override;
  void TableGet(Session& ses, const Record& user) const override;
  void TableDefaults(Session& ses) const override;
  void TableSet(Session& ses, const Record& user) const override;
  void TableBeforeDelete(Session& ses, const Record& user) const override;
  void TableSuspend(Session& ses, const Record& user) const override;
  void TableResume(Session& ses, const Record& user) const override;

  bool Find(Session&, const Record& user, const std::string& elid) const override {
    return user->Name.Lookup(elid) && user->Level == account::User;
  }

 private:
  class Filter : public tvo_api::DbFilterAction {
   public:
    using DbFilterAction::DbFilterAction;
    void FormTune(Session& ses) const override {
      ses.NewSelect("active");
      for (const char* state : {"any", "on", "off"}) ses.AddChildNode("msg", state);
    }
  };

  /// Whether a name is taken by an account of any level.
  class Exists : public tvo_api::ConstAction {
   public:
    explicit Exists(const Action* parent) : ConstAction("exists", axo_access::AccessAdmin, parent) {}
    void Execute(Session& ses) const override {
      const std::string name = ses.Param("elid");
      if (name.empty()) throw axo_err::Missed("elid", "");
      ses.NewNode("exists", str::OnOff(tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(name)));
    }
  };

  /// Shows one user in the list, and what is his in the lists of other modules.
  class HappyFilter : public Action {
   public:
    explicit HappyFilter(const Action* parent) : Action("happyfilter", axo_access::AccessReseller, parent) {}
    void Execute(Session& ses) const override {
      const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
      if (ses.Has("elid")) {
        if (!user->Name.Lookup(ses.Param("elid")) || !MaySee(ses, *user))
          throw axo_err::Missed("users", ses.Param("elid"));
      } else if (!ses.Has("happy_owner") || !user->Find(ses.Param("happy_owner")) || !MaySee(ses, *user)) {
        return;
      }
      InternalCall(ses, "user.filter", "sok=ok&drop=on");
      InternalCall(ses, "user.filter", {{"sok", "ok"}, {"name", user->Name}});
      ses.SetParam("happy_owner", user->Id.AsString());
      ses.Ok(Session::OkForm, "user");
    }

   private:
    // A reseller must not learn who else there is.
    static bool MaySee(const Session& ses, const tvo_db::User& user) {
      return ses.auth.level() >= account::Admin || user.Owner.AsString() == ses.auth.ext("id");
    }
  };

  static void ChangeState(const Session& ses, const Record& user);
  static void AddBackup(Session& ses, const axo_db::QueryPtr& row);

  Filter filter_;
  Exists exists_;
  tvo_api::HistoryAction<ActionUser> history_;
  HappyFilter happy_;
};

/// Which of the users' properties the reply needs, as a condition: a browser's page only what it shows.
std::string Shown(const Session& ses) {
  std::string condition = "p.name<>'limit_quota' AND (p.name NOT LIKE 'limit_php%' OR p.name='limit_php_mode')";
  if (!ses.conn.format().IsHtml()) return condition;
  StringVector names;
  for (const auto& node : ses.xml.GetNodes("/doc/metadata/coldata//*[@name]|/doc/metadata/toolbar//hide[@name]"))
    names.push_back(node.GetProp("name"));
  return condition + tvo_db::Sql(" AND p.name IN (?)", names);
}

// One row for each property of each user: those of one user follow each other. The number of users is limited before.
void ActionUser::List(Session& ses) const {
  const std::string users = AddLimit(
      ses,
      AddFilter(ses,
                tvo_db::Sql(
                    "SELECT u.id, u.name, u.fullname, u.active, u.backup FROM users u WHERE u.level=? ORDER BY u.name",
                    Level)));
  const bool quota = tvo_api::HasFeature("quota"), backup = backup2::HasBackup();
  const bool imports = axo_file::Exists(axo_file::SplitPath(axo_task::TaskInfoFile(Import, "x", ImportQueue)).first);
  const auto user = GetCursor();
  std::string last;
  for (auto rows = cache().Query("SELECT u.name, u.fullname, u.active, p.name AS prop, p.value, u.id, u.backup,"
                                 " b.in_queue, b.ended, b.status FROM (" +
                                 users + ") u LEFT JOIN userprops p ON u.id=p.users AND " + Shown(ses) +
                                 " LEFT JOIN backup_queue b ON u.name=b.name ORDER BY u.name");
       !rows->Eof(); rows->Next()) {
    const std::string name = rows->AsString(0);
    if (name != last) {
      last = name;
      ses.NewElem();
      ses.AddChildNode("name", name);
      ses.AddChildNode("fullname", rows->AsString(1));
      ses.AddChildNode("active", rows->AsString(2));
      if (backup) AddBackup(ses, rows);
      if (quota && user->Find(rows->AsString("id")))
        ses.NewIndicator("quota", str::Int64(tvo_limit::GetUsed(user, "quota")),
                         str::Int64(tvo_limit::GetLimit(user, "quota")));
      if (imports && axo_task::IsRuning(Import, name, ImportQueue)) ses.AddChildNode("userimport", "on");
    }
    if (const std::string prop = rows->AsString(3); !prop.empty()) ses.AddChildNode(prop, rows->AsString(4));
  }
}

void ActionUser::AddBackup(Session& ses, const axo_db::QueryPtr& row) {
  const std::string wanted = row->AsString("backup");
  ses.AddChildNode("backup", wanted);
  if (wanted != "on") return;
  const std::string status = backup2::Status(row->AsString("name"), row->AsString("in_queue"), row->AsString("ended"),
                                             static_cast<int>(str::Int(row->AsString("status"))));
  if (!status.empty()) ses.AddChildNode("backup_status", status);
}

void ActionUser::FormSetValues(Session& ses, const std::string& field, const std::string& value) const {
  account::SetEnabled(ses, field, value);
}

void ActionUser::TableDefaults(Session& ses) const {
  ses.NewNode("backup", "on");
  for (const std::string limit : {"limit_db", "limit_webdomains", "limit_emaildomains"})
    ses.NewNode(limit + "_enabled", ses.Param(limit) == "0" ? "" : "on");
  if (!ses.Has("limit_dirindex")) ses.NewNode("limit_dirindex", "index.php index.html");
  if (!ses.Has("limit_ssl")) ses.NewNode("limit_ssl", "on");  // browsers warn of a site without it
}

void ActionUser::TableGet(Session& ses, const Record& user) const {
  if (const auto name = ses.xml.GetNode("/doc/metadata//input[@name='name']")) name.SetProp("readonly", "yes");
  tvo_limit::GetLimits(user, ses, true);
  const bool wanted = (ses.auth.level() >= account::Admin && ses.Checked("needhash")) || ses.Checked("backup2");
  if (wanted && MayUsePassword(ses, tvo_api::AccessRead)) ses.NewNode("safepasswd", user->SafePasswd);
}

void ActionUser::TableFormTune(Session& ses, const Record&) const {
  account::TuneForm(ses);
}

// The form doesn't show it, but a request made by hand can hold it.
void ActionUser::ChangeState(const Session& ses, const Record& user) {
  if (user->Active.AsString() == user->Active.OldValue()) return;
  // His jobs and all that other modules have for him rest and wake with him.
  tvo_api::Submit(ses, user->Active ? "user.resume" : "user.suspend", {{"elid", user->Name}});
}

void ActionUser::TableSet(Session& ses, const Record& user) const {
  const bool is_new = user->IsNew();
  account::SetName(user);
  const std::string name = user->Name;
  user->Level = account::User;
  if (!is_new) {
    if (!MayUsePassword(ses, tvo_api::AccessWrite)) user->SafePasswd = user->SafePasswd.OldValue();
    ChangeState(ses, user);
  }
  account::SetPassword(ses, user);
  if (is_new) {
    user->Post();
    // From the panel's own backup, in which nobody else can have written.
    const bool returns = ses.Checked("backup2") && ses.conn.isAdmin() && ses.Param("su").empty();
    sys_user::interface()->DoCreate(user, returns);
    user->Post();  // the limits read his row: without its group he would seem to have no quota
  } else {
    tvo_api::RefreshDesktop(name);
  }
  if (is_new || tvo_limit::SendsLimits(ses)) tvo_limit::SetLimits(user, ses);
  const bool comes = ses.Checked("backup2") || ses.Checked("userimport_import");
  if (is_new && comes && ses.auth.level() >= account::Admin) tvo_limit::KeepUnknown(user, ses);
  sys_user::interface()->DoSet(user);
  if (!is_new) account::DropSessions(ses, user);
  account::WarnOfLittleSpace(ses);
  ses.NewNode("home", user->Home);
  // An administrator who is shown only some users would look for this one in vain, and find the name taken.
  tvo_api::HiddenUsers hidden(ses);
  if (hidden.Any()) user->Post();
  if (hidden.Has(name, account::User))
    ses.NewBanner("user_out_of_sight", Session::Banner::Warning).SetParam("name", name);
}

void ActionUser::TableSuspend(Session& ses, const Record& user) const {
  sys_user::interface()->DoSuspend(user);
  tvo_api::DropAuthen(user->Name);
  ExtTableIdListAction::TableSuspend(ses, user);
}

void ActionUser::TableResume(Session& ses, const Record& user) const {
  if (user->Active) {
    AXO_LOG(logger, INFO, "User: '%s' is Active", user->Name.AsString().c_str());
    tvo_api::SkipOne();
  }
  sys_user::interface()->DoResume(user);
  ExtTableIdListAction::TableResume(ses, user);
}

void ActionUser::TableBeforeDelete(Session&, const Record& user) const {
  tvo_api::NoteUnfinished(account::NoteKind, user->Name);  // first, so that the others' repairs find him gone
  tvo_api::InternalCall("user.ondelete", "user=" + str::url::Encode(user->Name));
  sys_user::interface()->DoDelete(user);
  tvo_api::DropAuthen(user->Name);  // or whoever gets the name next would get his sessions too
}

/// All that rests and wakes with a user looks at his state first: whoever is still changing it has to be done.
struct EventAwaitState : tvo_api::Event {
  explicit EventAwaitState(const std::string& func) : Event(func, "user.state", Before, "#2000") {}
  void BeforeExecute(Session& ses) const override {
    tvo_db::GetCache()->Get<tvo_db::User>()->DbFindForUpdate("name=?", ses.Param("elid"));
  }
};

/// What he has goes before himself, by other modules. Whoever is no hosting user stays, and so does what is his.
struct EventOnlyUsers : tvo_api::Event {
  EventOnlyUsers() : Event("user.delete.one", "user.others", Before, "#2000") {}
  void BeforeExecute(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    const std::string name = ses.Param("elid"), small = str::Lower(name);
    if (user->Name.Lookup(name) && user->Level == account::User) return;
    // Whoever was made as "Bob" is "bob", and isn't gone.
    if (name != small && user->Name.Lookup(small)) throw axo_err::Missed("elid", name);
    tvo_api::SkipOne();
  }
};

/// A user whose account on the server somebody has removed can't be let in again, but holds up no others.
class EventResumeOthers : public tvo_api::Event {
 public:
  EventResumeOthers() : Event("user.resume.one", "user.others", Before, "#1000") {}
  void BeforeExecute(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    const bool alone = ses.Param("elids") == ses.Param("elid");
    if (alone || !user->Name.Lookup(ses.Param("elid")) || user->Active || sys_user::HasAccount(user)) return;
    ses.NewBanner("user_without_account", Session::Banner::Error).SetParam("name", user->Name);
    tvo_api::SkipOne();
  }
};

/// Tells in a user's history who has switched his second factor on or off.
class EventSecondFactor : public tvo_api::Event {
 public:
  EventSecondFactor() : Event("totp", "user", After, "") {}
  void AfterExecute(Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (!ses.IsSubmitted() || !user->Name.Lookup(ses.auth.name())) return;
    user->SecondFactor = str::OnOff(tvo_api::GetDb()->Get<tvo_api::totp::TotpTable>()->FindByUser(user->Name));
    user->Post();
  }
};

/// Shows the files of the only user to an administrator who opens the file manager.
class EventFileaxoDef : public tvo_api::Event {
 public:
  EventFileaxoDef() : Event("file", "fileaxo.def", After, "") {}
  void BeforeExecute(Session& ses) const override {
    if (ses.auth.level() != account::Super || ses.Param("clickstat") != "yes") return;
    for (const char* where : {"elid", "plid", "path", "name"})
      if (!ses.Param(where).empty()) return;
    if (!tvo_db::HasOnlyDefaultUser()) return;
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    if (user->Name.Lookup("www-root")) ses.SetParam("elid", user->Home);
  }
};

class UserSpecStatEvent : public specstat::EventSpecStat {
 public:
  UserSpecStatEvent() : EventSpecStat("users") {}
  void Collect(specstat::StatRawData& data) const override {
    FillFromQuery(data, tvo_db::Sql("SELECT name FROM users WHERE level = ?", Level), {"name"});
  }
};

TVO_MODULE(user, "sysuser") {
  new ActionUser;
  account::MakeUserBackup();
  new tvo_api::RightsCallback(account::User, "user", "name", "", "/doc/elem/");
  for (const char* func : {"user.suspend.one", "user.resume.one"}) new EventAwaitState(func);
  new EventOnlyUsers;
  new EventResumeOthers;
  new EventFileaxoDef;
  new EventSecondFactor;
  account::MakeDiskSpace();
  new UserSpecStatEvent;
}

}  // namespace
}  // namespace tvopriv_action_user
