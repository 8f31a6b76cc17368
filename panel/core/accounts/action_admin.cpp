/*
 * Keeps the panel's administrators as rows of the users table and gives those of the super level
 * an account on the server too. Listing, finding, editing, deleting, suspending and resuming go
 * through one table action, which calls the sys_user interface whenever the super level is
 * involved. The caller can't change his own rights or state here, and the default administrator
 * can be neither degraded nor deleted. An event after an edit lifts the restrictions of a super
 * administrator, and another one counts administrators for the statistics.
 */
#include <core/accounts/account.h>
#include <core/accounts/forms.h>
#include <core/accounts/sysuser.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>
#include <tvoapi/rights_subject.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/specstat.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_admin {
namespace {

using tvo_api::Session;

class Fail : public axo_err::Error {
 public:
  Fail(const std::string& object, const std::string& value) : Error("admin", object, value) { set_report(); }
};

/// The administrators. A super administrator is an account of the server as well, with all its power.
class ActionAdmin : public tvo_api::ExtTableNameListAction<tvo_db::User> {
 public:
  ActionAdmin() : NameKeyed("admin", axo_access::AccessSuper, *tvo_db::GetCache()), filter_(this) {}

  std::string TableList(Session& ses, const std::string& table) const override {
    // Rules in the page's metadata that hide something by name get the caller's own name, so they
    // apply to his row.
    for (const auto& hide : ses.xml.GetNodes("/*/metadata//hide[@name='name']")) hide.SetProp("value", ses.auth.name());
    return "SELECT * FROM " + table + " WHERE level IN (29,30)";
  }

  bool Find(Session&, const Record& admin, const std::string& elid) const override {
    // A name that belongs to an account of a lower level, such as a hosting user, counts as not
    // found here.
    if (admin->Name.Lookup(elid)) return admin->Level >= account::Admin;
    // Whoever was made as "Rad" is "rad", and isn't gone.
    if (admin->Name.Lookup(str::Lower(elid))) throw axo_err::Missed("elid", elid);
    return false;
  }

  void TableGet(Session& ses, const Record& admin) const override {
    const auto lock = [&](const char* path) {
      if (const auto input = ses.xml.GetNode(path)) input.SetProp("readonly", "yes");
    };
    lock("/doc/metadata//input[@name='name']");
    ses.NewNode("super", str::OnOff(admin->Level == account::Super));
    // TableSet ignores a change of one's own level, so the form shows that field locked.
    if (IsCaller(ses, admin)) lock("/doc/metadata//input[@name='super']");
  }

  void TableSet(Session& ses, const Record& admin) const override {
    account::SetName(admin);
    const bool was_super = !admin->IsNew() && admin->Level == account::Super;
    // A request without "super" keeps the stored level, and a new administrator without it becomes
    // a plain one.
    bool super = ses.Has("super") ? ses.Checked("super") : was_super;
    // This stands before the check for the caller, so the default administrator who tries to
    // degrade himself gets the error too.
    if (was_super && !super && IsDefault(admin)) throw Fail("superadmin_degrade", admin->Name);
    if (IsCaller(ses, admin)) {  // no page lets him change these either
      super = was_super;
      admin->Active = admin->Active.OldValue() == "on";
    }
    admin->Level = super ? account::Super : account::Admin;
    account::SetPassword(ses, admin);
    if (!admin->IsNew()) account::DropSessions(ses, admin);  // before he is stored, for it looks at the old values
    // The server's account follows the change of level: it is updated if he stays super, made if
    // he becomes super and removed if he ceases to be. For a plain administrator who stays plain,
    // none of the three runs.
    if (super && was_super) sys_user::interface()->DoSet(admin);
    if (super && !was_super) {
      admin->Post();  // or a repair could take his account for one that is left over
      sys_user::interface()->DoCreate(admin);
    }
    if (!super && was_super) sys_user::interface()->DoDelete(admin);
  }

  void TableBeforeDelete(Session&, const Record& admin) const override {
    // Refused before anything is noted or removed, so a failed attempt leaves no traces.
    if (IsDefault(admin)) throw Fail("superadmin_delete", admin->Name);
    tvo_api::NoteUnfinished(account::NoteKind, admin->Name);  // first, so that the others' repairs find him gone
    tvo_api::InternalCall("user.ondelete", "user=" + str::url::Encode(admin->Name));
    // A plain administrator has no account on the server that could be removed.
    if (admin->Level == account::Super) sys_user::interface()->DoDelete(admin);
    tvo_api::DropAuthen(admin->Name);
  }

  void TableSuspend(Session& ses, const Record& admin) const override {
    // The caller is passed over without an error, so he can't lock himself out.
    if (IsCaller(ses, admin)) return;
    if (admin->Level == account::Super) sys_user::interface()->DoSuspend(admin);
    tvo_api::DropAuthen(admin->Name);
    ExtTableIdListAction::TableSuspend(ses, admin);
  }

  void TableResume(Session& ses, const Record& admin) const override {
    if (admin->Level == account::Super) sys_user::interface()->DoResume(admin);
    ExtTableIdListAction::TableResume(ses, admin);
  }

 private:
  static bool IsCaller(const Session& ses, const Record& admin) { return admin->Name == ses.auth.name(); }
  static bool IsDefault(const Record& admin) { return admin->Name == axo_user::GetDefaultAdministrator(); }

  tvo_api::DbFilterAction filter_;
};

/// Nothing is forbidden to super administrators.
class AdminEditEvent : public tvo_api::Event {
 public:
  AdminEditEvent() : Event("admin.edit", "adminedit_event", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("name");
    // The level is taken from the request and not from the table, so an edit that doesn't send
    // "super" leaves the policy alone.
    if (ses.Checked("super") && ses.Has("elid") && name != ses.auth.name())  // nobody changes his own rights
      tvo_api::Submit(ses, "userrights.policy", {{"plid", name}, {"policy", "allowall"}});
  }
};

class AdminSpecStatEvent : public specstat::EventSpecStat {
 public:
  AdminSpecStatEvent() : EventSpecStat("admins") {}
  void Collect(specstat::StatRawData& data) const override {
    FillFromQuery(data, "SELECT name, level FROM users WHERE level >= 29", {"name"});
  }
};

TVO_MODULE(admin, "sysuser") {
  new ActionAdmin;
  account::MakeAdminBackup();
  new AdminEditEvent;
  // Only rows of level 29 are matched, so super administrators are left out.
  new tvo_api::RightsCallback(account::Admin, "admin", "name", "", "/doc/elem[level='29']/");
  new AdminSpecStatEvent;
}

}  // namespace
}  // namespace tvopriv_action_admin
