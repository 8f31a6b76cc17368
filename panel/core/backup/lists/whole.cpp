// Restores of whole users, as an administrator starts them in "backup2.superlist.users".
#include <backup_common/kit/side_files.h>
#include <core/accounts/account.h>
#include <core/backup/state.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/own_files.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/error.h>
#include <tvoapi/stdconfig.h>

#include "pieces.h"
#include "restores.h"
#include "stored.h"

namespace tvopriv_action_backup2 {
namespace {

using tvo_api::Session;

const std::string NewUser = "source*new";

/// The panel's storage, with the archive password that was typed if there is one.
backup2::BackupToken PanelToken(const std::string& password = {}) {
  return backup2::BackupToken(axo_cf::GetParam("BackupToken")).SetParam("arch_password", str::base64::Encode(password));
}

/// Under his own name. One who was deleted gets his old backups back too, as soon as he is there.
void RestoreUser(const Session& ses, const Chosen& backup, const std::string& password = {}) {
  const StringVector more = backup.user == "root" ? StringVector{"--save-old"} : StringVector{};
  StartRestore(ses, {backup.user, backup.user, {"--date", backup.date}, password, more});
}

StringVector SplitUsers(const std::string& elids) {
  StringVector users;
  axo_session::SplitElid(elids, users);
  return users;
}

/// Who ticks a whole list means the users. With the row of the server, the accounts, passwords and network settings of
/// a lost machine would take the place of this one's; that row is restored alone. Only the administrators' domains come
/// along: they have the addresses of the name servers for all others.
bool IsPassedOver(Session& ses, const Chosen& backup, const std::string& elids, const std::string& password = {}) {
  if (backup.user != "root" || SplitUsers(elids).size() < 2) return false;
  ses.NewBanner("backup2_server_stays", Session::Banner::Info);
  if (ses.auth.level() >= axo_access::Super) RestoreUserData(ses, backup.date + "/root", backup2::OwnZones, password);
  return true;
}

/// He was deleted, and his name has a new owner: what he left isn't put into that one's home.
bool IsSomebodyElse(Session& ses, const Chosen& backup) {
  if (!backup2::GetInfo(backup.InfoFile()).contains("deleted") || !tvo_api::UserExists(backup.user)) return false;
  ses.NewBanner("backup2_name_taken", Session::Banner::Warning).SetParam("name", backup.user);
  return true;
}

class ActionRestoreUsers : public tvo_api::GroupAction {
 public:
  ActionRestoreUsers() : GroupAction("backup2.superlist.users.restore2", axo_access::AccessAdmin) {}
  bool CheckAccess(const tvo_api::Authen&) const override { return backup2::HasBackup(); }

  void ProcessOne(Session& ses, const std::string& elid) const override {
    const Chosen backup(ses, elid);
    if (IsPassedOver(ses, backup, ses.Param("elids")) || IsSomebodyElse(ses, backup)) tvo_api::SkipOne();
    if (NeedsPassword(backup2::GetInfo(backup.InfoFile()), PanelToken().Hash())) {
      StringSet passwords;
      for (const std::string& each : SplitUsers(ses.Param("elids")))
        if (StringMap other = backup2::GetInfo(Chosen(ses, each).InfoFile()); other.contains("key_hash"))
          passwords.insert(other["key_hash"]);
      tvo_api::NeedExtraConfirm(
          std::string("backup2.superlist.users.") + (passwords.size() == 1 ? "password" : "single"), "");
    }
    RestoreUser(ses, backup);
  }
};

class ActionRestoreAs : public tvo_api::FormAction {
 public:
  ActionRestoreAs() : FormAction("backup2.superlist.users.restoreas", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string& elid) const override {
    const Chosen backup(ses, elid);
    ses.NewSelect("namesource");
    for (const auto& name : tvo_api::InternalCall(ses, "user", "p_disable=on&filter=off").GetNodes("/doc/elem/name"))
      ses.AddChildNode("val", name.Str());
    ses.AddChildNode("msg", NewUser);
    ses.NewNode("namesource", NewUser);
    ses.NewNode("newname", backup.user);
    if (!NeedsPassword(backup2::GetInfo(backup.InfoFile()), PanelToken().Hash()))
      ses.xml.RemoveNodes("/doc/metadata/form/field[@name='password']");
  }

  void Set(Session& ses, const std::string& elid) const override {
    const Chosen backup(ses, elid);
    if (backup.user == "root") throw axo_err::Value("elid", "root");  // the server can't become a customer
    const std::string target = GetTarget(ses, backup.user), typed = ses.Param("password");
    const backup2::BackupToken token = PanelToken(typed);
    backup2::CheckPassword(token, backup.user, backup.date, false);
    const std::string password = typed.empty() ? "" : token.GetParam("arch_password");
    // Under his old name he is himself again, unless that was given to somebody who is there.
    if (target == backup.user && ses.Param("namesource") == NewUser) return RestoreUser(ses, backup, password);
    StartRestore(ses, {backup.user, backup.user, {"--date", backup.date}, password, {"--restore-as", target}});
  }

 private:
  /// A customer's account, or a name that is free for one.
  static std::string GetTarget(const Session& ses, const std::string& former) {
    std::string name = ses.Param("namesource");
    if (name != NewUser) {
      if (!IsCustomer(ses, name)) throw axo_err::Value("namesource", name);
      return name;
    }
    name = ses.Param("newname");
    CheckNewName("newname", name);
    // Only he himself comes back under a name that was reserved since.
    if (account::IsReserved(name, name == former)) throw axo_err::Error("user", "name_reserved", name);
    return name;
  }
};

class ActionBackupRestorePassword : public tvo_api::FormAction {
 public:
  ActionBackupRestorePassword() : FormAction("backup2.superlist.users.password", axo_access::AccessAdmin) {}

  void Set(Session& ses, const std::string& elid) const override {
    const std::string typed = ses.Param("password");
    if (typed.empty()) return;
    const backup2::BackupToken token = PanelToken(typed);
    for (const std::string& each : SplitUsers(elid)) {
      const Chosen backup(ses, each);
      const std::string password = token.GetParam("arch_password");
      if (IsPassedOver(ses, backup, elid, password) || IsSomebodyElse(ses, backup)) continue;
      backup2::CheckPassword(token, backup.user, backup.date, false);
      RestoreUser(ses, backup, password);
    }
  }
};

/// Tells that archives with different passwords are restored one by one.
class ActionBackupRestoreSingle : public tvo_api::FormAction {
 public:
  ActionBackupRestoreSingle() : FormAction("backup2.superlist.users.single", axo_access::AccessAdmin) {}
  void Set(Session& ses, const std::string&) const override { ses.Ok(Session::OkTop); }
};

}  // namespace

void AddUserRestores() {
  new ActionRestoreUsers;
  new ActionRestoreAs;
  new ActionBackupRestorePassword;
  new ActionBackupRestoreSingle;
}

}  // namespace tvopriv_action_backup2
