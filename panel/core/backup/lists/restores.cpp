/*
 * Starts the restore program as a background task and tells which restores still wait or run.
 * RestoreUserData turns the chosen rows into a list file, whose name is also the id of the run,
 * and hands both to StartRestore, which checks the arguments and picks the queue. GetRestoreList
 * finds the running restores again by these file names and clears old lists away. The queue names
 * are what ties it together: IsRestoring has to ask every queue that StartRestore can choose, or a
 * running restore would be missed and started twice.
 */
#include "restores.h"

#include <backup_common/kit/encode.h>
#include <backup_common/kit/journal.h>
#include <backup_common/kit/report.h>
#include <backup_common/kit/side_files.h>
#include <core/accounts/sysuser.h>
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <tvoapi/action_group.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>
#include <ctime>

#include "contents.h"
#include "stored.h"

namespace tvopriv_action_backup2 {
namespace {

const std::string Program = "sbin/restore2";

const std::string Queue = "restore2";

/// What a customer restores can come from his own server, and he can halt what unpacks his files: nobody but he waits
/// for it.
std::string QueueOf(const std::string& customer) {
  // For ann this is "restore2#ann", so her restores queue up behind each other and behind nobody
  // else's.
  return Queue + "#" + customer;
}

/// Of a restore of chosen files, whose id is his name and what stands for the files.
std::string CustomerOf(const std::string& id) {
  // "ann.5d41" gives "ann". The last dot counts, since the name itself may have dots while the hex
  // digest after it has none. An id without a dot is returned whole.
  return id.substr(0, id.rfind('.'));
}

/// From its order on the report tells who isn't back, whatever becomes of the program.
class NoteRestore : public axo_job::SafeJob {
 public:
  // Copies the strings, because the commit comes after the caller's Restore may be gone.
  NoteRestore(std::string reader, const Restore& restore)
      : reader_(std::move(reader)), type_(restore.type), id_(restore.id), user_(restore.user) {}

 private:
  void onCommit() override { backup2::BeginRestore(reader_, type_, id_, user_); }

  const std::string reader_, type_, id_, user_;
};

/// A list that is older, and that no restore uses, is left over. A younger one may wait for its request's end.
constexpr long YoungSeconds = 600;

}  // namespace

bool IsRestoring(const std::string& id) {
  // Only the id is known here, not who ordered the run. For "ann.5d41" these are "restore2",
  // "restore2#ann.5d41" and "restore2#ann"; for a plain "ann" the last two are the same.
  const StringVector queues{Queue, QueueOf(id), QueueOf(CustomerOf(id))};
  return std::ranges::any_of(queues, [&](const auto& queue) { return axo_task::IsRuning(Program, id, queue); });
}

bool IsAnyoneRestoring() {
  // The id "x" serves only to get a path, of which the folder is kept. A folder that doesn't exist
  // yet counts as no restores.
  const std::string folder = axo_file::SplitPath(axo_task::TaskInfoFile(Program, "x", Queue)).first;
  for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();) {
    std::string id = dir.name();
    // Drops what stands before the first dot of the file name; the rest is taken as the id. A file
    // may outlast its task, so IsRestoring has the last word.
    str::GetWord(id, '.');
    if (!id.empty() && IsRestoring(id)) return true;
  }
  return false;
}

void StartRestore(const tvo_api::Session& ses, const Restore& restore) {
  // Comes before anything is registered, so that a refused second order leaves no note in the
  // report.
  if (IsRestoring(restore.id)) throw axo_err::Exists("restore", restore.id);
  StringVector params = {"--user", restore.user};
  params.insert(params.end(), restore.what.begin(), restore.what.end());
  params.insert(params.end(), {"--report-owner", ses.auth.name(), "--report-type", restore.type});
  params.insert(params.end(), restore.more.begin(), restore.more.end());
  for (const std::string& param : params)
    if (param.empty() || param.find_first_of("\r\n") != std::string::npos) throw axo_err::Value("restore", param);
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // The lookup also places the cursor, so Level is read from that user's record and only after he
  // was found. An import may name an account that doesn't exist yet.
  if (user->Name.Lookup(restore.user) && user->Level == axo_access::User) sys_user::interface()->RenewHome(user);
  new NoteRestore(ses.auth.name(), restore);  // before the program begins
  // Administrators share the common queue only for whole restores: root restoring files waits in
  // "restore2#root", root restoring all of bob in "restore2". `what` must not be empty, as its
  // first item decides.
  const bool waits_alone = ses.auth.level() == axo_access::User || restore.what.front() == "--files";
  axo_task::LongTask task(Program, restore.id, waits_alone ? QueueOf(ses.auth.name()) : Queue);
  // Goes by the environment and so doesn't appear among the arguments. An empty password leaves
  // the variable unset.
  if (!restore.password.empty()) task.SetEnv("ARCH_PASSWORD", restore.password);
  task.SetParams(params).Start(axo_task::AtCommit | axo_task::Reenter);
}

