#include <backup_common/kit/side_files.h>
#include <libaxo/axodate.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>
#include <storage/names.h>
#include <storage/token.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <utility>

#include "pieces.h"

namespace backup2 {
namespace {

const std::string AdminData = "var/backup/panvera";

/// A storage that isn't in use doesn't learn of it. When it is again, this tells whose its backups aren't any more.
void NoteDeleted(const std::string& user, const std::string& now) {
  if (!axo_file::Exists(AdminData)) return;
  const std::string note = axo_file::ConcatPath(AdminData, DeletedNote);
  auto users = str::Split<StringMap>(axo_file::ReadAny(note), "\n");
  users[user] = now;
  const axo_file::Attrs closed(0600);
  new axo_job::CreateFile(note, str::Join(users, "\n"), &closed);
}

/// His own backups stay in their storage, marked; those that he has made by hand go. They are marked as well: a storage
/// that is away keeps them, and the next one of his name would see them. Of somebody who was never here all stay.
void LeaveBackups(const std::string& user, bool was_here = true) {
  const std::string now = axo_date::DateTime().AsDateTime();
  const BackupToken token(axo_cf::GetParam("BackupToken"));
  if (was_here) NoteDeleted(user, now);
  StringVector files;
  GetInfoFiles(files, AdminData, true, user, "");
  for (const auto& path : files) {
    StringMap info = GetInfoToChange(path);
    const bool is_marked = info.contains("deleted"), goes = was_here && info["type"] == "custom" && token;
    if (!is_marked) {
      info["deleted"] = now;
      info.erase("created");
      ChangeInfo(path, info);
    }
    if (goes)
      StartCopy("--delete", path);
    else if (!is_marked && token && token.Type() != "node")
      StartCopy("--update", path);
  }
}

/// A storage of his own can keep his backup waiting for weeks. It would go on with what the next one of his name has.
class EndBackup : public axo_job::SafeJob {
 public:
  explicit EndBackup(std::string user) : user_(std::move(user)) {}

 private:
  void onCommit() override {
    const std::string program = "sbin/backup2", queue = "backup2";
    if (!axo_task::IsRuning(program, user_, queue)) return;
    axo_task::Kill(program, user_, queue, 1);
    axo_file::Remove(axo_task::TaskInfoFile(program, user_, queue));
  }

  const std::string user_;
};

/// A new user can have the name of somebody whose backups came with a lost server's storage, and who wasn't restored.
struct EventUserNew : tvo_api::Event {
  EventUserNew() : Event("user.edit", "backup2.new", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    const std::string user = ses.Param("name");
    const bool is_restored = ses.conn.isAdmin() && ses.Checked("backup2");
    if (ses.IsSubmitted() && ses.Param("elid").empty() && !user.empty() && !is_restored) LeaveBackups(user, false);
  }
};

struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.ondelete", "backup2", After, "") {}

  void AfterExecute(tvo_api::Session& ses) const override {
    std::string user = ses.Param("user");
    // It becomes a path, and without a name that is the folder of all users.
    if (user.empty() || user == "." || user == ".." || !test::FileName(user)) throw axo_err::Value("user", user);
    const auto db = tvo_db::GetCache();
    db->Query("DELETE FROM backup_queue WHERE name = ?", user);
    db->ClearCache("backup_queue");
    ForgetFailure(user);
    LeaveBackups(user);
    new EndBackup(user);
    for (const std::string& path : {"var/backup2_restore_report." + user + ".xml", AdminData + ".private/" + user,
                                    "tmp/backup2_sftpdata." + user + ".xml", PlaceBesideHomes(user)})
      new axo_job::RemoveFile(path);
  }
};

}  // namespace

std::string PlaceBesideHomes(const std::string& user) {
  return axo_file::ConcatPath(axo_cf::GetPath("DefaultHomeDir"), ".homes", user);
}

void ChangeInfo(const std::string& path, const StringMap& info) {
  const auto attrs = axo_file::Info(path).GetAttrs();
  new axo_job::CreateFile(path, str::Join(info, "\n"), &attrs);
}

void StartCopy(const std::string& option, const std::string& info_file) {
  axo_task::LongTask("sbin/backup2_copy", axo_file::Name(info_file), "backup2")
      .SetEnv("BACKUP_TOKEN", axo_cf::GetParam("BackupToken"))
      .SetParams({option, info_file})
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

void AddUserDelete() {
  new EventUserNew;
  new EventUserDelete;
}

}  // namespace backup2
