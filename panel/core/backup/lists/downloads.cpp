// Downloads of backups. The panel only says where they are to be had: a program of the front server sends them, and
// tests the caller's right to them again.
#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>

#include "pieces.h"
#include "restores.h"
#include "stored.h"

namespace tvopriv_action_backup2 {
namespace {

using tvo_api::FormAction;
using tvo_api::Session;

constexpr axo_access::AccessMask Users = 1u << axo_access::User;

void Lead(Session& ses, const std::string& program, const std::string& elid, const std::string& plid = {}) {
  std::string address = "/mancgi/" + program + "?elid=" + str::url::Encode(elid);
  if (!plid.empty()) address += "&plid=" + str::url::Encode(plid);
  ses.Ok(Session::OkBlank, address);
}

/// Of a whole backup.
struct ActionBackupListDownload : FormAction {
  ActionBackupListDownload() : FormAction("backup2.list.download", Users) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return HasLocalDir(who); }

  void Get(Session& ses, const std::string& elid) const override {
    CheckUserAccess(ses, elid);
    Lead(ses, "backup2_fetch", elid);
  }
};

/// Of what was chosen in a backup.
struct ActionBackupTypeDownload : FormAction {
  ActionBackupTypeDownload() : FormAction("backup2.list.type.download", Users) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return HasLocalDir(who); }

  void Get(Session& ses, const std::string& elid) const override {
    const std::string plid = ses.Param("plid");
    CheckUserAccess(ses, str::CGetWord(plid, '/'));
    Lead(ses, "backup2_gate", elid, plid);
  }
};

/// Of one user's backup, for administrators.
struct ActionBackupSuperlistDownload : FormAction {
  ActionBackupSuperlistDownload() : FormAction("backup2.superlist.download", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string& elid) const override {
    const Chosen backup(ses, elid);
    const StringMap info = backup2::GetInfo(backup.InfoFile());
    if (NeedsPassword(info, backup2::BackupToken(axo_cf::GetParam("BackupToken")).Hash())) return;
    Lead(ses, "backup2_fetch", backup.user, backup.date);
  }
};

/// Of the server's own files.
struct ActionBackupRootDownload : FormAction {
  ActionBackupRootDownload() : FormAction("backup2.superlist.roots.download", axo_access::AccessSuper) {}

  void Get(Session& ses, const std::string& elid) const override {
    std::string folder = ses.Param("plid");
    const std::string date = str::GetWord(folder, '/');
    str::GetWord(folder, '/');  // "root"
    Lead(ses, "backup2_gate", elid, axo_file::ConcatPath(date, folder));
  }
};

}  // namespace

void AddDownloads() {
  new ActionBackupListDownload;
  new ActionBackupTypeDownload;
  new ActionBackupSuperlistDownload;
  new ActionBackupRootDownload;
}

}  // namespace tvopriv_action_backup2
