// "backup2.superlist": all backups in the panel's storage, for administrators.
#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <storage/names.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/error.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>

#include <cstdint>
#include <map>
#include <utility>

#include "contents.h"
#include "page.h"
#include "pieces.h"
#include "restores.h"
#include "stored.h"

namespace tvopriv_action_backup2 {
namespace {

using tvo_api::Authen;
using tvo_api::Session;

backup2::BackupToken PanelToken() {
  return backup2::BackupToken(axo_cf::GetParam("BackupToken"));
}

// Ends the request with a hint to the settings, so callers put it before any work that needs the
// storage.
void RequireStorage() {
  if (!backup2::HasBackup()) tvo_api::NotConfiguredAlternate("nobackup", "backup2.settings", "enabled=on");
}

/// Whether the copy utility works for this server or another node of its cluster.
bool IsCopying(const Session& ses) {
  const auto copies = [](const std::string& node) { return axo_task::IsRuning("sbin/backup2_copy", node, "backup2"); };
  // This server goes first: if it is copying, the list of nodes needn't be fetched.
  if (copies("")) return true;
  for (const auto& node : tvo_api::InternalCall(ses, "node", "filter=off").GetNodes("/doc/elem[nstate='ready']/name"))
    if (copies(node.Str())) return true;
  return false;
}

/// What stays is still in the list; here stands why.
void TellUndeleted(Session& ses, const std::string& name) {
  ses.NewBanner("backup2_not_deleted", Session::Banner::Error).SetParam("name", name);
}

/// The backups of one date, or all imported ones.
struct BackupInfo {
  // Size and duration are sums over the backups of the group, "finished" is the latest of theirs.
  std::int64_t size = 0;
  std::int32_t duration = 0;
  std::string finished;
};

class ActionUsers : public tvo_api::ListAction {
 public:
  explicit ActionUsers(const Action* list) : ListAction("users", axo_access::AccessAdmin, list) {}
  // Without a storage this list is refused outright, while its parent list answers with a hint to
  // the settings.
  bool CheckAccess(const Authen&) const override { return backup2::HasBackup(); }

  void List(Session& ses) const override {
    const std::string date = ses.Param("elid");
    if (date == "custom") ses.NewBanner("backup2_custom_backup", Session::Banner::Warning);
    if (IsAnyoneRestoring()) LookAgain(ses);
    ses.NewNode("plid", date);
    const backup2::BackupToken token = PanelToken();
    // Taken once for all rows: NeedsPassword compares each backup's info with the hash of the
    // present password.
    const std::string hash = token.Hash();
    const backup2::IndexDecryptor decryptor(backup2::GetLocalDir(ses.auth), token);
    StringVector info_files;
    backup2::GetInfoFiles(info_files, AdminData, false, "", date);
    StringSet present;
    tvo_api::HiddenUsers hidden(ses);
    for (const std::string& info_file : info_files) {
      const StringMap info = backup2::GetInfo(info_file);
      if (IsDar(info)) continue;
      // With the present password it opens when somebody looks into it.
      const bool readable = !NeedsPassword(info, hash) || !decryptor.IsEncrypted(info_file);
      if (!IsShown(info_file)) continue;
      const std::string user = backup2::GetUserName(axo_file::Name(info_file));
      // The delete action for a whole date leaves out users by this same test. Change both
      // together, or an administrator deletes what he isn't shown.
      if (IsHidden(hidden, user, info_file) || IsForSuper(ses, user)) continue;
      AddUserElem(ses, info, user, hash, false);
      // Child nodes go to the row added last, so this and AddKey must follow AddUserElem.
      if (!readable) ses.AddChildNode("enc_index", "on");
      AddKey(ses, user, user);
      // Only users who got a row count: the buttons below depend on it, and AddForeign skips
      // whoever is in it.
      present.insert(user);
    }
    if (!present.contains("root")) RemoveToolBtn(ses, "roots_backup");
    // An earlier day can only be looked for from a real date, not from "custom" or an empty one.
    if (!date.empty() && date != "custom") AddForeign(ses, date, present, hash, hidden);
    // Root's row alone leaves nobody whose panel could be entered.
    if (present.empty() || (present.size() == 1 && present.contains("root"))) RemoveToolBtn(ses, "su");
  }