bool IsCustomer(const tvo_api::Session& ses, const std::string& name) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  // FindByField moves the cursor to the user, so the level must be tested after it.
  return user->FindByField(user->Name, name) && user->Level == axo_access::User &&
         (name == ses.auth.name() || tvo_api::IsOwner(ses.auth, name));
}

void CheckNewName(const std::string& field, std::string& name) {
  // The form of the name is tested first, then both the system's accounts and the panel's users:
  // "daemon" may be missing in the panel and still be taken.
  if (!test::UnixUserName(name)) throw axo_err::Value(field, name);
  if (axo_user::Exists(name) || tvo_api::UserExists(name)) throw axo_err::Exists(field, name);
}

std::string GetRestoreListDir(const tvo_api::Session& ses) {
  return axo_file::ConcatPath("tmp", ses.auth.name() + ".files_to_restore");
}

bool HasLocalDir(const tvo_api::Authen& who) {
  return !backup2::GetLocalDir(who).empty();
}

void ActionRestore::Execute(tvo_api::Session& ses) const {
  // A plid is the date and then the folder, as in "2026-01-04/data". Only the date is needed for
  // the checks; RestoreUserData gets the whole plid.
  std::string backup = str::CGetWord(ses.Param("plid"), '/');
  if (!backup2::CheckDate(backup)) throw axo_err::Value("plid", ses.Param("plid"));
  const std::string local_dir = backup2::GetLocalDir(ses.auth), user = GetOwner(ses.auth);
  if (!axo_file::Exists(GetListing(ses, backup)) ||
      !backup2::IsHis(backup2::GetInfo(backup2::GetInfoFile(local_dir, user, backup))))
    throw axo_err::Missed("backup", backup);
  RestoreUserData(ses, ses.Param("plid"), ses.Param("elid"));
  ses.Ok();
}

void RestoreUserData(const tvo_api::Session& ses, const std::string& plid, const std::string& elids,
                     const std::string& password) {
  std::string folder = plid, backup = str::GetWord(folder, '/');
  if (!backup2::CheckDate(backup)) throw axo_err::Value("plid", plid);

  StringVector items;
  axo_session::SplitElid(elids, items);
  // One line for each row: the date, a space and the encoded path. Row "a.txt" of
  // "2026-01-04/data" gives "2026-01-04 data/a.txt". GetRestoreList takes the lines apart in the
  // same way, so both must change together.
  std::string chosen;
  for (const std::string& item : items)
    chosen += backup + " " + backup2::EncodeFileName(backup2::DecodeBadPath(axo_file::ConcatPath(folder, item))) + "\n";

  const std::string lists = GetRestoreListDir(ses), user = GetOwner(ses.auth);
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(lists, &closed);
  // The same order once more, as by a second click, would take back what is written after the first.
  const std::string digest = axo_hash::Hash(axo_hash::htMd5).Update(chosen);
  // The digest covers dates and paths, so the same choice gives the same id and another choice may
  // run beside it.
  const std::string id = ses.auth.name() + "." + str::hex::Encode(digest), list = axo_file::ConcatPath(lists, id);
  // Has to precede the writing of the list, which a running restore of the same id may still be
  // reading.
  if (IsRestoring(id)) throw axo_err::Exists("restore", elids);
  new axo_job::CreateFile(list, chosen);

  Restore restore{id, user, {"--files", list}, password};
  if (user == "root") restore.more = {"--save-old"};
  StartRestore(ses, restore);
}

void GetRestoreList(const tvo_api::Session& ses, StringSet& paths) {
  for (axo_file::Dir dir(GetRestoreListDir(ses), axo_file::IgnoreMissed); dir.Read();) {
    const std::string list = dir.FullName();
    // The file name is the id under which RestoreUserData started the run.
    if (!IsRestoring(dir.name())) {
      const axo_file::Info info(list, axo_file::IgnoreMissed);
      if (!info.IsMissed() && std::time(nullptr) - info.Time() > YoungSeconds) axo_file::RemoveFile(list);
      continue;
    }
    // Eats the text line by line and cuts the date off each. The same path from two dates ends up
    // once in the set.
    for (std::string text = axo_file::ReadE(list); !text.empty();) {
      std::string path = str::GetWord(text, '\n');
      str::GetWord(path, ' ');
      paths.insert(backup2::DecodeFileName(path));
    }
  }
}

}  // namespace tvopriv_action_backup2