 private:
  // The key is the bare user for a backup of the chosen date, and "DATE/USER" for an earlier one.
  // ActionSu and the delete action tell them apart by the slash.
  static void AddKey(Session& ses, const std::string& key, const std::string& user) {
    ses.AddChildNode("kname", key);
    ses.AddChildNode("root_backup", user == "root" ? "yes" : "no");
  }

  /// Of those for whom no backup was made that day, as nothing had changed.
  static void AddForeign(Session& ses, const std::string& date, StringSet& present, const std::string& hash,
                         tvo_api::HiddenUsers& hidden) {
    bool told = false;
    for (axo_file::Dir dir(AdminData, axo_file::IgnoreMissed); dir.Read();) {
      const std::string user = dir.name();
      // The folders here are named after users, but for "undo" and what begins with a dot. Users
      // with a row of this date are left out, so nobody is listed twice.
      if (user == "root" || user == "undo" || user[0] == '.' || present.contains(user)) continue;
      if (hidden.Has(user, axo_access::User)) continue;
      StringVector info_files;
      backup2::GetInfoFiles(info_files, AdminData, false, user, "");
      std::string latest;
      // Finds the newest backup before the date: with backups of the 1st and the 2nd, and the 3rd
      // asked for, the 2nd wins. If that one may not be offered, the 1st stays. The dates are
      // compared first, as the other tests have to read the info file.
      for (const std::string& info_file : info_files)
        if (const std::string made = backup2::GetDate(axo_file::Name(info_file)); made < date && made > latest)
          if (IsShown(info_file) && IsOffered(backup2::GetInfo(info_file)) && !IsHidden(hidden, user, info_file))
            latest = made;
      if (latest.empty()) continue;
      // Told with the first such row only, and not at all if there is none.
      if (!std::exchange(told, true)) ses.NewBanner("backup2_foreign_users", Session::Banner::Warning);
      AddUserElem(ses, backup2::GetInfo(backup2::GetInfoFile(AdminData, user, latest)), user, hash, true);
      AddKey(ses, latest + "/" + user, user);
      ses.AddChildNode("foreign", "on");
      present.insert(user);
    }
  }

  // A backup marked as deleted must not come back as somebody's latest one.
  static bool IsOffered(const StringMap& info) { return !info.contains("deleted") && !IsDar(info); }
};

/// Enters the panel as the user of a row.
class ActionSu : public tvo_api::Action {
 public:
  explicit ActionSu(const Action* list) : Action("su", list) {}

  void Execute(Session& ses) const override {
    std::string user = ses.Param("elid");
    // Cuts off the date of an earlier backup: "DATE/ann" becomes "ann".
    if (user.find('/') != std::string::npos) str::GetWord(user, '/');
    // The reply of "su" takes the place of this action's own.
    ses.xml = tvo_api::Submit(ses, "su", {{"elid", user}});
  }
};

class ActionBackupSuperList : public tvo_api::ListAction {
 public:
  // The list of users hangs below this one, and "su" below the list of users. Both are members, so
  // they live as long as their parent.
  ActionBackupSuperList() : ListAction("backup2.superlist", axo_access::AccessAdmin), users_(this), su_(&users_) {}

  void List(Session& ses) const override {
    RequireStorage();
    const bool saving = axo_task::IsRuning("sbin/backup2", "root", "backup2"), copying = IsCopying(ses);
    if (saving) ses.NewBanner("backup2_backup_system_run", Session::Banner::Info);
    if (copying) {
      // How the last look at the storage ended is only told when no copying is under way.
      ses.NewBanner("backup2_work_on_storage", Session::Banner::Info);
    } else if (auto look = axo_task::GetInfo("sbin/backup2_copy", "", "backup2"); look["status"] != "OK") {
      // Whoever has lost his server restores what he sees here, and wouldn't miss a customer, or his last day.
      ses.NewBanner("backup2_look_failed", Session::Banner::Error).SetParam("reason", look["result"]);
    }
    // While anything is saved, copied or restored the rows can change, so the page is to look
    // again.
    if (saving || copying || IsAnyoneRestoring()) LookAgain(ses);

    // Sorted by its key, so the rows come out in the order of their dates.
    std::map<std::string, BackupInfo> dates;
    bool dar = false;
    StringVector info_files;
    backup2::GetInfoFiles(info_files, AdminData, false, "", "");
    for (const std::string& info_file : info_files) {
      if (!IsShown(info_file)) continue;
      StringMap info = backup2::GetInfo(info_file);
      if (IsDar(info)) {
        // Backups of this kind are left out of the sums; one banner stands for all of them.
        if (!std::exchange(dar, true)) AddDarBanner(ses);
        continue;
      }
      BackupInfo& date = dates[backup2::GetDate(axo_file::Name(info_file))];
      // Operator [] gives an empty text for a missing entry and adds it, which is why info isn't
      // const.
      date.size += str::Int64(info["size"]);
      date.duration += static_cast<std::int32_t>(str::Int(info["duration"]));
      date.finished = std::max(date.finished, info["finished"]);
    }
    for (const auto& [key, date] : dates) {
      ses.NewElem();
      ses.AddChildNode("keydate", key);
      const auto shown = ses.AddChildNode("date", key);
      // "custom" is no date and must be sorted out before Date reads the key.
      if (key != "custom" && axo_date::Date(key).weekday() == 0) shown.SetProp("color", "blue");
      ses.AddChildNode("size", std::to_string(date.size));
      ses.AddChildNode("finished", date.finished);
      ses.AddChildNode("duration", std::to_string(date.duration));
    }
  }

 private:
  ActionUsers users_;
  ActionSu su_;
};

/// Deletes all backups of a date.
class ActionBackupSuperDelete : public tvo_api::GroupAction {
 public:
  ActionBackupSuperDelete() : GroupAction("backup2.superlist.delete", axo_access::AccessAdmin) {}

  void ProcessOne(Session& ses, const std::string& date) const override {
    // GetInfoFiles takes an empty date for all dates, as the list above does. Without this line an
    // empty key would delete every backup that the administrator may see.
    if (date.empty()) return;
    StringVector info_files;
    backup2::GetInfoFiles(info_files, AdminData, false, "", date);
    tvo_api::HiddenUsers hidden(ses);
    // Leaves the backups of users who are hidden from this administrator, or are for a higher
    // level only, so a date may keep some of its backups after this.
    std::erase_if(info_files, [&](const std::string& info_file) {
      const std::string user = backup2::GetUserName(axo_file::Name(info_file));
      return IsHidden(hidden, user, info_file) || IsForSuper(ses, user);
    });
    if (!DeleteUserBackups(PanelToken(), info_files)) TellUndeleted(ses, date);
  }
};

class ActionBackupUserDelete : public tvo_api::GroupAction {
 public:
  ActionBackupUserDelete() : GroupAction("backup2.superlist.users.delete", axo_access::AccessAdmin) {}

  void ProcessOne(Session& ses, const std::string& elid) const override {
    if (elid.empty()) return;
    const Chosen backup(ses, elid);
    // The key "DATE/ann" stands in the list of another day than its backup's. Deleting there gives
    // only the banner, and the earlier backup stays.
    if (elid.find('/') != std::string::npos) return TellUndeleted(ses, backup.user);  // it is of an earlier day
    if (!DeleteUserBackup(PanelToken(), backup.InfoFile())) TellUndeleted(ses, backup.user);
  }
};

class ActionBackupRescan : public tvo_api::Action {
 public:
  ActionBackupRescan() : Action("backup2.rescan", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    RequireStorage();
    // The settings action does the rescan itself; here it is only asked to.
    tvo_api::Submit(ses, "backup2.settings", {{"rescan", "on"}});
    ses.Ok();
  }
};

}  // namespace

// The lists of users and "su" aren't made here, for they come with ActionBackupSuperList as its
// members.
void AddAdminLists() {
  new ActionBackupSuperList;
  new ActionBackupSuperDelete;
  new ActionBackupUserDelete;
  new ActionBackupRescan;
}

}  // namespace tvopriv_action_backup2
